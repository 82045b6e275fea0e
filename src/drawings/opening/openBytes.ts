import type { CopyGuard, Drawing } from "@app/state/drawing/drawing";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import type { OpenOptions } from "@app/state/engine-access/operations/lifecycle";
import { noteNewDrawing, openNewAgain } from "../save-state/changedPages";
import { openWhole } from "./openFiles";
import { type OpenRequest, openInTurn } from "./openInTurn";

/** What is shown of a drawing first. */
export type FirstPlace = Pick<OpenOptions, "page" | "view">;

/** Opens a file's bytes in a new tab; null when that failed, which the page shows. */
export function openBytes(
  bytes: Uint8Array,
  name: string,
  request: OpenRequest & FirstPlace = {},
): Promise<Drawing | null> {
  const { id, token, seen, page, view, hasDrafts = true, newCopy } = request;
  return openInTurn(name, request, async (turn, signal, isBehind) => {
    const options = { id, token, seen, page, view, signal, isBehind };
    const open = (draftKey: string | null) => currentAdapter().open(bytes, name, turn, { ...options, draftKey });
    if (newCopy) return openNewAgain(newCopy, open);
    return hasDrafts ? openWhole(bytes, name, turn, options, request) : open(null);
  });
}

/**
 * As `openBytes`, for a file that was made here and that nobody has yet. `guard` is for one that holds pages of a
 * protected file.
 */
export async function openNewFile(
  bytes: Uint8Array,
  name: string,
  guard: CopyGuard | null = null,
): Promise<Drawing | null> {
  const drawing = await openBytes(bytes, name, { hasDrafts: false });
  if (drawing) noteNewDrawing(drawing, guard);
  return drawing;
}

import type { Drawing } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { draftKeyForOpening, noteNewDrawing, openNewAgain, openWithChangedPages } from "../save-state";
import { type OpenRequest, openInTurn } from "./openInTurn";

/** Opens a file's bytes in a new tab; null when that failed, which the page shows. */
export function openBytes(bytes: Uint8Array, name: string, request: OpenRequest = {}): Promise<Drawing | null> {
  const { id, token, seen, hasDrafts = true, newCopy } = request;
  return openInTurn(name, request, async (turn, signal) => {
    const open = (content: Uint8Array, key: string | null) =>
      currentAdapter().open(content, name, turn, { id, token, seen, draftKey: key, signal });
    if (newCopy) return openNewAgain(newCopy, (key) => open(bytes, key));
    const draftKey = hasDrafts ? await draftKeyForOpening(name, bytes) : null;
    const changed = draftKey && (await openWithChangedPages(bytes, draftKey, Boolean(token), open));
    return changed || open(bytes, draftKey);
  });
}

/** The same for a file that was made here and that nobody has yet. One that holds protected drawings must not be kept. */
export async function openNewFile(bytes: Uint8Array, name: string, mayBeKept = true): Promise<Drawing | null> {
  const drawing = await openBytes(bytes, name, { hasDrafts: false });
  if (drawing) noteNewDrawing(drawing, mayBeKept);
  return drawing;
}

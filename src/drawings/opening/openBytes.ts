import { type Drawing, noteChange } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { draftKeyForOpening, openWithChangedPages } from "../save-state";
import { type OpenRequest, openInTurn } from "./openInTurn";

/** Opens a file's bytes in a new tab; null when that failed, which the page shows. */
export function openBytes(bytes: Uint8Array, name: string, request: OpenRequest = {}): Promise<Drawing | null> {
  const { id, token, seen, hasDrafts = true } = request;
  return openInTurn(name, request, async (turn, signal) => {
    const draftKey = hasDrafts ? await draftKeyForOpening(name, bytes) : null;
    const open = (content: Uint8Array, key: string | null) =>
      currentAdapter().open(content, name, turn, { id, token, seen, draftKey: key, signal });
    const changed = draftKey && (await openWithChangedPages(bytes, draftKey, Boolean(token), open));
    return changed || open(bytes, draftKey);
  });
}

/** The same for a file that was made here and that nobody has yet: it is unsaved, so that it can't be closed by mistake. */
export async function openNewFile(bytes: Uint8Array, name: string): Promise<Drawing | null> {
  const drawing = await openBytes(bytes, name);
  if (!drawing) return null;
  drawing.disk = null;
  noteChange(drawing);
  return drawing;
}

import { downloadBlob, PDF_TYPE } from "@app/drawings/exporting/downloads";
import type { Drawing } from "@app/state/drawing";
import { sessionRefuses } from "@app/state/engine-access";
import type { FileState, FileToken } from "@quorvel/core/bridge";

/** Where a copy of a drawing lies now. */
export interface KeptCopy {
  readonly name: string;
  readonly token?: FileToken;
  readonly seen?: FileState;
}

/**
 * Gives the person a new PDF that was made of a drawing. Null when it was not kept: the person chose no place for it, or the
 * drawing's live session forbids copies.
 */
export async function keepCopy(drawing: Drawing, bytes: Uint8Array, name: string): Promise<KeptCopy | null> {
  if (sessionRefuses("saveCopy", drawing)) return null;
  // A download of the desktop window can be cancelled without the page hearing of it.
  const desktop = globalThis.window?.quorvelDesktop;
  if (!desktop) return downloadBlob(bytes, name, PDF_TYPE, drawing) ? { name } : null;
  const saved = await desktop.saveAs(bytes, name, "pdf", drawing.token);
  return saved && { name: saved.name, token: saved.token, seen: saved.state };
}

import { downloadBlob, PDF_TYPE } from "@app/drawings/exporting/downloads";
import type { Drawing } from "@app/state/drawing";
import { sessionRefuses } from "@app/state/engine-access";
import type { FileState, FileToken } from "@quorvel/core/bridge";

const ZIP_TYPE = "application/zip";

/** Where a copy of a drawing lies now. */
export interface KeptCopy {
  readonly name: string;
  readonly token?: FileToken;
  readonly seen?: FileState;
}

/**
 * Gives the person a new PDF, or a zip of several, that was made of a drawing or of files. Null when it was not kept: the person chose no
 * place for it, or the drawing's live session forbids copies.
 */
export async function keepCopy(
  drawing: Drawing | null,
  data: Uint8Array | readonly Uint8Array[],
  name: string,
  kind: "pdf" | "zip" = "pdf",
): Promise<KeptCopy | null> {
  if (sessionRefuses("saveCopy", drawing)) return null;
  // A download of the desktop window can be cancelled without the page hearing of it.
  const desktop = globalThis.window?.quorvelDesktop;
  if (!desktop) return downloadBlob(data, name, kind === "pdf" ? PDF_TYPE : ZIP_TYPE, drawing) ? { name } : null;
  const bytes =
    data instanceof Uint8Array ? data : new Uint8Array(await new Blob([...data] as BlobPart[]).arrayBuffer());
  const saved = await desktop.saveAs(bytes, name, kind, drawing?.token ?? null);
  return saved && { name: saved.name, token: saved.token, seen: saved.state };
}

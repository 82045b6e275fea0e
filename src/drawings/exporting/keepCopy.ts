import { type KeptFile, keepFile, PDF_TYPE } from "@app/drawings/exporting/downloads";
import type { Drawing } from "@app/state/drawing/drawing";

const ZIP_TYPE = "application/zip";

/**
 * Gives the person a new PDF, or a zip of several, that was made of a drawing or of files. Null when it was not kept: the person chose no
 * place for it, or the drawing's live session forbids copies.
 */
export function keepCopy(
  drawing: Drawing | null,
  data: Uint8Array | readonly Uint8Array[],
  name: string,
  kind: "pdf" | "zip" = "pdf",
  lacksHidden = false,
): Promise<KeptFile | null> {
  return keepFile(data, name, kind === "pdf" ? PDF_TYPE : ZIP_TYPE, drawing, lacksHidden);
}

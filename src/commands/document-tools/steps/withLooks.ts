import { withMissingLooks } from "@quorvel/annotations/pdf/writing/missingLooks";
import { loadPdf, savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";

/** The file with its markups drawn that other programs leave to whoever shows them. */
export async function withLooks(bytes: Uint8Array): Promise<Uint8Array> {
  const drawn = await withMissingLooks(bytes, await loadPdf(bytes));
  return drawn ? savePdf(drawn) : bytes;
}

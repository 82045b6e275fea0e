import { joinBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import { PDFArray, type PDFDocument, PDFName, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { digest } from "../keys/provider/digests";

/** The SHA-256 of what a page shows, its content streams as stored; "" for a page that doesn't exist. */
export async function sheetHash(document: PDFDocument, page: number): Promise<string> {
  const node = document.getPages()[page]?.node;
  if (!node) return "";
  const contents = node.lookup(PDFName.of("Contents"));
  const streams =
    contents instanceof PDFArray ? contents.asArray().map((_, index) => contents.lookup(index)) : [contents];
  const data = streams.flatMap((stream) => (stream instanceof PDFRawStream ? [stream.getContents()] : []));
  return hexText(await digest("SHA-256", joinBytes(data)));
}

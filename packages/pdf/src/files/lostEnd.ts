import { lastIndexOf, type PdfDict } from "../objects/syntax";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { joinBytes } from "../security/standard-handler/bytes";

/** Gives a file that breaks off, as downloads do, an end that names its catalogue: the renderer finds none by itself. */
export function withLostEnd(bytes: Uint8Array, trailer: PdfDict): Uint8Array {
  if (lastIndexOf(bytes, "startxref", bytes.length) >= 0) return bytes;
  const end = `\nendobj\ntrailer\n${pdfValueText(trailer)}\nstartxref\n0\n%%EOF\n`;
  return joinBytes([bytes, new TextEncoder().encode(end)]);
}

import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { loadPdf, savePdf } from "../../frame";
import { addInfo, infoDict } from "../document-properties";
import { dropPressKeys, writeDeclaredPacket } from "./declaredInfo";

/** A file that doesn't keep to a standard may not say that it does. */
export function withdrawClaims(document: PDFDocument): void {
  const info = infoDict(document) ?? addInfo(document);
  dropPressKeys(info);
  document.catalog.delete(PDFName.of("OutputIntents"));
  writeDeclaredPacket(document, info, {});
}

export async function withoutClaims(bytes: Uint8Array): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  withdrawClaims(document);
  return savePdf(document);
}

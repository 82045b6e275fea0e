import { PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** The group that a layer id names; null for any other text. */
export function layerRefOf(id: string): PDFRef | null {
  const [, number, generation] = /^(\d{1,10})R(\d{0,5})$/.exec(id) ?? [];
  return number === undefined ? null : PDFRef.of(Number(number), Number(generation));
}

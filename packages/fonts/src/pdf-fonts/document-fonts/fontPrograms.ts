import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { type FontProgram, readTrueType } from "../../programs/truetype/readTrueType";
import { readFontStream } from "./fontCache";

const MAX_TRUETYPE_BYTES = 16_777_216;

/** True when a descriptor leads to a font program that is there. */
export function holdsFontProgram(objects: PdfObjects, descriptor: PdfDict | undefined): boolean {
  const keys = ["FontFile", "FontFile2", "FontFile3"];
  return keys.some((key) => objects.dict(descriptor?.entries.get(key))?.stream !== undefined);
}

export interface TrueTypeFile {
  readonly bytes: Uint8Array;
  readonly font: FontProgram;
}

/** The TrueType program of a font descriptor. */
export function readFontFile2(objects: PdfObjects, descriptor: PdfDict | undefined): TrueTypeFile | null {
  const bytes = readFontStream(objects, descriptor?.entries.get("FontFile2"), true);
  if (!bytes || bytes.length > MAX_TRUETYPE_BYTES) return null;
  try {
    return { bytes, font: readTrueType(bytes) };
  } catch {
    return null; // a damaged program counts as none
  }
}

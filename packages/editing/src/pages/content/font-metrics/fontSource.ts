import { numberEntry, numbersEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolveStream } from "../../frame/resolvedValues";
import { streamBytesOrEmpty } from "../streams/streamBytes";
import { type CMapTables, parseCMap } from "./cmaps";

/** What every kind of font is read from. */
export interface FontSource {
  readonly document: PDFDocument;
  readonly font: PDFDict;
  readonly subtype: string;
  readonly baseFont: string;
  /** The font's own map from codes to text. */
  readonly toUnicode: CMapTables | null;
}

/** A CMap that stands in the file as a stream. */
export function embeddedCMap(document: PDFDocument, font: PDFDict, key: string): CMapTables | null {
  const stream = resolveStream(document, lookupEntry(font, key));
  return stream ? parseCMap(streamBytesOrEmpty(stream)) : null;
}

export function hasFontFile(descriptor: PDFDict | null): boolean {
  return ["FontFile", "FontFile2", "FontFile3"].some((key) => lookupEntry(descriptor ?? undefined, key) !== undefined);
}

export interface DescriptorMetrics {
  readonly ascent: number;
  readonly descent: number;
  /** The width of codes without one, in the font's own units. */
  readonly missing: number;
}

const USUAL_ASCENT = 800;
const USUAL_DESCENT = -200;
/** Some programs state heights in points, or none. Letters without a height could be neither chosen nor redacted. */
const LEAST_ASCENT = 100;
/** Fonts for formulas state how far their tallest signs reach, in em. Their letters are as high as those of others. */
const TALLEST_LETTER = 2.5;

/** How far a font reaches above and below the line; null without a descriptor. */
export function descriptorMetrics(descriptor: PDFDict | null, scale: number): DescriptorMetrics | null {
  if (!descriptor) return null;
  const box = numbersEntry(descriptor, "FontBBox", 4);
  const [, lowest = 0, , highest = USUAL_ASCENT] = box?.length === 4 ? box : [];
  const ascent = numberEntry(descriptor, "Ascent") ?? 0;
  const isInPoints = ascent > 0 && ascent < LEAST_ASCENT;
  const descent = isInPoints ? 0 : (numberEntry(descriptor, "Descent") ?? 0);
  const missing = numberEntry(descriptor, "MissingWidth") ?? 0;
  const top = scale * ([ascent, highest].find((height) => height >= LEAST_ASCENT) ?? USUAL_ASCENT);
  const bottom = scale * (descent < 0 ? descent : lowest < 0 ? lowest : USUAL_DESCENT);
  return top - bottom > TALLEST_LETTER
    ? { ascent: scale * USUAL_ASCENT, descent: scale * USUAL_DESCENT, missing }
    : { ascent: top, descent: bottom, missing };
}

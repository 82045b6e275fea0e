import { hexText } from "@quorvel/core/hexText";
import { encodeForStandardFace, standardFaceCharWidthSum } from "@quorvel/editing/content/fonts/standardFaces";
import type { EmbeddedFaceUse } from "@quorvel/editing/content/objects/text-runs/textFaces";
import type { FontInfo } from "@quorvel/editing/pages/content/font-metrics/fontInfo";
import type { PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { withoutArabicMarks } from "./characterSets";
import { lacksBlank } from "./documentFonts";

/** A face that draws a text: a standard font, a font of the document, or one that is embedded with the text. */
export type FaceUse = StandardUse | DocumentUse | EmbeddedUse;

export interface StandardUse {
  readonly kind: "standard";
  readonly face: string;
}

export interface DocumentUse {
  readonly kind: "document";
  readonly ref: PDFRef;
  readonly font: FontInfo;
}

export interface EmbeddedUse extends EmbeddedFaceUse {
  /** Draws the Latin characters that the face lacks. */
  readonly latin?: { readonly use: FaceUse; readonly takes: (character: string) => boolean };
}

export interface FaceRun {
  readonly text: string;
  readonly use: FaceUse;
}

/** A text cut into what its face draws and what the Latin one beside it does. Blanks stay with the face. */
export function faceRuns(use: FaceUse, text: string): FaceRun[] {
  const latin = use.kind === "face" ? use.latin : undefined;
  if (!latin) return [{ text, use }];
  const runs: { text: string; use: FaceUse }[] = [];
  for (const character of text) {
    const own = !/\s/.test(character) && latin.takes(character) ? latin.use : use;
    const last = runs.at(-1);
    if (last?.use === own) last.text += character;
    else runs.push({ text: character, use: own });
  }
  return runs;
}

/** 0 for a text that a document's font can't show. */
export function measureText(use: FaceUse, text: string, size: number): number {
  return faceRuns(use, text).reduce((width, run) => width + runWidth(run, size), 0);
}

function runWidth({ use, text }: FaceRun, size: number): number {
  if (use.kind === "standard") return standardFaceCharWidthSum(use.face, text, size);
  if (use.kind === "face") return (use.face.width(withoutArabicMarks(text)) * size) / 1000;
  const { font } = use;
  const words = wordsOf(use, text);
  const codes = font.codes(font.encode(words.join("")) ?? new Uint8Array());
  const width = codes.reduce((sum, { code }) => sum + font.width(code), 0);
  return (width + (words.length - 1) * BLANK_WIDTH) * size;
}

/** Between words of a font that has no blank, as a share of the size. */
export const BLANK_WIDTH = 0.25;

/** The parts of a text that a face shows one by one, with room for a blank between them. Mostly that is the whole text. */
export function wordsOf(use: FaceUse, text: string): string[] {
  return use.kind === "document" && lacksBlank(use.font) ? text.split(" ") : [text];
}

/** The hexadecimal digits that show a text in one face; none for what a document's font can't show. */
export function encodeText(use: FaceUse, text: string): string {
  if (use.kind === "face") return use.face.encode(text);
  const bytes = use.kind === "standard" ? encodeForStandardFace(use.face, text).bytes : use.font.encode(text);
  return hexText(bytes ?? []);
}

/** The font files that were fetched for the texts of a document. They are read once and go with the document. */
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { type FontProgram, readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";

/** "greek" is for Cyrillic letters and arrows as well. */
export type ScriptName = "greek" | "arabic" | "hebrew";

/** A face that text is to be written in. */
export interface EmbeddedFaceUse {
  readonly kind: "face";
  readonly face: EmbeddedFace;
  /** Where the face stands in the document; null until something is written with it. */
  readonly written: { ref: PDFRef | null };
}

interface TextFaces {
  readonly scripts: Map<ScriptName, FontProgram>;
  /** By standard font: the face for the Latin letters that its encoding lacks. */
  readonly latin: Map<string, FontProgram>;
}

const facesByDocument = new WeakMap<PDFDocument, TextFaces>();

/** With small figures, and signs such as ≥. */
const LATIN_TEXT = /^[\u0020-\u024f\u1e00-\u1eff\u2000-\u209f\u20a0-\u20bf\u2100-\u214f\u2200-\u22ff]+$/;

function facesOf(document: PDFDocument): TextFaces {
  const faces = facesByDocument.get(document) ?? { scripts: new Map(), latin: new Map() };
  facesByDocument.set(document, faces);
  return faces;
}

/** Throws for a file that is no TrueType font. */
export function setScriptFace(document: PDFDocument, script: ScriptName, file: Uint8Array): void {
  facesOf(document).scripts.set(script, readTrueType(file));
}

/** Throws for a file that is no TrueType font. */
export function setLatinFace(document: PDFDocument, standardFont: string, file: Uint8Array): void {
  facesOf(document).latin.set(standardFont, readTrueType(file));
}

export function hasScriptFace(document: PDFDocument, script: ScriptName): boolean {
  return facesOf(document).scripts.has(script);
}

export function hasLatinFace(document: PDFDocument, standardFont: string): boolean {
  return facesOf(document).latin.has(standardFont);
}

export function scriptFaceOf(document: PDFDocument, script: ScriptName): FontProgram | null {
  return facesOf(document).scripts.get(script) ?? null;
}

/** Whether a face for Latin text may serve for all of it. */
export const isLatinText = (text: string) => LATIN_TEXT.test(text);

/** The face for Latin text that a standard font can't show. Null for other text, and as long as no face was set. */
export function latinFaceFor(document: PDFDocument, standardFont: string, text: string): EmbeddedFaceUse | null {
  const program = facesOf(document).latin.get(standardFont);
  const letters = text.replace(/\s+/g, "");
  if (!program || !isLatinText(letters)) return null;
  const face = new EmbeddedFace(program, "QwLatin");
  return face.hasAll(letters) ? { kind: "face", face, written: { ref: null } } : null;
}

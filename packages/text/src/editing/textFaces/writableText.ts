import { encodeForStandardFace } from "@quorvel/editing/content/fonts/standardFaces";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { hasEastAsian, withoutBlanks } from "./characterSets";
import { type ChosenFace, chooseFace, type FaceStyle } from "./chooseFace";

export interface WritableText extends ChosenFace {
  /** As the face draws it. */
  readonly text: string;
}

/** The face for a text. For a standard one rare blanks, hyphens and joined letters become the common ones. */
export function writableText(document: PDFDocument, style: FaceStyle, text: string): WritableText {
  const chosen = chooseFace(document, style, text);
  const common = chosen.use.kind === "standard" ? withCommonSigns(text) : text;
  return common === text ? { ...chosen, text } : { ...chooseFace(document, style, common), text: common };
}

function withCommonSigns(text: string): string {
  return text
    .normalize("NFC")
    .replace(/[\t\v\f\u2000-\u200a\u202f\u205f\u3000]/g, " ")
    .replace(/[\u200b\u2060\ufeff]/g, "")
    .replace(/[\u2028\u2029]/g, "\n")
    .replace(/[\u2010\u2011\u2212]/g, "-")
    .replace(/[\ufb00-\ufb06]/g, (joined) => joined.normalize("NFKC"));
}

const MOST_NAMED = 10;

/** Why a text can't be drawn: no face has its letters, and question marks would stand in their place. */
export function missingFaceNote(document: PDFDocument, style: FaceStyle, text: string): string | null {
  const { use, text: shown } = writableText(document, style, text);
  if (use.kind !== "standard") return null;
  const { missing } = encodeForStandardFace(use.face, withoutBlanks(shown));
  if (missing.length === 0) return null;
  if (hasEastAsian(missing.join(""))) {
    return "Chinese, Japanese and Korean text cannot be set across the page here yet (no face to draw it).";
  }
  // Another face may have some of them, though not the whole text.
  const nowhere = missing.filter((letter) => letter !== text && missingFaceNote(document, style, letter) !== null);
  const named = nowhere.length > 0 ? nowhere : missing;
  return `No font here can draw ${named.slice(0, MOST_NAMED).join(", ")}${named.length > MOST_NAMED ? " and others" : ""}.`;
}

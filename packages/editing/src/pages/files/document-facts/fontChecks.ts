import { dictEntry, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isFontEmbedded } from "../../content/fonts/fontPrograms";
import { findLetterFaults, type LetterFault } from "../../content/fonts/letterFaults";
import { type StandardFontFiles, standInFace } from "../../content/fonts/standardFonts";
import { type ContentPart, pageParts, streamParts } from "../../content/rewriting/contentParts";
import { Findings } from "./checkReport";

/**
 * Finds the fonts that something drawn may use and that aren't in the file; those that forms only keep ready for typing don't
 * count. Answers whether a face stands ready for each of them.
 */
export function checkFonts(
  parts: readonly ContentPart[],
  files: StandardFontFiles | undefined,
  findings: Findings,
): boolean {
  const lists = new Set(parts.flatMap(({ resources }) => (resources && dictEntry(resources, "Font")) ?? []));
  const missing = [...lists]
    .flatMap((list) => list.keys().map((key) => list.lookup(key)))
    .filter((font): font is PDFDict => font instanceof PDFDict && !isFontEmbedded(font));
  for (const font of missing) findings.add("fonts", nameEntry(font, "BaseFont") ?? "font");
  return missing.every((font) => {
    const face = standInFace(font);
    return face && files?.[face];
  });
}

const FAULTS: Readonly<Record<LetterFault["kind"], string>> = {
  unreadable: "not readable",
  missing: "letters missing",
  width: "other widths",
  encoding: "unclear encoding",
};

/** Compares the texts with the fonts that are in the file. Answers whether the conversion can mend what differs. */
export function checkLetters(document: PDFDocument, parts: readonly ContentPart[], findings: Findings): boolean {
  const { faults, unread } = findLetterFaults(document, parts);
  for (const { font, kind } of faults) {
    findings.add("font-letters", `${nameEntry(font, "BaseFont") ?? "font"} (${FAULTS[kind]})`);
  }
  for (const part of unread) findings.add("font-letters", `${part} (not read)`);
  return unread.length === 0 && faults.every(({ kind }) => kind === "width" || kind === "encoding");
}

/** The fonts that something drawn may use and that aren't in the file. */
export function missingFonts(document: PDFDocument): string[] {
  const findings = new Findings();
  checkFonts([...pageParts(document), ...streamParts(document)], undefined, findings);
  return findings.of("fonts");
}

import { PDFDict, type PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { isFontEmbedded, type StandardFontFiles, standInStyle } from "../../content/fonts";
import { type ContentPart, pageParts, streamParts } from "../../content/rewriting";
import { dictEntry, nameEntry } from "../../frame";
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
  let areReplaceable = true;
  for (const list of lists) {
    for (const key of list.keys()) {
      const font = list.lookup(key);
      if (!(font instanceof PDFDict) || isFontEmbedded(font)) continue;
      findings.add("fonts", nameEntry(font, "BaseFont") ?? "font");
      const style = standInStyle(font);
      if (!style || !files?.[style]) areReplaceable = false;
    }
  }
  return areReplaceable;
}

/** The fonts that something drawn may use and that aren't in the file. */
export function missingFonts(document: PDFDocument): string[] {
  const findings = new Findings();
  checkFonts([...pageParts(document), ...streamParts(document)], undefined, findings);
  return findings.of("fonts");
}

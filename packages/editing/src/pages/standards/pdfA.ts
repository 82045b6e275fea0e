/*
 * Loads a PDF, mends what can be mended for PDF/A-2b or 3b, declares the part in the metadata and
 * checks the outcome before it is saved. All steps change the same document in memory, and Fixes
 * gathers the notes for people on the way. The check comes after the last change to the document,
 * and a report that doesn't pass ends in a PdfAError, so a result is returned just for files that
 * passed.
 */
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { mendLetters } from "../content/fonts/mendLetters";
import { embedStandardFonts, type StandardFontFiles } from "../content/fonts/standardFonts";
import { brokenRules, type PdfAPart } from "../files/document-facts/checkReport";
import { type PdfAReport, preflightDoc } from "../files/document-facts/preflight";
import { collectGarbage } from "../frame/collectGarbage";
import { loadPdfToChange, refuseLargeInput, savePdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { emptySignatureFields } from "../frame/signatures";
import { writeScreenIntent } from "./colour-profiles/outputIntents";
import { cleanForArchive } from "./conversion/archiveCleaning";
import { settledInfo, writeDeclaredPacket } from "./conversion/declaredInfo";
import { writeFileIdentifier } from "./conversion/fileIdentifier";
import { setHeaderVersion } from "./conversion/fileVersion";
import { Fixes } from "./conversion/fixes";
import { settlePages } from "./conversion/readablePages";
import { describedBy, xmpElement } from "./document-properties/xmp";

export interface PdfAOptions {
  readonly part: PdfAPart;
  readonly allowSigned?: boolean;
  /** Put into the file where it lacks a standard font. */
  readonly fonts?: StandardFontFiles;
  /**
   * The time of the call if left out. Tests give a fixed one.
   */
  readonly now?: Date;
}

export interface PdfAResult {
  readonly bytes: Uint8Array;
  readonly part: PdfAPart;
  /** What was mended, for people. */
  readonly fixed: readonly string[];
  readonly report: PdfAReport;
}

/** Why a file can't be made one for keeping: what can't be mended without changing how it looks. */
export class PdfAError extends Error {
  override readonly name = "PdfAError";
  /** One for each broken rule. */
  readonly reasons: readonly string[];

  constructor(readonly report: PdfAReport) {
    const reasons = brokenRules(report.rules);
    super(`This file cannot be made PDF/A-${report.part}: ${reasons.join("; ")}`);
    this.reasons = reasons;
  }
}

/** Makes a file that will look the same for good, or refuses: what it gives passes its own check. */
export async function toPdfA(bytes: Uint8Array, options: PdfAOptions): Promise<PdfAResult> {
  const { part, allowSigned, fonts, now = new Date() } = options;
  // Callers without type checks can pass anything, so the part is tested here, before the file is
  // loaded.
  if (part !== "2b" && part !== "3b") throw new PagesError("range", "PDF/A part must be 2b or 3b.");
  refuseLargeInput(bytes);
  const document = await loadPdfToChange(bytes, allowSigned);
  emptySignatureFields(document);
  settlePages(document);
  const fixes = new Fixes();
  cleanForArchive(document, part, fixes);
  // Has to come before mendLetters, which is told which fonts were newly embedded.
  const embedded = embedStandardFonts(document, fonts);
  fixes.note("Fonts embedded", embedded.length);
  fixes.note("Letters fitted to their fonts", mendLetters(document, new Set(embedded)));
  collectGarbage(document);
  declare(document, part, now);
  writeScreenIntent(document);
  // Takes the bytes as they came in, not the changed document alone.
  writeFileIdentifier(document, bytes);
  const report = preflightDoc(document, part);
  if (!report.pass) throw new PdfAError(report);
  const result = await savePdf(document);
  // Changes the saved bytes in place, so it has to follow savePdf.
  setHeaderVersion(result, "1.7");
  return { bytes: result, part, fixed: fixes.list(), report };
}

function declare(document: PDFDocument, part: PdfAPart, now: Date): void {
  const info = settledInfo(document, now);
  info.delete(PDFName.of("Trapped"));
  // The first character of the part is its number, so "2b" gives 2. The level can be a fixed B
  // because toPdfA lets no other parts through.
  const claim = xmpElement("pdfaid:part", part[0]) + xmpElement("pdfaid:conformance", "B");
  writeDeclaredPacket(document, info, { first: describedBy(["pdfaid"], "", [claim]) });
}

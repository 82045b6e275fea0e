import { newId } from "@quorvel/annotations/model/markupRecord";
import { type PDFDict, type PDFDocument, PDFName, savePdfAsIs as savePlainPdf } from "@quorvel/pdf/library/pdfLibrary";
import { embedStandardFonts, type StandardFontFiles } from "../content/fonts";
import { brokenRules } from "../files/document-facts/checkReport";
import {
  collectGarbage,
  dictEntry,
  literalString,
  loadPdfToChange,
  PagesError,
  refuseLargeInput,
  savePdf,
  textEntry,
  textString,
} from "../frame";
import { layerGroups } from "../layers/groupLists";
import { flattenLayersIn } from "../layers/layerEdits";
import { dropInkProfiles, type InkConverter, scanRgbColours } from "./cmykColours";
import { cmykProfileInfo, makeCmm, writePressIntent } from "./colour-profiles";
import { cleanForArchive } from "./conversion/archiveCleaning";
import { settledInfo, withdrawClaims, writeDeclaredPacket } from "./conversion/declaredInfo";
import { writeFileIdentifier } from "./conversion/fileIdentifier";
import { headerVersion, setHeaderVersion } from "./conversion/fileVersion";
import { Fixes } from "./conversion/fixes";
import { settleActions } from "./conversion/pressActions";
import { unwrapOpenTypeFonts } from "./conversion/pressFonts";
import { dropOpaqueGroups, removeMultimedia, settlePageBoxes, tagScreenColours } from "./conversion/pressPages";
import { settlePages } from "./conversion/readablePages";
import { describedBy, xmpElement } from "./document-properties";
import { checkPdfX, type PdfXCheck, type PdfXReport, preflightXDoc } from "./pdfXChecks";
import { blockedRule, reportOf, unknownStandard } from "./pdfXChecks/preflightX";
import { isInkOnly, isPdfXPart, multimediaKinds, type PdfXPart, PRESS_STANDARDS, standardName } from "./pdfXStandards";
import { findTransparency } from "./transparency";

export interface PdfXOptions {
  readonly part: PdfXPart;
  /** Of the press. Standards that know inks alone can't do without it. */
  readonly profile?: Uint8Array;
  /** Put into the file where it lacks a standard font. */
  readonly fonts?: StandardFontFiles;
  readonly allowSigned?: boolean;
  readonly now?: Date;
}

export interface PdfXResult {
  readonly bytes: Uint8Array;
  readonly part: PdfXPart;
  /** What was mended, for people. */
  readonly fixed: readonly string[];
  readonly report: PdfXReport;
  /** Of the finished file, where there are rules for it. One that breaks them doesn't say that it keeps to the standard. */
  readonly check?: PdfXCheck;
}

/** Why a file can't be made one for the press: what can't be mended without changing how it looks. */
export class PdfXError extends Error {
  override readonly name = "PdfXError";
  /** One for each broken rule. */
  readonly reasons: readonly string[];

  constructor(readonly report: PdfXReport) {
    const reasons = brokenRules(report.rules.filter(({ fixable }) => !fixable));
    super(`This file cannot be made ${standardName(report.part)}: ${reasons.join("; ")}`);
    this.reasons = reasons;
  }
}

/** One text for each rule that a converted file still breaks. */
export function brokenPressRules({ check, report }: Pick<PdfXResult, "check" | "report">): string[] {
  const found = check?.rules.filter(({ pass }) => !pass) ?? [];
  return found.length > 0
    ? found.map(({ label, detail }) => `${label}: ${detail.join(", ")}`)
    : brokenRules(report.rules);
}

/** Makes a file for a printer or for other engineers, or refuses. */
export async function toPdfX(bytes: Uint8Array, options: PdfXOptions): Promise<PdfXResult> {
  const { part, allowSigned, fonts, now = new Date() } = options;
  const profile = checkedProfile(bytes, options);
  const converter = isInkOnly(part) && profile ? makeCmm(profile) : null;
  const document = await loadPdfToChange(bytes, allowSigned);
  settlePages(document);
  const fixes = new Fixes();
  if (isInkOnly(part)) flattenForPress(document, fixes);
  if (part !== "e1") settleActions(document, fixes);
  cleanForArchive(document, "2b", fixes);
  fixes.note("Fonts embedded", embedStandardFonts(document, fonts).length);
  removeMultimedia(document, multimediaKinds(part), fixes);
  const blocked = part === "e1" ? [] : settleColours(document, converter, fixes);
  if (part !== "e1") writePressIntent(document, profile);
  if (isInkOnly(part)) settleForInks(document, part);
  collectGarbage(document);
  declare(document, part, now, fixes);
  writeFileIdentifier(document, bytes);
  const report = reportWith(preflightXDoc(document, part, fonts), blocked);
  if (!report.pass) throw new PdfXError(report);
  const result = await saved(document, part);
  const check = part === "e1" ? undefined : await checkPdfX(result, part);
  const outcome = { part, ...(check && { check }) };
  if (report.clean && check?.pass !== false) {
    fixes.note(`Declared ${standardName(part)}`);
    return { ...outcome, bytes: result, fixed: fixes.list(), report };
  }
  withdrawClaims(document);
  const unclaimed = await saved(document, part);
  return { ...outcome, bytes: unclaimed, fixed: fixes.list(), report: { ...report, pass: false } };
}

/** Presses that know no layers would print the hidden ones, too. */
function flattenForPress(document: PDFDocument, fixes: Fixes): void {
  const properties = dictEntry(document.catalog, "OCProperties");
  const layers = properties ? layerGroups(properties).length : 0;
  const hidden = flattenLayersIn(document);
  fixes.note("Layers made part of the pages", layers - hidden);
  fixes.note("Hidden layers removed", hidden);
}

function settleForInks(document: PDFDocument, part: PdfXPart): void {
  collectGarbage(document); // nothing shows through what isn't drawn
  if (findTransparency(document, false).length === 0) dropOpaqueGroups(document);
  if (part === "x1a") dropInkProfiles(document);
  unwrapOpenTypeFonts(document);
}

function checkedProfile(bytes: Uint8Array, { part, profile }: PdfXOptions): Uint8Array | null {
  if (!isPdfXPart(part)) throw unknownStandard();
  refuseLargeInput(bytes);
  if (part === "e1") return null;
  if (isInkOnly(part) && !profile) throw new PagesError("range", "PDF/X-1a and X-3 need the CMYK press profile.");
  if (profile && !cmykProfileInfo(profile)) {
    throw new PagesError("range", "The output profile is not a CMYK printer profile.");
  }
  return profile ?? null;
}

/** Gives the colours that couldn't be turned into inks. */
function settleColours(document: PDFDocument, converter: InkConverter | null, fixes: Fixes): readonly string[] {
  settlePageBoxes(document, fixes);
  if (!converter) {
    tagScreenColours(document);
    return [];
  }
  const { rgb, blocked } = scanRgbColours(document, converter);
  fixes.note("RGB converted to CMYK", rgb.length);
  return blocked;
}

function reportWith(report: PdfXReport, blocked: readonly string[]): PdfXReport {
  if (blocked.length === 0) return report;
  const others = report.rules.filter(({ id }) => id !== "rgb-blocked");
  return reportOf(report.part, [...others, blockedRule(blocked)], report.notes);
}

async function saved(document: PDFDocument, part: PdfXPart): Promise<Uint8Array> {
  if (!isInkOnly(part)) {
    const packed = await savePdf(document);
    setHeaderVersion(packed, "1.6");
    return packed;
  }
  const bytes = await savePlainPdf(document);
  // Both standards are of 2001 and 2002, when there was nothing newer.
  if ((headerVersion(bytes) ?? "") > "1.3") setHeaderVersion(bytes, "1.3");
  return bytes;
}

function declare(document: PDFDocument, part: PdfXPart, now: Date, fixes: Fixes): void {
  const info = settledInfo(document, now, part !== "e1");
  if (part !== "e1") declareInInfo(info, part, fixes);
  const identifiers = [
    xmpElement("xmpMM:DocumentID", `uuid:${newId()}`),
    xmpElement("xmpMM:InstanceID", `uuid:${newId()}`),
    xmpElement("xmpMM:VersionID", "1"),
    xmpElement("xmpMM:RenditionClass", "default"),
  ];
  writeDeclaredPacket(document, info, {
    first: claimOf(part),
    last: describedBy(["xmpMM"], "", [identifiers.join("")]),
    ...(part !== "e1" && { trapped: false }),
  });
}

function declareInInfo(info: PDFDict, part: Exclude<PdfXPart, "e1">, fixes: Fixes): void {
  if (!textEntry(info, "Title")) {
    info.set(PDFName.of("Title"), textString("Untitled"));
    fixes.note("Title set");
  }
  const { version, conformance } = PRESS_STANDARDS[part];
  if (!textEntry(info, "Creator")) info.set(PDFName.of("Creator"), textString("Quorvel"));
  info.set(PDFName.of("GTS_PDFXVersion"), literalString(version));
  if (conformance) info.set(PDFName.of("GTS_PDFXConformance"), literalString(conformance));
  info.set(PDFName.of("Trapped"), PDFName.of("False"));
}

function claimOf(part: PdfXPart): string {
  if (part === "x4") return describedBy(["pdfxid"], "", [xmpElement("pdfxid:GTS_PDFXVersion", "PDF/X-4")]);
  return part === "e1" ? describedBy(["pdfe"], "", [xmpElement("pdfe:ISO_PDFEVersion", "PDF/E-1")]) : "";
}

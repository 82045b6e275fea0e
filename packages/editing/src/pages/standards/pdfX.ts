import { newId } from "@quorvel/annotations/model/markupRecord";
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  savePdfAsIs as savePlainPdf,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { embedStandardFonts, type StandardFontFiles } from "../content/fonts/standardFonts";
import { plainColoursOf } from "../content/pictures/plainColours";
import { forEachObject } from "../content/streams/dictionaryWalk";
import { brokenRules } from "../files/document-facts/checkReport";
import { collectGarbage } from "../frame/collectGarbage";
import { literalString, textEntry } from "../frame/dictionaryEntries";
import { loadPdfToChange, refuseLargeInput, savePdf } from "../frame/loadAndSavePdf";
import { PagesError } from "../frame/pagesError";
import { emptySignatureFields } from "../frame/signatures";
import { layerGroups } from "../layers/groupLists";
import { flattenLayersIn } from "../layers/layerEdits";
import { scanRgbColours } from "./cmykColours/scanRgbColours";
import { writePressIntent } from "./colour-profiles/outputIntents";
import { cmykProfileInfo, makeCmm } from "./colour-profiles/pressProfile";
import { cleanForArchive } from "./conversion/archiveCleaning";
import { settledInfo, withdrawClaims, writeDeclaredPacket } from "./conversion/declaredInfo";
import { writeFileIdentifier } from "./conversion/fileIdentifier";
import { headerVersion, setHeaderVersion } from "./conversion/fileVersion";
import { Fixes } from "./conversion/fixes";
import { settleActions } from "./conversion/pressActions";
import { unwrapOpenTypeFonts } from "./conversion/pressFonts";
import { dropOpaqueGroups, removeMultimedia, settlePageBoxes, tagScreenColours } from "./conversion/pressPages";
import { settlePages } from "./conversion/readablePages";
import { describedBy, xmpElement } from "./document-properties/xmp";
import { checkPdfX, type PdfXCheck } from "./pdfXChecks/checkPdfX";
import { blockedRule, type PdfXReport, preflightXDoc, reportOf, unknownStandard } from "./pdfXChecks/preflightX";
import {
  ENGINEERING_CLAIM,
  isInkOnly,
  isPdfXPart,
  multimediaKinds,
  type PdfXPart,
  PRESS_CLAIM,
  PRESS_STANDARDS,
  type PressPart,
  standardName,
} from "./pdfXStandards";
import { findTransparency } from "./transparency";

const PLAIN = { gray: PDFName.of("DeviceGray"), cmyk: PDFName.of("DeviceCMYK") } as const;
const DEFAULTS = ["DefaultGray", "DefaultCMYK"].map((key) => PDFName.of(key));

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

/** Makes a file for a printer or for other engineers, or refuses. */
export async function toPdfX(bytes: Uint8Array, options: PdfXOptions): Promise<PdfXResult> {
  const { part, allowSigned, fonts, now = new Date() } = options;
  const profile = checkedProfile(bytes, options);
  const document = await loadPdfToChange(bytes, allowSigned);
  emptySignatureFields(document);
  settlePages(document);
  const fixes = new Fixes();
  if (isInkOnly(part)) flattenForPress(document, fixes);
  if (part !== "e1") settleActions(document, fixes);
  cleanForArchive(document, "2b", fixes);
  fixes.note("Fonts embedded", embedStandardFonts(document, fonts).length);
  removeMultimedia(document, multimediaKinds(part), fixes);
  const blocked = part === "e1" ? [] : settleForPress(document, part, profile, fixes);
  collectGarbage(document);
  declare(document, part, now, fixes);
  writeFileIdentifier(document, bytes);
  const report = reportWith(preflightXDoc(document, part, fonts), blocked);
  if (!report.pass) throw new PdfXError(report);
  return finished(document, report, fixes);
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

/** Presses that know no layers would print the hidden ones, too. */
function flattenForPress(document: PDFDocument, fixes: Fixes): void {
  const properties = dictEntry(document.catalog, "OCProperties");
  const layers = properties ? layerGroups(properties).length : 0;
  const hidden = flattenLayersIn(document);
  fixes.note("Layers made part of the pages", layers - hidden);
  fixes.note("Hidden layers removed", hidden);
}

/** Gives the colours that couldn't be turned into inks. */
function settleForPress(
  document: PDFDocument,
  part: PressPart,
  profile: Uint8Array | null,
  fixes: Fixes,
): readonly string[] {
  settlePageBoxes(document, fixes);
  writePressIntent(document, profile);
  if (!isInkOnly(part) || !profile) {
    tagScreenColours(document);
    return [];
  }
  const { rgb, blocked } = scanRgbColours(document, makeCmm(profile));
  fixes.note("RGB converted to CMYK", rgb.length);
  collectGarbage(document); // nothing shows through what isn't drawn
  if (findTransparency(document, false).length === 0) dropOpaqueGroups(document);
  if (part === "x1a") dropInkProfiles(document);
  unwrapOpenTypeFonts(document);
  return blocked;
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

function declareInInfo(info: PDFDict, part: PressPart, fixes: Fixes): void {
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

/** What the packet says; the older standards are named in the plain entries alone. */
function claimOf(part: PdfXPart): string {
  if (part === "x4") return describedBy(["pdfxid"], "", [xmpElement(PRESS_CLAIM, standardName(part))]);
  return part === "e1" ? describedBy(["pdfe"], "", [xmpElement(ENGINEERING_CLAIM, standardName(part))]) : "";
}

/** The conversion knows best which colours it could not turn into inks. */
function reportWith(report: PdfXReport, blocked: readonly string[]): PdfXReport {
  if (blocked.length === 0) return report;
  const others = report.rules.filter(({ id }) => id !== "rgb-blocked");
  return reportOf(report.part, [...others, blockedRule(blocked)], report.notes);
}

/** A file that doesn't pass the check of finished files is given as well, but says nothing of the standard. */
async function finished(document: PDFDocument, report: PdfXReport, fixes: Fixes): Promise<PdfXResult> {
  const { part } = report;
  const bytes = await saved(document, part);
  const check = part === "e1" ? undefined : await checkPdfX(bytes, part);
  const outcome = { part, ...(check && { check }) };
  if (report.clean && check?.pass !== false) {
    fixes.note(`Declared ${standardName(part)}`);
    return { ...outcome, bytes, fixed: fixes.list(), report };
  }
  withdrawClaims(document);
  const unclaimed = await saved(document, part);
  return { ...outcome, bytes: unclaimed, fixed: fixes.list(), report: { ...report, pass: false } };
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

/** Presses that know no profiles take inks and grey as the numbers they are. */
function dropInkProfiles(document: PDFDocument): void {
  forEachObject(document, (value) => {
    if (value instanceof PDFArray) {
      for (let index = 0; index < value.size(); index++) {
        const plain = plainInks(document, value.get(index));
        if (plain) value.set(index, plain);
      }
      return;
    }
    const dict = value instanceof PDFDict ? value : value.dict;
    for (const [key, entry] of dict.entries()) {
      const plain = plainInks(document, entry);
      if (plain && DEFAULTS.includes(key)) dict.delete(key);
      else if (plain) dict.set(key, plain);
    }
  });
}

/** Null for all but colour spaces of grey or inks that come with a measure. */
function plainInks({ context }: PDFDocument, value: Parameters<typeof plainColoursOf>[1]): PDFName | null {
  const space = context.lookup(value);
  if (!(space instanceof PDFArray) || space.size() !== 2) return null;
  const colours = plainColoursOf(context, space);
  return colours === "gray" || colours === "cmyk" ? PLAIN[colours] : null;
}

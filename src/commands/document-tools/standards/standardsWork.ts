/*
 * Converts PDF files to archive and press standards, or checks them, by the name of the work. The
 * name picks a function from a table, and object references in its result are then told with their
 * places in the file. Conversions draw missing looks first, and two of the checks use the same
 * drawing to tell whether a failed appearance rule can be mended. A conversion refused for a known
 * reason comes back as a result; other errors are thrown on.
 */
import type { StandardFontFiles } from "@quorvel/editing/pages/content/fonts/standardFonts";
import type { CheckRule, PdfAPart } from "@quorvel/editing/pages/files/document-facts/checkReport";
import { type PdfAReport, preflight } from "@quorvel/editing/pages/files/document-facts/preflight";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { pageLabels } from "@quorvel/editing/pages/sequence/labelTexts";
import { readLabelRanges } from "@quorvel/editing/pages/sequence/pageLabels";
import { placedObjects } from "@quorvel/editing/pages/standards/objectPlaces";
import { PdfAError, type PdfAOptions, type PdfAResult, toPdfA } from "@quorvel/editing/pages/standards/pdfA";
import { PdfXError, type PdfXOptions, type PdfXResult, toPdfX } from "@quorvel/editing/pages/standards/pdfX";
import { checkPdfX, type PdfXCheck } from "@quorvel/editing/pages/standards/pdfXChecks/checkPdfX";
import { type PdfXReport, preflightX, reportOf } from "@quorvel/editing/pages/standards/pdfXChecks/preflightX";
import type { PdfXPart, PressPart } from "@quorvel/editing/pages/standards/pdfXStandards";
import { type PrintReport, printCheck } from "@quorvel/editing/pages/standards/printCheck/printCheck";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { withLooks } from "../steps/withLooks";

interface Refused<Report> {
  readonly reasons: readonly string[];
  readonly report: Report;
}

/** What can be asked for of a file, with what it takes beside the file. */
export interface StandardsWork {
  toPdfA(options: PdfAOptions): PdfAResult | Refused<PdfAReport>;
  toPdfX(options: PdfXOptions): PdfXResult | Refused<PdfXReport>;
  checkPdfA(options: { readonly part: PdfAPart; readonly fonts: StandardFontFiles }): PdfAReport;
  checkPdfX(options: { readonly part: PdfXPart; readonly fonts: StandardFontFiles }): PdfXReport;
  checkPress(options: { readonly part: PressPart }): PdfXCheck;
  checkPrint(options: Record<never, never>): PrintReport;
}

/**
 * Options typed as never let functions with different options share one table. The match of name
 * and options is kept by the signature of doStandardsWork instead.
 */
const work: { readonly [Name in keyof StandardsWork]: (bytes: Uint8Array, options: never) => Promise<unknown> } = {
  // The catch covers the conversion alone: an error from drawing the looks passes by it and
  // rejects.
  toPdfA: async (bytes, options: PdfAOptions) => toPdfA(await withLooks(bytes), options).catch(refusal),
  toPdfX: async (bytes, options: PdfXOptions) => toPdfX(await withLooks(bytes), options).catch(refusal),
  checkPdfA: async (bytes, { part, fonts }: Parameters<StandardsWork["checkPdfA"]>[0]) => {
    const report = await preflight(bytes, part, { fonts });
    return { ...report, rules: await withMendableLooks(report.rules, bytes) };
  },
  checkPdfX: async (bytes, { part, fonts }: Parameters<StandardsWork["checkPdfX"]>[0]) => {
    const { rules, notes } = await preflightX(bytes, part, fonts);
    // The report is put together after fixable has been set, so it is made from the changed rules.
    return reportOf(part, await withMendableLooks(rules, bytes), notes);
  },
  checkPress: (bytes, { part }: Parameters<StandardsWork["checkPress"]>[0]) => checkPdfX(bytes, part),
  checkPrint: (bytes) => printCheck(bytes),
};

const LOOKS = "annot-appearance";

/** The conversions draw markups and fields first that the file leaves to whoever shows them. */
async function withMendableLooks(rules: readonly CheckRule[], bytes: Uint8Array): Promise<readonly CheckRule[]> {
  // Unless the appearance rule is there and failed, the rules go back untouched, which spares a
  // drawing and a second check.
  if (rules.every(({ id, pass }) => id !== LOOKS || pass)) return rules;
  // The part is "2b" whatever was asked for, as only the appearance rule is read from this second
  // report. If that rule is absent there, fixable becomes false.
  const drawn = await preflight(await withLooks(bytes), "2b");
  const fixable = drawn.rules.some(({ id, pass }) => id === LOOKS && pass);
  return rules.map((rule) => (rule.id === LOOKS ? { ...rule, fixable } : rule));
}

function refusal(error: unknown): Refused<unknown> {
  if (error instanceof PdfAError || error instanceof PdfXError) return { reasons: error.reasons, report: error.report };
  throw error;
}

export async function doStandardsWork<Name extends keyof StandardsWork>(
  name: Name,
  bytes: Uint8Array,
  options: Parameters<StandardsWork[Name]>[0],
): Promise<ReturnType<StandardsWork[Name]>> {
  const result = await work[name](bytes, options as never);
  // A conversion's report is looked up in the file it made, since object numbers belong to one
  // file. Checks and refusals bring no bytes, so the file that came in is used.
  return (await withPlaces(result, (result as { readonly bytes?: Uint8Array }).bytes ?? bytes)) as never;
}

/** Says beside each object that a report names where people find it. */
async function withPlaces(result: unknown, bytes: Uint8Array): Promise<unknown> {
  // Looks for a string that begins like "12 0 R" before the file is loaded at all. Bytes are
  // nulled so that a whole file isn't written out as text.
  if (!/"\d+ \d+ R\b/.test(JSON.stringify({ ...(result as object), bytes: null }))) return result;
  // Places are an extra: when the file can't be loaded, the result goes out without them.
  const document = await loadPdf(bytes).catch(() => null);
  if (!document) return result;
  const placed = placedObjects(document, sheetNames(document));
  const told = (value: unknown): unknown => {
    // A list made up of strings goes to the lookup as a whole, and other lists are walked item by
    // item. A lone string outside a list stays as it is.
    if (Array.isArray(value)) return value.every((item) => typeof item === "string") ? placed(value) : value.map(told);
    // Byte arrays must go through untouched, as the line below would turn them into plain objects
    // keyed by index.
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([key, entry]) => [key, told(entry)]));
  };
  return told(result);
}

function sheetNames(document: PDFDocument): string[] {
  const labels = pageLabels(document.getPageCount(), readLabelRanges(document));
  // On the third page the label "3" gives "page 3", while "A-101" gives "sheet A-101".
  return labels.map((label, page) => (label === `${page + 1}` ? `page ${label}` : `sheet ${label}`));
}

/*
 * Judges a file against the PDF/A rules and gives a report with one line for each rule that
 * applies to the chosen part. The single checks don't return verdicts: they add what they find to
 * one shared collection under a rule's id, and the report is built from that at the end, where a
 * rule without findings passes. A check that can't read something therefore has to add a finding,
 * or the rule would pass unseen. An encrypted file skips the checks and gets a report that fails
 * on that alone.
 */
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import type { StandardFontFiles } from "../../content/fonts/standardFonts";
import { findSpotSpaces, undescribedSpots } from "../../content/pictures/spotColours";
import { pageParts, streamParts } from "../../content/rewriting/contentParts";
import { loadPdf, MAX_CHECK_BYTES, refuseLargeInput } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { pageTreeFaults } from "../../frame/pageTree";
import { type CheckRule, Findings, type PdfAPart } from "./checkReport";
import { checkContent } from "./contentChecks";
import { checkDocument } from "./documentChecks";
import { checkFonts, checkLetters } from "./fontChecks";
import { ObjectChecks } from "./objectChecks";

export interface PdfAReport {
  readonly part: PdfAPart;
  readonly pass: boolean;
  readonly rules: readonly CheckRule[];
}

export interface PreflightOptions {
  /** The faces that a conversion could put into the file. */
  readonly fonts?: StandardFontFiles;
}

/**
 * What is fixed about a rule; the report adds the objects and whether it passed.
 */
interface Rule {
  readonly id: string;
  readonly label: string;
  readonly fixable: boolean;
  /** For this part alone. */
  readonly part?: PdfAPart;
}

/**
 * The order here is the order in the report. The ids have to match those the checks use, since
 * findings under an unknown id would never show up. "attachments" stands twice, once for each
 * part, and the filter in reportOf leaves one of them.
 */
const RULES: readonly Rule[] = [
  { id: "encryption", label: "Not encrypted", fixable: false },
  { id: "pages", label: "Every page can be read", fixable: false },
  { id: "file-id", label: "File identifier present", fixable: true },
  { id: "metadata", label: "XMP metadata declares the PDF/A part", fixable: true },
  { id: "output-intent", label: "Output intent with an embedded ICC profile", fixable: true },
  { id: "fonts", label: "Every font embedded", fixable: true },
  { id: "font-letters", label: "Letters as the embedded fonts have them", fixable: true },
  { id: "actions", label: "No JavaScript, launch or other forbidden actions", fixable: true },
  { id: "annot-types", label: "Markup types allowed by PDF/A", fixable: false },
  { id: "annot-flags", label: "Markups print and are not hidden", fixable: true },
  { id: "annot-appearance", label: "Every markup has an appearance", fixable: false },
  { id: "attachments", label: "No attachments (PDF/A-2b)", fixable: false, part: "2b" },
  { id: "attachments", label: "Attachments described (relationship and type)", fixable: true, part: "3b" },
  { id: "forms", label: "No XFA forms or NeedAppearances", fixable: true },
  { id: "images", label: "Images without interpolation, alternates or OPI", fixable: true },
  { id: "streams", label: "No external, LZW or PostScript streams", fixable: false },
  { id: "colour", label: "No CMYK colour without a CMYK output intent", fixable: false },
  { id: "spots", label: "Spot colours described", fixable: true },
  { id: "transfer", label: "No transfer functions", fixable: true },
  { id: "layers", label: "Layer configurations named", fixable: true },
];

/** The rules that look at every object of a file. */
const OBJECT_RULES = [
  ...["actions", "annot-types", "annot-flags", "annot-appearance"],
  ...["attachments", "images", "streams", "colour", "transfer"],
];

/** Checks a file against the rules for files that are kept. */
export async function preflight(
  bytes: Uint8Array,
  part: PdfAPart = "2b",
  options: PreflightOptions = {},
): Promise<PdfAReport> {
  // Comes before loading, so that a file above the limit costs no parsing.
  refuseLargeInput(bytes, MAX_CHECK_BYTES);
  const document = await loadUnlocked(bytes);
  if (document) return preflightDoc(document, part, options);
  const findings = new Findings();
  // With this single finding the report fails as a whole, while the other rules, which weren't
  // checked, have no findings.
  findings.add("encryption", "trailer /Encrypt");
  return reportOf(findings, part);
}

/** Null for an encrypted file, on which every check has its own report. */
export async function loadUnlocked(bytes: Uint8Array): Promise<PDFDocument | null> {
  try {
    return await loadPdf(bytes);
  } catch (error) {
    // Other failures, such as a damaged file, go on to the caller, because null would have them
    // reported as encryption.
    if (error instanceof PagesError && error.code === "encrypted") return null;
    throw error;
  }
}

export function preflightDoc(document: PDFDocument, part: PdfAPart, { fonts }: PreflightOptions = {}): PdfAReport {
  const findings = new Findings();
  // Has to come first: the checks of objects and of content both need to know whether inks are
  // allowed.
  const { hasInks } = checkDocument(document, part, findings);
  const objects = new ObjectChecks(document, { part, hasInks }, findings);
  // Objects that weren't seen might break any of these rules, so all nine fail rather than pass on
  // half a look.
  if (!objects.run()) for (const rule of OBJECT_RULES) findings.add(rule, "objects that were not read");
  // This order decides how the checks use up limits: forms and patterns are read before pages,
  // both for the bytes that checkContent may read in total and for the ten names a rule keeps.
  const parts = [...streamParts(document), ...pageParts(document)];
  checkPages(document, findings);
  for (const space of findSpotSpaces(document)) {
    for (const name of undescribedSpots(space)) findings.add("spots", name);
  }
  // These two checks add findings and also answer whether a conversion could mend them, which
  // depends on the fonts at hand.
  const fixable = {
    fonts: checkFonts(parts, fonts, findings),
    "font-letters": checkLetters(document, parts, findings),
  };
  checkContent(document, parts, { hasInks }, findings);
  return reportOf(findings, part, fixable);
}

function checkPages(document: PDFDocument, findings: Findings): void {
  const { lost } = pageTreeFaults(document);
  if (lost > 0) findings.add("pages", `${lost} unreadable`);
}

/** Whether the rules on fonts can be met depends on the fonts. */
type FixableFonts = Readonly<Record<string, boolean>>;

function reportOf(findings: Findings, part: PdfAPart, fixableFonts: FixableFonts = {}): PdfAReport {
  const rules = RULES.filter((rule) => !rule.part || rule.part === part).map(({ id, label, fixable }) => {
    const objects = findings.of(id);
    // An answer of false from the font checks overrides the true in the table, because ?? falls
    // back just for a missing value. Rules without such an answer keep the table's.
    return { id, label, pass: objects.length === 0, objects, fixable: fixableFonts[id] ?? fixable };
  });
  return { part, pass: rules.every(({ pass }) => pass), rules };
}

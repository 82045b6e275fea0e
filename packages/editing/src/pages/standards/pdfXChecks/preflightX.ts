/*
 * Judges before a conversion whether a file can be brought to a printing or exchange standard.
 * preflightX guards the input and loads it, preflightXDoc gathers the rules, and reportOf draws
 * the verdict from them. Several rules are carried over from one archive preflight, the rest are
 * found here, and the chosen standard decides which of them apply. Each rule says whether its
 * fault is fixable, so a file can fail rules and still pass as convertible.
 */
import { dictEntry, dictsEntry, entryOf, nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFDict, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import type { StandardFontFiles } from "../../content/fonts/standardFonts";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import type { CheckRule } from "../../files/document-facts/checkReport";
import { loadUnlocked, type PdfAReport, preflightDoc } from "../../files/document-facts/preflight";
import { textEntry } from "../../frame/dictionaryEntries";
import { MAX_CHECK_BYTES, refuseLargeInput } from "../../frame/loadAndSavePdf";
import { PagesError } from "../../frame/pagesError";
import { layerGroups } from "../../layers/groupLists";
import { scanRgbColours } from "../cmykColours/scanRgbColours";
import { packetValue } from "../document-properties/xmp";
import { holds, inheritedBox, ownBox } from "../pageBoxes";
import {
  ENGINEERING_CLAIM,
  isInkOnly,
  isPdfXPart,
  multimediaKinds,
  type PdfXPart,
  PRESS_CLAIM,
  type PressPart,
  standardName,
} from "../pdfXStandards";
import { findTransparency } from "../transparency";
import { infoFaults } from "./infoFaults";

export interface PdfXReport {
  readonly part: PdfXPart;
  /** Whether a conversion can mend whatever is wrong. */
  readonly pass: boolean;
  /** Whether nothing is wrong. */
  readonly clean: boolean;
  readonly rules: readonly CheckRule[];
  /** Sentences for the user. */
  readonly notes: readonly string[];
}

/**
 * Cuts only the objects listed for a rule; whether it passes is settled on the full list.
 */
const MAX_NAMED = 10;

/** Checks a file against a standard for printing or exchange, before it is converted. */
export async function preflightX(bytes: Uint8Array, part: PdfXPart, fonts?: StandardFontFiles): Promise<PdfXReport> {
  // The type doesn't bind callers at run time, so an unknown standard is turned away before any
  // costly work.
  if (!isPdfXPart(part)) throw unknownStandard();
  refuseLargeInput(bytes, MAX_CHECK_BYTES);
  const document = await loadUnlocked(bytes);
  if (document) return preflightXDoc(document, part, fonts);
  // An encrypted file can't be looked into, so this one unfixable rule is the whole report.
  return { part, pass: false, clean: false, rules: [encryptionRule(["trailer /Encrypt"])], notes: [] };
}

/**
 * A function, so that each throw has an error with its own stack.
 */
export const unknownStandard = () => new PagesError("range", "The standard must be PDF/X-1a, X-3, X-4 or PDF/E-1.");

/**
 * For callers that hold a loaded document already. It counts as not encrypted, hence the empty
 * list for that rule.
 */
export function preflightXDoc(document: PDFDocument, part: PdfXPart, fonts?: StandardFontFiles): PdfXReport {
  const archive = preflightDoc(document, "2b", { fonts });
  const rules = [
    encryptionRule([]),
    taken(archive, "fonts", "Every font embedded"),
    taken(archive, "actions", "No JavaScript, launch or other forbidden actions"),
    multimediaRule(document, part),
    taken(archive, "annot-appearance", "Every markup has an appearance"),
    taken(archive, "streams", "No external, LZW or PostScript streams"),
    taken(archive, "file-id", "File identifier present"),
    ...metadataRule(document, part),
    ...(isInkOnly(part) ? inkRules(document, part) : []),
    ...(part === "e1" ? [] : pressRules(document, part)),
  ];
  return reportOf(part, rules, NOTES[part]);
}

/**
 * With no broken rules the test over them holds for the empty list, so a clean report also passes.
 * Broken RGB alone gives pass true and clean false; broken transparency beside it, which isn't
 * fixable, turns pass false.
 */
export function reportOf(part: PdfXPart, rules: readonly CheckRule[], notes: readonly string[]): PdfXReport {
  const broken = rules.filter(({ pass }) => !pass);
  return { part, pass: broken.every(({ fixable }) => fixable), clean: broken.length === 0, rules, notes };
}

/**
 * The objects are the places at fault, so an empty list means passed. Fixable matters only for a
 * rule that fails.
 */
function rule(id: string, label: string, fixable: boolean, objects: readonly string[]): CheckRule {
  return { id, label, pass: objects.length === 0, objects: objects.slice(0, MAX_NAMED), fixable };
}

const encryptionRule = (objects: readonly string[]) => rule("encryption", "Not encrypted", false, objects);

/** What the check for files that are kept found already. */
function taken({ rules }: PdfAReport, id: string, label: string): CheckRule {
  // The label is replaced with the one given here, while findings and fixability are kept. A rule
  // absent from the archive report comes out as passed.
  const found = rules.find((candidate) => candidate.id === id);
  return rule(id, label, found?.fixable ?? false, found?.objects ?? []);
}

function multimediaRule(document: PDFDocument, part: PdfXPart): CheckRule {
  const kinds = multimediaKinds(part);
  const found = new Set<string>();
  forEachDictionary(document, (dict, ref) => {
    const kind = nameEntry(dict, "Subtype");
    // Asking for a Rect singles out annotations, since other dictionaries can carry the same
    // Subtype. Those without a reference are listed by their kind, once per kind.
    if (kind && kinds.includes(kind) && dict.has(PDFName.of("Rect"))) found.add(ref ? `${ref}` : kind);
  });
  return rule("multimedia", part === "e1" ? "No sound or video" : "No sound, video or 3D", true, [...found]);
}

/**
 * Returns a list so that x1a and x3 can add nothing; their claim is tested in the information
 * entries by pressRules.
 */
function metadataRule(document: PDFDocument, part: PdfXPart): CheckRule[] {
  if (part !== "x4" && part !== "e1") return [];
  const [claim, label] =
    part === "x4" ? [PRESS_CLAIM, "XMP and Info declare PDF/X-4"] : [ENGINEERING_CLAIM, "XMP declares PDF/E-1"];
  // Comparing with the standard's name works because x4 has the same text as name and version. It
  // would not for x1a, whose name is PDF/X-1a but whose version is PDF/X-1:2001.
  const isTold = packetValue(document, claim) === standardName(part);
  return [rule("metadata", label, true, isTold ? [] : ["catalog"])];
}

/**
 * Transparency and blocked RGB can't be mended and so rule out a conversion, while layers and
 * plain RGB can. The blocked rule appears only when something is blocked.
 */
function inkRules(document: PDFDocument, part: PdfXPart): CheckRule[] {
  const { rgb, blocked } = scanRgbColours(document, null);
  return [
    rule("transparency", `No transparency (${standardName(part)} forbids it)`, false, transparencyIn(document)),
    rule("layers", `Layers made part of the pages (${standardName(part)} forbids them)`, true, layerNames(document)),
    rule("rgb", "RGB colour converted to CMYK", true, rgb),
    ...(blocked.length > 0 ? [blockedRule(blocked)] : []),
  ];
}

/** Pages that are mixed as groups look the same without where nothing shows through. */
function transparencyIn(document: PDFDocument): string[] {
  // The narrower search decides whether there is a fault at all; the full one then supplies
  // everything to be listed, groups included.
  return findTransparency(document, false).length > 0 ? findTransparency(document) : [];
}

function layerNames({ catalog, context }: PDFDocument): string[] {
  const properties = dictEntry(catalog, "OCProperties");
  return (properties ? layerGroups(properties) : []).map((layer) => {
    const group = context.lookup(layer);
    // A layer with no name, or an empty one, still needs an entry, because the rule fails by the
    // length of this list.
    return (group instanceof PDFDict && textEntry(group, "Name")) || "a layer";
  });
}

/**
 * Not fixable, so a single entry here makes the whole report fail.
 */
export const blockedRule = (blocked: readonly string[]) =>
  rule("rgb-blocked", "RGB colour that can be converted", false, blocked);

/**
 * All three rules are fixable, so none of them stands in the way of a conversion.
 */
function pressRules(document: PDFDocument, part: PressPart): CheckRule[] {
  const needsProfile = isInkOnly(part);
  const hasIntent = [...dictsEntry(document.catalog, "OutputIntents")].some((intent) => {
    const hasProfile = entryOf(intent, "DestOutputProfile") instanceof PDFStream;
    // An intent for x4 is enough without an embedded profile, while x1a and x3 need one.
    return nameEntry(intent, "S") === "GTS_PDFX" && (hasProfile || !needsProfile);
  });
  const intentLabel = needsProfile ? "Output intent with the CMYK press profile" : "Output intent (GTS_PDFX)";
  const infoLabel = `Title, trapped and ${standardName(part)} keys in the document information`;
  return [
    rule("output-intent", intentLabel, true, hasIntent ? [] : ["catalog"]),
    rule("trimbox", "Trim box on every page", true, untrimmedPages(document)),
    rule("info", infoLabel, true, infoFaults(document, part).length > 0 ? ["Info"] : []),
  ];
}

/**
 * A page is named once, whether its box is missing, doubled or reaches outside another.
 */
function untrimmedPages(document: PDFDocument): string[] {
  return document.getPages().flatMap(({ node }, index) => {
    // An art box does the trim box's work when there is no trim box.
    const trim = inheritedBox(node, "TrimBox") ?? inheritedBox(node, "ArtBox");
    const hasBoth = node.has(PDFName.of("TrimBox")) && node.has(PDFName.of("ArtBox"));
    const around = [inheritedBox(node, "MediaBox"), ownBox(node, "BleedBox")];
    // A missing media or bleed box sets no bound, so only boxes that exist have to hold the trim
    // box.
    const isSound = trim && !hasBoth && around.every((box) => !box || holds(box, trim));
    return isSound ? [] : [`page ${index + 1}`];
  });
}

const INK_NOTE =
  "RGB colour (lines, fills, shadings, images) is converted to CMYK through the ISO Coated v2 (FOGRA39) profile; grey and " +
  "black stay K only.";
const LAYER_NOTE = "Layers become part of the pages: what is hidden is removed, what is visible stays.";
const OLD_FILE_NOTE =
  "The file is saved as PDF 1.3 without object streams. The structural check is Quorvel's own, not an ISO-certified validator.";

/**
 * The record type demands an entry for every standard, so a new one won't compile without its
 * notes.
 */
const NOTES: Readonly<Record<PdfXPart, readonly string[]>> = {
  x1a: [
    INK_NOTE,
    "PDF/X-1a allows no transparency and no Lab colour: a drawing with them is refused, not flattened.",
    LAYER_NOTE,
    OLD_FILE_NOTE,
  ],
  x3: [
    INK_NOTE,
    "PDF/X-3 allows no transparency here: a drawing with it is refused, not flattened.",
    LAYER_NOTE,
    OLD_FILE_NOTE,
  ],
  x4: [
    "RGB and grey colour is kept as drawn and tagged sRGB (PDF/X-4 allows it); the ISO Coated v2 (FOGRA39) profile is the " +
      "output intent.",
    "Transparency and layers are kept (PDF/X-4 allows them).",
    "The structural check is Quorvel's own, not an ISO-certified validator.",
  ],
  e1: ["Layers and 3D content are kept.", "Fonts that are not embedded and encryption cannot be fixed here."],
};

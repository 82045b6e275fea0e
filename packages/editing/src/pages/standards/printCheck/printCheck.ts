/*
 * Checks a PDF against a fixed list of print rules and reports what breaks each one. The bytes are
 * measured against a size limit, then loaded; a file that doesn't load unlocked gets a report with
 * the encryption rule alone. Otherwise each helper returns a list of findings in words, and an
 * empty list is what makes a rule pass. Only rules of level "fail" decide the result, so colours,
 * transparency and page boxes are reported without failing a file.
 */
import { nameEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import { missingFonts } from "../../files/document-facts/fontChecks";
import { loadUnlocked } from "../../files/document-facts/preflight";
import { MAX_CHECK_BYTES, refuseLargeInput } from "../../frame/loadAndSavePdf";
import { colourClass } from "../cmykColours/colourClasses";
import { scanRgbColours } from "../cmykColours/scanRgbColours";
import { holds, inheritedBox, ownBox } from "../pageBoxes";
import { findTransparency } from "../transparency";
import { MAX_NAMED, ResolutionWalk } from "./drawnResolution";

export interface PrintRule {
  readonly id: string;
  readonly label: string;
  /** A "note" is for the user to know and doesn't fail the check. */
  readonly level: "fail" | "note";
  readonly pass: boolean;
  /**
   * What breaks the rule, cut to MAX_NAMED entries; empty exactly when the rule passes.
   */
  readonly objects: readonly string[];
}

export interface PrintReport {
  readonly pass: boolean;
  readonly minDpi: number;
  /** Missing when no picture was measured. */
  readonly lowestDpi?: number;
  readonly rules: readonly PrintRule[];
  /** Sentences for the user. */
  readonly notes: readonly string[];
}

export interface PrintCheckOptions {
  readonly minDpi?: number;
}

const DEFAULT_MIN_DPI = 150;
const COLOUR_SPACE = PDFName.of("ColorSpace");

/** Whether a drawing is ready for a print shop. */
export async function printCheck(
  bytes: Uint8Array,
  { minDpi = DEFAULT_MIN_DPI }: PrintCheckOptions = {},
): Promise<PrintReport> {
  // Comes before loading, so that a file over the limit is never parsed.
  refuseLargeInput(bytes, MAX_CHECK_BYTES);
  const document = await loadUnlocked(bytes);
  if (document) return reportOn(document, minDpi);
  // The other rules are left out, not listed as passed, since nothing in the file could be looked
  // at.
  return { pass: false, minDpi, rules: [encryptionRule(["trailer /Encrypt"])], notes: [] };
}

function reportOn(document: PDFDocument, minDpi: number): PrintReport {
  const { lowest, tooLow, unread } = new ResolutionWalk(document, minDpi).run();
  // Places that weren't read count against the images rule like pictures that are too coarse. One
  // such place takes one entry from the coarse pictures, and many take at most half of the list;
  // `rule` then cuts the whole to MAX_NAMED.
  const notRead = unread.map((place) => `${place} (not read)`);
  // Room is kept for what wasn't read: it may hold worse than what is named.
  const pictures = [...tooLow.slice(0, MAX_NAMED - Math.min(notRead.length, MAX_NAMED / 2)), ...notRead];
  const rules = [
    encryptionRule([]),
    rule("fonts", "Every font embedded", "fail", missingFonts(document)),
    rule("javascript", "No JavaScript", "fail", scriptsOf(document)),
    rule("images", `Every image at ${minDpi} dpi or more`, "fail", pictures),
    rule("colour", "Colour: RGB and CMYK", "note", coloursOf(document)),
    rule("transparency", "No transparency", "note", findTransparency(document)),
    rule("boxes", "Page boxes in order, with a trim box", "note", boxFaults(document)),
  ];
  // When nothing was measured, `lowest` is not finite and the spread adds no `lowestDpi` key at
  // all.
  return {
    pass: rules.every(({ pass, level }) => pass || level === "note"),
    minDpi,
    ...(Number.isFinite(lowest) && { lowestDpi: Math.round(lowest) }),
    rules,
    notes: NOTES,
  };
}

/**
 * Whether the rule passes is told from the whole list, before it is cut for display.
 */
function rule(id: string, label: string, level: PrintRule["level"], objects: readonly string[]): PrintRule {
  return { id, label, level, pass: objects.length === 0, objects: objects.slice(0, MAX_NAMED) };
}

const encryptionRule = (objects: readonly string[]) => rule("encryption", "Not encrypted", "fail", objects);

function scriptsOf(document: PDFDocument): string[] {
  const scripts = new Set<string>();
  // Scripts that come without a reference share the one entry "an action", as the set keeps equal
  // texts once.
  const isWhole = forEachDictionary(document, (dict, ref) => {
    if (nameEntry(dict, "S") === "JavaScript") scripts.add(ref ? `${ref}` : "an action");
  });
  // A walk that was cut short adds an entry of its own, so the rule can't pass on objects nobody
  // looked at.
  return isWhole ? [...scripts] : [...scripts, "objects that were not read"];
}

function coloursOf(document: PDFDocument): string[] {
  const { rgb, blocked } = scanRgbColours(document, null);
  // Goes through all indirect objects, so an image counts once however often it is drawn, and also
  // when no page draws it.
  const inks = document.context.enumerateIndirectObjects().filter(([, object]) => {
    if (!(object instanceof PDFStream) || nameEntry(object.dict, "Subtype") !== "Image") return false;
    return colourClass(document.context, object.dict.get(COLOUR_SPACE)) === "cmyk";
  });
  const unread = blocked.filter((reason) => /unreadable|too large/.test(reason));
  // A count of zero becomes an empty text, which the filter drops: a file with neither kind of
  // colour and nothing unread gives an empty list, and the rule passes.
  return [
    rgb.length > 0 ? `RGB colour in ${rgb.length} ${rgb.length === 1 ? "place" : "places"}` : "",
    inks.length > 0 ? `${inks.length} CMYK ${inks.length === 1 ? "image" : "images"}` : "",
    ...unread,
  ].filter(Boolean);
}

function boxFaults(document: PDFDocument): string[] {
  return document.getPages().flatMap(({ node }, index) => {
    // Only the media box may come from a parent in the page tree; trim and bleed boxes are not
    // inherited in PDF. Each page gets its first fault at most: a trim box 900 wide on a page 200
    // wide is reported as outside the media box, and its bleed box is not compared.
    const [media, trim, bleed] = [inheritedBox(node, "MediaBox"), ownBox(node, "TrimBox"), ownBox(node, "BleedBox")];
    const fault = !media
      ? "no media box"
      : trim && !holds(media, trim)
        ? "trim box outside the media box"
        : trim && bleed && !holds(bleed, trim)
          ? "bleed box does not hold the trim box"
          : !trim && "no trim box";
    return fault ? [`page ${index + 1}: ${fault}`] : [];
  });
}

const NOTES = [
  "Resolution is measured on images drawn on the page, inside the forms it draws (4 levels deep at most), inline, in the " +
    "appearances of annotations that print (not hidden, with the print flag), in tiling patterns and in soft masks. The " +
    "page's /UserUnit is applied; an image wholly outside the page's crop box does not print and is not counted.",
  "Quorvel's own check, not an ISO-certified validator.",
];

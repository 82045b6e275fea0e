/*
 * Tests a finished PDF against a press standard and reports, rule by rule, what fails. The bytes
 * are size-checked and loaded first; when loading yields no document, the result holds a single
 * failed encryption rule. Otherwise some rules reuse the findings of one archive preflight, while
 * others read the page boxes, output intents, information entries and markups directly. The
 * ink-only standards add rules on transparency, file version and colour. The fault finders return
 * lists of texts, and an empty list is what makes a rule pass.
 */
import { dictsEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { rectIntersection } from "@quorvel/core/geometry/rect";
import { PDFArray, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { boxEntry } from "../../content/pictures/appearancePlacement";
import { colourFamily } from "../../content/pictures/plainColours";
import { forEachObject } from "../../content/streams/dictionaryWalk";
import { decodedStreamBytes, filtersOf } from "../../content/streams/storedStreams";
import { loadUnlocked, preflightDoc } from "../../files/document-facts/preflight";
import { textEntry } from "../../frame/dictionaryEntries";
import { MAX_CHECK_BYTES, refuseLargeInput } from "../../frame/loadAndSavePdf";
import { scanRgbColours } from "../cmykColours/scanRgbColours";
import { isProfile, profileSpace } from "../colour-profiles/profileFile";
import { packetValue } from "../document-properties/xmp";
import { holds, inheritedBox, ownBox } from "../pageBoxes";
import { isInkOnly, PRESS_CLAIM, PRESS_STANDARDS, type PressPart } from "../pdfXStandards";
import { findActions } from "../readerActions";
import { findTransparency } from "../transparency";
import { infoFaults } from "./infoFaults";

/**
 * One line of the result. The detail list is cut to a few entries, so its length is not the number
 * of faults.
 */
export interface PdfXCheckRule {
  readonly id: string;
  readonly label: string;
  readonly pass: boolean;
  /** What is wrong. */
  readonly detail: readonly string[];
}

export interface PdfXCheck {
  readonly part: PressPart;
  readonly pass: boolean;
  readonly rules: readonly PdfXCheckRule[];
}

/**
 * Limits only what is shown: a rule with ten faults lists six of them and still fails.
 */
const MAX_DETAILS = 6;
const MAX_PROFILE_BYTES = 64 * 1024 * 1024;

/** Checks a finished file as the one who prints it would. */
export async function checkPdfX(bytes: Uint8Array, part: PressPart): Promise<PdfXCheck> {
  // Comes before loading, so that an oversized file is refused without being parsed.
  refuseLargeInput(bytes, MAX_CHECK_BYTES);
  const document = await loadUnlocked(bytes);
  // Sixteen bytes are enough for the version mark at the start of a file, such as %PDF-1.4.
  const rules = document
    ? rulesOn(document, latin1Text(bytes.subarray(0, 16)), part)
    : [rule("encryption", "Not encrypted", ["/Encrypt"])];
  return { part, pass: rules.every(({ pass }) => pass), rules };
}

/** `header` is how the file starts. */
function rulesOn(document: PDFDocument, header: string, part: PressPart): PdfXCheckRule[] {
  // The archive check runs once, and the rules on file identifier, fonts, actions and streams take
  // their findings from it.
  const archive = preflightDoc(document, "2b");
  // An id that the archive report doesn't hold gives an empty list, which counts as passed, so the
  // ids below must match that report's ids exactly.
  const found = (id: string) => archive.rules.find((candidate) => candidate.id === id)?.objects ?? [];
  return [
    rule("output-intent", "Output intent with a matching ICC profile", intentFaults(document, part)),
    rule("version", "Version keys in the document information and XMP agree", versionFaults(document, part)),
    rule("boxes", "TrimBox or ArtBox on every page, inside the MediaBox", boxFaults(document)),
    rule("markups", "No markups or links on the printed part of a page", markupFaults(document)),
    rule("file-id", "File identifier present", found("file-id")),
    rule("encryption", "Not encrypted", document.context.trailerInfo.Encrypt ? ["/Encrypt"] : []),
    rule("fonts", "Every font embedded", found("fonts")),
    rule("actions", "No JavaScript or other forbidden actions", [...found("actions"), ...findActions(document)]),
    rule("streams", "No external, LZW or PostScript streams", found("streams")),
    ...(isInkOnly(part) ? inkRules(document, header, part) : []),
  ];
}

/**
 * The verdict is taken from the full list, before it is shortened.
 */
function rule(id: string, label: string, faults: readonly string[]): PdfXCheckRule {
  return { id, label, pass: faults.length === 0, detail: faults.slice(0, MAX_DETAILS) };
}

/**
 * Several GTS_PDFX intents are a fault in themselves, and every one of them is then examined too.
 * Intents of other types are ignored.
 */
function intentFaults({ catalog }: PDFDocument, part: PressPart): string[] {
  const intents = [...dictsEntry(catalog, "OutputIntents")].filter((intent) => nameEntry(intent, "S") === "GTS_PDFX");
  if (intents.length === 0) return ["no /OutputIntent of type GTS_PDFX"];
  const others = intents.length > 1 ? ["more than one /OutputIntent of type GTS_PDFX"] : [];
  // Checks that hold leave an empty string, which the filter drops, so only real faults remain.
  const faults = intents.flatMap((intent) => {
    const profile = entryOf(intent, "DestOutputProfile");
    // Without an embedded profile the intent must at least name a registry, so a bare intent can
    // collect both faults.
    const hasProfile = profile instanceof PDFStream;
    return [
      textEntry(intent, "OutputConditionIdentifier") ? "" : "no OutputConditionIdentifier",
      ...(hasProfile ? profileFaults(profile, part) : ["no embedded profile"]),
      hasProfile || textEntry(intent, "RegistryName") ? "" : "no RegistryName",
    ].filter(Boolean);
  });
  return [...others, ...faults];
}

/**
 * ICC space signatures are four characters long, which is why the key for RGB ends in a space.
 * Trimming it would break the lookup.
 */
const SPACE_COLOURS: Readonly<Record<string, number>> = { CMYK: 4, "RGB ": 3, GRAY: 1 };

function profileFaults(stream: PDFStream, part: PressPart): string[] {
  const profile = decodedStreamBytes(stream, MAX_PROFILE_BYTES);
  // Bytes that can't be decoded within the limit end up here as well, since there is nothing to
  // read a space from.
  if (!profile || !isProfile(profile)) return ["the profile is not an ICC profile"];
  const space = profileSpace(profile);
  const colours = numberEntry(stream.dict, "N");
  // A space missing from the table falls back to N itself and so matches whenever N is present. A
  // CMYK profile with N 3 compares 4 with 3 and fails; without N it fails for any space.
  const isMatching = colours !== null && (SPACE_COLOURS[space] ?? colours) === colours;
  return [
    isMatching ? "" : "the profile's colour count (N) does not match its space",
    isInkOnly(part) && space !== "CMYK" ? "an X-1a or X-3 output profile must be CMYK" : "",
  ];
}

/**
 * Adds a disagreeing XMP version to the faults of the information entries. A packet that says
 * nothing of the version is no fault here, only one that says something else.
 */
function versionFaults(document: PDFDocument, part: PressPart): string[] {
  const { version } = PRESS_STANDARDS[part];
  const told = packetValue(document, PRESS_CLAIM);
  const faults = infoFaults(document, part);
  return told === null || told === version ? faults : [...faults, `the XMP says ${told}, expected ${version}`];
}

/**
 * A page with no trim or art box, or with both, gets that one fault and no containment checks,
 * because there is no single box to measure the others against.
 */
function boxFaults(document: PDFDocument): string[] {
  return document.getPages().flatMap(({ node }, index) => {
    const label = `page ${index + 1}`;
    const [media, trim, art] = [
      inheritedBox(node, "MediaBox"),
      inheritedBox(node, "TrimBox"),
      inheritedBox(node, "ArtBox"),
    ];
    if (!trim && !art) return [`${label}: no TrimBox or ArtBox`];
    // This looks at the page's own entries only, so a box that comes from a parent beside one set
    // on the page doesn't count as both.
    if (node.has(PDFName.of("TrimBox")) && node.has(PDFName.of("ArtBox"))) return [`${label}: both TrimBox and ArtBox`];
    // One of trim and art is certain to exist from here on, which the non-null assertion below
    // relies on.
    const bleed = ownBox(node, "BleedBox");
    return [
      media && trim && !holds(media, trim) ? `${label}: TrimBox outside MediaBox` : "",
      media && art && !holds(media, art) ? `${label}: ArtBox outside MediaBox` : "",
      media && bleed && !holds(media, bleed) ? `${label}: BleedBox outside MediaBox` : "",
      bleed && !holds(bleed, (trim ?? art)!) ? `${label}: BleedBox too small` : "",
    ].filter(Boolean);
  });
}

/** Made for the press itself. */
const PRESS_MARKS: readonly (string | null)[] = ["PrinterMark", "TrapNet"];

/** A press prints the content of pages: what else lies there would be missing, or in the way. */
function markupFaults(document: PDFDocument): string[] {
  return document.getPages().flatMap(({ node }, index) => {
    const names = ["BleedBox", "TrimBox", "ArtBox"] as const;
    // The first box found in this order counts as the printed part, so a bleed box widens the area
    // to its edge. With none of the three nothing is reported here, but the boxes rule already
    // fails such a page.
    const printed = names.map((name) => inheritedBox(node, name)).find((box) => box !== null);
    const inside = [...dictsEntry(node, "Annots")].filter((markup) => {
      const place = boxEntry(markup, "Rect");
      // Markups without a readable Rect are left out, as are those lying wholly outside the
      // printed part.
      const isOnPage = place && printed && rectIntersection(place, printed) !== null;
      return isOnPage && !PRESS_MARKS.includes(nameEntry(markup, "Subtype"));
    });
    return inside.length > 0 ? [`page ${index + 1}: ${inside.length}`] : [];
  });
}

/**
 * Blocked RGB counts as a fault just like convertible RGB, since a finished file should hold
 * neither. Calibrated colour spaces are faults for x1a alone.
 */
function inkRules(document: PDFDocument, header: string, part: PressPart): PdfXCheckRule[] {
  const { rgb, blocked } = scanRgbColours(document, null);
  const colours = [...rgb, ...blocked, ...(part === "x1a" ? measuredColours(document) : [])];
  const label = part === "x1a" ? "Only CMYK, grey and spot colour (no RGB, ICC or Lab)" : "No uncalibrated RGB colour";
  return [
    rule("transparency", "No transparency", findTransparency(document)),
    rule("pdf-version", "PDF 1.4 or lower, no object streams", versionTooNew(document, header)),
    rule("colour", label, colours),
  ];
}

function versionTooNew({ catalog, context }: PDFDocument, header: string): string[] {
  // The higher of the header's version and the catalog's counts. A header of 1.3 with a catalog
  // Version of 1.6 sorts to 1.6 and fails. A header that can't be read is taken as 1.9, so it
  // fails too, and a missing catalog entry sorts first as an empty string.
  const told = [/%PDF-(\d\.\d)/.exec(header)?.[1] ?? "1.9", nameEntry(catalog, "Version") ?? ""].sort().at(-1)!;
  const packed = context.enumerateIndirectObjects().filter(([, object]) => {
    return object instanceof PDFStream && nameEntry(object.dict, "Type") === "ObjStm";
  });
  return [
    ...(told > "1.4" ? [`the file is PDF ${told}`] : []),
    ...packed.map(() => "object streams"),
    // Presses of that time would print what hidden layers hold.
    ...(entryOf(catalog, "OCProperties") === undefined ? [] : ["layers"]),
    ...newerPictures(context),
    ...(hasOpenTypeFonts(context) ? ["OpenType fonts"] : []),
  ];
}

/**
 * Keyed by the filter names as they stand in stream dictionaries; the values are what the report
 * shows.
 */
const NEWER_FILTERS = { JPXDecode: "JPEG 2000 pictures", JBIG2Decode: "JBIG2 pictures" };

function newerPictures(context: PDFDocument["context"]): string[] {
  const filters = context.enumerateIndirectObjects().flatMap(([, object]) => {
    return object instanceof PDFStream ? filtersOf(object.dict) : [];
  });
  // Goes through the two filters rather than the streams, so each kind is named once however many
  // pictures use it.
  return Object.entries(NEWER_FILTERS).flatMap(([filter, label]) => (filters.includes(filter) ? [label] : []));
}

function hasOpenTypeFonts(context: PDFDocument["context"]): boolean {
  return context.enumerateIndirectObjects().some(([, object]) => {
    // Recognises the font by the Subtype of its embedded font file, not by the font dictionary.
    return object instanceof PDFStream && nameEntry(object.dict, "Subtype") === "OpenType";
  });
}

const MEASURED = ["ICCBased", "CalRGB", "CalGray", "Lab"];

/** Colour spaces that tell how a colour looks, in place of the inks that make it. */
function measuredColours(document: PDFDocument): string[] {
  // The set drops repeats, as spaces without a reference share the name "resources".
  const found = new Set<string>();
  forEachObject(document, (space, ref) => {
    // These families are written as a name and one parameter, so the size test skips longer arrays
    // such as Indexed before the family is looked up.
    const kind = space instanceof PDFArray && space.size() === 2 ? colourFamily(document.context, space) : null;
    if (kind && MEASURED.includes(kind)) found.add(`${ref ?? "resources"} ${kind}`);
  });
  return [...found];
}

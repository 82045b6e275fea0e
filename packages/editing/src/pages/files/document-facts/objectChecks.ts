/*
 * Walks through all dictionaries of a document and judges each one without regard to where it is
 * used, so leftovers that no page refers to are reported as well. A stream goes to the stream
 * check, any other dictionary to the checks for actions, markups, attachments and graphics states;
 * the colour check sees both kinds unless the document is meant for inks. The walk notes the
 * current object's reference in a field, and the checks take the name for their findings from
 * there.
 */
import { dictEntry, entryOf, nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFRawStream,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { forEachDictionary } from "../../content/streams/dictionaryWalk";
import { filtersOf } from "../../content/streams/storedStreams";
import { arrayEntry } from "../../frame/dictionaryEntries";
import { FLAGS, hasTriggers, isForbiddenAction, isOddHalftone, isTransferFunction } from "./archiveRules";
import type { Findings, PdfAPart } from "./checkReport";

/**
 * Anything not listed breaks "annot-types", such as Movie, Screen, Sound or 3D.
 */
const ALLOWED_MARKUPS = new Set(
  (
    "Text Link FreeText Line Square Circle Polygon PolyLine Highlight Underline Squiggly StrikeOut Stamp Caret Ink Popup " +
    "FileAttachment Widget PrinterMark TrapNet Watermark Redact"
  ).split(" "),
);

/**
 * One of these bits is enough to break the rule, even when the markup prints.
 */
const HIDING_FLAGS = FLAGS.invisible | FLAGS.hidden | FLAGS.noView | FLAGS.toggleNoView;

interface CheckedFor {
  readonly part: PdfAPart;
  /** Whether the document is meant for printing inks. */
  readonly hasInks: boolean;
}

/** Checks every object of a document by itself. */
export class ObjectChecks {
  /**
   * The object that the walk is at. It is set before the checks of each dictionary, which read it
   * through #found; a check run outside the walk would name the wrong object.
   */
  #ref: PDFRef | undefined;

  constructor(
    private readonly document: PDFDocument,
    private readonly checkedFor: CheckedFor,
    private readonly findings: Findings,
  ) {}

  /** Answers whether all objects were seen. */
  run(): boolean {
    // The walk's own answer is passed on. When it is false the findings are incomplete, and the
    // caller has to fail the rules that rest on them.
    return forEachDictionary(this.document, (dict, ref, stream) => {
      this.#ref = ref;
      if (stream) this.#checkStream(stream);
      else this.#checkDictionary(dict);
      // Streams come here too, because a picture has its colour space in the stream's dictionary.
      if (!this.checkedFor.hasInks) this.#checkColours(dict);
    });
  }

  /** Names an object by its number, or one that has none by what it is. */
  #found(rule: string, phrase: string): void {
    // Several faults of one object under the same rule merge into one entry, since the findings
    // keep each text once.
    this.findings.add(rule, this.#ref ? `${this.#ref}` : phrase);
  }

  #checkDictionary(dict: PDFDict): void {
    const type = nameEntry(dict, "Type");
    const subtype = nameEntry(dict, "Subtype");
    if (isForbiddenAction(dict)) this.#found("actions", `${nameEntry(dict, "S")} action`);
    // /Type is optional for markups, so one without it is known by having both a /Subtype and a
    // /Rect.
    const isMarkup = type === "Annot" || (type === null && subtype !== null && dict.has(PDFName.of("Rect")));
    // The catalog is left out because checkDocument reports its triggers as "catalog /AA". Markups
    // test their own in #checkMarkup.
    if (isMarkup) this.#checkMarkup(dict, subtype);
    else if (type !== "Catalog" && hasTriggers(dict))
      this.#found("actions", type === "Page" ? "page /AA" : "field /AA");
    if (entryOf(dict, "EF") !== undefined) this.#checkAttachment(dict);
    const changesInk = isTransferFunction(dict, "TR") || isTransferFunction(dict, "TR2") || isOddHalftone(dict);
    if (changesInk) this.#found("transfer", "graphics state");
  }

  #checkMarkup(markup: PDFDict, subtype: string | null): void {
    if (hasTriggers(markup)) this.#found("actions", "markup /AA");
    // What a button does goes as well: it is no document that acts.
    if (subtype === "Widget" && dictEntry(markup, "A")) this.#found("actions", "form field /A");
    if (!subtype || !ALLOWED_MARKUPS.has(subtype)) this.#found("annot-types", subtype ?? "markup");
    if (subtype === "FileAttachment" && this.checkedFor.part === "2b")
      this.#found("attachments", "file attachment markup");
    // A popup is done here: it needs neither flags nor an appearance.
    if (subtype === "Popup") return;
    const flags = numberEntry(markup, "F") ?? 0;
    // Without /F the value is 0, which lacks the print bit and so breaks the rule. With 4 a markup
    // passes; with 6 it prints but is hidden as well.
    if (!(flags & FLAGS.print) || flags & HIDING_FLAGS) this.#found("annot-flags", subtype ?? "markup");
    const looks = dictEntry(markup, "AP");
    // Looks for a pressed button or a pointer above it have no use in a file for keeping, so /N
    // alone may stand.
    const hasExtraLooks = looks && (looks.has(PDFName.of("D")) || looks.has(PDFName.of("R")));
    if (hasExtraLooks) this.#found("annot-flags", `${subtype} extra appearances`);
    // A rectangle such as [5 5 5 5] shows nothing and needs no appearance. One that is absent or
    // malformed counts as having an extent, so the markup is reported.
    const needsLook = subtype !== "Link" && !isWithoutExtent(arrayEntry(markup, "Rect"));
    if (needsLook && (!looks || entryOf(looks, "N") === undefined))
      this.#found("annot-appearance", subtype ?? "markup");
  }

  #checkAttachment(specification: PDFDict): void {
    const isDescribed = ["AFRelationship", "UF", "F"].every((key) => entryOf(specification, key) !== undefined);
    const file = dictEntry(specification, "EF")?.lookup(PDFName.of("F"));
    const hasKind = file instanceof PDFStream && nameEntry(file.dict, "Subtype") !== null;
    // For "2b" an embedded file breaks the rule however well it is described. For "3b" it needs
    // all three entries, and its stream must tell its type in /Subtype.
    if (this.checkedFor.part === "2b" || !isDescribed || !hasKind) this.#found("attachments", "embedded file");
  }

  #checkStream(stream: PDFStream): void {
    const { dict } = stream;
    // Added directly and not through #found, so that the text keeps its reason even though the
    // object has a number.
    if (isBareJpeg2000(stream)) this.findings.add("streams", `JPEG 2000 picture without its header (${this.#ref})`);
    const filters = filtersOf(dict);
    const subtype = nameEntry(dict, "Subtype");
    const has = (key: string) => entryOf(dict, key) !== undefined;
    if (filters.includes("LZWDecode") || filters.includes("LZW")) this.#found("streams", "LZW stream");
    if (filters.includes("Crypt")) this.#found("streams", "encrypted stream");
    // In a stream's dictionary /F names a file outside the document that holds the data.
    if (has("F")) this.#found("streams", "external stream");
    if (subtype === "PS" || has("PS") || nameEntry(dict, "Subtype2") === "PS") this.#found("streams", "PostScript");
    if (subtype === "Form" && has("OPI")) this.#found("images", "form OPI");
    if (subtype !== "Image") return;
    const isInterpolated = entryOf(dict, "Interpolate")?.toString() === "true";
    if (isInterpolated || has("Alternates") || has("OPI")) this.#found("images", "image");
  }

  /** The colour spaces of pictures, gradients and resources. */
  #checkColours(dict: PDFDict): void {
    // The same key has two meanings: in a picture or gradient it holds one colour space, in
    // resources a dictionary that gives names to several. Both readings are tried.
    const spaces = entryOf(dict, "ColorSpace");
    if (isInkSpace(spaces))
      this.#found("colour", nameEntry(dict, "Subtype") === "Image" ? "CMYK image" : "CMYK gradient");
    const named = dictEntry(dict, "ColorSpace");
    for (const key of named?.keys() ?? []) {
      // Named by its key in the resources, as in "colour space S", and so the same name in several
      // resources is listed once.
      if (isInkSpace(named!.lookup(key))) this.findings.add("colour", `colour space ${key.decodeText()}`);
    }
  }
}

const JPEG_2000_START = "jP  ";

/** Whether a picture lacks what tells other programs how to read its colours. */
function isBareJpeg2000(stream: PDFStream): boolean {
  // Just when this is the sole filter are the stored bytes the picture itself; behind another
  // filter they would be packed and the test below would read nonsense.
  const filters = filtersOf(stream.dict);
  if (filters.length !== 1 || filters[0] !== "JPXDecode" || !(stream instanceof PDFRawStream)) return false;
  // A JP2 file begins with a box: four bytes of length, then its type in bytes 4 to 7. A bare
  // codestream has no such box, and data that is too short doesn't match either.
  return latin1Text(stream.contents.subarray(4, 8)) !== JPEG_2000_START;
}

function isWithoutExtent(rect: PDFArray | null): boolean {
  if (rect?.size() !== 4) return false;
  // Compared as text, so the entries needn't be numbers for this to work.
  const [x1, y1, x2, y2] = [0, 1, 2, 3].map((index) => `${rect.lookup(index)}`);
  return x1 === x2 && y1 === y2;
}

/** Where a colour space names the one that its colours come from. */
const BASE_PLACES: Readonly<Record<string, number>> = { Indexed: 1, I: 1, Pattern: 1, Separation: 2, DeviceN: 2 };

/** Whether colours are told as inks without saying of which press. */
function isInkSpace(space: PDFObject | undefined, depth = 0): boolean {
  // Comparing by identity relies on PDFName.of giving the same object for the same name.
  if (space instanceof PDFName) return space === PDFName.of("DeviceCMYK") || space === PDFName.of("CMYK");
  // The depth stops an array that contains itself, which would otherwise recurse without end.
  if (!(space instanceof PDFArray) || space.size() === 0 || depth > 4) return false;
  const kind = space.lookup(0);
  const place = kind instanceof PDFName ? BASE_PLACES[kind.decodeText()] : undefined;
  // An array of one, such as [/DeviceCMYK], stands for its only entry. Longer ones of a kind
  // without a place, such as [/ICCBased 7 0 R], describe their colours and pass.
  if (place === undefined) return space.size() === 1 && isInkSpace(kind, depth + 1);
  // For [/Separation /Red /DeviceCMYK 9 0 R] the place is 2, which holds /DeviceCMYK, so the
  // answer is true. A plain [/Pattern] has nothing at place 1 and gives false.
  return place < space.size() && isInkSpace(space.lookup(place), depth + 1);
}

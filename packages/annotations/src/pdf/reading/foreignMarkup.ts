/*
 * Turns a PDF annotation dictionary into an XFDF element. The conversion checks the subtype and
 * the rect first, takes what is particular to the kind from partsOfSubtype, and puts it together
 * with the attributes, contents and measure that all kinds can have. The helpers below only read
 * the dictionary, and they answer null, an empty text or an empty list for what it doesn't hold.
 */
import { colourFromPdf, isTransparent, toHexColour } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { makeElement, type XmlElement, xmlOrNull } from "@quorvel/core/guardedXml";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { CUSTOM_DATA_CHILD } from "../../model/kept-extras/customData";
import { FLAG_NAMES } from "../../model/markupRecord";
import { normaliseLineBreaks } from "../../rich-text/lineBreaks";
import { plainTextOf } from "../../rich-text/plainText";
import { cleanCustomData } from "../../rich-text/runs/cleanCustomData";
import { richRunsIfSame } from "../../rich-text/runs/parseRuns";
import { foreignRichRuns } from "../../rich-text/runs/styledToRuns";
import { runsToRichText } from "../../rich-text/runs/writeRuns";
import { readBody } from "../../rich-text/styled/body";
import { dictEntry, nameEntry, numberEntry } from "../page-measures/readEntries";
import { drawnAttributes } from "./drawnPaint";
import { drawnText } from "./drawnText";
import { numberListsIn, numberListText, numbersIn, rectIn, textIn } from "./entryValues";
import { partsOfSubtype } from "./foreignKinds";
import { measureElement } from "./foreignMeasure";
import type { Attributes, ForeignSource } from "./foreignTypes";
import type { MarkupEntry } from "./markupEntries";
import { isMarkupSubtype, MARKUP_SUBTYPES } from "./markupSubtypes";

/**
 * Dash lists come from the file and can be of any length; entries after this many are cut off.
 */
const MAX_DASHES = 16;
/**
 * Used for a cloudy border whose effect has no number under I.
 */
const DEFAULT_INTENSITY = 2;

/** For an annotation that is read by itself. */
export const NO_SOURCE: ForeignSource = { swappingProducer: false, parentOf: () => null };

/** Another program's annotation as an XFDF element; null for one that XFDF has no markup for. */
export function annotationToXfdf(entry: MarkupEntry, source: ForeignSource): XmlElement | null {
  const { annotation } = entry;
  const subtype = nameEntry(annotation, "Subtype");
  const rect = rectIn(annotation, "Rect");
  // This also narrows the subtype to a key of MARKUP_SUBTYPES, which the lookup of the element
  // name below relies on.
  if (!isMarkupSubtype(subtype) || !rect) return null;
  const customData = cleanCustomData(textIn(annotation, "TrnCustomData") ?? "");
  const parts = partsOfSubtype(subtype, { annotation, rect, source, hasCustomData: customData !== null });
  if (!parts) return null;
  const common = commonAttributes(entry, rect, source);
  // What this program wrote without a colour has none.
  const isColourTold = entry.own !== null || colourText(annotation, "C") !== null;
  // Values found here win over the common ones of the same name. Names that commonAttributes
  // doesn't list are dropped, because only its list is gone through.
  const drawn = new Map(isColourTold ? [] : drawnAttributes(annotation, subtype));
  return makeElement(
    MARKUP_SUBTYPES[subtype],
    [...common.map(([name, value]) => [name, drawn.get(name) ?? value] as const), ...parts.attributes].filter(
      ([, value]) => value !== "",
    ),
    [
      ...(customData ? [makeElement(CUSTOM_DATA_CHILD, [["bytes", customData]])] : []),
      ...parts.children,
      ...contentsElements(annotation, subtype === "FreeText"),
      ...measureElement(annotation),
    ],
  );
}

/** Whether an annotation becomes a markup of the drawing. */
export function isReadableMarkup(entry: MarkupEntry): boolean {
  // For other programs' annotations this does the whole conversion and keeps only whether it gave
  // an element.
  return entry.own !== null || annotationToXfdf(entry, NO_SOURCE) !== null;
}

function commonAttributes(entry: MarkupEntry, rect: Rect, source: ForeignSource): Attributes {
  const { annotation, id, page } = entry;
  const isFreeText = nameEntry(annotation, "Subtype") === "FreeText";
  const opacity = numberEntry(annotation, "CA");
  const parent = source.parentOf(entry);
  return [
    ["page", page],
    ["rect", numberListText([rect.x1, rect.y1, rect.x2, rect.y2])],
    ["name", id],
    ["title", textIn(annotation, "T")],
    ["subject", textIn(annotation, "Subj")],
    ["date", textIn(annotation, "M")],
    ["creationdate", textIn(annotation, "CreationDate")],
    ["flags", flagsText(numberEntry(annotation, "F") ?? 0)],
    ["color", colourText(annotation, "C")],
    ["interior-color", isFreeText ? null : colourText(annotation, "IC")],
    ["opacity", opacity === null || opacity === 1 ? null : numberListText([opacity])],
    ...borderAttributes(annotation),
    ["IT", nameEntry(annotation, "IT")],
    ["inreplyto", parent?.id],
    ["replyType", parent && (nameEntry(annotation, "RT") === "Group" ? "group" : "reply")],
  ];
}

/**
 * The place of a name in FLAG_NAMES is its bit number, so 4 (bit 2) gives the third name. Flags of
 * 0 give an empty text, which annotationToXfdf filters out.
 */
function flagsText(flags: number): string {
  return FLAG_NAMES.filter((_, bit) => flags & (1 << bit))
    .join(",")
    .toLowerCase();
}

/**
 * PDF colours have 1 (grey), 3 (RGB) or 4 (CMYK) components. Any other count, such as that of an
 * empty array, is no colour, just like a transparent one.
 */
function colourText(annotation: PDFDict, key: string): string | null {
  const components = numbersIn(annotation, key);
  if (![1, 3, 4].includes(components.length)) return null;
  const colour = colourFromPdf(components);
  return isTransparent(colour) ? null : toHexColour(colour);
}

/**
 * A BS dictionary replaces the Border array entirely: if BS has no W, the width of Border isn't
 * used instead. Without BS, a Border of [0 0 2 [3 2]] gives the width 2 and the dashes 3 and 2.
 */
function borderAttributes(annotation: PDFDict): Attributes {
  const style = dictEntry(annotation, "BS");
  const effect = dictEntry(annotation, "BE");
  const width = style ? numberEntry(style, "W") : numbersIn(annotation, "Border")[2];
  const isCloudy = effect !== null && nameEntry(effect, "S") === "C";
  // Old programs tell the dashes as the fourth entry of a border.
  const told = style ? numbersIn(style, "D") : (numberListsIn(annotation, "Border")[0] ?? []);
  const dashes = told.filter((length) => length >= 0 && Number.isFinite(length));
  // With BS, its S entry alone decides, so dashes left under D don't make a solid line dashed. A
  // Border array has no style name, so there a positive length decides and [0] stays solid.
  const isDashed = style ? nameEntry(style, "S") === "D" : dashes.some((length) => length > 0);
  // A cloud says that it is dashed by its dashes alone.
  const dashesText = numberListText(dashes.slice(0, MAX_DASHES)) || (isDashed && isCloudy ? "3" : null);
  // Cloudy takes precedence over dash as the style. The width is tested for both null and
  // undefined, since numberEntry gives null and a short Border array gives undefined; a width of 0
  // is kept.
  return [
    ["width", width === null || width === undefined ? null : numberListText([width])],
    ["style", isCloudy ? "cloudy" : isDashed ? "dash" : null],
    ["dashes", isCloudy || isDashed ? dashesText : null],
    ["intensity", isCloudy ? numberListText([numberEntry(effect, "I") ?? DEFAULT_INTENSITY]) : null],
  ];
}

/**
 * An empty text counts as missing, so the search goes on from Contents to the rich text, and for
 * free text to what is drawn. The plain contents are written whenever there is text; the rich
 * element comes before them only if there are runs and their markup parses.
 */
function contentsElements(annotation: PDFDict, isFreeText: boolean): XmlElement[] {
  const richText = textIn(annotation, "RC");
  // Some programs write the rich text alone.
  const contents = textIn(annotation, "Contents") || plainBodyText(richText) || (isFreeText && drawnText(annotation));
  if (!contents) return [];
  const runs = isFreeText ? foreignRichRuns(richText, contents) : richRunsIfSame(contents, richText);
  const body = runs && xmlOrNull(runsToRichText(runs));
  return [...(body ? [makeElement("contents-richtext", [], [body])] : []), makeElement("contents", [], [contents])];
}

function plainBodyText(richText: string | null): string {
  const root = readBody(richText ?? "");
  return root ? normaliseLineBreaks(plainTextOf(root)).trim() : "";
}

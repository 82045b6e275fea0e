/*
 * Translates the entries of a PDF annotation into the attributes and children of an XFDF element,
 * with one case for each group of subtypes. Small readers for lines, notes, vertices and ink do
 * the work, and free text has its own module. Values that are missing, damaged or equal to the
 * default mostly become null or are left out, so a bad entry costs only itself and not the whole
 * annotation.
 */
import { type AttributeValue, makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { PDFBool, type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { nameEntry, numberEntry } from "../page-measures/readEntries";
import {
  coordinateListText,
  fixedNumbersIn,
  namePairIn,
  numberListsIn,
  numberListText,
  numbersIn,
  textOrNameIn,
} from "./entryValues";
import { freeTextParts } from "./foreignFreeText";
import type { Attributes, ForeignAnnotation, ForeignParts } from "./foreignTypes";
import type { MarkupSubtype } from "./markupSubtypes";

/** Lengths beyond the largest page are taken for damage. */
const MAX_LENGTH = 14_400;

/** Null for an annotation that lacks its shape. */
export function partsOfSubtype(subtype: MarkupSubtype, from: ForeignAnnotation): ForeignParts | null {
  const { annotation } = from;
  const attributes = (...list: Attributes) => ({ attributes: list, children: [] });
  switch (subtype) {
    case "Line":
      return attributes(...lineAttributes(annotation));
    case "Square":
    case "Circle":
      return attributes(
        ["fringe", numberListText(fixedNumbersIn(annotation, "RD", 4) ?? [])],
        ["rotation", otherThanZero(numberEntry(annotation, "Rotate"))],
      );
    // An open line has endings at its head and tail; a closed polygon has none, so only its
    // vertices are read.
    case "PolyLine":
      return { attributes: endingAttributes(annotation), children: verticesElement(annotation) };
    case "Polygon":
      return { attributes: [], children: verticesElement(annotation) };
    case "Ink":
      return { attributes: [], children: inkListElement(annotation) };
    case "Text":
      return attributes(...noteAttributes(annotation));
    case "Stamp":
      return attributes(["icon", nameEntry(annotation, "Name") ?? "Draft"]);
    case "Caret":
      return attributes(["symbol", nameEntry(annotation, "Sy") === "P" ? "P" : null]);
    case "FreeText":
      return freeTextParts(from);
    // The remaining subtypes are marked by quads of four points each. Fewer than eight numbers
    // don't make one quad, and the annotation is given up.
    default: {
      const coordinates = numbersIn(annotation, "QuadPoints");
      return coordinates.length < 8 ? null : attributes(["coords", numberListText(coordinates)]);
    }
  }
}

function otherThanZero(value: number | null): AttributeValue {
  return value === null || value === 0 ? null : numberListText([value]);
}

function endingAttributes(annotation: PDFDict): Attributes {
  // LE counts only as a list of exactly two names; otherwise both endings stay undefined.
  const [head, tail] = namePairIn(annotation, "LE") ?? [];
  return [
    ["head", head],
    ["tail", tail],
  ];
}

function lineAttributes(annotation: PDFDict): Attributes {
  const ends = fixedNumbersIn(annotation, "L", 4);
  return [
    ["start", ends && numberListText(ends.slice(0, 2))],
    ["end", ends && numberListText(ends.slice(2))],
    ...endingAttributes(annotation),
    ...leaderAttributes(annotation),
    ...captionAttributes(annotation),
  ];
}

/**
 * The limit itself is still allowed, and the sign doesn't matter. NaN fails the comparison and is
 * refused too.
 */
function isLength(value: number | null): value is number {
  return value !== null && Math.abs(value) <= MAX_LENGTH;
}

/**
 * The extension and the offset mean nothing without a leader, so a missing, zero or oversized LL
 * drops all three. LL may be negative, but the other two must be above zero: LL -20 with LLE -5
 * keeps the length and gives no extension.
 */
function leaderAttributes(annotation: PDFDict): Attributes {
  const length = numberEntry(annotation, "LL");
  if (!isLength(length) || length === 0) return [];
  const positive = (key: string) => {
    const value = numberEntry(annotation, key);
    return isLength(value) && value > 0 ? numberListText([value]) : null;
  };
  return [
    ["leaderLength", numberListText([length])],
    ["leaderExtend", positive("LLE")],
    ["leader-offset", positive("LLO")],
  ];
}

function captionAttributes(annotation: PDFDict): Attributes {
  const show = annotation.lookup(PDFName.of("Cap"));
  const offset = fixedNumbersIn(annotation, "CO", 2);
  // A line gets caption attributes only if at least one of the three entries is there, so a plain
  // line isn't given a caption of "no".
  if (!(show instanceof PDFBool || annotation.has(PDFName.of("CP")) || offset)) return [];
  // Both offsets stand or fall together: with [5, 20000] the second is too long, so both become 0
  // and neither is written.
  const [x, y] = offset?.every(isLength) ? offset : [0, 0];
  return [
    ["caption", show === PDFBool.True ? "yes" : "no"],
    ["caption-style", nameEntry(annotation, "CP") === "Top" ? "Top" : "Inline"],
    ["caption-offset-h", otherThanZero(x)],
    ["caption-offset-v", otherThanZero(y)],
  ];
}

/**
 * The state model falls back to "Review" only when there is a state, so an ordinary note gets
 * neither.
 */
function noteAttributes(annotation: PDFDict): Attributes {
  const state = textOrNameIn(annotation, "State");
  return [
    ["icon", nameEntry(annotation, "Name") ?? "Comment"],
    ["state", state],
    ["statemodel", state === null ? null : (textOrNameIn(annotation, "StateModel") ?? "Review")],
  ];
}

function verticesElement(annotation: PDFDict): XmlElement[] {
  const coordinates = numbersIn(annotation, "Vertices");
  // Fewer than two points give no element. With an odd count the last number is dropped, so five
  // numbers make two points.
  return coordinates.length < 4 ? [] : [makeElement("vertices", [], [coordinateListText(coordinates)])];
}

function inkListElement(annotation: PDFDict): XmlElement[] {
  // Each stroke needs at least one point. Empty ones are passed over, and a single point is kept
  // as a stroke of its own.
  const gestures = numberListsIn(annotation, "InkList")
    .filter((coordinates) => coordinates.length >= 2)
    .map((coordinates) => makeElement("gesture", [], [coordinateListText(coordinates)]));
  return gestures.length > 0 ? [makeElement("inklist", [], gestures)] : [];
}

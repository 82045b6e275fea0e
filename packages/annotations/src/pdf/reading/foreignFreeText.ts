/*
 * Turns the entries of a free text annotation into the attributes and child elements that its XFDF
 * element needs. The callout line is read first, because both the line ending and the order of the
 * margins depend on it. Missing or malformed entries mostly give null, so that the attribute has
 * no value.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { type PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { type Fringe, fringeOrder, swapFringe } from "../../geometry/bounds/fringe";
import { OWN_XFDF_KEY } from "../ownKeys";
import { dictEntry, nameEntry, numberEntry } from "../page-measures/readEntries";
import { fixedNumbersIn, namePairIn, numberListText, numbersIn, textIn } from "./entryValues";
import type { ForeignAnnotation, ForeignParts } from "./foreignTypes";

const JUSTIFIED = /text-align\s*:\s*justify/i;

export function freeTextParts(from: ForeignAnnotation): ForeignParts {
  const { annotation } = from;
  const callout = numbersIn(annotation, "CL");
  const fringe = fringeOf(from, callout);
  const rotation = numberEntry(annotation, "Rotate") ?? 0;
  const appearance = textIn(annotation, "DA");
  const style = defaultStyle(annotation);
  return {
    attributes: [
      ["callout", callout.length < 4 ? null : numberListText(callout)],
      // Some programs tell two endings, as for a line; without any, the line has none.
      [
        "head",
        callout.length < 4 ? null : (nameEntry(annotation, "LE") ?? namePairIn(annotation, "LE")?.[0] ?? "None"),
      ],
      ["justification", { 1: "centered", 2: "right" }[numberEntry(annotation, "Q") ?? 0]],
      ["fringe", fringe && numberListText([fringe.left, fringe.top, fringe.right, fringe.bottom])],
      ["rotation", rotation === 0 ? null : numberListText([rotation])],
    ],
    children: [...textElement("defaultappearance", appearance), ...textElement("defaultstyle", style)],
  };
}

function textElement(name: string, text: string | null): XmlElement[] {
  return text ? [makeElement(name, [], [text])] : [];
}

/** Justified text says so in its rich text alone. */
function defaultStyle(annotation: PDFDict): string | null {
  // A text-align in the default style wins, whatever the rich text says. Otherwise justification
  // found in RC is appended, so a missing style gives just "text-align: justify".
  const style = textIn(annotation, "DS");
  if (/text-align/i.test(style ?? "") || !JUSTIFIED.test(textIn(annotation, "RC") ?? "")) return style;
  return [style, "text-align: justify"].filter(Boolean).join("; ");
}

/**
 * Gives the margins in the order that the reader of the element will assume, or null unless RD
 * holds exactly four numbers.
 */
function fringeOf({ annotation, rect, source, hasCustomData }: ForeignAnnotation, callout: number[]): Fringe | null {
  const margins = fixedNumbersIn(annotation, "RD", 4);
  if (!margins) return null;
  const [left, top, right, bottom] = margins;
  const fringe = { left, top, right, bottom };
  // Border is asked for the line width only when there is no BS. A BS without W gives a width of
  // 1, even if Border names another.
  const border = dictEntry(annotation, "BS");
  const calloutPoints = pointsOf(callout);
  const has = (key: string) => annotation.has(PDFName.of(key));
  const order = fringeOrder({
    fringe,
    rect,
    calloutPoints,
    strokeWidth: (border ? numberEntry(border, "W") : numbersIn(annotation, "Border")[2]) ?? 1,
    rotation: numberEntry(annotation, "Rotate") ?? 0,
    swappedWriter:
      source.swappingProducer ||
      has("TextColor") ||
      has("FontSize") ||
      // This program exchanges the margins of callouts too.
      (calloutPoints.length > 0 && has(OWN_XFDF_KEY)),
  });
  // The reader of the element takes its custom data for a sign of exchanged margins.
  return (order === "swapped") === hasCustomData ? fringe : swapFringe(fringe);
}

/** The two or three points of a callout line. */
function pointsOf(callout: readonly number[]): Point[] {
  // A point needs both coordinates: six numbers give three points, four or five give two, and
  // fewer than four give none, which counts as no callout.
  if (callout.length < 4) return [];
  return [0, 2, 4]
    .filter((index) => index + 1 < callout.length)
    .map((index) => ({ x: callout[index], y: callout[index + 1] }));
}

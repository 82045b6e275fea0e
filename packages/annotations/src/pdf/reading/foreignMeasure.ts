/*
 * Builds the measure element from an annotation's Measure dictionary. It takes the scale text
 * under R and adds a child for each list of number formats that has entries. The result is an
 * array of one or none, so that the caller can spread it among other children.
 */
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { numberText } from "../../model/numberTexts";
import { dictEntry } from "../page-measures/readEntries";
import { readNumberFormats } from "../page-measures/rectilinear";
import { textIn } from "./entryValues";

/**
 * Child element names with the dictionary keys they are read from, in the order in which the
 * children are written.
 */
const FORMAT_LISTS = [
  ["axis", "X"],
  ["distance", "D"],
  ["area", "A"],
] as const;

/** The measure of a measured annotation; empty for one that measures nothing. */
export function measureElement(annotation: PDFDict): XmlElement[] {
  const measure = dictEntry(annotation, "Measure");
  const scale = measure && textIn(measure, "R");
  if (!measure || scale === null) return [];
  const lists = FORMAT_LISTS.map(([name, key]) => makeElement(name, [], formatElements(measure, key)));
  // Without any number formats, the element still carries the scale.
  return [
    makeElement(
      "measure",
      [["scale", scale]],
      lists.filter(({ children }) => children.length > 0),
    ),
  ];
}

function formatElements(measure: PDFDict, key: "X" | "D" | "A"): XmlElement[] {
  return readNumberFormats(measure, key).map((format) =>
    makeElement("numberformat", [
      ["unit", format.unit],
      // Scales are compared by their factors, so these keep all their digits.
      ["factor", format.factor],
      ["precision", numberText(format.precision)],
      ["display", format.display],
      ["decimal-symbol", format.decimalSymbol],
      ["thousands-symbol", format.thousandsSymbol],
      ["unit-prefix", format.prefix],
      ["unit-suffix", format.suffix],
      ["unit-position", format.unitPosition],
    ]),
  );
}

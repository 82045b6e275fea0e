import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { makeJsonElement, type XmlElement } from "@quorvel/core/guardedXml";
import type { NumberFormat, RectilinearMeasure } from "@quorvel/measure/scales/pdfMeasure";
import {
  type PDFArray,
  type PDFContext,
  type PDFDict,
  type PDFDocument,
  type PDFHexString,
  PDFName,
  PDFString,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { type PdfViewport, viewportsFromPdf } from "../../model/quantities/pdfViewports";
import { type SavedViewport, savedViewport } from "../../model/quantities/viewports";
import { pageScaleFromMeasure } from "./pageScales";
import { dictEntry, dictsEntry, nameEntry, numberEntry, numbersEntry, shortTextEntry } from "./readEntries";

/** Letter size: what a page without any usable box is taken for. */
const DEFAULT_PAGE_BOX: Rect = Object.freeze({ x1: 0, y1: 0, x2: 612, y2: 792 });
/** Deeper page trees are taken for circular. */
const MAX_TREE_DEPTH = 64;

type MeasuredViewport = PdfViewport & { readonly measure: RectilinearMeasure };

/** The scales that other programs gave the pages, as the elements in which page scales and viewports are kept. */
export function readMeasureElements(document: PDFDocument): XmlElement[] {
  const scales: object[] = [];
  const saved: SavedViewport[] = [];
  for (const [index, { node }] of document.getPages().entries()) {
    const entries = measuredViewports(node);
    if (entries.length === 0) continue;
    const { pageScale, viewports } = viewportsFromPdf(
      entries,
      index,
      pageBoxOf(node) ?? DEFAULT_PAGE_BOX,
      userUnitOf(node),
    );
    const scale = pageScale && pageScaleFromMeasure(pageScale);
    if (scale) scales.push({ page: index + 1, ...scale });
    saved.push(...viewports.map(savedViewport));
  }
  return [...jsonElement("quorvel-page-scales", scales), ...jsonElement("quorvel-viewports", saved)];
}

function jsonElement(name: string, list: readonly object[]): XmlElement[] {
  return list.length > 0 ? [makeJsonElement(name, list)] : [];
}

function measuredViewports(page: PDFDict): MeasuredViewport[] {
  const viewports: MeasuredViewport[] = [];
  for (const viewport of dictsEntry(page, "VP")) {
    const bbox = numbersEntry(viewport, "BBox", 4);
    const measure = viewportMeasure(viewport);
    if (bbox?.length === 4 && measure) viewports.push({ bbox, name: shortTextEntry(viewport, "Name") ?? "", measure });
  }
  return viewports;
}

/** By how much the scales across and up and down may differ. */
const SAME_BOTH_WAYS = 0.01;

/** Null for a part without one scale, such as a profile, whose heights are drawn larger than its lengths. */
export function viewportMeasure(viewport: PDFDict): RectilinearMeasure | null {
  const dictionary = dictEntry(viewport, "Measure");
  const measure = dictionary && readRectilinearMeasure(dictionary);
  if (!measure) return null;
  const [across] = measure.axis;
  const [up] = readNumberFormats(dictionary, "Y");
  if (!across || !up) return measure;
  const isStretched = up.unit !== across.unit || Math.abs(up.factor / across.factor - 1) > SAME_BOTH_WAYS;
  return isStretched ? null : measure;
}

/** How many points a unit of the page has. */
export function userUnitOf(page: PDFDict): number {
  const unit = numberEntry(page, "UserUnit") ?? 1;
  return unit > 0 ? unit : 1;
}

/** What is shown of a page; null without any usable box. */
export function pageBoxOf(page: PDFDict): Rect | null {
  return inheritedBox(page, "CropBox") ?? inheritedBox(page, "MediaBox");
}

function inheritedBox(page: PDFDict, key: string): Rect | null {
  let node: PDFDict | null = page;
  for (let depth = 0; node && depth < MAX_TREE_DEPTH; depth++) {
    const box = numbersEntry(node, key, 4);
    if (box?.length === 4) return rectFromArray(box);
    node = dictEntry(node, "Parent");
  }
  return null;
}

/** Null for a measure of another subtype, such as a geospatial one. */
export function readRectilinearMeasure(measure: PDFDict): RectilinearMeasure | null {
  if (measure.has(PDFName.of("Subtype")) && nameEntry(measure, "Subtype") !== "RL") return null;
  return {
    scaleText: shortTextEntry(measure, "R") ?? "",
    axis: readNumberFormats(measure, "X"),
    distance: readNumberFormats(measure, "D"),
    area: readNumberFormats(measure, "A"),
  };
}

export function readNumberFormats(measure: PDFDict, key: "X" | "Y" | "D" | "A"): NumberFormat[] {
  return Array.from(dictsEntry(measure, key), (format) => ({
    unit: shortTextEntry(format, "U") ?? "",
    factor: numberEntry(format, "C") ?? 1,
    display: (["F", "R", "T"] as const).find((display) => display === nameEntry(format, "F")) ?? "D",
    precision: numberEntry(format, "D") ?? 100,
    decimalSymbol: shortTextEntry(format, "RD") ?? ".",
    thousandsSymbol: shortTextEntry(format, "RT") ?? ",",
    prefix: shortTextEntry(format, "PS") ?? "",
    suffix: shortTextEntry(format, "SS") ?? "",
    unitPosition: nameEntry(format, "O") === "P" ? "P" : "S",
  }));
}

export function viewportDictionaries(context: PDFContext, viewports: readonly MeasuredViewport[]): PDFArray {
  return context.obj(
    viewports.map(({ bbox, name, measure }) => ({
      Type: "Viewport",
      BBox: [...bbox],
      Name: textString(name),
      Measure: measureDictionary(context, measure),
    })),
  );
}

export function measureDictionary(context: PDFContext, measure: RectilinearMeasure): PDFDict {
  const formats = (list: readonly NumberFormat[]) => list.map((format) => numberFormatDictionary(context, format));
  return context.obj({
    Type: "Measure",
    Subtype: "RL",
    R: textString(measure.scaleText),
    X: formats(measure.axis),
    D: formats(measure.distance),
    A: formats(measure.area),
  });
}

function numberFormatDictionary(context: PDFContext, format: NumberFormat): PDFDict {
  return context.obj({
    Type: "NumberFormat",
    U: textString(format.unit),
    C: format.factor,
    D: format.precision,
    F: format.display,
    RD: symbolString(format.decimalSymbol),
    RT: symbolString(format.thousandsSymbol),
    PS: symbolString(format.prefix),
    SS: symbolString(format.suffix),
    O: format.unitPosition,
  });
}

/** Plain symbols are written as they are, since many readers know them in that form only. */
function symbolString(text: string): PDFString | PDFHexString {
  return /^[ -'*-[\]-~]*$/.test(text) ? PDFString.of(text) : textString(text);
}

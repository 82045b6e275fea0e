/*
 * Collects the geographic measures of a PDF's pages, keyed by page index from 0. Each page's
 * viewports are searched for a measure of the subtype GEO, and its entries are copied into plain
 * values. Limits per page, per file and per entry bound what is kept, and pages without a usable
 * measure get no key.
 */
import { MAX_WKT_LENGTH } from "@quorvel/measure/geo/coordinate-systems/wktParser";
import type { GeoMeasure } from "@quorvel/measure/geo/regions/geoMeasure";
import type { PDFDict, PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { dictEntry, dictsEntry, nameEntry, numberEntry, numbersEntry, shortTextEntry } from "./readEntries";

const MAX_PAGE_MEASURES = 256;
const MAX_FILE_MEASURES = 4096;
const MAX_POINT_NUMBERS = 128;
const MAX_MATRIX_NUMBERS = 16;
const MAX_NAME_LENGTH = 120;

export function readGeoMeasures(document: PDFDocument): Map<number, GeoMeasure[]> {
  const measures = new Map<number, GeoMeasure[]>();
  let left = MAX_FILE_MEASURES;
  for (const [index, { node }] of document.getPages().entries()) {
    // Has to stop before a limit of 0 is passed on: `pageGeoMeasures` compares the count only
    // after adding, so it needs room for at least one.
    if (left === 0) break;
    // With 100 left in the file, a page gives at most 100 instead of 256.
    const found = pageGeoMeasures(node, Math.min(left, MAX_PAGE_MEASURES));
    if (found.length > 0) measures.set(index, found);
    left -= found.length;
  }
  return measures;
}

function pageGeoMeasures(page: PDFDict, limit: number): GeoMeasure[] {
  const measures: GeoMeasure[] = [];
  for (const viewport of dictsEntry(page, "VP")) {
    const measure = geoMeasureOf(viewport);
    if (measure) measures.push(measure);
    if (measures.length === limit) break;
  }
  return measures;
}

function geoMeasureOf(viewport: PDFDict): GeoMeasure | null {
  const measure = dictEntry(viewport, "Measure");
  if (!measure || nameEntry(measure, "Subtype") !== "GEO") return null;
  const bbox = numbersEntry(viewport, "BBox", 4);
  const gpts = numbersEntry(measure, "GPTS", MAX_POINT_NUMBERS);
  // Box and points are required; the other entries may be missing without losing the measure.
  if (bbox?.length !== 4 || !gpts) return null;
  return {
    bbox,
    gpts,
    lpts: numbersEntry(measure, "LPTS", MAX_POINT_NUMBERS),
    bounds: numbersEntry(measure, "Bounds", MAX_POINT_NUMBERS),
    gcs: coordinateSystemOf(measure, "GCS"),
    dcs: coordinateSystemOf(measure, "DCS"),
    pcsm: numbersEntry(measure, "PCSM", MAX_MATRIX_NUMBERS),
    name: (shortTextEntry(viewport, "Name") ?? "").slice(0, MAX_NAME_LENGTH),
  };
}

/**
 * Null only when the dictionary is missing. One without usable entries still gives an object, with
 * null for what couldn't be read.
 */
function coordinateSystemOf(measure: PDFDict, key: "GCS" | "DCS"): GeoMeasure["gcs"] {
  const system = dictEntry(measure, key);
  if (!system) return null;
  const epsg = numberEntry(system, "EPSG");
  const wkt = shortTextEntry(system, "WKT");
  // A WKT text that is too long is dropped whole, since a cut one would no longer be complete; the
  // viewport's name above is merely shortened.
  return {
    type: nameEntry(system, "Type"),
    epsg: Number.isInteger(epsg) ? epsg : null,
    wkt: wkt !== null && wkt.length <= MAX_WKT_LENGTH ? wkt : null,
  };
}

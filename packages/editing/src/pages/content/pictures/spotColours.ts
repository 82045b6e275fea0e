/** Colour spaces whose colours are inks of their own, such as a company's, with others to fall back on. */

import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { PDFArray, PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { forEachObject } from "../streams/dictionaryWalk";

/** Where a spot colour space has its names, what it falls back on, how that is reckoned, and what more is told. */
export const SPOT_PLACES = { names: 1, alternate: 2, transform: 3, attributes: 4 } as const;

const [SINGLE, SEVERAL] = [PDFName.of("Separation"), PDFName.of("DeviceN")];

/** The spot colours of a document, alone or several in one space. */
export function findSpotSpaces(document: PDFDocument): PDFArray[] {
  const found = new Set<PDFArray>();
  forEachObject(document, (value) => {
    const family = value instanceof PDFArray && value.size() > SPOT_PLACES.transform ? value.get(0) : undefined;
    if (family === SINGLE || family === SEVERAL) found.add(value as PDFArray);
  });
  return [...found];
}

export const isSingleSpot = (space: PDFArray) => space.get(0) === SINGLE;

export function spotNames(space: PDFArray): string[] {
  const names = space.lookup(SPOT_PLACES.names);
  const list = names instanceof PDFArray ? names.asArray().map((_, index) => names.lookup(index)) : [names];
  return list.map((name) => (name instanceof PDFName ? name.decodeText() : ""));
}

/** Every press has these, or they are none. */
const KNOWN = ["Cyan", "Magenta", "Yellow", "Black", "None", "All"];

/** The inks of a space of several that it doesn't describe each by itself. */
export function undescribedSpots(space: PDFArray): string[] {
  if (isSingleSpot(space)) return [];
  const attributes = space.size() > SPOT_PLACES.attributes ? space.lookup(SPOT_PLACES.attributes) : undefined;
  const told = attributes instanceof PDFDict ? attributes : null;
  const process = told && dictEntry(told, "Process")?.lookup(PDFName.of("Components"));
  const described = [
    ...((told && dictEntry(told, "Colorants")?.keys()) ?? []),
    ...(process instanceof PDFArray ? process.asArray() : []),
  ];
  return spotNames(space).filter((name) => !KNOWN.includes(name) && !described.includes(PDFName.of(name)));
}

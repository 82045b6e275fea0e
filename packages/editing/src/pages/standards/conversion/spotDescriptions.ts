/*
 * Gives colour spaces of several inks a Colorants entry for each ink that lacks one. Separation
 * spaces found in the document are gathered by name first; a missing one is computed from the
 * mixed space's own transform and then reused for later spaces, so a name keeps one description
 * throughout.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { type PDFArray, PDFDict, type PDFDocument, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { readPdfFunction } from "../../content/functions/pdfFunctions";
import { sampledFunction, UNIT } from "../../content/functions/sampledFunction";
import { plainColoursOf } from "../../content/pictures/plainColours";
import {
  findSpotSpaces,
  isSingleSpot,
  SPOT_PLACES,
  spotNames,
  undescribedSpots,
} from "../../content/pictures/spotColours";
import type { Fixes } from "./fixes";

/** Tells of every ink that is used together with others how it looks alone. One name means the same ink everywhere. */
export function describeSpots(document: PDFDocument, fixes: Fixes): void {
  const spaces = findSpotSpaces(document);
  const known = new Map<string, PDFObject>();
  // This pass has to finish before the next, so that a space the document defines itself wins over
  // a computed one wherever it stands. Of two with the same name the later one counts.
  for (const space of spaces) if (isSingleSpot(space)) known.set(spotNames(space)[0], space);
  for (const space of spaces) {
    for (const name of undescribedSpots(space)) {
      const single = known.get(name) ?? singleSpot(document, space, name);
      if (!single) continue;
      known.set(name, single);
      colorantsOf(document, space).set(PDFName.of(name), single);
      fixes.note("Spot colours described");
    }
  }
}

/** Null for a space whose colours can't be read. */
function singleSpot(document: PDFDocument, space: PDFArray, name: string): PDFArray | null {
  const { context } = document;
  const alternate = space.get(SPOT_PLACES.alternate);
  const transform = readPdfFunction(document, space.get(SPOT_PLACES.transform));
  if (!transform || !plainColoursOf(context, alternate)) return null;
  const names = spotNames(space);
  // The other inks are held at zero. For inks A and B, describing B at tint 0.4 samples the
  // transform at [0, 0.4].
  const alone = sampledFunction(document, UNIT, ([tint]) =>
    transform(names.map((other) => (other === name ? tint : 0))),
  );
  return context.obj([PDFName.of("Separation"), PDFName.of(name), alternate, alone]);
}

/**
 * Returns the dictionary that is stored in the space, so what the caller sets in it lands in the
 * document. Missing levels are created on the way, and a slot that holds something other than a
 * dictionary is overwritten.
 */
function colorantsOf({ context }: PDFDocument, space: PDFArray): PDFDict {
  const { attributes } = SPOT_PLACES;
  const stored = space.size() > attributes ? space.lookup(attributes) : undefined;
  const told = stored instanceof PDFDict ? stored : context.obj({});
  if (told !== stored && space.size() > attributes) space.set(attributes, told);
  else if (told !== stored) space.push(told);
  const colorants = dictEntry(told, "Colorants") ?? context.obj({});
  told.set(PDFName.of("Colorants"), colorants);
  return colorants;
}

/** Spot colours have other colours to fall back on where a press lacks their ink. */
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
} from "@quorvel/pdf/library/pdfLibrary";
import { readPdfFunction } from "../../content/functions/pdfFunctions";
import { canBeSampled, domainOf, sampledFunction } from "../../content/functions/sampledFunction";
import { colourFamily, plainColoursOf } from "../../content/pictures/plainColours";
import { findSpotSpaces, SPOT_PLACES, spotNames } from "../../content/pictures/spotColours";
import { arrayEntry } from "../../frame/dictionaryEntries";
import type { InkConverter } from "../colour-profiles/pressProfile";
import { screenValue } from "../colour-profiles/srgbProfile";
import type { RgbColours } from "./scanRgbColours";

const INKS = PDFName.of("DeviceCMYK");

/** Lets the spot colours of a document fall back on inks. Gives those that fell back on red, green and blue, or on Lab. */
export function convertSpotFallbacks(document: PDFDocument, converter: InkConverter | null): RgbColours {
  const found: RgbColours = { rgb: [], blocked: [] };
  /** Every page may have the same colours again, and each takes a while. */
  const known = new Map<PDFObject | undefined, { readonly fallback: Fallback; readonly inks: PDFObject | null }>();
  for (const space of findSpotSpaces(document)) {
    const fallback = fallbackOf(document.context, space.get(SPOT_PLACES.alternate));
    if (!fallback) continue;
    const label = `spot colour ${spotNames(space).join(", ")}`;
    found.rgb.push(label);
    const stored = space.lookup(SPOT_PLACES.transform);
    const former = known.get(stored);
    const inks = former?.fallback === fallback ? former.inks : inkTransform(document, stored, fallback, converter);
    known.set(stored, { fallback, inks });
    if (!inks) found.blocked.push(`${label}: cannot be converted`);
    else if (converter) {
      space.set(SPOT_PLACES.transform, inks);
      space.set(SPOT_PLACES.alternate, INKS);
    }
  }
  return found;
}

/** The function itself when nothing is to be converted, and null for one that can't be. */
function inkTransform(
  document: PDFDocument,
  stored: PDFObject | undefined,
  { scale, inksOf }: Fallback,
  converter: InkConverter | null,
): PDFObject | null {
  const transform = readPdfFunction(document, stored);
  const domain = domainOf(document, stored);
  const isSampled = transform && canBeSampled(domain, (tints) => transform(tints).map((value) => value / scale));
  if (!isSampled) return null;
  return converter ? sampledFunction(document, domain, (tints) => inksOf(transform(tints), converter)) : stored!;
}

interface Fallback {
  /** About how large the components of its colours get. */
  readonly scale: number;
  readonly inksOf: (colour: readonly number[], converter: InkConverter) => readonly number[];
}

const SCREEN: Fallback = {
  scale: 1,
  inksOf: ([red = 0, green = 0, blue = 0], converter) => converter.rgbToCmyk(red, green, blue),
};
const LAB: Fallback = {
  scale: 100,
  inksOf: ([lightness = 0, a = 0, b = 0], converter) => converter.labToCmyk(lightness, a, b),
};

/** Red, green and blue by how much light they are, as some programs reckon with them. */
const LIGHT: Fallback = {
  scale: 1,
  inksOf: (colour, converter) => SCREEN.inksOf(colour.map(screenValue), converter),
};

function isLight(context: PDFContext, space: PDFObject | undefined): boolean {
  const list = context.lookup(space);
  const measures = list instanceof PDFArray && list.size() > 1 ? list.lookup(1) : undefined;
  if (colourFamily(context, space) !== "CalRGB" || !(measures instanceof PDFDict)) return false;
  return (arrayEntry(measures, "Gamma")?.asArray() ?? []).every((gamma) => `${gamma}` === "1");
}

/** Null for colours that are inks or grey already. */
function fallbackOf(context: PDFContext, alternate: PDFObject | undefined): Fallback | null {
  if (isLight(context, alternate)) return LIGHT;
  if (plainColoursOf(context, alternate) === "rgb") return SCREEN;
  return colourFamily(context, alternate) === "Lab" ? LAB : null;
}

import {
  PDFArray,
  type PDFContext,
  PDFDict,
  PDFName,
  PDFNumber,
  type PDFObject,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, entryOf, numberEntry } from "../../frame";
import { type InkConverter, roundedInk } from "./colourSpaces";

const MAX_DEPTH = 16;

/** Writes the colours of a gradient as inks. False for one that can't be converted, which stays as it is. */
export function convertShading(shading: PDFDict, converter: InkConverter | null): boolean {
  const type = numberEntry(shading, "ShadingType") ?? 0;
  if (![1, 2, 3].includes(type) || entryOf(shading, "Function") instanceof PDFArray) return false;
  const stored = shading.get(PDFName.of("Function"));
  const background = arrayEntry(shading, "Background");
  const inks = background && coloursOf(background);
  if (background && !inks) return false;
  const convert = converter ?? { rgbToCmyk: () => [0, 0, 0, 0] };
  const converted = shading.context.lookup(stored) === undefined ? null : inkFunction(shading.context, stored, convert);
  if (converted === undefined) return false;
  if (!converter) return true;
  if (converted) shading.set(PDFName.of("Function"), converted);
  if (inks) shading.set(PDFName.of("Background"), inkList(shading.context, inks, converter));
  shading.set(PDFName.of("ColorSpace"), PDFName.of("DeviceCMYK"));
  return true;
}

/** A new function, since gradients may share the old one. Nothing for a kind that can't be converted. */
function inkFunction(
  context: PDFContext,
  value: PDFObject | undefined,
  converter: InkConverter,
  depth = 0,
): PDFDict | undefined {
  const stored = context.lookup(value);
  if (!(stored instanceof PDFDict) || stored instanceof PDFStream || depth > MAX_DEPTH) return undefined;
  const converted = stored.clone(context);
  converted.delete(PDFName.of("Range")); // one pair for each colour
  if (numberEntry(stored, "FunctionType") === 2) {
    for (const [key, standard] of [["C0", 0] as const, ["C1", 1] as const]) {
      const list = arrayEntry(stored, key);
      const colours = list ? coloursOf(list) : [standard, standard, standard];
      if (!colours || (!list && stored.has(PDFName.of(key)))) return undefined;
      converted.set(PDFName.of(key), inkList(context, colours, converter));
    }
    return converted;
  }
  const parts = numberEntry(stored, "FunctionType") === 3 ? arrayEntry(stored, "Functions") : null;
  if (!parts || parts.size() > 1000) return undefined;
  const functions = parts.asArray().map((part) => inkFunction(context, part, converter, depth + 1));
  if (functions.includes(undefined)) return undefined;
  converted.set(PDFName.of("Functions"), context.obj(functions as PDFDict[]));
  return converted;
}

function coloursOf(list: PDFArray): number[] | null {
  const numbers = list.asArray().map((_, index) => {
    const value = list.lookup(index);
    return value instanceof PDFNumber ? value.asNumber() : Number.NaN;
  });
  return numbers.length === 3 && numbers.every(Number.isFinite) ? numbers : null;
}

function inkList(context: PDFContext, [red, green, blue]: readonly number[], converter: InkConverter): PDFArray {
  return context.obj(converter.rgbToCmyk(red, green, blue).map(roundedInk));
}

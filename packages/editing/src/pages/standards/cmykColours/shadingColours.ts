/*
 * Turns the function, the background and the colour space of a gradient from red, green and blue
 * into inks. `convertShading` first tries `inkFunction`, which copies the function and converts
 * the colours written in it; where that isn't possible, `sampledInks` evaluates the function and
 * builds a new one from samples. Everything is worked out before the first entry is set, so a
 * refused gradient isn't left half converted. Without a converter the same attempt tells whether
 * it would succeed.
 */
import { entryOf, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import {
  PDFArray,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFName,
  PDFNumber,
  type PDFObject,
  type PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { readPdfFunction } from "../../content/functions/pdfFunctions";
import { canBeSampled, domainOf, sampledFunction } from "../../content/functions/sampledFunction";
import { arrayEntry } from "../../frame/dictionaryEntries";
import type { InkConverter } from "../colour-profiles/pressProfile";
import { roundedInk } from "./colourClasses";

/**
 * Functions can contain functions, and a damaged file may even nest one in itself; the limit ends
 * that.
 */
const MAX_DEPTH = 16;

/** Writes the colours of a gradient as inks. False for one that can't be converted, which stays as it is. */
export function convertShading(document: PDFDocument, shading: PDFDict, converter: InkConverter | null): boolean {
  const type = numberEntry(shading, "ShadingType") ?? 0;
  // The other types are meshes, which keep colours in their stream data.
  if (![1, 2, 3].includes(type)) return false;
  const stored = shading.get(PDFName.of("Function"));
  const background = arrayEntry(shading, "Background");
  // These are still red, green and blue; `inkList` converts them once nothing can fail any more.
  const inks = background && coloursOf(background);
  if (background && !inks) return false;
  // Gives the function code something to call when the question is merely whether the gradient can
  // be converted.
  const convert = converter ?? { rgbToCmyk: () => [0, 0, 0, 0], labToCmyk: () => [0, 0, 0, 0] };
  const isMissing = shading.context.lookup(stored) === undefined;
  // Null means that there is no function to replace and the rest goes ahead; undefined means that
  // this way failed and sampling is tried.
  const plain = isMissing ? null : inkFunction(shading.context, stored, convert);
  const converted = plain === undefined ? sampledInks(document, shading, type === 1 ? 2 : 1, convert) : plain;
  if (converted === undefined) return false;
  if (!converter) return true;
  if (converted) shading.set(PDFName.of("Function"), converted);
  if (inks) shading.set(PDFName.of("Background"), inkList(shading.context, inks, converter));
  shading.set(PDFName.of("ColorSpace"), PDFName.of("DeviceCMYK"));
  return true;
}

/** For functions whose colours can't be written as inks one by one. `inputs` is how many the gradient hands them. */
function sampledInks(
  document: PDFDocument,
  shading: PDFDict,
  inputs: number,
  converter: InkConverter,
): PDFRef | undefined {
  const stored = entryOf(shading, "Function");
  const functions = stored instanceof PDFArray ? stored.asArray() : [shading.get(PDFName.of("Function"))];
  const parts = functions.map((part) => readPdfFunction(document, part));
  const domain = domainOf(document, functions[0]);
  // One function with three results and three functions with one result each both come out as
  // three numbers.
  const colourAt = (values: readonly number[]) => parts.flatMap((part) => part?.(values) ?? []);
  // A domain has two bounds for each input, so a gradient of type 1, which hands over two inputs,
  // needs four numbers.
  if (parts.includes(null) || domain.length !== 2 * inputs || !canBeSampled(domain, colourAt)) return undefined;
  // Tries the lower bounds: the domain 0, 1, 0, 1 gives the inputs 0, 0.
  const isColour = colourAt(domain.filter((_, index) => index % 2 === 0)).length === 3;
  if (!isColour) return undefined;
  return sampledFunction(document, domain, (values) => {
    const [red, green, blue] = colourAt(values);
    return converter.rgbToCmyk(red, green, blue);
  });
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
  // The other entries, such as the domain and the exponent, carry over, so colours between two
  // ends are now mixed from inks.
  const converted = stored.clone(context);
  converted.delete(PDFName.of("Range")); // one pair for each colour
  if (numberEntry(stored, "FunctionType") === 2) {
    for (const [key, standard] of [["C0", 0] as const, ["C1", 1] as const]) {
      const list = arrayEntry(stored, key);
      // A missing C0 stands for black and a missing C1 for white. An entry that is there but isn't
      // a list is refused below.
      const colours = list ? coloursOf(list) : [standard, standard, standard];
      if (!colours || (!list && stored.has(PDFName.of(key)))) return undefined;
      converted.set(PDFName.of(key), inkList(context, colours, converter));
    }
    return converted;
  }
  const parts = numberEntry(stored, "FunctionType") === 3 ? arrayEntry(stored, "Functions") : null;
  if (!parts || parts.size() > 1000) return undefined;
  const functions = parts.asArray().map((part) => inkFunction(context, part, converter, depth + 1));
  // The parts must all give four inks, so one that can't be converted rules out the whole.
  if (functions.includes(undefined)) return undefined;
  converted.set(PDFName.of("Functions"), context.obj(functions as PDFDict[]));
  return converted;
}

/**
 * Null unless there are exactly three finite numbers. Items are looked up by index so that
 * references are followed.
 */
function coloursOf(list: PDFArray): number[] | null {
  const numbers = list.asArray().map((_, index) => {
    const value = list.lookup(index);
    return value instanceof PDFNumber ? value.asNumber() : Number.NaN;
  });
  return numbers.length === 3 && numbers.every(Number.isFinite) ? numbers : null;
}

/**
 * Four decimals are kept: 0.123456 is written as 0.1235.
 */
function inkList(context: PDFContext, [red, green, blue]: readonly number[], converter: InkConverter): PDFArray {
  return context.obj(converter.rgbToCmyk(red, green, blue).map(roundedInk));
}

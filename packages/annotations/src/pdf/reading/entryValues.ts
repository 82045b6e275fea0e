// The entries of an annotation, which may hold anything: a missing entry or one of another kind gives null.
import type { Rect } from "@quorvel/core/geometry/geometry";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { rectFromArray } from "@quorvel/core/geometry/rect";
import { PDFArray, type PDFDict, PDFName, PDFNumber } from "@quorvel/pdf/library/pdfLibrary";
import { numberText } from "../../model/numberTexts";
import { entryOf, nameEntry, stringText } from "../page-measures/readEntries";

/** A text of any length. */
export function textIn(dict: PDFDict, key: string): string | null {
  return stringText(entryOf(dict, key));
}

/** Some programs write as a text what should be a name, or the other way round. */
export function textOrNameIn(dict: PDFDict, key: string): string | null {
  return textIn(dict, key) ?? nameEntry(dict, key);
}

/** The numbers of a list; whatever else stands in it is passed over. */
export function numbersIn(dict: PDFDict, key: string): number[] {
  const list = entryOf(dict, key);
  return list instanceof PDFArray ? numbersOfList(list) : [];
}

function numbersOfList(list: PDFArray): number[] {
  const values = Array.from({ length: list.size() }, (_, index) => list.lookup(index));
  return values.filter((value) => value instanceof PDFNumber).map((value) => value.asNumber());
}

/** A list of exactly so many numbers. */
export function fixedNumbersIn(dict: PDFDict, key: string, count: number): number[] | null {
  const numbers = numbersIn(dict, key);
  return numbers.length === count && numbers.every(Number.isFinite) ? numbers : null;
}

export function rectIn(dict: PDFDict, key: string): Rect | null {
  const numbers = fixedNumbersIn(dict, key, 4);
  return numbers && rectFromArray(numbers);
}

/** The lists of numbers that stand in a list. */
export function numberListsIn(dict: PDFDict, key: string): number[][] {
  const list = entryOf(dict, key);
  const items = list instanceof PDFArray ? Array.from({ length: list.size() }, (_, index) => list.lookup(index)) : [];
  return items.filter((item) => item instanceof PDFArray).map(numbersOfList);
}

/** The names of a list of exactly two. */
export function namePairIn(dict: PDFDict, key: string): [string, string] | null {
  const list = entryOf(dict, key);
  const pair = list instanceof PDFArray && list.size() === 2 ? [list.lookup(0), list.lookup(1)] : [];
  const names = pair.filter((name) => name instanceof PDFName).map((name) => name.decodeText());
  return names.length === 2 ? [names[0], names[1]] : null;
}

/** Rounded to 4 decimals, far below what any screen or printer shows. */
export function numberListText(values: readonly number[]): string {
  return values.map((value) => numberText(roundTo(value, 4))).join(",");
}

/** Coordinates as points; a lone last number is dropped. */
export function coordinateListText(coordinates: readonly number[]): string {
  const points = Array.from({ length: Math.floor(coordinates.length / 2) }, (_, index) =>
    numberListText(coordinates.slice(2 * index, 2 * index + 2)),
  );
  return points.join(";");
}

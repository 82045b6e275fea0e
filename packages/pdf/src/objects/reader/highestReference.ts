import { isDigit, isRegular, isWhitespace } from "../syntax/pdfCharacters";
import { MAX_OBJECT_NUMBER } from "../syntax/pdfValue";

/** New objects must find room below the highest number that readers take. */
export const MAX_REFERRED_NUMBER = MAX_OBJECT_NUMBER / 2;

const R = 0x52;

/** The highest object number in all that looks like a reference ("12 0 R"). */
export function highestReferenceIn(bytes: Uint8Array): number {
  let highest = 0;
  for (let at = bytes.indexOf(R); at >= 0; at = bytes.indexOf(R, at + 1)) {
    if (!isWhitespace(bytes[at - 1]) || isRegular(bytes[at + 1])) continue;
    const generation = digitsBefore(bytes, at);
    const number = generation && digitsBefore(bytes, generation.start);
    if (number && number.value > highest && number.value < MAX_REFERRED_NUMBER) highest = number.value;
  }
  return highest;
}

function digitsBefore(bytes: Uint8Array, before: number): { readonly start: number; readonly value: number } | null {
  let end = before;
  while (isWhitespace(bytes[end - 1])) end--;
  let start = end;
  let value = 0;
  for (let unit = 1; isDigit(bytes[start - 1]) && end - start < 10; unit *= 10) value += unit * (bytes[--start] - 0x30);
  return end < before && start < end ? { start, value } : null;
}

/*
 * Reads the JSON that this program keeps in a child of the annotation element, and checks members
 * taken from it. Malformed JSON costs a warning and the private data, not the markup.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { type PlainObject, parseJsonObject } from "../../model/kept-extras/jsonObject";
import type { PlainValue } from "../../model/markupRecord";
import { PRIVATE_CHILD } from "../elements/privateData";
import type { SourceElement } from "./sourceElement";

/** What this program wrote beside the XFDF; its members are checked where they are used. */
export function readPrivateData(source: SourceElement): PlainObject {
  // A missing child and an empty one both give an empty object, without a warning.
  const text = source.childText(PRIVATE_CHILD);
  if (!text) return {};
  try {
    return parseJsonObject(text);
  } catch (error) {
    const id = source.attribute("name");
    const message = `Ignoring malformed private data: ${(error as Error).message}`;
    source.warn({ code: "bad-json", message, ...(id && { id }) });
    return {};
  }
}

export function finiteNumbers(value: PlainValue | undefined, count: number): number[] | null {
  // Number.isFinite converts nothing, so [1, "2"] is refused, as is a list of another length.
  const numbers = Array.isArray(value) && value.length === count && value.every(Number.isFinite);
  return numbers ? (value as number[]) : null;
}

export function privateBox({ box }: PlainObject): Rect | null {
  // Null sends readBox back to the rect and fringe.
  const numbers = finiteNumbers(box, 4);
  return numbers && rectFromCoords(numbers[0], numbers[1], numbers[2], numbers[3]);
}

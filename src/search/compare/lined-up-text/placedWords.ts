/*
 * Turns the words of a page into boxes, centres and heights on the revised page, with a key for
 * comparing their text. All measures are taken after the corners are mapped, so a mapping that
 * doubles sizes doubles the height, too.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { rectCentre, rectFromPoints } from "@quorvel/core/geometry/rect";
import type { PageText } from "@quorvel/text/page-text/building/pageText";

/** A word where it lies on the revised page. */
export interface PlacedWord {
  readonly key: string;
  /** Its place among the words of its page. */
  readonly index: number;
  readonly start: number;
  readonly end: number;
  readonly line: number;
  readonly box: Rect;
  readonly centre: Point;
  readonly height: number;
}

export function placeWords(
  text: PageText | null,
  ignoreCase: boolean,
  toRevised: (point: Point) => Point = (point) => point,
): PlacedWord[] {
  // A missing text gives an empty list, so the callback runs only where text exists.
  return (text?.words ?? []).map(({ start, end, line, quad }, index) => {
    const word = text!.text.slice(start, end);
    const corners = quad.map(toRevised);
    const box = rectFromPoints(corners);
    return {
      ...{ key: ignoreCase ? word.toLowerCase() : word, index, start, end, line, box },
      centre: rectCentre(box),
      height: pointDistance(corners[0]!, corners[3]!),
    };
  });
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectCentre, rectContainsPoint } from "@quorvel/core/geometry/rect";
import type { PageText } from "../building/pageText";

/** The words whose middle lies in a part of the page, one behind the other. */
export function wordsInRect({ text, words }: PageText, rect: Rect): string {
  const inside = words.filter(({ quad }) => rectContainsPoint(rect, rectCentre(rectFromQuad(quad))));
  return inside.map(({ start, end }) => text.slice(start, end)).join(" ");
}

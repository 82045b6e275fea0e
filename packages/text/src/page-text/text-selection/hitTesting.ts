/*
 * Finds the character or word at a point by measuring distances to character boxes. The other
 * lookups rest on the search for the nearest character, each with its own slop, and pass on its -1
 * as false or null.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { quadCentre } from "@quorvel/core/geometry/quad";
import type { PageText, TextRange } from "../building/pageText";
import { charactersOf, indexOfSpan } from "./charactersOnPage";
import { distanceToQuad, isWithinReach } from "./quadEdges";

/** The character under the point, or the nearest one within the slop; -1 when there is none. */
export function glyphAt(pageText: PageText, point: Point, slop = 0): number {
  let best = { index: -1, distance: Number.POSITIVE_INFINITY, fromCentre: Number.POSITIVE_INFINITY };
  for (const line of pageText.lines) {
    // Spares measuring the characters of lines that are out of reach.
    if (!isWithinReach(line.quad, point, slop)) continue;
    for (const { index, quad } of charactersOf(pageText, line)) {
      const distance = distanceToQuad(quad, point);
      if (distance > slop || distance > best.distance) continue;
      const fromCentre = pointDistance(quadCentre(quad), point);
      // Where boxes overlap, both distances are 0 and the nearer centre wins. On a full tie the
      // earlier index stays, so a surrogate pair yields its first unit.
      if (distance < best.distance || fromCentre < best.fromCentre) best = { index, distance, fromCentre };
    }
  }
  return best.index;
}

export function isOverText(pageText: PageText, point: Point, slop = 2): boolean {
  return glyphAt(pageText, point, slop) >= 0;
}

/** Null on a space or off the text. */
export function wordAt(pageText: PageText, point: Point): TextRange | null {
  const index = glyphAt(pageText, point, 1);
  // An index of -1 lies in no word, so the lookup ends in undefined.
  const word = pageText.words[indexOfSpan(pageText.words, index)];
  return word ? { page: pageText.page, start: word.start, end: word.end } : null;
}

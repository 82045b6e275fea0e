import type { Point } from "@quorvel/core/geometry/geometry";
import { pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { distanceToSegment, polygonSignedArea } from "@quorvel/core/geometry/polygon";
import { rectFromPoints } from "@quorvel/core/geometry/rect";
import { type Ring, segmentsOfRing, type WallSegment } from "./rings";
import { inkOfLine, measureFrom, STRAY, THINNEST_WALL, type Walls } from "./wallLines";
import { THICKEST_WALL } from "./wallOutline";

/** How far apart an outline is looked at, in page units: several times on each side of a small room. */
const LOOK_EVERY = 20;
/** The other face of a wall may run at this slope to the first one, and be drawn so much lighter or heavier. */
const BEND = 0.1;
const SAME_PEN = 0.7;

/** Places all along lines. */
export function placesOn(lines: readonly WallSegment[]): Point[] {
  return lines.flatMap(([from, to]) => {
    const parts = Math.ceil(pointDistance(from, to) / LOOK_EVERY);
    return Array.from({ length: parts }, (_, part) => {
      const along = (part + 0.5) / parts;
      return { x: from.x + along * (to.x - from.x), y: from.y + along * (to.y - from.y) };
    });
  });
}

/**
 * How much of an outline has the other face of a wall behind it, drawn with the same pen: from 0 to 1. Closed openings
 * don't count. `within` finds all lines of the drawing.
 */
export function backedShare(ring: Ring, within: Walls["within"], metre: number): number {
  const turn = Math.sign(polygonSignedArea(ring));
  const [thinnest, thickest] = [THINNEST_WALL * metre, THICKEST_WALL * metre];
  let [drawn, backed] = [0, 0];
  for (const side of segmentsOfRing(ring)) {
    const measure = measureFrom(side[0], side[1]);
    for (const place of placesOn([side])) {
      const { along } = measure(place);
      let face = 0;
      const behind: number[] = [];
      within(place.x - thickest, place.y - thickest, place.x + thickest, place.y + thickest, (line) => {
        const [a, b] = [measure(line[0]), measure(line[1])];
        if (Math.min(a.along, b.along) > along || Math.max(a.along, b.along) < along) return;
        if (Math.abs(a.off - b.off) > BEND * Math.abs(a.along - b.along)) return;
        const off = (-turn * (a.off + b.off)) / 2;
        if (Math.abs(off) <= STRAY) face = Math.max(face, inkOfLine(line));
        else if (off >= thinnest && off <= thickest) behind.push(inkOfLine(line));
      });
      if (face === 0) continue;
      drawn++;
      if (behind.some((ink) => ink >= SAME_PEN * face && face >= SAME_PEN * ink)) backed++;
    }
  }
  return drawn === 0 ? 0 : backed / drawn;
}

/** How far beyond a corner a line is looked for, in page units. */
const BEYOND = 3;

/** Tells whether a line of the drawing goes on from one point of it beyond another, as heavily as it came. */
export function goesOnFrom(from: Point, end: Point, distance: number, within: Walls["within"]): boolean {
  const measure = measureFrom(from, end);
  const length = pointDistance(from, end);
  const [inkBefore, inkBeyond] = [length / 2, length + distance].map((along) => {
    const { x, y } = pointBetween(from, end, along / length);
    let heaviest = 0;
    within(x - STRAY, y - STRAY, x + STRAY, y + STRAY, (line) => {
      const [a, b] = [measure(line[0]), measure(line[1])];
      const isInLine = Math.max(Math.abs(a.off), Math.abs(b.off)) <= 2 * STRAY;
      const isThere = Math.min(a.along, b.along) <= along && Math.max(a.along, b.along) >= along;
      if (isInLine && isThere) heaviest = Math.max(heaviest, inkOfLine(line));
    });
    return heaviest;
  });
  return inkBeyond > 0 && inkBeyond >= SAME_PEN * inkBefore;
}

/** Outlines with more corners at which both lines run on, as a part of all, lie among axes, sections and dimensions. */
const MOST_CROSSED = 0.7;

/** Whether an outline is made of lines that only cross each other, as those of no room do. */
export function isMadeOfCrossings(ring: Ring, within: Walls["within"]): boolean {
  const crossed = ring.filter((corner, index) => {
    const [before, after] = [ring.at(index - 1)!, ring[(index + 1) % ring.length]];
    return goesOnFrom(before, corner, BEYOND, within) && goesOnFrom(after, corner, BEYOND, within);
  });
  return crossed.length > MOST_CROSSED * ring.length;
}

/** How heavy the lines under an outline are, place by place, the lightest first. Closed openings don't count. */
export function inksUnder(ring: Ring, walls: readonly WallSegment[]): number[] {
  const places = placesOn(segmentsOfRing(ring)).map((place) => ({ ...place, ink: 0 }));
  const { x1, y1, x2, y2 } = rectFromPoints(ring);
  for (const line of walls) {
    const [a, b] = line;
    const [left, right] = [Math.min(a.x, b.x) - STRAY, Math.max(a.x, b.x) + STRAY];
    const [bottom, top] = [Math.min(a.y, b.y) - STRAY, Math.max(a.y, b.y) + STRAY];
    if (left > x2 || right < x1 || bottom > y2 || top < y1) continue;
    const ink = inkOfLine(line);
    for (const place of places) {
      if (ink <= place.ink || place.x < left || place.x > right || place.y < bottom || place.y > top) continue;
      if (distanceToSegment(place, a, b) <= STRAY) place.ink = ink;
    }
  }
  return places
    .map(({ ink }) => ink)
    .filter((ink) => ink > 0)
    .sort((a, b) => a - b);
}

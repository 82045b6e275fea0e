/*
 * Finds which space of a page lies inside which, and which ones overlap, by comparing their
 * cleaned outlines. Within a page the steps build on each other: spaces whose boxes meet are
 * paired up, each space then takes the smallest neighbour that contains it as its parent, and only
 * with those parents set are the pairs that remain tested for overlap. The pages share one work
 * budget, and once it is spent the links found so far stay as they are. The display order and the
 * walk outward read the parent links, so they belong after the nesting.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointsEqual } from "@quorvel/core/geometry/point";
import { polygonArea, polygonPerimeter } from "@quorvel/core/geometry/polygon";
import { rectContainsRect, rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import { WorkLimit } from "@quorvel/core/workLimit";
import { compareNames } from "../compareNames";
import type { SpaceShape } from "./spaceAnalysis";
import {
  cleanOutline,
  EDGE_TOLERANCE,
  enclosesArea,
  type Outline,
  outlinesCross,
  placeInOutline,
} from "./spaceOutlines";

const MAX_SPACES = 5000;
const MAX_WORK = 6_000_000;
/** Bigger pairs aren't compared edge by edge. */
const MAX_EDGE_PAIRS = 40_000;
/**
 * Bounds the walk outward as well as the recursion inward. Spaces at depth 0 to 64 are listed,
 * deeper ones are not.
 */
const MAX_DEPTH = 64;

/** A space with its place among the others of its page. */
export interface NestedSpace {
  readonly shape: SpaceShape;
  readonly outline: Outline;
  /** Square points. */
  readonly area: number;
  readonly perimeter: number;
  readonly box: Rect;
  readonly hasArea: boolean;
  /** The smallest space around it. */
  parent: NestedSpace | null;
  /** Neither of them inside the other. */
  readonly overlaps: NestedSpace[];
}

const NO_BOX: Rect = { x1: 0, y1: 0, x2: 0, y2: 0 };

/** In the order of the shapes. `isLimited` tells that there was too much to compare everything. */
export function nestSpaces(shapes: readonly SpaceShape[]): {
  readonly spaces: readonly NestedSpace[];
  readonly isLimited: boolean;
} {
  const spaces = shapes.slice(0, MAX_SPACES).map(nestedSpace);
  const work = new WorkLimit(MAX_WORK);
  for (const ofPage of groupBy(spaces, ({ shape }) => shape.page).values()) {
    nestPage(ofPage, work);
  }
  return { spaces, isLimited: work.isSpent || shapes.length > MAX_SPACES };
}

function nestedSpace(shape: SpaceShape): NestedSpace {
  const outline = cleanOutline(shape.polygon);
  const { sizes } = shape;
  // Given sizes win over those of the polygon, which only follows arcs. A size that is no finite
  // number becomes 0, so `hasArea` is false and the space takes no part in nesting or overlaps.
  const area = finite(sizes?.area ?? polygonArea(outline));
  return {
    ...{ shape, outline, area, perimeter: finite(sizes?.perimeter ?? polygonPerimeter(outline)) },
    box: outline.length > 0 ? rectFromPoints(outline) : NO_BOX,
    hasArea: enclosesArea(outline, area),
    parent: null,
    overlaps: [],
  };
}

function finite(value: number): number {
  return Number.isFinite(value) ? value : 0;
}

/** Of equal ones the first stays first. */
export function smallestFirst<Item extends { readonly area: number }>(spaces: readonly Item[]): Item[] {
  return [...spaces].sort((a, b) => a.area - b.area);
}

/** The spaces whose boxes meet that of each, in the order of the spaces. */
function neighboursOf(
  spaces: readonly NestedSpace[],
  work: WorkLimit,
): ReadonlyMap<NestedSpace, readonly NestedSpace[]> {
  const order = new Map(spaces.map((space, index) => [space, index]));
  const neighbours = new Map<NestedSpace, NestedSpace[]>(spaces.map((space) => [space, []]));
  // Sorted by left edge, the inner loop can stop at the first box that starts right of this one: a
  // box from 0 to 10 is compared with one starting at 10, but with none from 11 on. Each pair
  // comes up once and is entered on both sides.
  const fromLeft = [...spaces].sort((a, b) => a.box.x1 - b.box.x1);
  for (const [place, one] of fromLeft.entries()) {
    for (let i = place + 1; i < fromLeft.length && fromLeft[i].box.x1 <= one.box.x2; i++) {
      const other = fromLeft[i];
      if (!rectsIntersect(one.box, other.box)) continue;
      if (!work.spend(1)) return neighbours;
      neighbours.get(one)!.push(other);
      neighbours.get(other)!.push(one);
    }
  }
  // The sweep filled the lists from left to right. Back in the order of the spaces, equal areas
  // are tried, and overlaps noted, in the order of the input.
  for (const list of neighbours.values()) list.sort((a, b) => order.get(a)! - order.get(b)!);
  return neighbours;
}

function nestPage(spaces: readonly NestedSpace[], work: WorkLimit): void {
  const neighbours = neighboursOf(spaces, work);
  for (const space of spaces) {
    // From small to large, the first neighbour that contains the space is its direct parent. For a
    // room of 10 within one of 50 within one of 200, the 50 is reached first and the loop ends.
    for (const larger of smallestFirst(neighbours.get(space)!)) {
      if (work.isSpent) return;
      // The same outline twice lies side by side.
      if (larger.area < space.area || !contains(larger, space, work) || contains(space, larger, work)) continue;
      space.parent = larger;
      break;
    }
  }
  // Holds the spaces whose pairs are dealt with, so a pair isn't tested again from its other side
  // and no overlap is entered twice.
  const done = new Set<NestedSpace>();
  for (const one of spaces) {
    done.add(one);
    for (const other of neighbours.get(one)!) {
      if (done.has(other) || isWithin(one, other) || isWithin(other, one)) continue;
      if (work.isSpent) return;
      if (!overlap(one, other, work)) continue;
      one.overlaps.push(other);
      other.overlaps.push(one);
    }
  }
}

/** The spaces around one, from the inside out. */
export function spacesAround({ parent }: NestedSpace): NestedSpace[] {
  const around: NestedSpace[] = [];
  for (let next = parent; next && around.length < MAX_DEPTH; next = next.parent) around.push(next);
  return around;
}

/** From the bottom of each page up, each space followed by those inside it. */
export function inDisplayOrder(spaces: readonly NestedSpace[]): NestedSpace[] {
  const children = groupBy(spaces, ({ parent }) => parent);
  const order: NestedSpace[] = [];
  const add = (siblings: readonly NestedSpace[], depth: number) => {
    if (depth > MAX_DEPTH) return;
    for (const space of [...siblings].sort(compareSpaces)) {
      order.push(space);
      add(children.get(space) ?? [], depth + 1);
    }
  };
  add(
    spaces.filter(({ parent }) => parent === null),
    0,
  );
  return order;
}

function compareSpaces(a: NestedSpace, b: NestedSpace): number {
  return (
    a.shape.page - b.shape.page ||
    a.box.y1 - b.box.y1 ||
    a.box.x1 - b.box.x1 ||
    compareNames(a.shape.info.name, b.shape.info.name)
  );
}

function isWithin(inner: NestedSpace, outer: NestedSpace): boolean {
  return inner.parent !== null && spacesAround(inner).includes(outer);
}

function contains(outer: NestedSpace, inner: NestedSpace, work: WorkLimit): boolean {
  // The box is widened by the tolerance of the edge test, or a room sharing a wall could be turned
  // away here over a rounding error.
  if (!outer.hasArea || !inner.hasArea || !rectContainsRect(widened(outer.box), inner.box)) return false;
  // A corner on the edge counts as inside. What `spend` returns is ignored: a comparison once
  // begun runs to its end, and the callers look at `isSpent` before they begin another.
  return inner.outline.every((point) => {
    work.spend(outer.outline.length);
    return placeInOutline(point, outer.outline) !== "out";
  });
}

function widened({ x1, y1, x2, y2 }: Rect): Rect {
  return { x1: x1 - EDGE_TOLERANCE, y1: y1 - EDGE_TOLERANCE, x2: x2 + EDGE_TOLERANCE, y2: y2 + EDGE_TOLERANCE };
}

function overlap(one: NestedSpace, other: NestedSpace, work: WorkLimit): boolean {
  if (!one.hasArea || !other.hasArea) return false;
  // Two equal outlines have their corners on each other's edges and no edges that cross, so the
  // tests below would miss them.
  if (contains(one, other, work) && contains(other, one, work)) return true;
  if (hasCornerOf(one, other, work) || hasCornerOf(other, one, work)) return true;
  const pairs = one.outline.length * other.outline.length;
  // Crossing edges reveal shapes laid over each other like a plus sign, where neither has a corner
  // in the other. Two outlines of 200 points make 40,000 pairs and are still tested; 201 by 200
  // make 40,200 and count as not overlapping.
  if (pairs > MAX_EDGE_PAIRS) return false;
  work.spend(pairs);
  return outlinesCross(one.outline, other.outline);
}

/** Whether a corner of the other lies inside, and not just at a corner. */
function hasCornerOf({ outline }: NestedSpace, other: NestedSpace, work: WorkLimit): boolean {
  const isCorner = (point: Point) => outline.some((corner) => pointsEqual(corner, point, EDGE_TOLERANCE));
  return other.outline.some((point) => {
    work.spend(outline.length);
    return placeInOutline(point, outline) === "in" && !isCorner(point);
  });
}

/*
 * Makes zones out of the nested spaces, page by page, and finds the zones around a point. zoneMap
 * builds the regions, links each to those inside it and gathers the heights at which outlines
 * cross. zonesAt then tests a point against the regions of a page and uses the links, through
 * innermost, to drop a zone when a deeper one holds the point, too.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { WorkLimit } from "@quorvel/core/workLimit";
import { inDisplayOrder, type NestedSpace, nestSpaces, spacesAround } from "../analysis/nesting";
import type { SpaceShape } from "../analysis/spaceAnalysis";
import { type Outline, placeInOutline } from "../analysis/spaceOutlines";
import { crossingHeights } from "./cutting";
import type { ZoneInfo } from "./zoneInfo";

/**
 * Slack for the box test in zonesAt, so that rounding doesn't turn away a point on an edge before
 * placeInOutline has judged it.
 */
const BOX_MARGIN = 1e-9;

export interface ZoneRegion {
  readonly info: ZoneInfo;
  readonly outline: Outline;
  /** They take their share of an area from it, and give it to no other zone. */
  readonly cutouts: readonly Outline[];
  readonly area: number;
  readonly box: Rect;
  /** All zones inside it, at any depth. */
  readonly below: ReadonlySet<ZoneRegion>;
}

export interface PageZones {
  readonly regions: readonly ZoneRegion[];
  /** Where the outlines of overlapping zones pass each other, and where cut-outs pass what they meet in their zone. */
  readonly crossings: readonly number[];
}

export interface ZoneMap {
  readonly zones: readonly ZoneInfo[];
  readonly pages: ReadonlyMap<PageIndex, PageZones>;
  readonly isLimited: boolean;
  readonly overlap: boolean;
}

/** The spaces that can hold something, in the order of the spaces list. */
export function zoneMap(shapes: readonly SpaceShape[]): ZoneMap {
  const { spaces, isLimited } = nestSpaces(shapes);
  // This order carries through the maps below into the list of zones, by which zoneShares sorts
  // the shares.
  const usable = inDisplayOrder(spaces).filter(({ hasArea }) => hasArea);
  // The sets are made empty and handed to the regions, then filled once all regions exist. Each
  // region keeps the very set that is filled here, so it must not be copied on the way.
  const below = new Map(usable.map((space) => [space, new Set<ZoneRegion>()]));
  const regions = new Map(usable.map((space) => [space, regionOf(space, below.get(space)!)]));
  // A space around this one may have been left out for want of an area; it has no set, and is
  // passed over.
  for (const [space, region] of regions) for (const outer of spacesAround(space)) below.get(outer)?.add(region);
  const pages = new Map<PageIndex, PageZones>();
  for (const [page, ofPage] of groupBy(usable, ({ shape }) => shape.page)) {
    const crossings = ofPage.flatMap((space) => {
      const across = space.overlaps.map(({ outline }) => outline);
      const region = regions.get(space)!;
      return [
        ...across.flatMap((outline) => crossingHeights(space.outline, outline)),
        ...cutoutCrossings(region, across),
      ];
    });
    // Several pairs of outlines can cross at the same height, which is kept once.
    pages.set(page, { regions: ofPage.map((space) => regions.get(space)!), crossings: [...new Set(crossings)] });
  }
  return {
    zones: [...regions.values()].map(({ info }) => info),
    pages,
    isLimited,
    overlap: usable.some(({ overlaps }) => overlaps.length > 0),
  };
}

function cutoutCrossings({ outline, cutouts, below }: ZoneRegion, across: readonly Outline[]): number[] {
  if (cutouts.length === 0) return [];
  // All that a cut-out can meet in its zone: the zone's outline, the cut-outs, the zones that
  // overlap it and those inside it.
  const others = [outline, ...cutouts, ...across, ...[...below].map((inner) => inner.outline)];
  const boxes = others.map(rectFromPoints);
  return cutouts.flatMap((cutout) => {
    const box = rectFromPoints(cutout);
    // The boxes are found by index, so they must stay in the order of the others. Outlines whose
    // boxes lie apart can't cross and are spared the costlier search.
    const near = others.filter((other, index) => other !== cutout && rectsIntersect(boxes[index], box));
    return near.flatMap((other) => crossingHeights(cutout, other));
  });
}

function regionOf({ shape, outline, area, box }: NestedSpace, below: ReadonlySet<ZoneRegion>): ZoneRegion {
  const { id, page, info } = shape;
  // Number "12" and name "Hall" give "12 Hall". Without a number the trim takes off the leading
  // space, and without either the zone is called "Zone".
  const name = `${info.number} ${info.name}`.trim() || "Zone";
  return { info: { id, page, name }, outline, cutouts: shape.cutouts ?? [], area, box, below };
}

/** Without those that have another of them inside. */
export function innermost(regions: readonly ZoneRegion[]): readonly ZoneRegion[] {
  if (regions.length < 2) return regions;
  // With a floor, a hall in it and a room in the hall, only the room stays. Zones that merely
  // overlap all stay, as neither is below the other.
  return regions.filter(({ below }) => !regions.some((other) => below.has(other)));
}

/** The innermost zones around a point. On a shared edge the smallest zone has it. */
export function zonesAt(point: Point, regions: readonly ZoneRegion[], work: WorkLimit): readonly ZoneRegion[] {
  const inside: ZoneRegion[] = [];
  let smallest: ZoneRegion | null = null;
  for (const region of regions) {
    if (!rectContainsPoint(region.box, point, BOX_MARGIN)) continue;
    // Each outline costs as much as it has points. When the limit is used up, the answer looks the
    // same as for a point in no zone, so the caller has to ask the limit whether it is spent.
    if (!work.spend(region.outline.length)) return [];
    const place = placeInOutline(point, region.outline);
    if (place === "in") inside.push(region);
    if (place === "on" && (!smallest || isSmaller(region, smallest))) smallest = region;
  }
  // A zone that truly holds the point goes before one that has it on its edge.
  if (inside.length > 0) return innermost(inside);
  return smallest ? [smallest] : [];
}

/**
 * Equal areas are told apart by id, so that the choice doesn't hang on the order of the regions.
 * For a point on the edge between zones of 2,500 and 5,000, the first has it.
 */
function isSmaller(a: ZoneRegion, b: ZoneRegion): boolean {
  return a.area < b.area || (a.area === b.area && a.info.id < b.info.id);
}

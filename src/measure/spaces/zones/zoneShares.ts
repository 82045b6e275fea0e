import type { Point } from "@quorvel/core/geometry/geometry";
import { rectCentre, rectFromPoints } from "@quorvel/core/geometry/rect";
import { WorkLimit } from "@quorvel/core/workLimit";
import type { SpaceShape } from "../analysis/spaceAnalysis";
import { MAX_OUTLINE_POINTS, type Outline } from "../analysis/spaceOutlines";
import { type Part, partsOfArea, partsOfPath } from "./parting";
import type { ZoneShareResult, ZoneShares } from "./zoneInfo";
import { type PageZones, zoneMap, zonesAt } from "./zoneRegions";

const MAX_WORK = 30_000_000;

/** Where a measurement lies. */
export type ZoneGeometry =
  | { readonly kind: "point"; readonly point: Point }
  | { readonly kind: "path"; readonly points: readonly Point[] }
  /** Its outline, then its holes. */
  | { readonly kind: "area"; readonly rings: readonly [Outline, ...Outline[]] };

export type ZoneItem = ZoneShareResult["item"] & { readonly geometry: ZoneGeometry };

/** Parts every measurement between the zones of its page, in proportion to what lies in each. */
export function zoneShares(shapes: readonly SpaceShape[], items: readonly ZoneItem[]): ZoneShares {
  const { zones, pages, isLimited, overlap } = zoneMap(shapes);
  const order = new Map(zones.map(({ id }, index) => [id, index]));
  const work = new WorkLimit(MAX_WORK);
  // What is too big to cut must still be found at its centre.
  const lookups = new WorkLimit(MAX_WORK);
  let isUncut = false;
  const results = items.map(({ geometry, ...item }): ZoneShareResult => {
    const page = pages.get(item.page);
    const value = Number.isFinite(item.value) ? item.value : 0;
    if (!page) return { item, shares: [], none: value };
    const whole = () => wholeAt(centreOf(geometry), page, lookups);
    const isWhole = value === 0 || item.measureLabel === "Angle";
    const parts = isWhole ? whole() : partsOf(geometry, page, work);
    if (!parts) isUncut = true;
    return { item, ...shareOut(value, parts?.length ? parts : whole(), order) };
  });
  return { zones, items: results, limited: isLimited || isUncut || lookups.isSpent, overlap };
}

/** Null when it is too big to cut; none for a path or an area without a size. */
function partsOf(geometry: ZoneGeometry, page: PageZones, work: WorkLimit): readonly Part[] | null {
  if (geometry.kind === "point") return [];
  const count = geometry.kind === "path" ? geometry.points.length : geometry.rings.flat().length;
  if (count > MAX_OUTLINE_POINTS || work.isSpent) return null;
  if (geometry.kind === "path") return partsOfPath(geometry.points, page, work);
  return partsOfArea(geometry.rings, page, work);
}

function centreOf(geometry: ZoneGeometry): Point {
  if (geometry.kind === "point") return geometry.point;
  return rectCentre(rectFromPoints(geometry.kind === "path" ? geometry.points : geometry.rings[0]));
}

function wholeAt(point: Point, { regions }: PageZones, work: WorkLimit): readonly Part[] {
  return [{ zones: zonesAt(point, regions, work), fraction: 1 }];
}

/** What no zone has is the rest, so that everything adds up to the value. */
function shareOut(
  value: number,
  parts: readonly Part[],
  order: ReadonlyMap<string, number>,
): Pick<ZoneShareResult, "shares" | "none"> {
  const values = new Map<string, number>();
  let inZones = 0;
  for (const { zones, fraction } of parts) {
    if (zones.length > 0) inZones += fraction * value;
    for (const { info } of zones) values.set(info.id, (values.get(info.id) ?? 0) + fraction * value);
  }
  const hasRest = parts.some(({ zones }) => zones.length === 0);
  const shares = Array.from(values, ([zoneId, share]) => ({ zoneId, value: share })).filter((share) => share.value);
  return {
    shares: shares.sort((a, b) => order.get(a.zoneId)! - order.get(b.zoneId)!),
    none: hasRest ? value - inZones : 0,
  };
}

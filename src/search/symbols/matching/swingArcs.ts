/*
 * Measures the door in the symbol first, and then scans the page for doors from 0.8 to 3 times its
 * radius. The candidates of both scans are thinned out where they overlap; those of the page are
 * then joined where two leaves meet, and become matches. Null means that no door of sufficient
 * size was found in the symbol, an empty list that the page has none.
 */
import { type ArcCandidate, scanArcs } from "./arcScan";
import { QUARTER } from "./swingShape";
import type { GreyImage, MatchOptions, MatchWatch, SymbolMatch } from "./symbolMatch";

/** How much of a half-open door may be covered by others, and of any other door. */
const MAX_OVERLAP = { partly: 0.1, else: 0.5 };
/** In pixels: in a smaller circle with lines about it there would be doors, too. */
const LEAST_RADIUS = 12;
/** Other sizes differ by more. */
const SAME_SIZE = 0.05;

/** Finds doors of about any size, when the symbol is a door itself; otherwise null. */
export function findSwingArcs(
  page: GreyImage,
  template: GreyImage,
  {
    threshold = 0.95,
    maxMatches = 2000,
    maxMillis = 8000,
    shouldCancel,
  }: Pick<MatchOptions, "threshold" | "maxMatches" | "maxMillis"> & Pick<MatchWatch, "shouldCancel">,
): SymbolMatch[] | null {
  // The radius is sought between a third of the longer side and all of it: 50 pixels give 16.7 to
  // 50.
  const side = Math.max(template.width, template.height);
  const size = { smallest: side / 3, largest: side };
  const own = scanArcs(template, { ...size, threshold, maxMillis: 1500, maxMatches: 50, anyDoor: false });
  // The first one kept has the best rank, then the best score, then the largest radius.
  const radius = withoutOverlaps(own, 5)[0]?.radius;
  if (radius === undefined || radius < LEAST_RADIUS) return null;

  const sizes = { smallest: 0.8 * radius, largest: 3 * radius };
  const found = scanArcs(page, { ...sizes, threshold, maxMillis, maxMatches, anyDoor: true, shouldCancel });
  return pairedDoors(withoutOverlaps(found, maxMatches)).map((door) => {
    // With a symbol of radius 40, a door of 60 gets a scale of 1.5, and one of 41 none, as 1.025
    // is within the tolerance.
    const scale = door.radius / radius;
    return {
      ...{ x: Math.round(door.x), y: Math.round(door.y), w: Math.round(door.w), h: Math.round(door.h) },
      ...{ score: door.score, rotation: 0, arc: true },
      ...(Math.abs(scale - 1) > SAME_SIZE && { scale: Math.round(scale * 100) / 100 }),
    };
  });
}

function isHalfTurn({ sweep }: ArcCandidate): boolean {
  // In radians, a little below the 3.14 of a half turn.
  return sweep > 3;
}

function isPartlyOpen(door: ArcCandidate): boolean {
  // Compared exactly, so a quarter must carry the constant itself: one that is off by a rounding
  // error counts as partly open.
  return door.sweep !== QUARTER && !isHalfTurn(door);
}

function withoutOverlaps(doors: readonly ArcCandidate[], limit: number): ArcCandidate[] {
  const rank = (door: ArcCandidate) => (isHalfTurn(door) ? 0 : isPartlyOpen(door) ? 2 : 1);
  // The order decides who stays, since a door is only dropped for one kept before it: half turns
  // first, then quarters, then partly open ones.
  const ordered = [...doors].sort((a, b) => rank(a) - rank(b) || b.score - a.score || b.radius - a.radius);
  const kept: ArcCandidate[] = [];
  for (const door of ordered) {
    if (kept.length >= limit) break;
    if (!kept.some((other) => covers(other, door))) kept.push(door);
  }
  return kept;
}

function covers(other: ArcCandidate, door: ArcCandidate): boolean {
  const across = Math.min(other.x + other.w, door.x + door.w) - Math.max(other.x, door.x);
  const down = Math.min(other.y + other.h, door.y + door.h) - Math.max(other.y, door.y);
  if (across <= 0 || down <= 0) return false;
  const own = door.w * door.h;
  // Two quarter doors of 40 by 40 may share 800 pixels and both stay. A partly open one of that
  // size is dropped above 160.
  const most = isPartlyOpen(door) ? MAX_OVERLAP.partly * own : MAX_OVERLAP.else * Math.min(own, other.w * other.h);
  return across * down > most;
}

/** Two leaves that close against each other are one door. */
function pairedDoors(doors: readonly ArcCandidate[]): ArcCandidate[] {
  const used = new Set<ArcCandidate>();
  return doors.flatMap((door, index) => {
    if (used.has(door)) return [];
    // Only later doors are looked at, and a partner is marked as used, so no door ends up in two
    // pairs.
    const partner = doors.slice(index + 1).find((other) => !used.has(other) && isPair(door, other));
    if (!partner) return [door];
    used.add(partner);
    const [x, y] = [Math.min(door.x, partner.x), Math.min(door.y, partner.y)];
    const w = Math.max(door.x + door.w, partner.x + partner.w) - x;
    const h = Math.max(door.y + door.h, partner.y + partner.h) - y;
    // The radius stays that of one leaf, so the scale compares leaves and not the joint width. The
    // weaker leaf sets the score.
    return [{ ...door, x, y, w, h, score: Math.min(door.score, partner.score) }];
  });
}

function isPair(a: ArcCandidate, b: ArcCandidate): boolean {
  if (Math.abs(a.radius - b.radius) > 0.12 * a.radius) return false;
  const isParallel = Math.abs(a.dx - b.dx) <= 0.2 && Math.abs(a.dy - b.dy) <= 0.2;
  const isFacing = Math.abs(a.ex + b.ex) <= 0.2 && Math.abs(a.ey + b.ey) <= 0.2;
  if (!isParallel || !isFacing) return false;
  const reach = (a.radius + b.radius) / 2;
  // With radii of 40, a at (100, 50) and opening along (1, 0), b must lie within 8 of (180, 50).
  return Math.hypot(a.cx + 2 * reach * a.ex - b.cx, a.cy + 2 * reach * a.ey - b.cy) <= 0.2 * reach;
}

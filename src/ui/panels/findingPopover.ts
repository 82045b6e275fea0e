import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectOverlapArea } from "@quorvel/core/geometry/rect";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";

/** Where the popover of a finding goes, and what repairs several findings at once. Boxes are in the window's pixels. */

export interface PopoverSize {
  readonly w: number;
  readonly h: number;
}

export interface PopoverPlace {
  readonly left: number;
  readonly top: number;
  /** It covers neither the finding nor anything else that matters. */
  readonly free: boolean;
}

/** To the edges of the window, but for the top. */
const MARGIN = 8;
const MAX_OBSTACLES = 500;
/** Boxes that are closer count as touching. */
const LEAST_GAP = 1;
/** Covering the finding itself is so much worse than covering something else. */
const ANCHOR_WEIGHT = 4;

/** Pixels between a popover and its anchor. */
const GAP = 6;

/** The first free place around the anchor, or the one where the popover covers least. */
export function placeNearAnchor(
  anchor: Rect,
  size: PopoverSize,
  obstacles: readonly Rect[],
  bounds: Rect,
): PopoverPlace {
  const near = nearestTo(anchor, obstacles);
  let best: PopoverPlace | null = null;
  let leastCovered = Number.POSITIVE_INFINITY;
  for (const { left, top } of placesAround(anchor, size, GAP).map((place) => keptInside(place, size, bounds))) {
    const box = { x1: left, y1: top, x2: left + size.w, y2: top + size.h };
    const touched = near.filter((obstacle) => touches(box, obstacle));
    const onAnchor = rectOverlapArea(box, anchor);
    if (touched.length === 0 && onAnchor === 0) return { left, top, free: true };
    const covered = touched.reduce((sum, obstacle) => sum + Math.max(1, rectOverlapArea(box, obstacle)), 0);
    const score = ANCHOR_WEIGHT * onAnchor + covered;
    if (score >= leastCovered) continue;
    leastCovered = score;
    best = { left, top, free: false };
  }
  return best!;
}

type Place = Pick<PopoverPlace, "left" | "top">;

/** The best first. */
function placesAround({ x1, y1, x2, y2 }: Rect, { w, h }: PopoverSize, gap: number): Place[] {
  const [centred, middle] = [(x1 + x2 - w) / 2, (y1 + y2 - h) / 2];
  const [above, below] = [y1 - h - gap, y2 + gap];
  return [
    { left: x1, top: above },
    { left: x1, top: below },
    { left: x2 + gap, top: middle },
    { left: x1 - w - gap, top: middle },
    { left: centred, top: above },
    { left: centred, top: below },
    { left: x1, top: above - h - gap },
    { left: x1, top: below + h + gap },
  ];
}

function keptInside({ left, top }: Place, { w, h }: PopoverSize, bounds: Rect): Place {
  return {
    left: Math.max(bounds.x1 + MARGIN, Math.min(left, bounds.x2 - w - MARGIN)),
    top: Math.max(bounds.y1, Math.min(top, bounds.y2 - h - MARGIN)),
  };
}

function nearestTo(anchor: Rect, obstacles: readonly Rect[]): readonly Rect[] {
  if (obstacles.length <= MAX_OBSTACLES) return obstacles;
  const distance = ({ x1, y1, x2, y2 }: Rect) =>
    Math.hypot(x1 + x2 - anchor.x1 - anchor.x2, y1 + y2 - anchor.y1 - anchor.y2);
  return obstacles.toSorted((a, b) => distance(a) - distance(b)).slice(0, MAX_OBSTACLES);
}

function touches(a: Rect, b: Rect): boolean {
  return a.x1 < b.x2 + LEAST_GAP && b.x1 < a.x2 + LEAST_GAP && a.y1 < b.y2 + LEAST_GAP && b.y1 < a.y2 + LEAST_GAP;
}

/** An area of a page that has to be redacted again. */
export interface FixArea extends Rect {
  readonly page: PageIndex;
}

type PopoverFix =
  /** Cleans the file of these categories of hidden information. */
  | { readonly kind: "sanitise"; readonly cats: readonly string[] }
  | { readonly kind: "reapply"; readonly areas: readonly FixArea[] }
  /** Takes the terms out of a markup's text. */
  | { readonly kind: "markup"; readonly id: string; readonly terms: readonly string[] }
  /** Takes the terms out of an object of the file. */
  | { readonly kind: "scrub"; readonly obj: string; readonly terms: readonly string[] };

export interface MergedFixes {
  readonly cats: readonly string[];
  readonly areas: readonly FixArea[];
  readonly markups: readonly { readonly id: string; readonly page: PageNumber; readonly terms: readonly string[] }[];
  readonly scrubs: readonly { readonly obj: string; readonly terms: readonly string[] }[];
}

interface FixableFinding {
  readonly page: PageNumber;
  readonly fix?: PopoverFix | null;
}

/** Every fix once, in the order in which the findings name them. */
export function mergeFindingFixes(findings: readonly FixableFinding[]): MergedFixes {
  const cats = new Set<string>();
  const areas = new Map<string, FixArea>();
  const markups = new Map<string, { page: PageNumber; terms: Set<string> }>();
  const scrubs = new Map<string, Set<string>>();
  for (const { page, fix } of findings) {
    switch (fix?.kind) {
      case "sanitise":
        for (const category of fix.cats) cats.add(category);
        break;
      case "reapply":
        for (const area of fix.areas) {
          const key = [area.page, area.x1, area.y1, area.x2, area.y2].join(" ");
          if (!areas.has(key)) areas.set(key, area);
        }
        break;
      case "markup": {
        const known = markups.get(fix.id) ?? { page, terms: new Set() };
        markups.set(fix.id, { ...known, terms: new Set([...known.terms, ...fix.terms]) });
        break;
      }
      case "scrub":
        scrubs.set(fix.obj, new Set([...(scrubs.get(fix.obj) ?? []), ...fix.terms]));
    }
  }
  return {
    cats: [...cats],
    areas: [...areas.values()],
    markups: [...markups].map(([id, { page, terms }]) => ({ id, page, terms: [...terms] })),
    scrubs: [...scrubs].map(([obj, terms]) => ({ obj, terms: [...terms] })),
  };
}

export function isEmptyFixBatch({ cats, areas, markups, scrubs }: MergedFixes): boolean {
  return cats.length + areas.length + markups.length + scrubs.length === 0;
}

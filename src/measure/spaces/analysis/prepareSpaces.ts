/*
 * Combines space shapes and the other markups into rows with gross and net area, perimeter,
 * contents and notes. The shapes are nested first, then each item goes to the smallest space
 * around its point, so it counts once and not again in the spaces further out. The rows come last,
 * because net area and depth need the finished parent links. Input that is cut off or a spent
 * budget raises no error but sets the `limited` flag of the result.
 */
import { groupKey, shownUnitName, unitRatio } from "@app/model/measuring/quantity-units/unitRules";
import { countedInTotal } from "@app/model/measuring/rules/noScale";
import { commonArea } from "@quorvel/annotations/model/operations/commonArea";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectContainsPoint, rectFromPoints, rectsIntersect } from "@quorvel/core/geometry/rect";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { WorkLimit } from "@quorvel/core/workLimit";
import { compareNames } from "../compareNames";
import { inDisplayOrder, type NestedSpace, nestSpaces, smallestFirst, spacesAround } from "./nesting";
import type { SpaceAnalysis, SpaceContents, SpaceRow, SpaceShape, SpaceTotal } from "./spaceAnalysis";
import { crossesItself, EDGE_TOLERANCE, placeInOutline } from "./spaceOutlines";

const MAX_ITEMS = 20_000;
const MAX_WORK = 40_000_000;
/** Longer outlines aren't tested against themselves. */
const MAX_TESTED_POINTS = 120;

/** A markup that may lie in a space. */
export interface SpaceItem {
  readonly id: string;
  readonly page: PageIndex;
  /** What it is. */
  readonly group: string;
  /** Its centre. */
  readonly point: Point;
  readonly measures?: readonly SpaceTotal[];
  /** Its measures are those on paper. */
  readonly noScale?: boolean;
}

/** The spaces with what lies in each. An item counts in the smallest space around it. */
export function prepareSpaces(shapes: readonly SpaceShape[], items: readonly SpaceItem[]): SpaceAnalysis {
  const { spaces, isLimited } = nestSpaces(shapes);
  const placed = placeItems(spaces, items);
  const children = groupBy(spaces, ({ parent }) => parent);
  const rowOf = (space: NestedSpace): SpaceRow => {
    const { shape, area, perimeter, parent } = space;
    // Only the direct children: what lies deeper is already part of their gross area and would be
    // taken off twice.
    const within = children.get(space) ?? [];
    // The sum starts from the cut-outs. With a gross area of 100, a child of 30 and a cut-out of
    // 10 that lies in the child by 4, it is 30 + 6 = 36, which leaves 64 net.
    const inside = within.reduce((sum, child) => sum + child.area, cutoutArea(space, within));
    return {
      ...{ id: shape.id, ...shape.info, page: shape.page },
      ...{ depth: spacesAround(space).length, parentId: parent?.shape.id ?? null },
      ...{ grossPt2: area, netPt2: Math.max(0, area - inside), perimeterPt: perimeter },
      ...placed.contentsOf(space),
      notes: notesOf(space),
    };
  };
  return {
    rows: inDisplayOrder(spaces).map(rowOf),
    unassigned: placed.contentsOf(null),
    limited: isLimited || placed.isLimited,
  };
}

/** What was cut out of a space, but for what the spaces inside take away as well. */
function cutoutArea({ shape, outline }: NestedSpace, within: readonly NestedSpace[]): number {
  return (shape.cutouts ?? []).reduce((sum, cutout) => {
    const box = rectFromPoints(cutout);
    const near = within.filter((child) => rectsIntersect(child.box, box));
    const taken = near.reduce((area, child) => area + commonArea(cutout, child.outline), 0);
    // Only the part of the cut-out within the outline counts. Children that overlap can together
    // take more than the cut-out holds, so the rest is kept from going below 0.
    return sum + Math.max(0, commonArea(cutout, outline) - taken);
  }, 0);
}

function notesOf({ hasArea, outline, overlaps }: NestedSpace): string[] {
  const notes: string[] = [];
  if (!hasArea) notes.push("No area");
  // A triangle has only neighbouring edges, so fewer than 4 points can't cross.
  if (outline.length >= 4 && outline.length <= MAX_TESTED_POINTS && crossesItself(outline)) {
    notes.push("Outline crosses itself");
  }
  if (overlaps.length > 0) {
    // Two names at most, then a number: five overlaps read as "Overlaps A and B and 3 more".
    const names = overlaps.slice(0, 2).map(({ shape }) => shape.info.name || "a space");
    const more = overlaps.length > 2 ? ` and ${overlaps.length - 2} more` : "";
    notes.push(`Overlaps ${names.join(" and ")}${more}`);
  }
  return notes;
}

/** What lies in each space; null stands for none. */
interface PlacedItems {
  readonly contentsOf: (space: NestedSpace | null) => SpaceContents;
  readonly isLimited: boolean;
}

function placeItems(spaces: readonly NestedSpace[], items: readonly SpaceItem[]): PlacedItems {
  const work = new WorkLimit(MAX_WORK);
  // Sorted by size before the grouping, so that `spaceAround` can take the first hit as the
  // smallest space. Spaces without area can hold nothing and are left out.
  const bySize = groupBy(smallestFirst(spaces.filter(({ hasArea }) => hasArea)), ({ shape }) => shape.page);
  const names = new Map<string, string>();
  const contents = new Map<NestedSpace | null, Contents>();
  for (const item of items.slice(0, MAX_ITEMS)) {
    // Groups with the same key are counted together, under the name made from the first of them.
    const key = groupKey(item.group);
    if (!names.has(key)) names.set(key, shownUnitName(item.group) || item.group);
    const space = spaceAround(item, bySize.get(item.page) ?? [], work);
    const inside = contents.get(space) ?? new Contents();
    contents.set(space, inside);
    inside.add(names.get(key)!, item);
  }
  return {
    contentsOf: (space) => (contents.get(space) ?? new Contents()).read(),
    isLimited: work.isSpent || items.length > MAX_ITEMS,
  };
}

function spaceAround({ id, point }: SpaceItem, spaces: readonly NestedSpace[], work: WorkLimit): NestedSpace | null {
  for (const space of spaces) {
    // Without budget the item gets no space and is counted among the unassigned. Each candidate
    // costs 1, and its number of corners more once the box holds the point.
    if (!work.spend(1)) return null;
    // A markup never lies in the space that it draws itself.
    if (space.shape.id === id || !rectContainsPoint(space.box, point, EDGE_TOLERANCE)) continue;
    if (!work.spend(space.outline.length)) return null;
    if (placeInOutline(point, space.outline) !== "out") return space;
  }
  return null;
}

/**
 * Collects what lies in one space, or in none. The measures are kept as single parts until `read`,
 * because `countedInTotal` chooses from the whole list which of them add up.
 */
class Contents {
  readonly #groups = new Map<string, number>();
  /** What is added up, each in the unit of the first. */
  readonly #measured: { label: string; unit: string; parts: { value: number; noScale: boolean }[] }[] = [];
  #count = 0;

  add(group: string, { measures = [], noScale = false }: Pick<SpaceItem, "measures" | "noScale">): void {
    this.#count++;
    this.#groups.set(group, (this.#groups.get(group) ?? 0) + 1);
    for (const measure of measures) this.#addMeasure(measure, noScale);
  }

  #addMeasure({ label, unit, value }: SpaceTotal, noScale: boolean): void {
    // A single NaN would spoil the whole sum. The item itself is counted all the same.
    if (!Number.isFinite(value)) return;
    for (const measured of this.#measured) {
      // Null means another label or a unit that can't be converted, and the search goes on. When
      // the first length came in m and the ratio for cm is 0.01, a later 200 cm is stored as 2.
      // Without any match the measure opens a total of its own.
      const ratio = measured.label === label ? unitRatio(unit, measured.unit) : null;
      if (ratio === null) continue;
      measured.parts.push({ value: value * ratio, noScale });
      return;
    }
    this.#measured.push({ label, unit, parts: [{ value, noScale }] });
  }

  read(): SpaceContents {
    const groups = Array.from(this.#groups, ([group, count]) => ({ group, count }));
    const totals = this.#measured.map(({ label, unit, parts }): SpaceTotal => {
      const counted = countedInTotal(parts, ({ noScale }) => noScale);
      return { label, unit, value: counted.reduce((sum, { value }) => sum + value, 0) };
    });
    return { count: this.#count, groups: groups.sort((a, b) => compareNames(a.group, b.group)), totals };
  }
}

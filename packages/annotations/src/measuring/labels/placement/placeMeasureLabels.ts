import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectArea, rectUnion } from "@quorvel/core/geometry/rect";
import { PlacementHash } from "../placementGrid";
import { type CachedLabel, LABEL_CACHE_LIMIT } from "./cache";
import type { LabelPlacementOptions } from "./labelPlacementOptions";
import type { LabelRequest, PlacedLabel } from "./labelRequest";
import { broughtInside, collapsedLabel, placeFreeLabel, placeInCrowd, placeMovedLabel } from "./placeLabel";
import { isMoved, type PlacementView, type PreparedLabel, placementView, prepareLabel } from "./prepare";
import { Surroundings } from "./surroundings";

/** The side of the cells that hold placed labels, in font sizes: a little more than most labels are wide. */
const CELL_SHARE = 8;
const USUAL_FONT_SIZE = 10;
/** Among fewer labels a place is always looked for. */
const MIN_CROWD = 40;

/**
 * Places the labels of a page one after another, each clear of those before it; what a person moved comes first.
 * Labels come back in the order in which they were placed; those without a text or a place are left out.
 * Stops before each label, since thousands take longer than input may wait.
 */
export function* placeMeasureLabels(
  requests: readonly LabelRequest[],
  options: LabelPlacementOptions,
): Generator<void, PlacedLabel[]> {
  const view = placementView(options);
  const cache = options.exhaustive ? null : (options.cache ?? null);
  const surroundings = new Surroundings(options, cache, CELL_SHARE * Math.max(USUAL_FONT_SIZE, view.fontSize));
  const viewKey = keyOf(view);
  const labels: PlacedLabel[] = [];
  for (const request of movedFirst(requests)) {
    yield;
    if (request.text.trim() === "") continue;
    const key = cache ? `${viewKey}/${keyOf(request)}` : "";
    const stored = cache?.entries.get(request.id);
    const known = stored?.key === key ? stored : null;
    const placed = placeLabel(request, key, known, view, surroundings);
    if (cache && placed !== known) cache.entries.set(request.id, placed);
    if (!placed.result) continue;
    if (cache && placed === known) cache.reused++;
    else if (cache) cache.placedAnew++;
    labels.push(placed.result.label);
    if (placed.result.box) surroundings.add(placed.result.box);
  }
  if (cache && cache.entries.size > LABEL_CACHE_LIMIT) cache.entries.clear();
  return labels;
}

function keyOf(value: unknown): string {
  const hash = new PlacementHash();
  hash.any(value);
  return hash.key();
}

function movedFirst(requests: readonly LabelRequest[]): LabelRequest[] {
  return [...requests.filter(isMoved), ...requests.filter((request) => !isMoved(request))];
}

/** The known placement itself when nothing that it depends on has changed. */
function placeLabel(
  request: LabelRequest,
  key: string,
  known: CachedLabel | null,
  view: PlacementView,
  surroundings: Surroundings,
): CachedLabel {
  if (known && (!known.extent || keyNear(known.extent, known.crowd, surroundings) === known.neighbourhoodKey)) {
    return known;
  }
  const prepared = prepareLabel(request, view);
  const alone = { key, extent: null, crowd: 0, neighbourhoodKey: "" };
  if (!prepared) return { ...alone, result: null };
  if ("collapsedAt" in prepared) return { ...alone, result: collapsedLabel(request, prepared.collapsedAt, view) };
  if (isMoved(request)) return { ...alone, result: placeMovedLabel(request, prepared, view) };
  const extent = extentOnSheet(prepared, view);
  const crowd = crowdOf(prepared);
  const near = surroundings.near(extent, crowd);
  const result = near ? placeFreeLabel(request, prepared, near, view) : placeInCrowd(request, prepared, view);
  return { key, extent, crowd, neighbourhoodKey: near?.key ?? null, result };
}

/** Labels that would reach beyond the sheet are moved onto it. */
function extentOnSheet({ extent }: PreparedLabel, { bounds }: PlacementView): Rect {
  return bounds ? rectUnion(extent, broughtInside(extent, bounds)) : extent;
}

function keyNear(extent: Rect, crowd: number, surroundings: Surroundings): string | null {
  return surroundings.near(extent, crowd)?.key ?? null;
}

/** How many labels of its size fill all the places that it could take. */
function crowdOf({ extent, shape }: PreparedLabel): number {
  const size = shape.text.width * shape.text.height;
  return Math.max(MIN_CROWD, size > 0 ? rectArea(extent) / size : 0);
}

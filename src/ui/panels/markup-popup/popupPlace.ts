import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { placeBesideAnchor } from "@app/ui/sheet/stage/placeBesideAnchor";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";

/** So much of the selection has to be in view. */
const LEAST_VISIBLE = 24;
const PLACING = { gap: 10, margin: 8, sides: ["below", "above", "right", "left"] } as const;

/** What the popup of selected markups stands beside. */
export interface SelectionAnchor {
  readonly selection: ClientRect;
  /** Of its handles and labels, which stay clear. */
  readonly handles: readonly ClientRect[];
}

/** Null while the selection is out of view. `moved` is how far the person dragged the popup aside. */
export function placeMarkupPopup(host: ClientRect, anchor: SelectionAnchor, size: Size, moved: Point): Point | null {
  const { selection } = anchor;
  const visible = overlapOf(host, selection);
  const isVisible =
    visible.width >= Math.min(LEAST_VISIBLE, selection.width) &&
    visible.height >= Math.min(LEAST_VISIBLE, selection.height);
  if (!isVisible) return null;
  const handles = anchor.handles.filter(({ x, y, width, height }) => Number.isFinite(x + y + width + height));
  const reach = handles.reduce(unionOf, selection);
  const place = placeBesideAnchor(host, clippedTo(host, selection), clippedTo(host, reach), size, PLACING);
  if (moved.x === 0 && moved.y === 0) return { x: place.x, y: place.y };
  return {
    x: keptInside(place.x + moved.x, host.x, host.width - size.width),
    y: keptInside(place.y + moved.y, host.y, host.height - size.height),
  };
}

function keptInside(value: number, start: number, room: number): number {
  return clamp(value, start, start + Math.max(0, room));
}

/** Negative sizes tell how far apart they are. */
function overlapOf(a: ClientRect, b: ClientRect): ClientRect {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  const width = Math.min(a.x + a.width, b.x + b.width) - x;
  return { x, y, width, height: Math.min(a.y + a.height, b.y + b.height) - y };
}

function clippedTo(host: ClientRect, box: ClientRect): ClientRect {
  const clipped = overlapOf(host, box);
  return clipped.width < 0 || clipped.height < 0 ? box : clipped;
}

function unionOf(a: ClientRect, b: ClientRect): ClientRect {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)];
  const width = Math.max(a.x + a.width, b.x + b.width) - x;
  return { x, y, width, height: Math.max(a.y + a.height, b.y + b.height) - y };
}

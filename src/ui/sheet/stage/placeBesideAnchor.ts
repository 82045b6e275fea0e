import { type FloatingPlace, placeFloating, type Side } from "@app/measure/floating/placeFloating";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import type { Size } from "@quorvel/core/geometry/geometry";

interface PlaceOptions {
  readonly gap: number;
  readonly margin: number;
  readonly sides?: readonly Side[];
}

/** Boxes that count as touching despite rounding. */
const TOLERANCE = 0.01;

/** Puts a box beside what it has to keep clear of, centred on its anchor as far as the container lets it. */
export function placeBesideAnchor(
  container: ClientRect,
  anchor: ClientRect,
  avoided: ClientRect,
  size: Size,
  { gap, margin, sides }: PlaceOptions,
): FloatingPlace {
  const place = placeFloating(container, avoided, size, { gap, margin, sides });
  if (!isClear(place, avoided, gap)) return place;
  if (place.side === "above" || place.side === "below") {
    const room = { start: container.x + margin, end: container.x + container.width - margin - size.width };
    return { ...place, x: within(anchor.x + (anchor.width - size.width) / 2, room) };
  }
  const room = { start: container.y + margin, end: container.y + container.height - margin - size.height };
  return { ...place, y: within(anchor.y + (anchor.height - size.height) / 2, room) };
}

/** In a room that is too small the start wins. */
function within(value: number, { start, end }: { readonly start: number; readonly end: number }): number {
  return Math.max(start, Math.min(value, end));
}

function isClear({ side, x, y, width, height }: FloatingPlace, avoided: ClientRect, gap: number): boolean {
  switch (side) {
    case "above":
      return y + height <= avoided.y - gap + TOLERANCE;
    case "below":
      return y >= avoided.y + avoided.height + gap - TOLERANCE;
    case "right":
      return x >= avoided.x + avoided.width + gap - TOLERANCE;
    case "left":
      return x + width <= avoided.x - gap + TOLERANCE;
  }
}

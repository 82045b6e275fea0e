import type { Point } from "@quorvel/core/geometry/geometry";
import { addPoints, scalePoint, subtractPoints } from "@quorvel/core/geometry/point";
import { type RefObject, useLayoutEffect, useRef } from "react";

/**
 * Keeps what the person looks at where it is in its pane while the picture there grows or shrinks: the middle, or the spot
 * that was given to the function of the answer just before.
 */
export function useSteadyZoom(
  picture: RefObject<HTMLElement | null>,
  zoom: number,
  isThere: boolean,
): (spot: Point) => void {
  /** A spot of the pane, and the place of the picture that lies there, at a zoom of 1. */
  const held = useRef<{ readonly spot: Point; readonly place: Point } | null>(null);
  const hold = (spot: Point) => {
    if (!picture.current) return;
    held.current = { spot, place: scalePoint(subtractPoints(spot, cornerOf(picture.current)), 1 / zoom) };
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: the spot is held again for each zoom
  useLayoutEffect(() => {
    const pane = picture.current?.parentElement;
    if (!isThere || !pane) return;
    if (held.current) {
      const { spot, place } = held.current;
      const moved = subtractPoints(addPoints(cornerOf(picture.current!), scalePoint(place, zoom)), spot);
      pane.scrollBy({ left: moved.x, top: moved.y, behavior: "instant" });
    }
    const holdMiddle = () => hold({ x: pane.clientWidth / 2, y: pane.clientHeight / 2 });
    holdMiddle();
    pane.addEventListener("scroll", holdMiddle);
    return () => pane.removeEventListener("scroll", holdMiddle);
  }, [picture, zoom, isThere]);
  return hold;
}

/** Where the picture begins in its pane as that is scrolled now. */
function cornerOf({ offsetLeft, offsetTop, parentElement }: HTMLElement): Point {
  const { scrollLeft = 0, scrollTop = 0 } = parentElement ?? {};
  return { x: offsetLeft - scrollLeft, y: offsetTop - scrollTop };
}

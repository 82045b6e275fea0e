import { clientBoxOnPage } from "@app/commands/content/contentCommands";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { moveRect, rectsIntersect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type CSSProperties, type RefObject, useEffect, useLayoutEffect, useRef } from "react";

const MARGIN = 8;

/** Where a bar goes beside what it acts on. All figures are pixels of the layer over the sheets. */
export type BarRule = (target: Rect, bar: Size, room: Size) => Point;

/** 10 pixels above, or below where there is no room. */
const placeAbove: BarRule = ({ x1, y1, y2 }, { height }) => {
  const above = y1 - height - 10;
  return { x: x1, y: above >= MARGIN ? above : y2 + MARGIN };
};

export function keepInRoom({ x, y }: Point, bar: Size, room: Size): Point {
  return {
    x: Math.max(MARGIN, Math.min(x, room.width - bar.width - MARGIN)),
    y: Math.max(MARGIN, Math.min(y, room.height - bar.height - MARGIN)),
  };
}

interface BarPlace {
  readonly layer: RefObject<HTMLDivElement | null>;
  readonly bar: RefObject<HTMLDivElement | null>;
  /** It hides while its place isn't known, and while what it acts on is out of view. */
  readonly style: CSSProperties;
}

/** Keeps a bar beside an area of a page while the sheet moves. */
export function useBarPlace(page: PageIndex, area: Rect, rule: BarRule = placeAbove): BarPlace {
  const bar = useRef<HTMLDivElement>(null);
  const [layer, place] = useOnSheet(true, {
    measure: (origin) => {
      const client = clientBoxOnPage(page, area);
      const host = bar.current?.closest(".viewport-room");
      if (!client || !host || !bar.current) return null;
      const room = { width: host.clientWidth, height: host.clientHeight };
      const target = moveRect(client, -origin.x, -origin.y);
      if (!rectsIntersect(target, { x1: 0, y1: 0, x2: room.width, y2: room.height })) return null;
      const { width, height } = bar.current.getBoundingClientRect();
      return keepInRoom(rule(target, { width, height }, room), { width, height }, room);
    },
    keyOf: ({ x, y }) => halfPixels(x, y),
  });
  useKeyboard(bar);
  return { layer, bar, style: place ? { left: place.x, top: place.y } : { visibility: "hidden" } };
}

/** What is still being typed in a bar counts when people press beside it, and the sheet has the keys when it closes. */
function useKeyboard(bar: RefObject<HTMLDivElement | null>): void {
  useEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      const focused = document.activeElement;
      const isInside = bar.current?.contains(target as Node);
      if (!isInside && focused instanceof HTMLInputElement && bar.current?.contains(focused)) focused.blur();
    };
    window.addEventListener("pointerdown", onPress, true);
    return () => window.removeEventListener("pointerdown", onPress, true);
  }, [bar]);
  useLayoutEffect(() => {
    const element = bar.current;
    const takeKeys = () => {
      // The page has them after a change of the drawing, and when the button that was pressed can't be used for now.
      const focused = document.activeElement;
      if (focused === document.body || element?.contains(focused)) focusSheet();
    };
    takeKeys();
    return takeKeys;
  }, [bar]);
}

/** The tools hear the keys that the viewer hears. */
export function focusSheet(): void {
  engineInFront().engineHandles()?.viewer.element.focus({ preventScroll: true });
}

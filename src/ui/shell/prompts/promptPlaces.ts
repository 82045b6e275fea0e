import { showsDrawing } from "@app/model/hub/routes";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { useHubStore } from "@app/state/hubStore";
import type { Size } from "@quorvel/core/geometry/geometry";
import { useLayoutEffect, useState } from "react";
import { flushSync } from "react-dom";

/** The page bar's middle, which holds the page and never a toast. */
const PAGE_WIDTH = 160;
const MIN_TOAST_WIDTH = 120;
const MIN_TOAST_BAR_WIDTH = 640;
/** The question for a name, with the gap beside it. */
const PROMPT_WIDTH = 340;
/** A narrower bar has no room for it beside the page. */
const MIN_PROMPT_BAR_WIDTH = PAGE_WIDTH + 2 * PROMPT_WIDTH;

export interface ToastPlace {
  readonly left: number;
  readonly top: number;
  readonly height: number;
  readonly maxWidth: number;
}

/** At the left end of the page bar, up to the page; a bar so short that nothing fits there has the toast above it. */
export function toastInBar({ x, y, width, height: barHeight }: ClientRect): ToastPlace {
  const [left, height] = [x + 8, Math.max(16, barHeight - 8)];
  if (width < MIN_TOAST_BAR_WIDTH) return { left, top: y - height - 8, height, maxWidth: width - 16 };
  return { left, top: y + 4, height, maxWidth: Math.max(MIN_TOAST_WIDTH, width / 2 - PAGE_WIDTH / 2 - 16) };
}

/** Distances from the window's edges; of `top` and `bottom` one is given. */
export interface PromptPlace {
  readonly right: number;
  readonly top?: number;
  readonly bottom?: number;
}

/** At the right end of the page bar, above it where it is short, else in the corner of the window. */
export function namePromptPlace(bar: ClientRect | null, window: Size): PromptPlace {
  if (!bar) return { right: 16, bottom: 16 };
  const right = Math.max(8, window.width - (bar.x + bar.width) + 8);
  if (bar.width >= MIN_PROMPT_BAR_WIDTH) return { right, top: bar.y + 4 };
  return { right: Math.max(16, right), bottom: window.height - bar.y + 6 };
}

/** What the small views are placed by, in pixels that grow with the interface size, as those of a style do. */
export interface PromptSurroundings {
  readonly bar: ClientRect | null;
  readonly window: Size;
}

function surroundings(): PromptSurroundings {
  const bar = document.querySelector(".stage > .page-bar");
  const zoom = bar?.currentCSSZoom || 1;
  const window = { width: innerWidth / zoom, height: innerHeight / zoom };
  if (!bar) return { bar: null, window };
  const { x, y, width, height } = bar.getBoundingClientRect();
  return { bar: { x: x / zoom, y: y / zoom, width: width / zoom, height: height / zoom }, window };
}

/** Where the stage's page bar stands in the window. The home area covers it. */
export function useSurroundings(): PromptSurroundings {
  const isHome = useHubStore(({ route }) => !showsDrawing(route));
  const [around, setAround] = useState<PromptSurroundings>(surroundings);
  useLayoutEffect(() => {
    const measure = () => setAround(surroundings());
    // It gives way when the bar comes or goes, too. Its first size is told once the frame is laid out, before it is shown.
    const room = document.querySelector(".stage > .viewport-room");
    const resized = new ResizeObserver(() => flushSync(measure));
    if (room) resized.observe(room);
    else measure();
    window.addEventListener("resize", measure);
    return () => {
      resized.disconnect();
      window.removeEventListener("resize", measure);
    };
  }, []);
  return isHome ? { ...around, bar: null } : around;
}

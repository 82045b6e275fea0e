/*
 * Lies over the sheets while symbols are searched for, in one of two forms. While picking, it
 * takes the pointer on the sheets and hands the two corners of the drag to boxSymbol, in window
 * pixels; otherwise it outlines the hits of the last search. Both forms draw relative to the
 * layer's own place, so window positions have an origin taken off first.
 */
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { askOnSheet } from "@app/state/sheetAsk";
import { useStore } from "@app/state/useStore";
import { useEscape } from "@app/widgets/popup/escape";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { useEffect, useRef, useState } from "react";
import { boxSymbol } from "./boxSymbol";
import { type FoundHits, findSimilarStore } from "./findSimilarStore";
import { isInFront } from "./searchedPage";

/** More boxes would hide the drawing. */
export const MAX_SHOWN = 300;

/** What lies over the sheets: the box that is being drawn round the symbol, or the hits. */
export function SymbolLayer() {
  const isPicking = useStore(findSimilarStore, (state) => state.isPicking);
  const found = useStore(findSimilarStore, (state) => state.found);
  if (isPicking) return <PickLayer />;
  // The place of the boxes is found anew for each search.
  return found && found.hits.length > 0 ? <HitBoxes key={keyOf(found)} found={found} /> : null;
}

/**
 * Weak, so that ended searches aren't held by their numbers.
 */
const keys = new WeakMap<AbortController, number>();
let searches = 0;

/**
 * Gives each search a number for React's key. A changed result that carries the same controller
 * keeps its number, so its boxes stay mounted; a new search has a new controller, and they mount
 * afresh.
 */
function keyOf({ search }: FoundHits): number {
  const key = keys.get(search) ?? ++searches;
  keys.set(search, key);
  return key;
}

/** The sheets can still be scrolled and zoomed with the wheel while the symbol is boxed. */
function PickLayer() {
  const layer = useRef<HTMLDivElement>(null);
  const [drawn, setDrawn] = useState<Rect | null>(null);
  useEscape(true, () => findSimilarStore.set({ isPicking: false }));
  useEffect(() => followBox(layer.current!.parentElement!, setDrawn), []);
  return (
    <div ref={layer} className="symbol-layer">
      {drawn && <i className="drawn" style={placeOf(drawn)} />}
    </div>
  );
}

function placeOf(rect: Rect) {
  return { left: rect.x1, top: rect.y1, width: rectWidth(rect), height: rectHeight(rect) };
}

/** Takes the presses on the sheets for a box, and shows it in pixels of the room. The answer ends that. */
function followBox(room: HTMLElement, show: (drawn: Rect | null) => void): () => void {
  let drag: { readonly pointerId: number; readonly start: Point } | null = null;
  const follow = (event: PointerEvent) => {
    const end = { x: event.clientX, y: event.clientY };
    if (event.type === "pointerdown") {
      // The listeners sit on the window, so a press outside the sheets must be let through.
      const isOnSheets = event.target instanceof Element && event.target.closest(".viewport") !== null;
      if (event.button !== 0 || drag || !isOnSheets) return;
      // From here on only this pointer counts: a second finger can neither start another box nor
      // move this one.
      drag = { pointerId: event.pointerId, start: end };
    } else if (drag?.pointerId !== event.pointerId) return;
    // The capture phase starts at the window, so stopping the event here keeps the drag from
    // reaching the sheets.
    event.preventDefault();
    event.stopPropagation();
    const { start } = drag;
    if (event.type === "pointerup") void boxSymbol(start, end);
    if (event.type === "pointerup" || event.type === "pointercancel") {
      drag = null;
      show(null);
      return;
    }
    // With the room's left edge at 200, a press at 250 is drawn at 50.
    const { left, top } = room.getBoundingClientRect();
    show(rectFromTwoPoints({ x: start.x - left, y: start.y - top }, { x: end.x - left, y: end.y - top }));
  };
  const events = ["pointerdown", "pointermove", "pointerup", "pointercancel"] as const;
  for (const name of events) window.addEventListener(name, follow, true);
  room.dataset.boxing = "";
  const endAsk = askOnSheet("box");
  return () => {
    endAsk();
    delete room.dataset.boxing;
    // The capture flag must be the same as when adding, or the listeners would stay.
    for (const name of events) window.removeEventListener(name, follow, true);
  };
}

function HitBoxes({ found }: { readonly found: FoundHits }) {
  const hits = found.hits.slice(0, MAX_SHOWN);
  // With other pages in front the measure is null and no box is drawn. A single hit without a
  // place is a null in the list, so that the indexes still fit the hits.
  const [layer, places] = useOnSheet<readonly (Rect | null)[]>(true, {
    measure: (origin) => (isInFront(found.pageIds) ? hits.map((hit) => placeOnScreen(hit, origin)) : null),
    keyOf: (shown) => shown.map((place) => (place ? halfPixels(...Object.values(place)) : "-")).join(" "),
  });
  return (
    <div ref={layer} className="symbol-layer" aria-hidden="true">
      {hits.map(({ id, state }, index) => {
        const place = places?.[index];
        return place && <i key={id} data-state={state} style={placeOf(place)} />;
      })}
    </div>
  );
}

function placeOnScreen({ page, rect }: FoundHits["hits"][number], origin: Point): Rect | null {
  const span = engineInFront().pdfSpanClientRect(page, { x: rect.x1, y: rect.y1 }, { x: rect.x2, y: rect.y2 });
  if (!span) return null;
  const [x1, y1] = [span.x - origin.x, span.y - origin.y];
  return { x1, y1, x2: x1 + span.width, y2: y1 + span.height };
}

/*
 * Shows the overlay while the panel store holds a box request, and lets a box be drawn over the
 * sheets or, for pinning, has the pinning code follow the presses. The drag lives in drawBox
 * outside React, so the overlay measures it through useOnSheet and paints the result inside a
 * clipped copy of the viewer's rectangle. A finished box comes back through the store as page and
 * rectangle, and is mapped to the window again for display. The purpose of the request decides
 * which bar appears; ending the request unmounts everything, and the effect's cleanup takes the
 * listeners away.
 */
import "./boxes.css";
import { endBox } from "@app/commands/pages/cropLabelsSelection";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { type BoxRequest, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { Button } from "@app/widgets/button/Button";
import { useEscape } from "@app/widgets/popup/escape";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type CSSProperties, useEffect } from "react";
import { followPinning, PinBar } from "../paperclips/pinning";
import { CropBar } from "./CropBar";
import { draggedBox, followBoxDrawing } from "./drawBox";

const BAR_GAP = 10;
const LEAST_BAR = 240;
/** On a smaller view the bars stay where their sheet puts them. */
const NARROW_VIEW = 600;

/** Lets the person draw a box on a page, or click the place of files, and has the bar that says what it is for. */
export function BoxOverlay() {
  // The hooks that listen sit in the inner component, so they exist just as long as a request
  // does.
  const box = usePagePanelStore((state) => state.box);
  return box ? <OpenBoxOverlay purpose={box.purpose} /> : null;
}

function OpenBoxOverlay({ purpose }: Pick<BoxRequest, "purpose">) {
  const version = usePagePanelStore((state) => state.version);
  useEscape(true, endBox);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a page edit shows the drawing anew
  useEffect(() => {
    // A new version runs the cleanup first, which also drops a box that is half drawn.
    const sheets = sheetsElement();
    if (!sheets) return undefined;
    return purpose === "pin" ? followPinning(sheets) : followBoxDrawing(sheets);
  }, [version, purpose]);
  const [layer, shown] = useOnSheet(true, {
    measure: () => placeOnScreen(),
    keyOf: ({ view, drawn }) => halfPixels(...Object.values(view), ...Object.values(drawn ?? {})),
    // A drag changes no React state, so measuring has to go on by itself while one runs.
    goesOn: () => draggedBox() !== null,
  });
  const bar = shown ? barPlace(shown.view) : undefined;
  return (
    <div ref={layer}>
      {shown?.drawn && (
        <div className="box-viewport" style={place(shown.view)} aria-hidden="true">
          <div className="drawn-box" style={place(shown.drawn, shown.view)} />
        </div>
      )}
      {purpose === "crop" && <CropBar place={bar} />}
      {purpose === "pin" && <PinBar place={bar} />}
      {purpose === "labels" && (
        <section className="pop box-bar" style={bar} aria-label="Page labels">
          <p>Drag a box around the sheet number on any page</p>
          <Button onClick={endBox}>Cancel</Button>
        </section>
      )}
    </div>
  );
}

function sheetsElement(): HTMLElement | null {
  return engineInFront().engineHandles()?.viewer.element ?? null;
}

/** Both in the browser's window; no box until one is drawn. */
function placeOnScreen(): { readonly view: Rect; readonly drawn: Rect | null } | null {
  const sheets = sheetsElement();
  if (!sheets) return null;
  const { left, top, right, bottom } = sheets.getBoundingClientRect();
  return { view: { x1: left, y1: top, x2: right, y2: bottom }, drawn: draggedBox() ?? keptBox() };
}

function keptBox(): Rect | null {
  const { page, rect } = pagePanelStore.get().box ?? {};
  if (!page || !rect) return null;
  // Two opposite corners are enough: rectFromTwoPoints orders them again after a turned view or
  // the upward PDF axis has swapped them.
  const [from, to] = [
    engineInFront().pdfToClient(page - 1, rect.x1, rect.y1),
    engineInFront().pdfToClient(page - 1, rect.x2, rect.y2),
  ];
  return from && to && rectFromTwoPoints(from, to);
}

/**
 * The drawn box is a child of the viewport element, so the viewport's corner is taken off: 150 in
 * a view that starts at 100 gives left 50.
 */
function place(box: Rect, { x1, y1 }: Pick<Rect, "x1" | "y1"> = { x1: 0, y1: 0 }): CSSProperties {
  return { left: box.x1 - x1, top: box.y1 - y1, width: rectWidth(box), height: rectHeight(box) };
}

function barPlace(view: Rect): CSSProperties | undefined {
  if (rectWidth(view) <= NARROW_VIEW) return undefined;
  // A missing or unreadable zoom counts as 1, which keeps the divisions below finite.
  const zoom = Number(getComputedStyle(document.documentElement).getPropertyValue("--ui-zoom")) || 1;
  // CSS counts right from the window's right edge. In a window of 1200, a view ending at 1180
  // gives 30, which at zoom 1.25 is written as 24.
  const right = window.innerWidth - view.x2 + BAR_GAP;
  return {
    top: (view.y1 + BAR_GAP) / zoom,
    right: right / zoom,
    minWidth: Math.min(LEAST_BAR, rectWidth(view) - 2 * BAR_GAP),
  };
}

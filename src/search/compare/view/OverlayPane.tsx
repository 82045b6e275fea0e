/*
 * Shows the overlay canvas of the current sheet, scaled to the chosen or fitted zoom, and frames
 * the selected change. useOverlay asks for the canvas and reports loading, missing or failed
 * instead; Picture puts it into the page. A change's area goes from page to canvas coordinates and
 * then through the zoom, and the pane scrolls to its centre. The chosen zoom belongs to the
 * parent, so the wheel reports new values through onZoom.
 */
import type { CompareState } from "@app/state/viewer-store/compareState";
import { Empty, Notice, Progress } from "@app/widgets/notices";
import { pageToViewMatrix } from "@quorvel/core/geometry/page";
import { inflateRect, rectCentre, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { overlayOfSheet, pickPoints } from "../comparison/runningComparison";
import type { SheetOverlay } from "../raster/sheetOverlay";
import { dragToPan } from "./dragToPan";
import { clampOverlayZoom } from "./overlayZoom";
import { useSteadyZoom } from "./useSteadyZoom";

/**
 * Taken off the pane's width and height once each, so it is the free space of both sides together.
 */
const EDGE = 32;
/**
 * Added on each side of a change, after scaling, so the gap is the same at every zoom.
 */
const FRAME = 6;

interface OverlayPaneProps {
  readonly compare: CompareState;
  /** Null fits the sheet into the pane. */
  readonly zoom: number | null;
  readonly onZoom: (zoom: number) => void;
}

/**
 * One value holds either the overlay or the reason there is none, so two of these states can't be
 * shown at once.
 */
type Shown = SheetOverlay | "loading" | "missing" | Error;

/** Both issues of a sheet laid over each other. */
export function OverlayPane({ compare, zoom: chosenZoom, onZoom }: OverlayPaneProps) {
  const { sheet, align, linedUp, sheetInfo, changes, selected, selections, highlight } = compare;
  const pane = useRef<HTMLDivElement>(null);
  const picture = useRef<HTMLDivElement>(null);
  const [room, setRoom] = useState({ width: 0, height: 0 });
  const shown = useOverlay(sheet, align, linedUp, sheetInfo);
  const overlay = shown instanceof Error || typeof shown === "string" ? null : shown;
  const { width, height } = overlay?.canvas ?? { width: 1, height: 1 };
  // A sheet is shrunk to fit but not enlarged. A canvas of 2000 by 1000 in a room of 1032 by 832
  // gives 1000 / 2000 = 0.5 and 800 / 1000 = 0.8, so 0.5 is taken. Before the room is measured the
  // result is negative, so it must pass through the clamp below.
  const fitted = Math.min(1, (room.width - EDGE) / width, (room.height - EDGE) / height);
  const zoom = clampOverlayZoom(chosenZoom ?? fitted);
  const holdSpot = useSteadyZoom(picture, zoom, overlay !== null);

  useLayoutEffect(() => {
    const element = pane.current!;
    const sizes = new ResizeObserver(() => setRoom({ width: element.clientWidth, height: element.clientHeight }));
    sizes.observe(element);
    const stopPanning = dragToPan(element);
    return () => {
      sizes.disconnect();
      stopPanning();
    };
  }, []);
  // Without a dependency list the listener is renewed after each render, so it works with the
  // current zoom. It can't be passive, or preventDefault would have no effect.
  useLayoutEffect(() => {
    const element = pane.current!;
    const onWheel = (event: WheelEvent) => {
      // A plain wheel scrolls the pane; with Ctrl or Meta it zooms, and the browser's own zoom is
      // held back.
      if (!event.ctrlKey && !event.metaKey) return;
      event.preventDefault();
      const { left, top, width: shownWidth } = element.getBoundingClientRect();
      // Pointer positions are in shown pixels, the layout in its own. A pane 800 wide shown at
      // 1000 gives 1.25, so a pointer 250 from its left edge is at 200.
      const scale = shownWidth / element.offsetWidth; // the whole interface may be shown larger
      holdSpot({ x: (event.clientX - left) / scale, y: (event.clientY - top) / scale });
      // Only the direction counts, so one event is one step: up multiplies by 1.25, down divides
      // by it.
      onZoom(clampOverlayZoom(zoom * 1.25 ** -Math.sign(event.deltaY)));
    };
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => element.removeEventListener("wheel", onWheel);
  });

  const change = changes.find(({ id }) => id === selected);
  // The former picture stays while the next sheet loads, so the overlay's sheet is checked as well
  // as the change's. Otherwise the frame would be drawn on the wrong sheet.
  const area = overlay?.sheet === sheet && change?.sheet === sheet ? change.area : null;
  const place = overlay && area ? transformRect(pageToViewMatrix(overlay.view), area) : null;
  const frame = place && inflateRect(scaled(place, zoom), FRAME);
  // The frame is a new object on each render; as a plain yes or no it starts the scrolling only
  // when it appears, for instance once the overlay has loaded.
  const isFound = frame !== null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the person may move on and zoom, and comes back by another click
  useEffect(() => {
    if (!frame) return;
    const { offsetLeft, offsetTop } = picture.current!;
    const { x, y } = rectCentre(frame);
    const { clientWidth, clientHeight } = pane.current!;
    const isStill = matchMedia("(prefers-reduced-motion: reduce)").matches;
    pane.current!.scrollTo({
      left: offsetLeft + x - clientWidth / 2,
      top: offsetTop + y - clientHeight / 2,
      behavior: isStill ? "instant" : "smooth",
    });
  }, [isFound, selected, selections]);

  return (
    <div className="compare-overlay-side">
      {overlay?.isApart && (
        <Notice
          tone="warn"
          text="These sheets lie too far apart for Align."
          action={{ label: "Line up by two points", run: pickPoints }}
        />
      )}
      <div ref={pane} className="compare-overlay-pane" data-overlay-zoom={zoom}>
        {overlay && (
          <div ref={picture} className="compare-overlay" style={{ width: width * zoom, height: height * zoom }}>
            <Picture
              overlay={overlay}
              label={`Changes on sheet ${sheetInfo[overlay.sheet - 1]?.number ?? overlay.sheet}`}
            />
            {frame && highlight && (
              <i
                className="compare-frame"
                style={{ left: frame.x1, top: frame.y1, width: rectWidth(frame), height: rectHeight(frame) }}
              />
            )}
          </div>
        )}
        {shown === "loading" && <Progress label="Comparing the sheets" />}
        {shown === "missing" && <Empty text={`Sheet ${sheet} is on neither side.`} />}
        {shown instanceof Error && <Notice tone="error" text={`Comparing the sheets failed: ${shown.message}`} />}
      </div>
    </div>
  );
}

function scaled({ x1, y1, x2, y2 }: { x1: number; y1: number; x2: number; y2: number }, factor: number) {
  return { x1: x1 * factor, y1: y1 * factor, x2: x2 * factor, y2: y2 * factor };
}

/** The former picture stays until the next one is there. */
function useOverlay(sheet: number, ...reasons: readonly unknown[]): Shown {
  // "loading" is the start value only; a later sheet replaces the picture directly.
  const [shown, setShown] = useState<Shown>("loading");
  useEffect(() => {
    // Belongs to one request. The cleanup clears it, so a late answer for a former sheet can't
    // replace the current one.
    let isWanted = true;
    const show = (next: Shown) => {
      if (isWanted) setShown(next);
    };
    // The request takes just the sheet; the further reasons only make it run again when the
    // alignment or the sheet list changes.
    overlayOfSheet(sheet).then(
      (overlay) => show(overlay ?? "missing"),
      (error: Error) => {
        // An aborted request is no failure to show, so what is on screen stays.
        if (error.name !== "AbortError") show(error);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [sheet, ...reasons]);
  return shown;
}

function Picture({ overlay, label }: { readonly overlay: SheetOverlay; readonly label: string }) {
  const host = useRef<HTMLDivElement>(null);
  // The canvas is made outside React, so it is put in by hand, replacing the one before.
  useLayoutEffect(() => host.current!.replaceChildren(overlay.canvas), [overlay]);
  return <div ref={host} className="compare-picture" role="img" aria-label={label} />;
}

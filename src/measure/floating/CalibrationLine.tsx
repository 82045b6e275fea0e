import "./calibrationLine.css";
import type { Calibration } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, engineInFront } from "@app/state/engine-access/adapterAccess";
import { useStore } from "@app/state/useStore";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { pointBetween, pointDistance } from "@quorvel/core/geometry/point";
import { type KeyboardEvent, type PointerEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import { draftStore } from "../draftStore";
import { shownUserUnit } from "../userUnit";
import { labelSpotOnLine } from "./lineLabelSpot";

/** Pixels of the screen between the caption and what is left of the line on either side. */
const CAPTION_GAP = 6;
/** How far beside the line a caption stands that has no room in it. */
const CAPTION_OFFSET = 16;
const SNAP_PIXELS = 20;
/** The line runs along a line of the drawing when it is no further away. */
const ON_LINE_PIXELS = 1.5;

interface CalibrationLineProps {
  /** Says how long a line of so many points is; empty while nobody knows. */
  readonly captionOf: (points: number) => string;
}

interface ShownLine {
  readonly start: Point;
  readonly end: Point;
}

/** The line whose real length is asked for: with its length, and handles by which its ends are moved. */
export function CalibrationLine({ captionOf }: CalibrationLineProps) {
  const measured = useAppStore((state) => state.calibration);
  const draft = useStore(draftStore, (state) => state.draft);
  const line = measured ?? draftLine(draft);
  const [layer, shown] = useOnSheet<ShownLine>(line !== null, {
    measure: (origin) => (line ? lineOnScreen(line, origin) : null),
    keyOf: ({ start, end }) => halfPixels(start.x, start.y, end.x, end.y),
  });
  const caption = line ? captionOf(line.lengthPdf) : "";
  return (
    <div ref={layer} className="calibration-line" data-calibration-line="">
      {line && shown && caption && (
        <Caption
          key={measured ? "measured" : "draft"}
          line={line}
          shown={shown}
          text={caption}
          isDrawn={measured !== null}
        />
      )}
      {measured && shown && (
        <>
          <EndHandle end="start" at={shown.start} />
          <EndHandle end="end" at={shown.end} />
        </>
      )}
      {measured && !caption && <GuideLine line={measured} gap={null} />}
    </div>
  );
}

function draftLine(draft: ReturnType<typeof draftStore.get>["draft"]): Calibration | null {
  if (draft?.type !== "line" || appStore.get().tool !== "calibrate") return null;
  const { page, start, end } = draft;
  return { page: page + 1, start, end, lengthPdf: pointDistance(start, end) * shownUserUnit(page + 1) };
}

function lineOnScreen({ page, start, end }: Calibration, origin: Point): ShownLine | null {
  const [a, b] = [start, end].map((point) => engineInFront().pdfToClient(page - 1, point.x, point.y));
  if (!a || !b) return null;
  return { start: { x: a.x - origin.x, y: a.y - origin.y }, end: { x: b.x - origin.x, y: b.y - origin.y } };
}

interface CaptionProps {
  readonly line: Calibration;
  readonly shown: ShownLine;
  readonly text: string;
  readonly isDrawn: boolean;
}

/** Stands in the line, which is broken round it, or beside it where it would hide a line of the drawing. */
function Caption({ line, shown, text, isDrawn }: CaptionProps) {
  const caption = useRef<HTMLSpanElement>(null);
  const [{ width, height }, setSize] = useState<Size>({ width: 0, height: 0 });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text decides the size
  useLayoutEffect(() => {
    const { offsetWidth, offsetHeight } = caption.current!;
    setSize({ width: offsetWidth, height: offsetHeight });
  }, [text]);

  const length = pointDistance(shown.start, shown.end);
  const isInLine = isDrawn && width > 0 && width + 2 * CAPTION_GAP < length && !liesOnDrawing(line, length);
  const place = isInLine ? captionPlace(line, { width, height }, length) : 0.5;
  const { x, y } = pointBetween(shown.start, shown.end, place);
  const turn = uprightAngle(shown);
  const offset = isInLine ? 0 : -CAPTION_OFFSET;
  const half = (width / 2 + CAPTION_GAP) / length;
  return (
    <>
      <span
        ref={caption}
        className="caption"
        style={{ left: x, top: y, transform: `translate(-50%, -50%) rotate(${turn}deg) translateY(${offset}px)` }}
      >
        {text}
      </span>
      {isDrawn && <GuideLine line={line} gap={isInLine ? [place - half, place + half] : null} />}
    </>
  );
}

/** Degrees by which a text is turned to run along the line, and never upside down. */
function uprightAngle({ start, end }: ShownLine): number {
  const angle = radToDeg(Math.atan2(end.y - start.y, end.x - start.x));
  return angle > 90 ? angle - 180 : angle <= -90 ? angle + 180 : angle;
}

function liesOnDrawing({ page, start, end }: Calibration, pixels: number): boolean {
  const tolerance = (ON_LINE_PIXELS * pointDistance(start, end)) / pixels;
  return [1 / 3, 1 / 2, 2 / 3].every((share) =>
    engineInFront().snapToDrawing(page - 1, pointBetween(start, end, share), tolerance),
  );
}

/** Away from the labels of measurements. */
function captionPlace({ page, start, end }: Calibration, { width, height }: Size, pixels: number): number {
  const points = pointDistance(start, end) / pixels;
  const labels =
    engineInFront()
      .currentTakeoff()
      ?.placedLabels(page - 1) ?? [];
  const size = { width: width * points, height: height * points };
  const boxes = labels.map(({ box }) => box);
  return labelSpotOnLine(start, end, size, boxes, CAPTION_GAP * points);
}

interface GuideLineProps {
  readonly line: Calibration;
  /** Where it is left open, as shares of its length. */
  readonly gap: readonly [number, number] | null;
}

/** Drawn by the viewer, so that it moves with the sheet. */
function GuideLine({ line, gap }: GuideLineProps) {
  const [from, to] = gap ?? [0, 0];
  useEffect(() => {
    const { page, start, end } = line;
    const length = pointDistance(start, end);
    const open = to > from ? { from: from * length, to: to * length } : null;
    callEngine("Showing the line", (adapter) => adapter.showGuideLine({ page: page - 1, start, end, gap: open }));
  }, [line, from, to]);
  useEffect(() => () => callEngine("Showing the line", (adapter) => adapter.showGuideLine(null)), []);
  return null;
}

const STEPS: { readonly [key: string]: readonly [dx: number, dy: number] | undefined } = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

function EndHandle({ end, at }: { readonly end: "start" | "end"; readonly at: Point }) {
  const drag = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.currentTarget.hasPointerCapture(event.pointerId)) {
      moveEnd(end, event.clientX, event.clientY, !event.shiftKey);
    }
  };
  const step = (event: KeyboardEvent<HTMLButtonElement>) => {
    const [dx, dy] = STEPS[event.key] ?? [];
    if (dx === undefined || dy === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    const { x, y, width, height } = event.currentTarget.getBoundingClientRect();
    const size = event.shiftKey ? 10 : 1;
    moveEnd(end, x + width / 2 + dx * size, y + height / 2 + dy * size, false);
  };
  return (
    <button
      type="button"
      className="end-handle"
      aria-label={end === "start" ? "Line start" : "Line end"}
      title="Drag to adjust"
      style={{ left: at.x, top: at.y }}
      onPointerDown={(event) => event.button === 0 && event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={drag}
      onKeyDown={step}
    />
  );
}

/** Moves one end of the line to a point of the window, or to the drawing's nearest line there. */
function moveEnd(end: "start" | "end", clientX: number, clientY: number, snaps: boolean): void {
  const { calibration } = appStore.get();
  const adapter = engineInFront();
  const point = adapter.clientToPdf(clientX, clientY);
  if (!calibration || point?.page !== calibration.page) return;
  const page = calibration.page - 1;
  const unit = adapter.pdfSpanClientRect(page, point, { x: point.x + 100, y: point.y });
  const tolerance = unit ? (SNAP_PIXELS * 100) / Math.max(unit.width, unit.height) : 0;
  const snapped = snaps ? adapter.snapToDrawing(page, point, tolerance) : null;
  const { x, y } = snapped ?? point;
  const moved = { ...calibration, [end]: { x, y } };
  const lengthPdf = pointDistance(moved.start, moved.end) * shownUserUnit(calibration.page);
  if (lengthPdf > 0) appStore.set({ calibration: { ...moved, lengthPdf } });
}

/*
 * Puts a handle beside what is selected, to turn it by a drag or the arrow keys. useOnSheet
 * measures where the selection lies; RotateHandle draws the handle from that and makes degrees of
 * pointer positions and keys, which go back through turnTo and turnBy. A count symbol is given an
 * absolute rotation, whereas several markups are given differences from an angle that their handle
 * keeps in a ref. Angles grow counterclockwise. A drag holds one step of the history open, which
 * has to be ended even when the handle goes first.
 */
import type { AppState } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { TurnedSelection } from "@app/state/engine-access/operations/selectionAndSearch";
import { Icon } from "@app/widgets/Icon";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry/geometry";
import { degToRad, normaliseDegrees, radToDeg, roundTo } from "@quorvel/core/geometry/numbers";
import { type PointerEvent, useEffect, useMemo, useRef } from "react";

/** From the edge of what is turned to the middle of its handle, in pixels. */
const HANDLE_DISTANCE = 22;
/**
 * With Shift, a drag goes to multiples of this and a key turns by this much.
 */
const SNAP_STEP = 15;

const PLACING = "Placing the rotate handle";

const isSelecting = ({ tool, selection }: AppState) => tool === "select" && selection.length > 0;

/** Turns the selected count symbols. */
export function SymbolRotateHandle() {
  const isDragging = useRef(false);
  const [layer, symbol] = useOnSheet(useAppStore(isSelecting), {
    measure: (origin) =>
      inLayer(
        callEngine(PLACING, (adapter) => adapter.selectedCountSymbol()),
        origin,
      ),
    keyOf: ({ x, y, size, rotation }) => `${halfPixels(x, y, size)},${rotation}`,
    goesOn: () => isDragging.current,
  });
  // Sends one absolute rotation for the whole selection, so that selected symbols end up at the
  // same angle.
  const turnTo = (degrees: number) => {
    const rotation = normaliseAngle(degrees);
    try {
      engineInFront().editMarkupStyles(appStore.get().selection, { countSymbol: { rotation } });
    } catch (error) {
      reportEngineFailure("Turning the symbol", error);
    }
  };
  const turnBy = (degrees: number) => {
    // Asks the engine again, because the measured symbol may lag behind keys that follow each
    // other quickly. From 350, a turn by 15 makes 365, which turnTo brings down to 5.
    const now = callEngine(PLACING, (adapter) => adapter.selectedCountSymbol());
    turnTo((now?.rotation ?? symbol?.rotation ?? 0) + degrees);
  };
  return (
    <div ref={layer} className="rotate-layer">
      {symbol && (
        <RotateHandle
          what="symbol"
          centre={symbol}
          angle={symbol.rotation}
          onDrag={(isOn) => {
            isDragging.current = isOn;
          }}
          turnTo={turnTo}
          turnBy={turnBy}
        />
      )}
    </div>
  );
}

/** Turns several markups as a whole. Another selection starts at 0 again. */
export function SelectionRotateHandle() {
  const selected = useAppStore(({ tool, selection }) => (tool === "select" && selection.length > 1 ? selection : null));
  // As a string the ids compare by value: a new array with the same ids keeps the handle and its
  // angle, while other ids make another key and so a new handle.
  const ids = useMemo(() => selected?.join(), [selected]);
  return ids ? <WholeSelectionHandle key={ids} /> : null;
}

function WholeSelectionHandle() {
  const angle = useRef(0);
  /** The point of the page that a drag turns about. */
  const pivot = useRef<Point | null>(null);
  // The handle tells how far the selection was turned, which an undo may have taken back.
  useEffect(
    () =>
      engineInFront()
        .engineHandles()
        ?.markup?.store.events.on("change", ({ origin }) => {
          // Without this the next turn would be reckoned from an angle that the markups no longer
          // have.
          if (origin === "undo" || origin === "redo") angle.current = 0;
        }),
    [],
  );
  const isMoved = () => callEngine(PLACING, (adapter) => adapter.markupDragging()) ?? false;
  const [layer, selected] = useOnSheet(true, {
    measure: (origin) => {
      // While the markups are dragged by something other than this handle, no place is given for
      // it.
      if (!pivot.current && isMoved()) return null;
      const whole = inLayer(
        callEngine(PLACING, (adapter) => adapter.selectedMixed()),
        origin,
      );
      return whole && { ...whole, angle: angle.current };
    },
    // A turn about the middle can leave position and size as they were, so the angle has to be in
    // the key too.
    keyOf: (whole) => `${halfPixels(whole.x, whole.y, whole.size)},${whole.angle}`,
    goesOn: () => pivot.current !== null || isMoved(),
    canWait: true,
  });
  const turnTo = (degrees: number) => {
    const target = normaliseAngle(degrees);
    // The engine turns by a difference, not to an angle. From 355 to 5 it is -350, which ends in
    // the same position as 10.
    const difference = target - angle.current;
    if (Math.abs(difference) < 0.001) return;
    try {
      engineInFront().rotateSelectionAround(difference, pivot.current ?? selected?.pdf);
      // Set only after the engine has turned the markups, so that a failed turn isn't counted.
      angle.current = target;
    } catch (error) {
      reportEngineFailure("Turning the selection", error);
    }
  };
  return (
    <div ref={layer} className="rotate-layer">
      {selected && (
        <RotateHandle
          what="selection"
          centre={selected}
          angle={selected.angle}
          onDrag={(isOn) => {
            // Fixed for the whole drag, since the measured middle may shift while the markups
            // turn.
            pivot.current = isOn ? selected.pdf : null;
          }}
          turnTo={turnTo}
          turnBy={(degrees) => turnTo(angle.current + degrees)}
        />
      )}
    </div>
  );
}

function inLayer<Place extends Point>(place: Place | null | undefined, origin: Point): Place | null {
  return place ? { ...place, x: place.x - origin.x, y: place.y - origin.y } : null;
}

interface RotateHandleProps {
  readonly what: "symbol" | "selection";
  readonly centre: TurnedSelection;
  readonly angle: number;
  /** A drag began or ended. */
  readonly onDrag: (isOn: boolean) => void;
  readonly turnTo: (degrees: number) => void;
  readonly turnBy: (degrees: number) => void;
}

function RotateHandle({ what, centre, angle, onDrag, turnTo, turnBy }: RotateHandleProps) {
  const offset = handleOffset(angle, centre.size);
  const place = { x: centre.x + offset.x, y: centre.y + offset.y };
  const endDrag = useRef(() => {});
  useEffect(() => () => endDrag.current(), []); // a handle that goes while it is dragged isn't told of the end
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.button !== 0) return;
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    // Ends a drag that is still open before another step is held; at first this does nothing.
    endDrag.current();
    // However long it takes, one undo takes all of it back.
    const history = engineInFront().engineHandles()?.markup?.history;
    // Earlier edits become a step of their own, so that undoing the drag doesn't take them back
    // too.
    history?.flush();
    const endStep = history?.hold();
    endDrag.current = () => {
      endStep?.();
      onDrag(false);
    };
    onDrag(true);
  };
  const onPointerMove = (event: PointerEvent<HTMLButtonElement>) => {
    // The pointer is captured only during a drag, so merely hovering turns nothing.
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
    // The pointer counts from the window but the centre from this element, so its corner is taken
    // off first.
    const room = event.currentTarget.closest(".viewport-room")!.getBoundingClientRect();
    const dx = event.clientX - room.left - centre.x;
    const dy = event.clientY - room.top - centre.y;
    turnTo(pointerAngle(dx, dy, event.shiftKey));
  };
  return (
    <>
      <svg className="rotate-stem" aria-hidden="true">
        <line x1={centre.x} y1={centre.y} x2={place.x} y2={place.y} />
      </svg>
      <button
        type="button"
        className="rotate-handle"
        style={{ left: place.x, top: place.y }}
        aria-label={`Rotate ${what}`}
        title={`Rotate ${what} (drag, or use the arrow keys; Shift for 15 degrees)`}
        onPointerDown={onPointerDown}
        onPointerMove={onPointerMove}
        onLostPointerCapture={() => endDrag.current()}
        onKeyDown={(event) => {
          const turn = keyTurn(event.key, event.shiftKey);
          // Other keys go on to whoever handles them, Tab included.
          if (turn === 0) return;
          event.preventDefault();
          event.stopPropagation();
          turnBy(turn);
        }}
      >
        <Icon name="rotateCw" size={12} />
      </button>
    </>
  );
}

/** Degrees from 0 up to 360, without the crumbs of sums. */
export function normaliseAngle(degrees: number): number {
  // Rounding comes before the remainder: 359.999 becomes 360 and then 0, where the other order
  // would leave 360.
  return roundTo(normaliseDegrees(degrees), 2) % 360;
}

/** The angle of a point seen from the centre: 0 straight above, 90 on the left. */
export function pointerAngle(dx: number, dy: number, snaps: boolean): number {
  // The centre has no direction; without this line the negated zeros would make atan2 give half a
  // turn.
  if (dx === 0 && dy === 0) return 0;
  const degrees = radToDeg(Math.atan2(-dx, -dy));
  // Without Shift a drag goes by whole degrees. With it, 37 / 15 rounds to 2, which makes 30.
  const step = snaps ? SNAP_STEP : 1;
  return normaliseAngle(Math.round(degrees / step) * step);
}

/** Where the handle stands, seen from the centre. */
export function handleOffset(degrees: number, size: number): Point {
  // The reverse of pointerAngle, with y growing downwards. At 90 degrees and size 10 the distance
  // is 32, so x is -32 and y about 0.
  const angle = degToRad(degrees);
  const distance = size + HANDLE_DISTANCE;
  return { x: -Math.sin(angle) * distance, y: -Math.cos(angle) * distance };
}

/** How far a key turns, in degrees; 0 for other keys. */
export function keyTurn(key: string, isLarge: boolean): number {
  const step = isLarge ? SNAP_STEP : 5;
  if (key === "ArrowLeft" || key === "ArrowUp") return step;
  return key === "ArrowRight" || key === "ArrowDown" ? -step : 0;
}

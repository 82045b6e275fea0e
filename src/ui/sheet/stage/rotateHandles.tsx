import type { AppState } from "@app/state/app-store";
import { appStore } from "@app/state/app-store";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine, currentAdapter, reportEngineFailure } from "@app/state/engine-access";
import type { TurnedSelection } from "@app/state/engine-access/operations/selectionAndSearch";
import { Icon } from "@app/widgets/icon";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry";
import { type PointerEvent, useMemo, useRef } from "react";
import { handleOffset, keyTurn, normaliseAngle, pointerAngle } from "./turning";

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
  const turnTo = (degrees: number) => {
    const rotation = normaliseAngle(degrees);
    try {
      currentAdapter().editMarkupStyles(appStore.get().selection, { countSymbol: { rotation } });
    } catch (error) {
      reportEngineFailure("Turning the symbol", error);
    }
  };
  const turnBy = (degrees: number) => {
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
  const ids = useMemo(() => selected?.join(), [selected]);
  return ids ? <WholeSelectionHandle key={ids} /> : null;
}

function WholeSelectionHandle() {
  const angle = useRef(0);
  /** The point of the page that a drag turns about. */
  const pivot = useRef<Point | null>(null);
  const isMoved = () => callEngine(PLACING, (adapter) => adapter.markupDragging()) ?? false;
  const [layer, selected] = useOnSheet(true, {
    measure: (origin) => {
      if (!pivot.current && isMoved()) return null;
      const whole = inLayer(
        callEngine(PLACING, (adapter) => adapter.selectedMixed()),
        origin,
      );
      return whole && { ...whole, angle: angle.current };
    },
    keyOf: (whole) => `${halfPixels(whole.x, whole.y, whole.size)},${whole.angle}`,
    goesOn: () => pivot.current !== null || isMoved(),
    canWait: true,
  });
  const turnTo = (degrees: number) => {
    const target = normaliseAngle(degrees);
    const difference = target - angle.current;
    if (Math.abs(difference) < 0.001) return;
    try {
      currentAdapter().rotateSelectionAround(difference, pivot.current ?? selected?.pdf);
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
  const onPointerDown = (event: PointerEvent<HTMLButtonElement>) => {
    if (event.button !== 0) return;
    event.stopPropagation();
    event.currentTarget.setPointerCapture(event.pointerId);
    onDrag(true);
  };
  const onPointerMove = (event: PointerEvent<HTMLButtonElement>) => {
    if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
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
        onLostPointerCapture={() => onDrag(false)}
        onKeyDown={(event) => {
          const turn = keyTurn(event.key, event.shiftKey);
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

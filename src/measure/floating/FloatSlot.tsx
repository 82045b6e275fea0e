import "./floating.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { classNames } from "@app/widgets/classNames";
import { Icon } from "@app/widgets/Icon";
import type { Point } from "@quorvel/core/geometry/geometry";
import {
  createContext,
  type KeyboardEvent,
  type PointerEvent,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { type CardId, cornerPlace } from "./cornerPlace";
import { intoContainer, keptCardPlace, placeFromShares, sharesOfPlace } from "./rememberedPlace";

interface Grip {
  readonly isMoved: boolean;
  readonly isDragged: boolean;
  startDrag(event: PointerEvent): void;
  step(event: KeyboardEvent): void;
  putBack(): void;
}

const GripContext = createContext<Grip | null>(null);

/** Holds a card over the drawing: where it hides least, or where the person has put it. */
export function FloatSlot({ id, children }: { readonly id: CardId; readonly children: ReactNode }) {
  const slot = useRef<HTMLDivElement>(null);
  const [shares, setShares] = useState(() => keptCardPlace(id).get());
  const [dragged, setDragged] = useState<Point | null>(null);
  const [place, setPlace] = useState<Point | null>(null);
  const shown = dragged ?? place;

  const replace = useEffectEvent(() => {
    const element = slot.current;
    const container = element?.parentElement;
    if (!element || !container || dragged || element.offsetHeight === 0) return;
    const next = shares ? placeFromShares(container, element, shares) : cornerPlace(id, container, element);
    const hasMoved = !place || Math.abs(next.x - place.x) >= 1 || Math.abs(next.y - place.y) >= 1;
    if (!hasMoved) return;
    setPlace(next);
    // Other cards that come at the same time already make room for it.
    Object.assign(element.style, { left: `${next.x}px`, top: `${next.y}px` });
  });
  useFollowing(slot, () => replace(), [shares, dragged]);

  const keep = (to: Point) => {
    const { parentElement: container } = slot.current!;
    const kept = sharesOfPlace(container!, slot.current!, to);
    keptCardPlace(id).set(kept);
    setShares(kept);
    setPlace(to);
  };
  const clamped = ({ x, y }: Point) => intoContainer(slot.current!.parentElement!, slot.current!, { x, y });

  const grip: Grip = {
    isMoved: shares !== null,
    isDragged: dragged !== null,
    startDrag(event) {
      if (event.button !== 0 || !shown) return;
      const { currentTarget, pointerId, clientX, clientY } = event;
      const from = { x: shown.x - clientX, y: shown.y - clientY };
      let at: Point | null = null;
      currentTarget.setPointerCapture(pointerId);
      const move = (moved: Event) => {
        const pointer = moved as unknown as globalThis.PointerEvent;
        if (pointer.pointerId !== pointerId) return;
        const isStill = !at && Math.hypot(pointer.clientX - clientX, pointer.clientY - clientY) < 3;
        if (isStill) return;
        at = clamped({ x: from.x + pointer.clientX, y: from.y + pointer.clientY });
        setDragged(at);
      };
      const end = () => {
        currentTarget.removeEventListener("pointermove", move);
        currentTarget.removeEventListener("lostpointercapture", end);
        if (at) keep(at);
        setDragged(null);
      };
      currentTarget.addEventListener("pointermove", move);
      currentTarget.addEventListener("lostpointercapture", end);
    },
    step(event) {
      const [dx, dy] = STEPS[event.key] ?? [];
      if (dx === undefined || dy === undefined || !shown) return;
      event.preventDefault();
      event.stopPropagation();
      const size = event.shiftKey ? 64 : 16;
      keep(clamped({ x: shown.x + dx * size, y: shown.y + dy * size }));
    },
    putBack() {
      keptCardPlace(id).set(null);
      setShares(null);
    },
  };
  return (
    <GripContext value={grip}>
      <div
        ref={slot}
        className={classNames("pop card float-slot", (shares || dragged) && "dragged")}
        data-float={id}
        // Before it is placed it isn't seen, but its first field can have the focus already.
        style={shown ? { left: shown.x, top: shown.y } : { opacity: 0 }}
      >
        {children}
      </div>
    </GripContext>
  );
}

const STEPS: { readonly [key: string]: readonly [dx: number, dy: number] | undefined } = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** By then the sheet has its new place, and the bar of the selected markup stands beside that. */
const SETTLED_MS = 250;

/** Calls on the next frame after anything changed that a card's place depends on, and once more when all stands still. */
function useFollowing(
  slot: { readonly current: HTMLElement | null },
  place: () => void,
  changes: readonly unknown[],
): void {
  const selection = useAppStore((state) => state.selection);
  const zoom = useAppStore((state) => state.zoom);
  const page = useAppStore((state) => state.page);
  const calibration = useAppStore((state) => state.calibration);
  const run = useEffectEvent(place);
  const schedule = useRef<() => void>(() => {});
  useLayoutEffect(() => {
    const element = slot.current!;
    const container = element.parentElement!;
    let frame: number | null = null;
    let settled: ReturnType<typeof setTimeout> | undefined;
    const later = () => {
      clearTimeout(settled);
      settled = setTimeout(run, SETTLED_MS);
      frame ??= requestAnimationFrame(() => {
        frame = null;
        run();
      });
    };
    schedule.current = later;
    const resized = new ResizeObserver(() => {
      run(); // before it is painted where it stood with its former size
      later();
    });
    resized.observe(element);
    resized.observe(container);
    container.addEventListener("scroll", later, true);
    run(); // it comes together with what opened it
    return () => {
      if (frame !== null) cancelAnimationFrame(frame);
      clearTimeout(settled);
      resized.disconnect();
      container.removeEventListener("scroll", later, true);
    };
  }, [slot]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what it follows
  useEffect(() => schedule.current(), [selection, zoom, page, calibration, ...changes]);
}

/** By which a card is moved: it stands last in the card's head. */
export function FloatGrip() {
  const grip = useContext(GripContext);
  if (!grip) return null;
  return (
    <button
      type="button"
      className="tbtn small float-grip"
      aria-label="Move"
      title={grip.isMoved ? "Move (double click to put back)" : "Move"}
      onPointerDown={grip.startDrag}
      onKeyDown={grip.step}
      onDoubleClick={grip.putBack}
    >
      <Icon name="grip" />
    </button>
  );
}

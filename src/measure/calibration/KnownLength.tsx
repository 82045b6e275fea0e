/*
 * Shows the entry for a line's real length next to the line, and joins it to the card for the Tab
 * key. Text and unit belong to the parent and go back through the callbacks; only the position is
 * state here. The position is measured from the DOM and the engine whenever the line, zoom, sizes
 * or scrolling change. Until a first one is found the entry is hidden, and after that it takes the
 * focus.
 */
import { calibrationUnits, lengthPlaceholder } from "@app/commands/measuring/typedLengths";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { Choice } from "@app/widgets/field/choices";
import type { Point } from "@quorvel/core/geometry/geometry";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";
import { type KeyboardEvent, useEffect, useEffectEvent, useRef, useState } from "react";
import { inkIn } from "../floating/ink";
import { placeBesideLine } from "../floating/placeBesideLine";

interface KnownLengthProps {
  /** The form that Enter sends. */
  readonly formId: string;
  readonly text: string;
  readonly unit: DrawingUnit;
  readonly takesFractions: boolean;
  readonly isInvalid: boolean;
  readonly onText: (text: string) => void;
  readonly onUnit: (unit: DrawingUnit) => void;
}

const units = calibrationUnits.map((value) => ({ value, label: value }));

/** Asks for the line's real length right beside the line. */
export function KnownLength({ formId, text, unit, takesFractions, isInvalid, onText, onUnit }: KnownLengthProps) {
  const entry = useRef<HTMLFieldSetElement>(null);
  const [place, setPlace] = useState<Point | null>(null);
  const calibration = useAppStore((state) => state.calibration);
  const zoom = useAppStore((state) => state.zoom);

  // An effect event sees the latest `place` without being a dependency, so a move doesn't set up
  // the observers again.
  const replace = useEffectEvent(() => {
    const next = entry.current && placeOf(entry.current);
    // Shifts under one pixel both ways are ignored: from (100, 50) to (100.6, 50.2) nothing moves.
    // When nothing can be measured, the last place stays.
    if (next && !(place && Math.abs(next.x - place.x) < 1 && Math.abs(next.y - place.y) < 1)) setPlace(next);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: these move the line
  useEffect(() => {
    const room = entry.current!.parentElement!;
    let frame = requestAnimationFrame(() => replace());
    // Each call cancels the frame that is waiting, so a burst of scrolls and resizes ends in one
    // measuring.
    const later = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => replace());
    };
    const resized = new ResizeObserver(later);
    resized.observe(room);
    // The entry's own size counts as well, since the place beside the line depends on it.
    resized.observe(entry.current!);
    // Scroll events don't bubble; capturing also hears those of elements inside the room.
    room.addEventListener("scroll", later, true);
    return () => {
      cancelAnimationFrame(frame);
      resized.disconnect();
      room.removeEventListener("scroll", later, true);
    };
  }, [calibration, zoom]);

  const isPlaced = place !== null;
  useEffect(() => {
    // Someone moving an end by its handle keeps the focus there. The effect runs on the change to
    // placed, not on each move, because a hidden input can't be focused and later moves must not
    // steal the focus.
    const isAdjusting = document.activeElement?.classList.contains("end-handle");
    if (isPlaced && !isAdjusting) entry.current?.querySelector("input")?.focus({ preventScroll: true });
  }, [isPlaced]);

  const isImperial = unit === "in" || unit === "ft";
  return (
    <fieldset
      ref={entry}
      className="pop known-length"
      aria-label="Known length"
      style={place ? { left: place.x, top: place.y } : { visibility: "hidden" }}
    >
      <input
        form={formId}
        className="input"
        aria-label="Length"
        aria-invalid={isInvalid || undefined}
        inputMode={isImperial ? "text" : "decimal"}
        autoComplete="off"
        placeholder={lengthPlaceholder(unit, takesFractions)}
        value={text}
        onChange={(event) => onText(event.target.value)}
      />
      <Choice label="Unit" value={unit} choices={units} onChange={onUnit} />
    </fieldset>
  );
}

/** The card, with what applies the length, stands before the sheet in the page's order: Tab goes on there, and comes back. */
export function tabBetween(event: KeyboardEvent<HTMLFormElement>): void {
  const { key, shiftKey, target, currentTarget: card } = event;
  const unit = document.querySelector<HTMLElement>(".known-length select");
  const first = card.querySelector<HTMLElement>(".fields :is(select, input, button):enabled");
  // Only the two edges are taken over: Tab on the unit goes to the card's first enabled control,
  // Shift+Tab on that control goes to the unit. React passes on events from the portal to the
  // form, so one handler sees both.
  if (key !== "Tab" || !unit || !first || target !== (shiftKey ? first : unit)) return;
  event.preventDefault();
  (shiftKey ? unit : first).focus();
}

/** In pixels of the room that it stands in. */
function placeOf(entry: HTMLElement): Point | null {
  const { calibration } = appStore.get();
  const room = entry.parentElement!;
  if (!calibration) return null;
  const { page, start, end } = calibration;
  const shown = callEngine("Placing the length", (adapter) => {
    // Pages count from 1 in the store and from 0 in the adapter.
    const line = adapter.pdfSpanClientRect(page - 1, start, end);
    const ends = [start, end].map(({ x, y }) => adapter.pdfToClient(page - 1, x, y));
    return line && ends[0] && ends[1] ? { line, ends: [ends[0], ends[1]] as const } : null;
  });
  if (!shown) return null;
  const container = room.getBoundingClientRect();
  // Floating cards and the drawn parts of the line are kept clear of, with a margin.
  const avoided = [...room.querySelectorAll(".float-slot, [data-calibration-line] *")].map((element) =>
    grownBox(element.getBoundingClientRect()),
  );
  const size = { width: entry.offsetWidth, height: entry.offsetHeight };
  const { x, y } = placeBesideLine(container, shown.line, size, avoided, { inkAt: inkIn, ends: shown.ends });
  // From window to room coordinates: x 640 in a room that begins at 240 gives 400.
  return { x: x - container.x, y: y - container.y };
}

/**
 * Four pixels on each side, so a width of 100 becomes 108.
 */
function grownBox({ x, y, width, height }: ClientRect): ClientRect {
  return { x: x - 4, y: y - 4, width: width + 8, height: height + 8 };
}

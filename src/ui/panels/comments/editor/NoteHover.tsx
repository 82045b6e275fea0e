/*
 * Shows a small tooltip with the author, text and reply count of the markup under the pointer. The
 * hook listens to pointer events on the viewport element and keeps the id of the last hit together
 * with its client coordinates. The component looks that id up in the app store, and the tip
 * measures itself before it is placed. Nothing shows while the setting is off, while a tool other
 * than select or pan is in use, or while that note is already open.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { noteTooltip, shownNoteId } from "@app/state/noteFocus";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { useEffect, useLayoutEffect, useRef, useState } from "react";

interface Hovered extends Point {
  readonly id: string;
}

/** What the note under the pointer says. */
export function NoteHover() {
  const isOn = useViewerStore(({ settings }) => settings.noteText);
  const looks = useAppStore(({ tool }) => tool === "select" || tool === "pan");
  const hovered = useHoveredNote(isOn && looks);
  // Only the id is kept from the hit, so an edited markup shows its present text and a deleted one
  // takes the tip away.
  const row = useAppStore(({ markups }) => (hovered ? markups.find(({ id }) => id === hovered.id) : undefined));
  const isOpen = useAppStore(() => hovered !== null && shownNoteId() === hovered.id);
  if (!hovered || !row || isOpen || (row.contents.trim() === "" && row.replies.length === 0)) return null;
  return <NoteTip row={row} at={hovered} />;
}

/** Asks at most once a frame what lies under the pointer, and only while no button is pressed. */
function useHoveredNote(isActive: boolean): Hovered | null {
  const [hovered, setHovered] = useState<Hovered | null>(null);
  useEffect(() => {
    const viewport = document.querySelector<HTMLElement>('[data-testid="viewport"]');
    if (!isActive || !viewport) return;
    let frame = 0;
    // The waiting frame has to be cancelled too, or its late answer would bring the tip back after
    // the pointer has left or pressed.
    const hide = () => {
      cancelAnimationFrame(frame);
      frame = 0;
      setHovered(null);
    };
    const look = ({ clientX: x, clientY: y, buttons }: PointerEvent) => {
      if (buttons !== 0) return;
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        // The document may have stopped being ready between the pointer event and this frame.
        if (appStore.get().doc.phase !== "ready") return;
        const id = callEngine("Finding the note under the pointer", (adapter) => adapter.noteAtClient(x, y));
        setHovered(id ? { id, x, y } : null);
      });
    };
    viewport.addEventListener("pointermove", look);
    viewport.addEventListener("pointerleave", hide);
    viewport.addEventListener("pointerdown", hide);
    return () => {
      hide();
      viewport.removeEventListener("pointermove", look);
      viewport.removeEventListener("pointerleave", hide);
      viewport.removeEventListener("pointerdown", hide);
    };
  }, [isActive]);
  return hovered;
}

const OFFSET = 20;
const MARGIN = 8;

/** Right of and below the pointer, or on its other side where the window ends. */
function besidePointer(at: number, size: number, room: number): number {
  // In a room of 1000 with a tip 200 wide, a pointer at 700 gives 720. At 780 the tip would end at
  // 1000, past 992, so it goes to 560.
  const place = at + OFFSET + size > room - MARGIN ? at - OFFSET - size : at + OFFSET;
  return Math.max(MARGIN, place);
}

function NoteTip({ row, at }: { readonly row: MarkupRow; readonly at: Point }) {
  const tip = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so the tip isn't seen at an unplaced position.
  useLayoutEffect(() => {
    const { width, height } = tip.current!.getBoundingClientRect();
    tip.current!.style.left = `${besidePointer(at.x, width, window.innerWidth)}px`;
    tip.current!.style.top = `${besidePointer(at.y, height, window.innerHeight)}px`;
  }, [at]);
  const replies = row.replies.length;
  return (
    <div ref={tip} className="pop note-tip" role="tooltip">
      <b>{row.author || "Unknown"}</b>
      {row.contents.trim() && <p>{noteTooltip(row.contents)}</p>}
      {replies > 0 && <p className="quiet">{replies === 1 ? "1 reply" : `${replies} replies`}</p>}
    </div>
  );
}

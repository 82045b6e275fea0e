/*
 * Keeps a popup next to the table it changes. `BesideTablePopup` hands `Popup` a `place` callback,
 * which finds the table from the anchor, measures it and asks `placePopupBesideTable` for a spot.
 * Beside the table the popup keeps its own width; under the headings it takes the width of the
 * table's area. In that case the callback also writes `--pushed` on the table element, and the
 * effect sets it back to 0 when the popup goes.
 */
import { Popup } from "@app/widgets/popup/Popup";
import type { Box, Place } from "@app/widgets/popup/placeAtAnchor";
import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";

const MARGIN = 8;
const ANCHOR_GAP = 4;

/** A popup of the list that opens and closes by itself. */
export function usePopupToggle() {
  const anchor = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  return { anchor, isOpen, setIsOpen };
}

interface BesideTablePopupProps {
  readonly anchor: RefObject<HTMLElement | null>;
  readonly label: string;
  readonly onClose: () => void;
  readonly children: ReactNode;
}

const WIDTH = 320;
/** Under the headings it takes this part of the window at most. */
const DOCKED_PART = 0.46;
const MAX_DOCKED = 340;

/** Stands over the sheet, beside the table that it changes. Where there is no room the rows make way for it. */
export function BesideTablePopup({ anchor, label, onClose, children }: BesideTablePopupProps) {
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // Looked up while the anchor is still mounted, because its ref may be null by the time the
    // cleanup runs.
    const table = tableOf(anchor.current);
    return () => pushRows(table, 0);
  }, [anchor]);

  const place = (button: Box, { height }: Size, room: Size): Place => {
    const popup = content.current!.parentElement!;
    // Sizes in the window are multiplied by the zoom and style lengths are divided by it. At a
    // zoom of 2 the popup counts as 640 wide, and an area of 900 gives it a style width of 450px.
    const zoom = popup.currentCSSZoom || 1;
    const table = tableOf(anchor.current);
    const area = table?.parentElement?.getBoundingClientRect() ?? null;
    const headerBottom = table?.tHead?.getBoundingClientRect().bottom;
    const spot = placePopupBesideTable({ width: WIDTH * zoom, height }, area, button, room, headerBottom);
    const isDocked = spot.placement === "below" && area !== null;
    popup.style.width = `${isDocked ? area.width / zoom : WIDTH}px`;
    if (!isDocked) {
      // An earlier placing may have docked the popup, so the rows are let back up.
      pushRows(table, 0);
      return { ...spot, maxHeight: room.height - spot.top - 8 };
    }
    // A window 700 high allows 322; one 800 high would allow 368 and is held to 340.
    const maxHeight = Math.min(room.height * DOCKED_PART, MAX_DOCKED);
    pushRows(table, Math.ceil(Math.min(height, maxHeight) / zoom));
    // The spot's own top lies a margin below the headings, while a docked popup touches them.
    return { left: area.left, top: headerBottom ?? spot.top, maxHeight };
  };
  return (
    <Popup anchor={anchor} label={label} onClose={onClose} className="beside-table" place={place}>
      <div ref={content} className="sets">
        {children}
      </div>
    </Popup>
  );
}

function tableOf(anchor: HTMLElement | null): HTMLTableElement | null {
  return anchor?.closest(".markup-list")?.querySelector<HTMLTableElement>(".body > .table") ?? null;
}

function pushRows(table: HTMLTableElement | null, height: number): void {
  table?.style.setProperty("--pushed", `${height}px`);
}

interface BesideTable {
  readonly left: number;
  readonly top: number;
  readonly placement: "none" | "left" | "right" | "below";
}

/** Beside the table where there is room, so that it stays in view; else under its headings. */
export function placePopupBesideTable(
  popup: Size,
  area: Box | null,
  anchor: Box,
  room: Size,
  headerBottom?: number,
): BesideTable {
  const lowest = room.height - popup.height - MARGIN;
  // In a window too narrow for the popup the upper limit falls back to the margin, so `clamp`
  // never gets a range that is upside down.
  const inside = (left: number) => clamp(left, MARGIN, Math.max(MARGIN, room.width - popup.width - MARGIN));
  const top = Math.max(0, Math.min(anchor.bottom + ANCHOR_GAP, lowest));
  if (!area) return { left: inside(anchor.right - popup.width), top, placement: "none" };
  const left = area.left - popup.width - MARGIN;
  if (left >= MARGIN) return { left, top, placement: "left" };
  const right = area.right + MARGIN;
  if (right + popup.width <= room.width - MARGIN) return { left: right, top, placement: "right" };
  return {
    left: inside(area.right - popup.width - MARGIN),
    top: clamp((headerBottom ?? area.bottom) + MARGIN, 0, Math.max(0, lowest)),
    placement: "below",
  };
}

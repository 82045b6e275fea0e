/*
 * Shows an editable box for the selected note next to its mark on the sheet. The app store gives
 * the note's record, and the on-sheet hook asks for a place measured from the rendered box. Until
 * there is a place the box is rendered but hidden, because it must exist to have a size.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access";
import { shownNoteId, showsNotesOnSheet } from "@app/state/noteFocus";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { placeBesideAnchor } from "@app/ui/sheet/stage/placeBesideAnchor";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry";
import { useRef } from "react";
import { NoteBox } from "./NoteBox";

const GAP = 12;
const MARGIN = 8;

/** The box of the selected note, beside its mark. */
export function NotePopup() {
  const box = useRef<HTMLDivElement>(null);
  // The value is dropped: the subscription is there to render this again when the setting changes.
  useViewerStore(({ settings }) => settings.noteText);
  const id = useAppStore(() => shownNoteId());
  const record = useAppStore(({ markups }) => (id ? markups.find((row) => row.id === id) : undefined));
  const isShown = record !== undefined && showsNotesOnSheet();
  const [layer, place] = useOnSheet(isShown, {
    measure: (origin) => placeOf(box.current, origin),
    keyOf: ({ x, y }) => halfPixels(x, y),
  });
  return (
    <div ref={layer}>
      {isShown && (
        <div
          ref={box}
          className="card note-popup"
          style={place ? { left: place.x, top: place.y } : { visibility: "hidden" }}
        >
          <NoteBox key={record.id} record={record} shown={place !== null} />
        </div>
      )}
    </div>
  );
}

/**
 * Null, when the box, the selection's rectangle or the surrounding room is missing, keeps the
 * popup hidden.
 */
function placeOf(box: HTMLElement | null, origin: Point): Point | null {
  const anchor = callEngine("Placing the note", (adapter) => adapter.selectionClientRect());
  const room = box?.closest(".viewport-room")?.getBoundingClientRect();
  if (!box || !anchor || !room) return null;
  const { width, height } = box.getBoundingClientRect();
  const container = { x: room.left, y: room.top, width: room.width, height: room.height };
  const sides = ["right", "left", "below", "above"] as const;
  const place = placeBesideAnchor(container, anchor, anchor, { width, height }, { gap: GAP, margin: MARGIN, sides });
  // From window coordinates to those of the layer: a place at x 500 with the origin at 120 gives
  // 380.
  return { x: place.x - origin.x, y: place.y - origin.y };
}

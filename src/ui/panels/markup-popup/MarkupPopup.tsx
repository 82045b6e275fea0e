/*
 * Shows one popup beside the selected markups: the box of the shown note if it is among the
 * selected rows, else the bar of commands. `useOnSheet` is given a `measure` callback, in which
 * `placeOnSheet` asks the engine for the selection's rectangles and turns the result into a place
 * within the layer. The offset from `useDrag` goes into the same calculation, so a dragged box
 * still follows its markup.
 */
import "./markupPopup.css";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { shownNoteId } from "@app/state/noteFocus";
import { useViewerStore } from "@app/state/viewer-store/useViewerStore";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import type { Point } from "@quorvel/core/geometry/geometry";
import { type PointerEvent, useRef } from "react";
import { NoteBox } from "../comments/editor/NoteBox";
import { useSelectedRows } from "../style/selectedRows";
import { placeMarkupPopup } from "./popupPlace";
import { SelectionBar } from "./SelectionBar";

/** Where a press belongs to what is there, and doesn't drag the popup. */
const NOT_TO_DRAG = "button, input, textarea, select, ul, a, [contenteditable], .rich-editor, .note-text, .reply-box";

/** Beside the selected markups: the box of a note that is selected alone, or what can be done at once. */
export function MarkupPopup() {
  // Both kinds of popup share this ref. At most one of them is rendered, so measuring needn't know
  // which it is.
  const popup = useRef<HTMLDivElement>(null);
  const rows = useSelectedRows();
  // The value isn't used. Subscribing to the setting renders the popup again when it changes, and
  // `shownNoteId` is asked anew.
  useViewerStore(({ settings }) => settings.noteText);
  const noteId = useAppStore(() => shownNoteId());
  const note = noteId === null ? undefined : rows.find(({ id }) => id === noteId);
  const { moved, onPointerDown } = useDrag(noteId);
  const [layer, place] = useOnSheet(rows.length > 0, {
    measure: (origin) => popup.current && placeOnSheet(popup.current, origin, moved()),
    keyOf: ({ x, y }) => halfPixels(x, y),
    about: rows,
  });
  // Hidden, not left out, because the popup must be laid out for its size to be measured before it
  // has a place.
  const style = place ? { left: place.x, top: place.y } : ({ visibility: "hidden" } as const);
  return (
    <div ref={layer}>
      {note && (
        <div
          key="note"
          ref={popup}
          className="card note-popup"
          role="dialog"
          aria-label="Note"
          style={style}
          onPointerDown={onPointerDown}
        >
          <NoteBox key={note.id} record={note} shown={place !== null} />
        </div>
      )}
      {!note && rows.length > 0 && <SelectionBar ref={popup} rows={rows} style={style} />}
    </div>
  );
}

/** In the pixels of the layer, whose corner is the origin. */
function placeOnSheet(popup: HTMLElement, origin: Point, moved: Point): Point | null {
  const label = "Placing the markup popup";
  // A drag of the markups gives null just as a missing selection does, and either one hides the
  // popup.
  const selection = callEngine(label, (adapter) => (adapter.markupDragging() ? null : adapter.selectionClientRect()));
  const host = popup.closest(".viewport-room")?.getBoundingClientRect();
  if (!selection || !host) return null;
  const handles = callEngine(label, (adapter) => adapter.selectionHandlesClientRects()) ?? [];
  const place = placeMarkupPopup(host, { selection, handles }, popup.getBoundingClientRect(), moved);
  // From window pixels to those of the layer: a place at 350 with the origin at 100 becomes 250.
  return place && { x: place.x - origin.x, y: place.y - origin.y };
}

/** Lets people drag a note's box aside. It is back in its place for the next note. */
function useDrag(noteId: string | null) {
  // In a ref, so a move renders nothing by itself; the offset takes effect when `measure` next
  // runs. The id stored with it makes `moved` give zero for another note.
  const drag = useRef<{ readonly noteId: string | null; readonly by: Point }>({ noteId: null, by: { x: 0, y: 0 } });
  const moved = () => (drag.current.noteId === noteId ? drag.current.by : { x: 0, y: 0 });

  const onPointerDown = (event: PointerEvent<HTMLElement>) => {
    const { currentTarget: box, target, pointerId, button, clientX, clientY } = event;
    // Leaves before `preventDefault`, so that presses on fields and buttons keep their normal
    // effect, such as taking the focus.
    if (button !== 0 || (target as Element).closest(NOT_TO_DRAG)) return;
    event.preventDefault();
    // A second drag goes on from the first: with 50 already moved, a pull of 20 more gives 70.
    const before = moved();
    const end = new AbortController();
    const { signal } = end;
    const onMove = (move: globalThis.PointerEvent) => {
      const by = { x: before.x + move.clientX - clientX, y: before.y + move.clientY - clientY };
      drag.current = { noteId, by };
    };
    // With the capture, moves reach the box even when the pointer has left it, so no listener on
    // the window is needed.
    box.setPointerCapture(pointerId);
    box.addEventListener("pointermove", onMove, { signal });
    // The listeners share one signal, so whichever of these comes first removes them all.
    for (const type of ["pointerup", "pointercancel", "lostpointercapture"] as const) {
      box.addEventListener(type, () => end.abort(), { signal });
    }
  };
  return { moved, onPointerDown };
}

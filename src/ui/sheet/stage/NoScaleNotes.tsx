/*
 * Lays a short note under the label of each measurement that has no scale. The engine gives the
 * labels' boxes in window coordinates, `useOnSheet` measures them relative to the layer, and
 * `noScaleNote` turns each box into the place and font size of its note.
 */
import { useAppStore } from "@app/state/app-store/useAppStore";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { ClientRect } from "@app/state/engine-access/operations/paging";
import { halfPixels, useOnSheet } from "@app/widgets/view-aids/useOnSheet";
import { useMemo } from "react";

const NOTE = "No scale set";
const MIN_FONT_SIZE = 9;
/** The width of a letter, as a share of the font size. */
const LETTER_WIDTH = 0.6;

export interface NotePlace extends ClientRect {
  readonly fontSize: number;
}

/** Where a note goes that stands centred under a measurement's label. */
export function noScaleNote(label: ClientRect & { readonly letterSize: number }): NotePlace {
  // Letters of 20 give a note of 14. Letters of 10 would give 7, so the least size of 9 holds.
  const fontSize = Math.round(Math.max(MIN_FONT_SIZE, label.letterSize * 0.7));
  // The note is at least as wide as the label. Its 12 characters at size 9 need 12 * 9 * 0.6 =
  // 64.8, so 65, and with the 4 added 69.
  const width = Math.max(label.width, Math.ceil(NOTE.length * fontSize * LETTER_WIDTH)) + 4;
  // A note wider than its label sticks out equally on both sides: for a label at 100 that is 40
  // wide, 100 + (40 - 69) / 2 = 85.5.
  const x = label.x + (label.width - width) / 2;
  return { x, y: label.y + label.height, width, height: Math.ceil(fontSize * 1.25), fontSize };
}

type Label = ClientRect & { readonly id: string; readonly letterSize: number };

/** Says under each measurement on a page without a scale why it reads so. */
export function NoScaleNotes() {
  const markups = useAppStore((state) => state.markups);
  // One such measurement is enough to switch the measuring on. The search runs again just when the
  // markups change.
  const isActive = useMemo(() => markups.some(({ measurement }) => measurement?.noScale), [markups]);
  const [layer, labels] = useOnSheet<readonly Label[]>(isActive, {
    measure: (origin) => {
      // When the engine call yields nothing, there are no notes.
      const rects = callEngine("Placing the no-scale notes", (adapter) => adapter.noScaleLabelClientRects()) ?? [];
      // The notes are positioned inside the layer, so its origin is taken off the window
      // coordinates.
      return rects.map((rect) => ({ ...rect, x: rect.x - origin.x, y: rect.y - origin.y }));
    },
    keyOf: (rects) =>
      rects.map(({ id, x, y, width, letterSize }) => `${id},${halfPixels(x, y, width, letterSize)}`).join(";"),
  });
  return (
    <div ref={layer} className="no-scale-notes" aria-hidden={!labels?.length}>
      {labels?.map((label) => {
        const { x, y, width, height, fontSize } = noScaleNote(label);
        const style = { left: x, top: y, width, height, fontSize, lineHeight: `${height}px` };
        return (
          <span key={label.id} data-markup={label.id} style={style}>
            {NOTE}
          </span>
        );
      })}
    </div>
  );
}

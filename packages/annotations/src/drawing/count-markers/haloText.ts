import { WHITE } from "@quorvel/core/geometry/colour";
import type { Colour, Rect } from "@quorvel/core/geometry/geometry";
import { moveRect } from "@quorvel/core/geometry/rect";
import type { TextAlign } from "../../model/markupRecord";
import type { TextItem } from "../drawing-lists/drawingList";

/** Screen pixels between the text and its white copies. */
const HALO_OFFSET = 1.4;
const HALO_OPACITY = 0.95;
const HALO_DIRECTIONS = [
  [-1, 0],
  [1, 0],
  [0, -1],
  [0, 1],
  [-0.7, -0.7],
  [0.7, -0.7],
  [-0.7, 0.7],
  [0.7, 0.7],
] as const;

interface LabelText {
  readonly text: string;
  readonly box: Rect;
  readonly size: number;
  readonly colour: Colour;
  readonly align: TextAlign;
  readonly opacity: number;
  readonly rotation?: number;
  readonly bold?: boolean;
}

/** A label's text, in the middle of its box. */
export function labelTextItem({ size, colour, bold = true, rotation = 0, ...rest }: LabelText): TextItem {
  const font = { family: "Helvetica", size, colour, bold };
  return { kind: "text", ...rest, rotation, font, verticalAlign: "middle" };
}

/** A text over white copies of itself, so that it can be read on any drawing. */
export function haloText(item: TextItem, unitsPerPixel: number): TextItem[] {
  const distance = HALO_OFFSET * unitsPerPixel;
  const copy = { ...item, font: { ...item.font, colour: WHITE }, opacity: item.opacity * HALO_OPACITY };
  const copies = HALO_DIRECTIONS.map(([x, y]): TextItem => {
    const box = moveRect(item.box, x * distance, y * distance);
    return { ...copy, box, isHaloCopy: true };
  });
  return [...copies, { ...item, halo: distance }];
}

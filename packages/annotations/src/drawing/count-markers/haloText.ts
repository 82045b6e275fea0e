import { type Colour, moveRect, type Rect, WHITE } from "@quorvel/core/geometry";
import type { TextAlign } from "../../model/markupRecord";
import type { TextItem } from "../drawing-lists/types";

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

/** A label's text, in the middle of its box. */
export function labelTextItem(
  text: string,
  box: Rect,
  size: number,
  colour: Colour,
  align: TextAlign,
  opacity: number,
  rotation = 0,
  bold = true,
): TextItem {
  const font = { family: "Helvetica", size, colour, bold };
  return { kind: "text", text, box, rotation, font, align, verticalAlign: "middle", opacity };
}

/** The text over white copies of itself, so that it can be read on any drawing. */
export function haloText(
  text: string,
  box: Rect,
  size: number,
  colour: Colour,
  align: TextAlign,
  opacity: number,
  unitsPerPixel: number,
  rotation = 0,
  bold = true,
): TextItem[] {
  const distance = HALO_OFFSET * unitsPerPixel;
  const copies = HALO_DIRECTIONS.map(([x, y]): TextItem => {
    const shifted = moveRect(box, x * distance, y * distance);
    const copy = labelTextItem(text, shifted, size, WHITE, align, opacity * HALO_OPACITY, rotation, bold);
    return { ...copy, isHaloCopy: true };
  });
  return [...copies, { ...labelTextItem(text, box, size, colour, align, opacity, rotation, bold), halo: distance }];
}

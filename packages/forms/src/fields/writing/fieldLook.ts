/*
 * Turns the style and content of one form field into a list of drawing items, the box first and
 * what it holds on top. The layout is worked out as the reader sees the field, with the sides
 * swapped at quarter turns, and places are then turned about the centre of the widget onto the
 * page. Text items carry the rotation themselves and turn about their own box, while paths have to
 * be given with points that are already turned. A font size of 0 is replaced on the way by one
 * that suits the kind of content.
 */
import type { DrawingItem, PathItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { MarkupFont, TextAlign } from "@quorvel/annotations/model/markupRecord";
import { BLACK, makeColour } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation, Point, Rect } from "@quorvel/core/geometry/geometry";
import { turnPoint } from "@quorvel/core/geometry/page";
import { inflateRect, rectCentre, rectCorners, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { wrapText } from "@quorvel/fonts/measuring/lineBreaking";
import { FIELD_LINE_HEIGHT, LEAST_SIZE, lineSize, USUAL_FIELD_SIZE } from "../fieldFonts";

/** What a file says of how a widget looks, in points of paper. */
export interface FieldStyle {
  readonly rect: Rect;
  /** Degrees counter-clockwise by which what it holds is turned. */
  readonly rotation: PageRotation;
  /**
   * Null leaves the ground unpainted.
   */
  readonly background: Colour | null;
  readonly border: Colour | null;
  readonly borderWidth: number;
  /** A size of 0 stands for one that fits. */
  readonly font: MarkupFont;
  readonly align: TextAlign;
}

/**
 * Text is taken as it is to be shown, and cells is a divisor, so it must be above 0.
 */
export type FieldContent =
  | { readonly kind: "line"; readonly text: string }
  | { readonly kind: "lines"; readonly text: string }
  | { readonly kind: "comb"; readonly text: string; readonly cells: number }
  | { readonly kind: "list"; readonly options: readonly { readonly text: string; readonly isChosen: boolean }[] }
  | { readonly kind: "mark"; readonly mark: ToggleMark; readonly isOn: boolean };

/** What a check box or radio button shows while it is on, by the letter that files give it. */
export type ToggleMark = "check" | "cross" | "circle" | "square";

const CHOSEN = makeColour(153, 193, 218);
const SIDE_ROOM = 2;

/** What a field shows, in points of paper. */
export function fieldLook(style: FieldStyle, content: FieldContent): DrawingItem[] {
  return [...boxItems(style, content), ...contentItems(style, content)];
}

function boxItems({ rect, background, border, borderWidth }: FieldStyle, content: FieldContent): PathItem[] {
  // A border needs both a colour and a width above 0. Without one and without a background there
  // is nothing to paint.
  if (!background && !(border && borderWidth > 0)) return [];
  // A stroke lies half on each side of its path. With a width of 2 the path is moved in by 1, so
  // the outer edge of the line falls on the edge of the widget.
  const inner = inflateRect(rect, -borderWidth / 2);
  const isRound = content.kind === "mark" && content.mark === "circle";
  const path = isRound ? circlePath(inner, 1) : pathFromPoints(rectCorners(inner), true);
  return [shape(path, background, border && borderWidth > 0 ? { colour: border, width: borderWidth } : null)];
}

function shape(
  path: PathItem["path"],
  fill: Colour | null,
  stroke: { readonly colour: Colour; readonly width: number } | null,
): PathItem {
  const line = stroke && { ...stroke, dashes: null, cap: "butt" as const, join: "miter" as const };
  return { kind: "path", path, fill, fillRule: "nonzero", stroke: line, opacity: 1, blend: "normal" };
}

function contentItems(style: FieldStyle, content: FieldContent): DrawingItem[] {
  const { rect, borderWidth, rotation, font, align } = style;
  // The content keeps clear of the border by 1 point, and a border thinner than 1 counts as 1. A
  // width of 0 or 1 takes 2 points off each side, a width of 3 takes 4.
  const room = inflateRect(uprightBox(rect, rotation), -Math.max(borderWidth, 1) - 1);
  const turned = { kind: "text", rotation, opacity: 1 } as const;
  switch (content.kind) {
    case "line": {
      const box = { ...room, x1: room.x1 + SIDE_ROOM - 1, x2: room.x2 - SIDE_ROOM + 1 };
      // A run of line breaks becomes one space, as this kind has a single line.
      const text = content.text.replace(/[\r\n]+/g, " ");
      const fitting = { ...font, size: font.size || lineSize(text, font, box) };
      return text ? [{ ...turned, text, box, font: fitting, align, verticalAlign: "middle" }] : [];
    }
    case "lines": {
      // The size has to be settled before wrapping, as the line ends depend on it.
      const size = font.size || linesSize(content.text, font, room);
      const fitting = { ...font, size };
      const text = wrapText(content.text, rectWidth(room), fitting).join("\n");
      return text.trim() ? [{ ...turned, text, box: room, font: fitting, align, verticalAlign: "top" }] : [];
    }
    case "comb": {
      // Cells share the whole width of the widget, not the room inside the border: 120 points and
      // 4 cells give 30 each.
      const cell = rectWidth(uprightBox(rect, rotation)) / content.cells;
      const size = font.size || Math.min(USUAL_FIELD_SIZE, rectHeight(room) / FIELD_LINE_HEIGHT, cell * 1.3);
      // Spreading splits by code points, so a letter stored as a surrogate pair stays whole.
      // Letters beyond the last cell are dropped.
      const letters = [...content.text].slice(0, content.cells);
      // With right alignment the free cells come first: "AB" in 4 cells starts at index 2. Centred
      // text starts at the first cell, as left aligned text does.
      const start = align === "right" ? content.cells - letters.length : 0;
      return letters.map((text, index) => ({
        ...turned,
        text,
        box: cellBox(rect, rotation, cell, start + index),
        font: { ...font, size },
        align: "centre",
        verticalAlign: "middle",
      }));
    }
    case "list":
      return listItems(style, room, content.options);
    case "mark":
      return content.isOn ? [markItem(style, content.mark)] : [];
  }
}

/** The box as it is before it is turned about its centre. */
function uprightBox(rect: Rect, rotation: PageRotation): Rect {
  // A quarter turn swaps the sides and keeps the centre, a half turn changes neither.
  if (rotation % 180 === 0) return rect;
  return rectAbout(rectCentre(rect), rectHeight(rect), rectWidth(rect));
}

/** Turned text turns about the centre of its own box, so the cell has to lie where it is seen. */
function cellBox(rect: Rect, rotation: PageRotation, cell: number, index: number): Rect {
  const upright = uprightBox(rect, rotation);
  // The distance from the centre of the field to the middle of the cell. With 4 cells of 30 in a
  // width of 120, index 0 gives 15 - 60 = -45 and index 3 gives 45.
  const along = (index + 0.5) * cell - rectWidth(upright) / 2;
  return rectAbout(turnedFrom(rect, rotation, { x: along, y: 0 }), cell, rectHeight(upright));
}

/** A point of a field as it is on the page. It is given from the centre, as the reader sees the field. */
function turnedFrom(rect: Rect, rotation: PageRotation, { x, y }: Point): Point {
  const centre = rectCentre(rect);
  const turned = turnPoint({ x, y }, rotation);
  return { x: centre.x + turned.x, y: centre.y + turned.y };
}

/** The size at which all lines are seen. */
function linesSize(text: string, font: MarkupFont, box: Rect): number {
  // Goes down in steps of half a point and wraps anew each time, since smaller letters may need
  // fewer lines. If nothing fits, the least size is used and the text may be taller than the box.
  for (let size = USUAL_FIELD_SIZE; size > LEAST_SIZE; size -= 0.5) {
    const lines = wrapText(text, rectWidth(box), { ...font, size });
    if (lines.length * size * FIELD_LINE_HEIGHT <= rectHeight(box)) return size;
  }
  return LEAST_SIZE;
}

function listItems(
  { rect, rotation, font }: FieldStyle,
  room: Rect,
  options: readonly { readonly text: string; readonly isChosen: boolean }[],
): DrawingItem[] {
  const size = font.size || USUAL_FIELD_SIZE;
  const height = size * FIELD_LINE_HEIGHT;
  // One row is drawn even where the room is lower than a line.
  const count = Math.max(1, Math.floor(rectHeight(room) / height));
  // A chosen one that lies further down must be seen.
  const first = Math.max(
    0,
    Math.min(
      options.findIndex(({ isChosen }) => isChosen),
      options.length - count,
    ),
  );
  return options.slice(first, first + count).flatMap(({ text, isChosen }, index): DrawingItem[] => {
    // Rows are counted from the top while y grows upwards. In a room 40 high with rows of 12, the
    // first centre lies at 20 - 6 = 14 and the next at 2.
    const up = rectHeight(room) / 2 - (index + 0.5) * height;
    const centre = turnedFrom(rect, rotation, { x: 0, y: up });
    const box = rectAbout(centre, rectWidth(room), height);
    const item: DrawingItem = {
      ...{ kind: "text", text, box, rotation, font: { ...font, size }, opacity: 1 },
      ...{ align: "left", verticalAlign: "middle" },
    };
    // The bar is a path and doesn't turn by itself, so its sides are swapped here for quarter
    // turns. It comes before the text, which would otherwise be covered.
    return isChosen
      ? [shape(pathFromPoints(rectCorners(uprightBox(box, rotation)), true), CHOSEN, null), item]
      : [item];
  });
}

function markItem({ rect, rotation, font }: FieldStyle, mark: ToggleMark): PathItem {
  const size = Math.min(rectWidth(rect), rectHeight(rect));
  // Takes fractions of the shorter side, measured from the centre, so marks keep their shape in an
  // oblong box.
  const at = (x: number, y: number) => turnedFrom(rect, rotation, { x: x * size, y: y * size });
  const ink = font.colour ?? BLACK;
  // A circle looks the same at any turn, so it is built straight from the widget's box.
  if (mark === "circle") return shape(circlePath(rect, 0.5), ink, null);
  if (mark === "square")
    return shape(pathFromPoints([at(-0.25, -0.25), at(0.25, -0.25), at(0.25, 0.25), at(-0.25, 0.25)], true), ink, null);
  const lines =
    mark === "check"
      ? [[at(-0.3, 0), at(-0.1, -0.25), at(0.3, 0.28)]]
      : [
          [at(-0.28, -0.28), at(0.28, 0.28)],
          [at(-0.28, 0.28), at(0.28, -0.28)],
        ];
  const path = lines.flatMap((points) => pathFromPoints(points, false));
  // A mark 20 points large gets lines of 2.2, one of 5 points would get 0.55 and is held at 0.8 to
  // stay visible.
  return shape(path, null, { colour: ink, width: Math.max(0.8, size * 0.11) });
}

/**
 * The circle is drawn as a polygon with a corner every 7.5 degrees.
 */
const CIRCLE_POINTS = 48;

/** `share` is that of the box's smaller side. */
function circlePath(rect: Rect, share: number): PathItem["path"] {
  const { x, y } = rectCentre(rect);
  const radius = (Math.min(rectWidth(rect), rectHeight(rect)) / 2) * share;
  const points = Array.from({ length: CIRCLE_POINTS }, (_, index) => {
    const angle = (index / CIRCLE_POINTS) * 2 * Math.PI;
    return { x: x + radius * Math.cos(angle), y: y + radius * Math.sin(angle) };
  });
  return pathFromPoints(points, true);
}

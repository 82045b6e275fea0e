/**
 * Content often draws within a frame that cuts off whatever lies outside. An object that is moved out of it would vanish, so it
 * is drawn behind the frame's end instead, as it looked inside.
 */
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import {
  inflateRect,
  moveRect,
  rectArea,
  rectFromPoints,
  rectHeight,
  rectIntersection,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { matrixOperation } from "../../stream/exactOperations";
import type { PlacedImage, PlacedPath, PlacedText } from "../../stream/interpreter";
import { begunLayer, type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { type ContentLayer, itemAt } from "../page-objects/pageState";
import { pageMove, RESTORE, type Replacements, SAVE } from "./objectEdit";
import { plainShow } from "./textShows";

export interface Frame {
  /** The `q` behind which it begins; -1 for the start of the content. */
  readonly start: number;
  readonly bounds: Rect;
}

export type Framed = PlacedText | PlacedImage | PlacedPath;

/** Lines have no area of their own. */
const LINE_ROOM = 0.5;
/** Of an object: what may be cut off more than before. */
const UNSEEN_SHARE = 0.01;

/** What holds on for all that is drawn later. */
const LASTING: ReadonlySet<string> = new Set(
  "w J j M d ri i gs cm g rg k cs sc scn G RG K CS SC SCN Tc Tw Tz TL Tf Tr Ts".split(" "),
);

/** What sets the colour of areas and of lines: `sc` and `scn` within a colour space that holds on, all others with theirs. */
const COLOURS = ["g rg k cs sc scn", "G RG K CS SC SCN"].map((names) => names.split(" "));

/** A move on a page, of which so much is shown. */
export interface PageMove {
  readonly by: Point;
  readonly sheet: Rect;
}

/** Whether a frame would cut off more of an object after a move. */
export function leavesFrame(object: Rect, { by, sheet }: PageMove, frame: Rect): boolean {
  return isCutOffMore(object, moveRect(object, by.x, by.y), { sheet, frame });
}

/** What lies beside the sheet isn't seen anyway. */
function isCutOffMore(before: Rect, after: Rect, { sheet, frame }: { readonly sheet: Rect; readonly frame: Rect }) {
  const seen = (box: Rect) => {
    const isFlat = rectWidth(box) < LINE_ROOM || rectHeight(box) < LINE_ROOM;
    const area = rectIntersection(isFlat ? inflateRect(box, LINE_ROOM) : box, sheet);
    const inside = area && rectIntersection(area, frame);
    return area === null ? 1 : inside && rectArea(area) > 0 ? rectArea(inside) / rectArea(area) : 0;
  };
  return seen(after) < seen(before) - UNSEEN_SHARE;
}

/** The frames that objects of the content would leave, the outermost of each. Those that stay in theirs are left out. */
export function leftFrames(
  layer: ContentLayer,
  objects: readonly Framed[],
  { by, sheet }: PageMove,
): Map<Framed, Frame> {
  return outgrownFrames(layer, new Map(objects.map((item) => [item, moveRect(boundsOf(item), by.x, by.y)])), sheet);
}

/** As `leftFrames`, for objects that get other bounds. */
export function outgrownFrames<Item extends Framed>(
  layer: ContentLayer,
  objects: ReadonlyMap<Item, Rect>,
  sheet: Rect,
): Map<Item, Frame> {
  const around = framesAround(layer, new Set(Array.from(objects.keys(), ({ index }) => index)));
  const left = new Map<Item, Frame>();
  for (const [object, after] of objects) {
    const before = boundsOf(object);
    const frames = around.get(object.index);
    const frame = frames?.find(({ bounds }) => isCutOffMore(before, after, { sheet, frame: bounds }));
    if (frame) left.set(object, frame);
  }
  return left;
}

function boundsOf(object: Framed): Rect {
  return object.kind === "text" ? rectFromPoints(object.glyphs.flatMap(({ quad }) => quad)) : object.bounds;
}

/** By the place of an operation what frames it draws in, the outermost first. */
export function framesAround({ ops, items }: ContentLayer, places: ReadonlySet<number>): Map<number, Frame[]> {
  const levels: { readonly start: number; readonly frames: Frame[] }[] = [{ start: -1, frames: [] }];
  const around = new Map<number, Frame[]>();
  for (const [at, { op }] of ops.entries()) {
    if (around.size === places.size) break;
    if (places.has(at))
      around.set(
        at,
        levels.flatMap(({ frames }) => frames),
      );
    if (op === "q") levels.push({ start: at, frames: [] });
    else if (op === "Q" && levels.length > 1) levels.pop();
    const path = itemAt(items, "path", at);
    const level = levels[levels.length - 1];
    if (path?.clip) level.frames.push({ start: level.start, bounds: path.bounds });
  }
  return around;
}

interface PlaceBehindFrame {
  readonly frame: Frame;
  readonly by: Point;
  /** For a text that is changed: what draws it from the start of its line. */
  readonly shows?: readonly ContentOp[];
}

/** Notes that an object is drawn behind the end of a frame, moved. What draws it now is still to be taken away. */
export function drawBehindFrame(
  { ops }: ContentLayer,
  item: Framed,
  { frame: { start }, by, shows }: PlaceBehindFrame,
  edits: Replacements,
): void {
  const end = start < 0 ? -1 : endOfState(ops, start);
  if (end < 0) refuseLeaving(); // nothing is drawn behind it
  const from = item.kind === "path" ? item.start : item.index;
  const { state, layers } = inForce(ops, start + 1, from);
  const drawing =
    item.kind === "text"
      ? [
          { op: "BT", args: [] },
          matrixOperation("Tm", shows ? item.tlm : item.tm),
          ...(shows ?? [plainShow(ops[item.index])]),
          { op: "ET", args: [] },
        ]
      : ops.slice(from, item.index + 1);
  const ends = layers.map((): ContentOp => ({ op: "EMC", args: [] }));
  const shown = [...layers, SAVE, ...state, pageMove(item.ctm, by), ...drawing, RESTORE, ...ends];
  edits.set(end, [...(edits.get(end) ?? [ops[end]]), ...shown]);
}

export function refuseLeaving(): never {
  throw new Error("It is drawn within a frame, and nothing of it would be seen outside. It was left where it is.");
}

/** What a part of the content has set and left so. */
function inForce(ops: readonly ContentOp[], start: number, end: number) {
  const levels: ContentOp[][] = [[]];
  const marks: (ContentOp | null)[] = [];
  for (const operation of ops.slice(start, end)) {
    const { op } = operation;
    if (op === "q") levels.push([]);
    else if (op === "Q") levels.pop();
    else if (op === "BDC" || op === "BMC") marks.push(begunLayer(operation) === null ? null : operation);
    else if (op === "EMC") marks.pop();
    else if (LASTING.has(op)) levels.at(-1)?.push(operation);
  }
  return { state: lastOfEach(levels.flat()), layers: marks.filter((mark) => mark !== null) };
}

/** Matrices add up; of all else what was set last holds. */
function lastOfEach(state: readonly ContentOp[]): ContentOp[] {
  const last = new Map<string, ContentOp>();
  for (const [at, operation] of state.entries()) {
    const { op, args } = operation;
    const colours = COLOURS.find((names) => names.includes(op)) ?? [];
    for (const other of colours) if (!/^sc/i.test(op) || /^sc/i.test(other)) last.delete(other);
    const key = op === "cm" ? `cm ${at}` : op === "gs" && isNameOperand(args[0]) ? `gs ${args[0].name}` : op;
    last.delete(key);
    last.set(key, operation);
  }
  return [...last.values()];
}

/** The `Q` that belongs to a `q`; -1 when there is none. */
function endOfState(ops: readonly ContentOp[], start: number): number {
  let open = 0;
  for (let at = start; at < ops.length; at++) {
    if (ops[at].op === "q") open++;
    if (ops[at].op === "Q" && --open === 0) return at;
  }
  return -1;
}

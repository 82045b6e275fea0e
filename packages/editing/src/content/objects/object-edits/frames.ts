/**
 * Content often draws within a frame that cuts off whatever lies outside. An object that is moved out of it would vanish, so it
 * is drawn behind the frame's end instead, as it looked inside.
 */
import type { Matrix, Point, Rect } from "@quorvel/core/geometry/geometry";
import { multiplyMatrices, transformPoint } from "@quorvel/core/geometry/matrix";
import {
  inflateRect,
  moveRect,
  rectArea,
  rectFromPoints,
  rectHeight,
  rectIntersection,
  rectsIntersect,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import { flattenSegments, invertIfRegular, polygonRectOverlapArea } from "../../geometry/pathCutting";
import { exactOperation, matrixOperation } from "../../stream/exactOperations";
import { matrixOf, type PlacedImage, type PlacedPath, type PlacedText } from "../../stream/interpreter";
import { begunLayer, type ContentOp, isNameOperand } from "../../stream/operations/contentOp";
import { type ContentLayer, itemAt } from "../page-objects/pageState";
import { pageChange, RESTORE, type Replacements, SAVE } from "./objectEdit";
import { plainShow } from "./textShows";

export interface Frame {
  /** The `q` behind which it begins; -1 for the start of the content. */
  readonly start: number;
  readonly bounds: Rect;
  /** The path that cuts off what lies outside. */
  readonly path: PlacedPath;
}

export type Framed = PlacedText | PlacedImage | PlacedPath;

/** Lines have no area of their own. */
const LINE_ROOM = 0.5;
/** Of an object: what may be cut off more than before. */
const UNSEEN_SHARE = 0.01;

const END_OF_LAYER: ContentOp = { op: "EMC", args: [] };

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
    if (path?.clip) level.frames.push({ start: level.start, bounds: path.bounds, path });
  }
  return around;
}

/** A picture of which frames show only a part, as it can be drawn outside of them. */
export interface CroppedPicture {
  /** The outermost of those that crop it. */
  readonly frame: Frame;
  /** The part that is shown. */
  readonly seen: Rect;
  readonly shows: readonly ContentOp[];
}

/** Null for a picture that is seen whole, as far as it lies on the sheet. */
export function croppedPicture(
  layer: ContentLayer,
  picture: PlacedImage,
  sheet: Rect,
  framesOf = framesAround(layer, new Set([picture.index])),
): CroppedPicture | null {
  const { index, bounds, ctm } = picture;
  const around = framesOf.get(index) ?? [];
  // One that was put beside the sheet for a while comes back as it was.
  const whole = rectIntersection(bounds, sheet) ?? bounds;
  const isCropping = ({ bounds: frame, path }: Frame) =>
    rectIntersection(whole, frame) !== null && areaWithin(path, whole) < (1 - UNSEEN_SHARE) * rectArea(whole);
  const frames = around.filter(isCropping);
  let seen: Rect | null = bounds;
  for (const frame of frames) seen = seen && rectIntersection(seen, frame.bounds);
  const toPicture = invertIfRegular(ctm);
  if (frames.length === 0 || !seen || rectArea(seen) === 0 || !toPicture) return null;
  const clips = frames.flatMap(({ path }) => clipOperations(path, toPicture));
  return { frame: frames[0], seen, shows: [...clips, layer.ops[index]] };
}

/** How much of a box a clip lets show. For one of several parts that isn't certain, and it counts as showing nothing. */
function areaWithin({ segments, ctm }: PlacedPath, box: Rect): number {
  const [outline, ...others] = flattenSegments(segments).filter(({ points }) => points.length > 2);
  if (!outline || others.length > 0) return 0;
  return polygonRectOverlapArea(
    outline.points.map((point) => transformPoint(ctm, point)),
    box,
  );
}

/** The same clip in another space than that of the page. */
function clipOperations({ segments, ctm, clip }: PlacedPath, fromPage: Matrix): ContentOp[] {
  const place = multiplyMatrices(ctm, fromPage);
  const outline = segments.map((segment): ContentOp => {
    if (segment.op === "Z") return { op: "h", args: [] };
    const points = segment.op === "C" ? [segment.c1, segment.c2, segment.p] : [segment.p];
    const placed = points.map((point) => transformPoint(place, point));
    return exactOperation(segment.op.toLowerCase(), ...placed.flatMap(({ x, y }) => [x, y]));
  });
  return [...outline, { op: clip ?? "W", args: [] }, { op: "n", args: [] }];
}

/**
 * Whether a frame draws something else over a place after a picture, such as the lines on a photo of the site. One without an
 * end may.
 */
export function isDrawnOver(
  { ops, items }: ContentLayer,
  { index }: PlacedImage,
  { start }: Frame,
  place: Rect,
): boolean {
  const end = endOfState(ops, start);
  if (end < 0) return true;
  return items.some((item) => {
    if (item.index <= index || item.index >= end || (item.kind === "path" && item.paint === "n")) return false;
    if (item.kind === "text") return item.glyphs.length > 0 && rectsIntersect(boundsOf(item), place);
    return item.kind === "shading" || rectsIntersect(item.bounds, place);
  });
}

interface PlaceBehindFrame {
  readonly frame: Frame;
  /** Of its place and shape on the page. */
  readonly change: Matrix;
  /** What draws it in place of its own operations: for a text that is changed, from the start of its line. */
  readonly shows?: readonly ContentOp[];
}

/** Draws objects behind the ends of frames. It is quickest when they come in the order in which the content has them. */
export class BehindFrames {
  readonly #frames = new Map<number, { readonly state: StateWithin; readonly shown: ContentOp[] }>();

  constructor(
    private readonly ops: readonly ContentOp[],
    private readonly edits: Replacements,
  ) {}

  /** Notes that an object is drawn there, changed. What draws it now is still to be taken away. */
  draw(item: Framed, { frame, change, shows }: PlaceBehindFrame): void {
    const { ops } = this;
    const behind = this.#behind(frame.start);
    const from = item.kind === "path" ? item.start : item.index;
    const { state, layers } = behind.state.before(from);
    const drawing =
      item.kind === "text"
        ? [
            { op: "BT", args: [] },
            matrixOperation("Tm", shows ? item.tlm : item.tm),
            ...(shows ?? [plainShow(ops[item.index])]),
            { op: "ET", args: [] },
          ]
        : (shows ?? ops.slice(from, item.index + 1));
    const place = pageChange(item.ctm, change);
    const steps = [layers, [SAVE], state, [place], drawing, [RESTORE], layers.map(() => END_OF_LAYER)];
    for (const step of steps) for (const operation of step) behind.shown.push(operation);
  }

  #behind(start: number) {
    const known = this.#frames.get(start);
    if (known) return known;
    const end = start < 0 ? -1 : endOfState(this.ops, start);
    if (end < 0) refuseLeaving(); // nothing is drawn behind it
    const shown = [...(this.edits.get(end) ?? [this.ops[end]])];
    this.edits.set(end, shown);
    const behind = { state: new StateWithin(this.ops, start + 1), shown };
    this.#frames.set(start, behind);
    return behind;
  }
}

export function refuseLeaving(): never {
  throw new Error("It is drawn within a frame, and nothing of it would be seen outside. It was left where it is.");
}

/** Of what was set, by what it is for, the last. Matrices add up, so that all of them stay. */
type LastSet = Map<string | symbol, ContentOp>;

/** What a part of the content has set and left so. */
export class StateWithin {
  #at: number;
  #levels: LastSet[] = [new Map()];
  #marks: (ContentOp | null)[] = [];

  constructor(
    private readonly ops: readonly ContentOp[],
    private readonly start: number,
  ) {
    this.#at = start;
  }

  before(end: number): { readonly state: readonly ContentOp[]; readonly layers: readonly ContentOp[] } {
    if (end < this.#at) [this.#at, this.#levels, this.#marks] = [this.start, [new Map()], []];
    while (this.#at < end) this.#run(this.ops[this.#at++]);
    const state: LastSet = new Map();
    for (const level of this.#levels) for (const operation of level.values()) noteSet(state, operation);
    return { state: withJoinedMatrices([...state.values()]), layers: this.#marks.filter((mark) => mark !== null) };
  }

  #run(operation: ContentOp): void {
    const { op } = operation;
    if (op === "q") this.#levels.push(new Map());
    else if (op === "Q" && this.#levels.length > 1) this.#levels.pop();
    else if (op === "BDC" || op === "BMC") this.#marks.push(begunLayer(operation) === null ? null : operation);
    else if (op === "EMC") this.#marks.pop();
    else if (LASTING.has(op)) noteSet(this.#levels.at(-1), operation);
  }
}

function noteSet(state: LastSet | undefined, operation: ContentOp): void {
  const { op, args } = operation;
  const isTint = /^sc/i.test(op);
  for (const other of COLOURS.find((names) => names.includes(op)) ?? []) {
    if (!isTint || /^sc/i.test(other)) state?.delete(other);
  }
  const key = op === "cm" ? Symbol(op) : op === "gs" && isNameOperand(args[0]) ? `gs ${args[0].name}` : op;
  state?.delete(key);
  state?.set(key, operation);
}

/** Matrices that follow each other become one: what is put elsewhere again and again would gather them. */
function withJoinedMatrices(state: readonly ContentOp[]): ContentOp[] {
  const joined: ContentOp[] = [];
  for (const operation of state) {
    const last = joined.at(-1);
    if (operation.op === "cm" && last?.op === "cm") {
      joined.splice(-1, 1, matrixOperation("cm", multiplyMatrices(matrixOf(operation.args), matrixOf(last.args))));
    } else joined.push(operation);
  }
  return joined;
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

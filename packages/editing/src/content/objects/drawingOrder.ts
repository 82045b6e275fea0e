import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, rectFromPoints, rectsOverlap } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { pageInfoAt } from "../../pages/sequence/pageGeometry";
import { invertIfRegular } from "../geometry/pathCutting";
import { exactOperation, matrixOperation } from "../stream/exactOperations";
import type { ContentItem, FillColour, PlacedImage, PlacedText } from "../stream/interpreter";
import { begunLayer, type ContentOp, finiteOr } from "../stream/operations/contentOp";
import { checkContentIsWhole } from "../stream/pageContents";
import { withBalancedStates } from "../stream/savedStates";
import { croppedPicture, StateWithin } from "./object-edits/frames";
import { RESTORE, type Replacements, SAVE, withReplacements } from "./object-edits/objectEdit";
import { editPath } from "./object-edits/pathEdits";
import { stencilGround } from "./object-edits/stencilGround";
import { keepTextAdvance, plainShow, refuseClippingText } from "./object-edits/textShows";
import { findTextOrPicture, type PageState, takePageState, writePageState } from "./page-objects/pageState";

export type OrderStep = "front" | "back" | "forward" | "backward";

const NOWHERE = rectFromCoords(0, 0, 0, 0);

/** Draws a text or a picture of the page's own content before or behind the others, or past the next one that it overlaps. */
export function reorderPageObject(document: PDFDocument, index: PageIndex, id: string, step: OrderStep): void {
  const state = takePageState(document, index);
  checkContentIsWhole(state.page);
  const { ops } = state;
  const item = findTextOrPicture(state, id);
  if (item.kind === "text") refuseClippingText(item);
  const marks = openMarks(ops);
  const target = targetOf(state, item, step, marks);
  const { cropBox: sheet } = pageInfoAt(state.page, index);
  const object = item.kind === "text" ? standaloneTextOps(state, item) : standalonePictureOps(state, item, sheet);
  const drawn = withMarks(object, marks[item.index], marks[target]);
  const edits: Replacements = new Map([
    [item.index, item.kind === "text" ? keepTextAdvance(ops[item.index], item) : []],
  ]);
  const ground = stencilGround(state, item.index);
  if (ground) editPath(state, ground.index, { kind: "delete" }, edits);
  if (target === ops.length) {
    // Behind everything else no state may be left over, the clipping least of all.
    const others = withBalancedStates(withReplacements(ops, edits));
    writePageState(state, [...others, ...atPagePlace(drawn, ctmAfterOps(others))]);
    return;
  }
  const copy = atPagePlace(drawn, ctmAfterOps(ops.slice(0, target)));
  edits.set(target, [...copy, ...(edits.get(target) ?? [ops[target]])]);
  writePageState(state, withReplacements(ops, edits));
}

/** The operation in front of which the object is drawn from now on. */
function targetOf(
  { ops, items }: PageState,
  item: PlacedText | PlacedImage,
  step: OrderStep,
  marks: readonly Marks[],
): number {
  const own = marks[item.index];
  const points = topLevelInsertionPoints(ops).filter((point) => [...marks[point].keys()].every((key) => own.has(key)));
  const box = boxOf(item);
  const others = items.filter((other) => other.kind !== "shading" && other !== item && rectsOverlap(boxOf(other), box));
  if (step === "forward") {
    const next = others.find((other) => other.index > item.index);
    return next ? (points.find((point) => point > next.index) ?? ops.length) : ops.length;
  }
  if (step === "backward") {
    const previous = others.findLast((other) => other.index < item.index);
    return previous ? (points.findLast((point) => point <= startOf(previous)) ?? 0) : 0;
  }
  return step === "front" ? ops.length : 0;
}

/** The marked parts around a place, by their layer or else where they begin: all parts of one layer are the same. */
type Marks = ReadonlyMap<string | number, ContentOp>;

/** Those around each place, the end included. */
function openMarks(ops: readonly ContentOp[]): Marks[] {
  const open: Marks[] = [];
  let marks: Marks = new Map();
  const around = ops.map((operation, index) => {
    const before = marks;
    if (operation.op === "BDC" || operation.op === "BMC") {
      open.push(marks);
      marks = new Map([...marks, [begunLayer(operation) ?? index, operation]]);
    } else if (operation.op === "EMC") marks = open.pop() ?? marks;
    return before;
  });
  return [...around, marks];
}

/** An object stays on its layers wherever it is drawn: it is hidden with them, and with no others. */
function withMarks(drawn: readonly ContentOp[], own: Marks, there: Marks): readonly ContentOp[] {
  const layers = [...own].filter(([key]) => typeof key === "string" && !there.has(key)).map(([, mark]) => mark);
  return [...layers, ...drawn, ...layers.map((): ContentOp => ({ op: "EMC", args: [] }))];
}

function boxOf(item: ContentItem): Rect {
  if (item.kind === "shading") return NOWHERE;
  if (item.kind !== "text") return item.bounds;
  return item.glyphs.length > 0 ? rectFromPoints(item.glyphs.flatMap(({ quad }) => quad)) : NOWHERE;
}

function startOf(item: ContentItem): number {
  if (item.kind === "path") return item.start;
  return item.kind === "text" && item.bt >= 0 ? item.bt : item.index;
}

/** The places outside of all saved states and text objects. */
function topLevelInsertionPoints(ops: readonly ContentOp[]): number[] {
  const points = [0];
  let [depth, inText] = [0, false];
  for (const [index, { op }] of ops.entries()) {
    if (op === "q") depth++;
    if (op === "Q") depth = Math.max(0, depth - 1);
    if (op === "BT" || op === "ET") inText = op === "BT";
    if (depth === 0 && !inText) points.push(index + 1);
  }
  return points;
}

function ctmAfterOps(ops: readonly ContentOp[]): Matrix {
  let ctm = IDENTITY_MATRIX;
  const saved: Matrix[] = [];
  for (const { op, args } of ops) {
    if (op === "q") saved.push(ctm);
    if (op === "Q") ctm = saved.pop() ?? ctm;
    if (op !== "cm" || args.length < 6) continue;
    const [a, b, c, d, e, f] = args.map((value) => finiteOr(value));
    ctm = multiplyMatrices([a, b, c, d, e, f], ctm);
  }
  return ctm;
}

/** What is drawn in the space of the page, where the content has another matrix. */
function atPagePlace(drawn: readonly ContentOp[], ctm: Matrix): readonly ContentOp[] {
  const inverse = invertIfRegular(ctm);
  const isPlain = ctm.every((value, index) => Math.abs(value - IDENTITY_MATRIX[index]) <= 1e-9);
  return inverse && !isPlain ? [SAVE, matrixOperation("cm", inverse), ...drawn, RESTORE] : drawn;
}

function colourOps({ fill, fillOp, fillSpace }: FillColour): ContentOp[] {
  return [...(fillSpace ? [exactOperation("cs", fillSpace)] : []), exactOperation(fillOp, ...fill)];
}

/** What is set where an operation stands, its transparency and its place on the page as well. */
function stateAt(ops: readonly ContentOp[], index: number): readonly ContentOp[] {
  return new StateWithin(ops, 0).before(index).state;
}

/** Draws a picture by itself, anywhere in the space of the page: cropped as it is, and with the box under a stencil. */
function standalonePictureOps(page: PageState, item: PlacedImage, sheet: Rect): ContentOp[] {
  const { ops } = page;
  const ground = stencilGround(page, item.index);
  const drawn = (from: number, shows: readonly ContentOp[]) => {
    return [SAVE, exactOperation("g", 0), ...stateAt(ops, from), ...shows, RESTORE];
  };
  return [
    ...(ground ? drawn(ground.start, ops.slice(ground.start, ground.index + 1)) : []),
    ...drawn(item.index, croppedPicture(page, item, sheet)?.shows ?? [ops[item.index]]),
  ];
}

/** Draws a text by itself, anywhere in the space of the page. */
function standaloneTextOps({ ops }: PageState, item: PlacedText): ContentOp[] {
  const { state, stroke, lineWidth, tm } = item;
  return [
    SAVE,
    ...stateAt(ops, item.index),
    ...colourOps(item),
    ...colourOps(stroke).map(({ op, args }) => exactOperation(op.toUpperCase(), ...args)),
    exactOperation("w", lineWidth),
    { op: "BT", args: [] },
    exactOperation("Tc", state.charSpacing),
    exactOperation("Tw", state.wordSpacing),
    exactOperation("Tz", state.scale * 100),
    exactOperation("Ts", state.rise),
    exactOperation("Tr", state.render),
    matrixOperation("Tm", tm),
    plainShow(ops[item.index]),
    { op: "ET", args: [] },
    RESTORE,
  ];
}

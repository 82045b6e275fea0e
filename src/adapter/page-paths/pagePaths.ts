/*
 * Turns the renderer's drawing list of a page into painted paths for a builder, each with its
 * matrix, its ink and whether it is dashed. The list is read and unpacked first, then walked once
 * in order, as a path depends on the state that the operations before it have left. That state is
 * replaced and not changed in place, so saving it is no more than pushing it onto a stack. Paths
 * go out through the visible area of the state, which the clips along the way narrow down.
 */
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, isMatrix, matrixScale, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PathReceiver } from "@quorvel/tools/snapping/geometryCollector";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { withPackedPaths } from "@quorvel/viewer/document/renderer/listPacking";
import { LINE_OPERATION, OPERATION, PATH_PAINTING } from "@quorvel/viewer/document/renderer/operations";
import { PathUnpacker } from "@quorvel/viewer/document/renderer/packedPaths";
import {
  ANNOTATION_MODE,
  type OperatorList,
  type OptionalContentConfig,
} from "@quorvel/viewer/document/renderer/rendererLibrary";
import { bodyInk, darknessOf, lineInk } from "./lineInk";
import { VisibleArea } from "./visibleArea";

/**
 * Saved states are the same objects as the current one, so a change in place would reach into what
 * restore brings back.
 */
interface GraphicsState {
  /**
   * Set once at the start of a walk; no operation changes it.
   */
  readonly userUnit: number;
  readonly matrix: Matrix;
  readonly strokeAlpha: number;
  readonly fillAlpha: number;
  /** From 0 for white to 1 for black. */
  readonly strokeDarkness: number;
  readonly fillDarkness: number;
  /**
   * As it was set, without scale: the matrix in force when the path is painted counts, not the one
   * at the time of setting.
   */
  readonly lineWidth: number;
  readonly isDashed: boolean;
  /**
   * What the clips so far leave of the page.
   */
  readonly seen: VisibleArea;
}

export interface WalkOptions {
  /** Paths on layers that are off are left out. */
  readonly optionalContent?: Pick<OptionalContentConfig, "isVisible"> | null;
  /** How many points a page unit is. */
  readonly userUnit?: number;
}

const START: GraphicsState = {
  userUnit: 1,
  matrix: IDENTITY_MATRIX,
  strokeAlpha: 1,
  fillAlpha: 1,
  strokeDarkness: 1,
  fillDarkness: 1,
  lineWidth: 1,
  isDashed: false,
  seen: VisibleArea.whole,
};
/** How long to walk before the page gets a turn, in milliseconds. */
const TURN_MS = 8;
/**
 * Awaiting at every operation would itself slow down a long list.
 */
const OPERATIONS_BETWEEN_LOOKS = 500;

/**
 * Of unknown, so that a raw operand can be looked up without a cast. Painting that both fills and
 * strokes is in both sets.
 */
const STROKING: ReadonlySet<unknown> = new Set([
  PATH_PAINTING.stroke,
  PATH_PAINTING.closeAndStroke,
  PATH_PAINTING.fillAndStroke,
  PATH_PAINTING.fillEvenOddAndStroke,
  PATH_PAINTING.closeFillAndStroke,
  PATH_PAINTING.closeFillEvenOddAndStroke,
]);
const FILLING: ReadonlySet<unknown> = new Set([
  PATH_PAINTING.fill,
  PATH_PAINTING.fillEvenOdd,
  PATH_PAINTING.fillAndStroke,
  PATH_PAINTING.fillEvenOddAndStroke,
  PATH_PAINTING.closeFillAndStroke,
  PATH_PAINTING.closeFillEvenOddAndStroke,
]);

/** A page's drawing list without its annotations; null for a page that the file doesn't have. */
export async function readDrawingList(
  backend: Pick<PdfDocument, "readPage" | "rendererDocument">,
  page: PageIndex,
): Promise<OperatorList | null> {
  const rendererPage = await backend.readPage(page);
  if (!rendererPage) return null;
  // Hundreds of thousands of paths take twice as long to arrive one by one.
  const list = await withPackedPaths(backend.rendererDocument, () =>
    rendererPage.getOperatorList({ annotationMode: ANNOTATION_MODE.none }),
  );
  // Works on the list itself. The walk reads the steps of a path as plain numbers, so this has to
  // come first.
  new PathUnpacker().unpack(list);
  return list;
}

/** Gives a page's drawing list to a builder, path by path in page space. It pauses now and then: lists can be long. */
export async function walkOperatorList(
  { fnArray, argsArray }: OperatorList,
  builder: PathReceiver,
  { optionalContent, userUnit = 1 }: WalkOptions = {},
): Promise<void> {
  let state: GraphicsState = { ...START, userUnit };
  const saved: GraphicsState[] = [];
  // A clip is announced before the path it belongs to, and takes effect only after that path was
  // painted. Until then its rule waits here.
  let clipRule: CanvasFillRule | null = null;
  let isVisible = true;
  // The visibility around each marked content that is still open.
  const visibilities: boolean[] = [];
  let annotationDepth = 0;
  const pause = pauseEvery(TURN_MS);

  for (const [index, operation] of fnArray.entries()) {
    if (index % OPERATIONS_BETWEEN_LOOKS === 0) await pause();
    // Operations without operands may have null here.
    const operands = argsArray[index] ?? [];
    switch (operation) {
      case OPERATION.save:
        saved.push(state);
        break;
      case OPERATION.beginForm:
        // A form keeps its changes to itself, so it uses the same stack as save and restore.
        saved.push(state);
        // The matrix is the first operand here, while the operands of a transform are themselves
        // the matrix.
        state = transformed(state, operands[0]);
        break;
      case OPERATION.restore:
      case OPERATION.endForm:
        // A restore too many leaves the state as it is.
        state = saved.pop() ?? state;
        break;
      case OPERATION.transform:
        state = transformed(state, operands);
        break;
      case OPERATION.setGraphicsState:
        state = withParameters(state, operands[0]);
        break;
      case LINE_OPERATION.setWidth:
        state = withParameters(state, [["LW", operands[0]]]);
        break;
      case LINE_OPERATION.setDash:
        // The operands, such as [[6, 2], 0], have the shape of a "D" parameter's value, so both
        // are read in one place.
        state = withParameters(state, [["D", operands]]);
        break;
      case LINE_OPERATION.setStrokeColour:
        state = { ...state, strokeDarkness: hexDarkness(operands[0]) };
        break;
      case LINE_OPERATION.setFillColour:
        state = { ...state, fillDarkness: hexDarkness(operands[0]) };
        break;
      case OPERATION.beginMarkedContent:
        // Pushed although nothing changes, because the end of a marked content doesn't tell which
        // kind it closes.
        visibilities.push(isVisible);
        break;
      case OPERATION.beginMarkedContentWithProperties: {
        const [tag, properties] = operands;
        visibilities.push(isVisible);
        // Can only hide: a visible layer inside a hidden one stays hidden.
        if (tag === "OC" && properties && optionalContent) isVisible &&= optionalContent.isVisible(properties);
        break;
      }
      case OPERATION.endMarkedContent:
        isVisible = visibilities.pop() ?? true;
        break;
      case OPERATION.beginAnnotation:
        annotationDepth++;
        break;
      case OPERATION.endAnnotation:
        // Below zero the depth would no longer equal 0 after a stray end, and the paths that
        // follow would be left out.
        annotationDepth = Math.max(0, annotationDepth - 1);
        break;
      case OPERATION.clip:
        clipRule = "nonzero";
        break;
      case OPERATION.clipEvenOdd:
        clipRule = "evenodd";
        break;
      case OPERATION.constructPath:
        // Only the painting depends on visibility. A clip is taken over from a hidden path too,
        // since it holds for what comes after.
        if (isVisible && annotationDepth === 0) emitConstructPath(operands, state, builder);
        // The path that clips is painted first.
        if (clipRule) state = clipped(state, operands, clipRule);
        clipRule = null;
    }
  }
}

function transformed(state: GraphicsState, matrix: unknown): GraphicsState {
  // The new matrix applies first, then the one in force: under a doubling, a shift by 50 moves
  // things by 100. Operands that are no matrix change nothing.
  return isMatrix(matrix) ? { ...state, matrix: multiplyMatrices(matrix, state.matrix) } : state;
}

function clipped(state: GraphicsState, operands: readonly unknown[], rule: CanvasFillRule): GraphicsState {
  const path = pathOf(operands);
  // The steps are in the coordinates of the current matrix, so that matrix goes along with them.
  // An empty path leaves the clip as it was.
  return path ? { ...state, seen: state.seen.within(path, state.matrix, rule === "evenodd") } : state;
}

/** Takes pairs of a graphics state parameter's name and its value. */
function withParameters(state: GraphicsState, parameters: unknown): GraphicsState {
  let { strokeAlpha, fillAlpha, lineWidth, isDashed } = state;
  for (const [name, value] of Array.isArray(parameters) ? parameters : []) {
    // Has to come before the check for numbers, as the value is a list: [[6, 2], 0] is dashed,
    // [[], 0] is solid again.
    if (name === "D") isDashed = Array.isArray(value?.[0]) && value[0].length > 0;
    if (typeof value !== "number") continue;
    // Case matters: "CA" is for strokes, "ca" for fills.
    if (name === "CA") strokeAlpha = value;
    else if (name === "ca") fillAlpha = value;
    else if (name === "LW") lineWidth = Math.abs(value);
  }
  return { ...state, strokeAlpha, fillAlpha, lineWidth, isDashed };
}

function hexDarkness(colour: unknown): number {
  // What can't be read as a hex colour counts as black, so that its lines keep their full weight.
  const parsed = typeof colour === "string" ? parseHexColour(colour) : null;
  return parsed ? darknessOf(parsed) : 1;
}

/** The steps of a path; `operands` are those of the operation that constructs it. */
function pathOf([, parts]: readonly unknown[]): ArrayLike<number> | null {
  // The steps are the first entry of the second operand. A missing and an empty path both come out
  // as null.
  const path = (parts as { readonly 0: unknown } | null | undefined)?.[0] as ArrayLike<number> | null | undefined;
  return path?.length ? path : null;
}

function emitConstructPath(operands: readonly unknown[], state: GraphicsState, builder: PathReceiver): void {
  const path = pathOf(operands);
  if (!path) return;
  const [painting] = operands;
  const { matrix, strokeAlpha, fillAlpha } = state;
  const [stroked, filled] = [STROKING.has(painting), FILLING.has(painting)];
  // A path that is only there to clip is in neither set and isn't given to the builder.
  if (!stroked && !filled) return;
  // In points: a width of 0.5 under a threefold scale and a user unit of 1 gives 0.5 × 3 × 1 =
  // 1.5.
  const width = state.lineWidth * matrixScale(matrix) * state.userUnit;
  const strokeInk = stroked ? lineInk(width, state.strokeDarkness) : 0;
  // The heavier of the two counts: a black body with a black edge 0.5 wide has max(0.5, 1) = 1.
  const ink = Math.max(strokeInk, filled ? bodyInk(state.fillDarkness) : 0);
  // The edge of a filled body is there all the way round, whatever the dashes of its stroke.
  const dashed = state.isDashed && !filled;
  const style = { stroked, filled, strokeAlpha, fillAlpha, ink, dashed };
  // The visible area tells with which matrix the path begins, so the callback must pass on the one
  // it gets and not the state's.
  state.seen.draw(path, matrix, builder, (pathMatrix) => builder.beginPath(style, pathMatrix));
}

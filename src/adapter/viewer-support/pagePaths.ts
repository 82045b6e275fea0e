/*
 * Fetches a page's drawing list from the renderer and replays its paths into a receiver, with no
 * canvas in between. `readDrawingList` gets the list and unpacks it; `walkOperatorList` goes
 * through it once in order, with matrix and alphas on one stack and the visibility of layers on
 * another. A graphics state is replaced rather than changed, so saving it is no more than pushing
 * it.
 */
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { IDENTITY_MATRIX, isMatrix, type Matrix, multiplyMatrices } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PathReceiver } from "@quorvel/tools/snapping/geometryCollector";
import { replayPaths } from "@quorvel/tools/snapping/pathRecording";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import {
  ANNOTATION_MODE,
  OPERATION,
  type OperatorList,
  type OptionalContentConfig,
  PATH_PAINTING,
  PathUnpacker,
  withPackedPaths,
} from "@quorvel/viewer/document/renderer";

interface GraphicsState {
  readonly matrix: Matrix;
  readonly strokeAlpha: number;
  readonly fillAlpha: number;
}

export interface WalkOptions {
  /** Paths on layers that are off are left out. */
  readonly optionalContent?: Pick<OptionalContentConfig, "isVisible"> | null;
}

const START: GraphicsState = { matrix: IDENTITY_MATRIX, strokeAlpha: 1, fillAlpha: 1 };
/** How long to walk before the page gets a turn, in milliseconds. */
const TURN_MS = 8;
/**
 * The pause is offered at index 0, 500, 1000 and so on, which spares an `await` for each
 * operation.
 */
const OPERATIONS_BETWEEN_LOOKS = 500;

/**
 * Paintings that do both stand in this set and in `FILLING`.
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
  // Unpacks in place; the same list is then returned.
  new PathUnpacker().unpack(list);
  return list;
}

/** Gives a page's drawing list to a builder, path by path in page space. It pauses now and then: lists can be long. */
export async function walkOperatorList(
  { fnArray, argsArray }: OperatorList,
  builder: PathReceiver,
  { optionalContent }: WalkOptions = {},
): Promise<void> {
  let state = START;
  const saved: GraphicsState[] = [];
  let isVisible = true;
  const visibilities: boolean[] = [];
  let annotationDepth = 0;
  const pause = pauseEvery(TURN_MS);

  for (const [index, operation] of fnArray.entries()) {
    if (index % OPERATIONS_BETWEEN_LOOKS === 0) await pause();
    const operands = argsArray[index] ?? [];
    switch (operation) {
      case OPERATION.save:
        saved.push(state);
        break;
      case OPERATION.beginForm:
        // A form saves the state without a `save` of its own, and `endForm` brings it back.
        saved.push(state);
        state = transformed(state, operands[0]);
        break;
      case OPERATION.restore:
      case OPERATION.endForm:
        // One restore too many keeps the present state.
        state = saved.pop() ?? state;
        break;
      case OPERATION.transform:
        state = transformed(state, operands);
        break;
      case OPERATION.setGraphicsState:
        state = withAlphas(state, operands[0]);
        break;
      case OPERATION.beginMarkedContent:
        // Pushed for plain marks too, because each end pops one entry. Otherwise the end of a
        // plain mark inside a hidden layer would show the rest of that layer.
        visibilities.push(isVisible);
        break;
      case OPERATION.beginMarkedContentWithProperties: {
        const [tag, properties] = operands;
        visibilities.push(isVisible);
        // `&&=` keeps a visible layer hidden when it lies within a hidden one. Without
        // `optionalContent` no path is left out for its layer.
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
        // Stays at 0 for an end without a beginning; at -1 the test below would drop the paths
        // that follow.
        annotationDepth = Math.max(0, annotationDepth - 1);
        break;
      case OPERATION.constructPath:
        if (isVisible && annotationDepth === 0) emitConstructPath(operands, state, builder);
    }
  }
}

function transformed(state: GraphicsState, matrix: unknown): GraphicsState {
  // The new matrix comes first, as in PDF: it applies to the coordinates before those already in
  // force. Operands that aren't a matrix change nothing.
  return isMatrix(matrix) ? { ...state, matrix: multiplyMatrices(matrix, state.matrix) } : state;
}

function withAlphas(state: GraphicsState, parameters: unknown): GraphicsState {
  let { strokeAlpha, fillAlpha } = state;
  // Pairs of name and value. "CA" is the alpha of strokes and "ca" that of fills, so the case of
  // the letters matters.
  for (const [name, value] of Array.isArray(parameters) ? parameters : []) {
    if (typeof value !== "number") continue;
    if (name === "CA") strokeAlpha = value;
    else if (name === "ca") fillAlpha = value;
  }
  return { ...state, strokeAlpha, fillAlpha };
}

/** Gives one path to the builder; `operands` are those of the operation that constructs it. */
export function emitConstructPath(
  [painting, parts]: readonly unknown[],
  { matrix, strokeAlpha, fillAlpha }: GraphicsState,
  builder: PathReceiver,
): void {
  const path = (parts as { readonly 0: unknown } | null | undefined)?.[0] as ArrayLike<number> | null | undefined;
  if (!path?.length) return;
  // A painting found in neither set is still given, with both flags false.
  builder.beginPath({ stroked: STROKING.has(painting), filled: FILLING.has(painting), strokeAlpha, fillAlpha }, matrix);
  replayPaths(path, builder);
  builder.endPath();
}

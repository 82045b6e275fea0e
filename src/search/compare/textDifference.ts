import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { askWorker } from "./inWorker";
import { linedUpTextDiff } from "./linedUpText";
import { type WordChange, wordDiff } from "./word-difference/wordDiff";

export interface TextRequest {
  readonly before: PageText;
  readonly after: PageText;
  /** From the original to the revision. */
  readonly toRevised: Matrix;
  /** Instead of that, for sheets that the person has lined up. */
  readonly lineUp: Matrix | null;
}

export interface TextDifference {
  readonly changes: readonly WordChange[];
  /** Outside the area that lined-up sheets share. */
  readonly outside: readonly WordChange[];
  readonly sameDrawing: boolean;
  /** Some of it was compared by lines only. */
  readonly coarse: boolean;
}

/** Sheets with fewer words are compared sooner than a worker starts. */
const WORKER_WORDS = 1000;

/** In reading order, or by place where the sheets are lined up. */
export function compareTextsHere({ before, after, toRevised, lineUp }: TextRequest): TextDifference {
  if (!lineUp) {
    const { changes, coarse } = wordDiff(before, after, { toRevised });
    return { changes, outside: [], sameDrawing: true, coarse };
  }
  const { changes, hidden, sameDrawing } = linedUpTextDiff(before, after, (point) => transformPoint(lineUp, point));
  return { changes, outside: hidden, sameDrawing, coarse: false };
}

export async function compareTexts(request: TextRequest, signal?: AbortSignal): Promise<TextDifference> {
  const { before, after } = request;
  if (before.words.length + after.words.length < WORKER_WORDS) return compareTextsHere(request);
  return askWorker({
    createWorker: () =>
      new Worker(new URL("./textWorker.ts", import.meta.url), { type: "module", name: "quorvel-text-diff" }),
    request,
    workHere: compareTextsHere,
    signal,
  });
}

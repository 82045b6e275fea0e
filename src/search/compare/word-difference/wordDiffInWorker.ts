import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { askWorker } from "../inWorker";
import { type WordDifference, wordDiff } from "./wordDiff";
import type { WordDiffRequest } from "./wordDiffWorker";

/** Enough for sheets that the first comparison left coarse. */
const MAX_STEPS = 500_000_000;

let running = new AbortController();

function startWorker(): Worker {
  return new Worker(new URL("./wordDiffWorker.ts", import.meta.url), { type: "module", name: "quorvel-word-diff" });
}

/** Compares word by word, however long it takes. Null when it failed or was stopped; another comparison stops it too. */
export async function wordDiffInWorker(
  before: PageText | null,
  after: PageText | null,
  toRevised: Matrix,
  createWorker: () => Worker = startWorker,
): Promise<WordDifference | null> {
  stopWordDiff();
  running = new AbortController();
  const { signal } = running;
  try {
    return await askWorker<WordDiffRequest, WordDifference>({
      createWorker,
      request: { before, after, toRevised, maxSteps: MAX_STEPS },
      workHere: ({ maxSteps }) => wordDiff(before, after, { toRevised, maxSteps }),
      signal,
    });
  } catch (error) {
    if (!signal.aborted) console.error("The word comparison failed:", error);
    return null;
  }
}

export function stopWordDiff(): void {
  running.abort();
}

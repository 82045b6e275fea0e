import type { PageText } from "@quorvel/text/page-text/building";
import { type WordDifference, wordDiff } from "./wordDiff";
import type { WordDiffReply, WordDiffRequest } from "./wordDiffWorker";

/** Enough for sheets that the first comparison left coarse. */
const MAX_STEPS = 500_000_000;

/** Ends the worker that is running. */
let stop: (() => void) | null = null;

function startWorker(): Worker {
  return new Worker(new URL("./wordDiffWorker.ts", import.meta.url), { type: "module", name: "quorvel-word-diff" });
}

/** Compares word by word, however long it takes. Null when it failed or was stopped; another comparison stops it too. */
export async function wordDiffInWorker(
  before: PageText | null,
  after: PageText | null,
  createWorker: () => Worker = startWorker,
): Promise<WordDifference | null> {
  stopWordDiff();
  let worker: Worker;
  try {
    worker = createWorker();
  } catch (error) {
    console.error("The word comparison runs without its worker:", error);
    return wordDiff(before, after, { maxSteps: MAX_STEPS });
  }
  return new Promise((resolve) => {
    const end = (difference: WordDifference | null) => {
      worker.terminate();
      if (stop === stopThis) stop = null;
      resolve(difference);
    };
    const stopThis = () => end(null);
    stop = stopThis;
    worker.onerror = ({ message }) => {
      console.error("The word comparison failed:", message);
      end(null);
    };
    worker.onmessage = ({ data }: MessageEvent<WordDiffReply>) => {
      if (!data.ok) {
        console.error("The word comparison failed:", data.error);
        end(null);
        return;
      }
      const { changes = [], coarse = false, steps = 0 } = data;
      end({ changes, coarse, steps });
    };
    worker.postMessage({ before, after, maxSteps: MAX_STEPS } satisfies WordDiffRequest);
  });
}

export function stopWordDiff(): void {
  stop?.();
}

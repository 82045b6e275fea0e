/*
 * Offers two ways to search a page behind one signature: in the calling thread, or in a worker
 * that is started for that page. Functions can't be cloned into a worker, so there progress comes
 * back as messages, and an abort ends the worker instead of being asked about.
 */
import { matchSymbol } from "../matching/matchSymbol";
import { type GreyImage, MatchCancelled, type MatchOptions, type SymbolMatch } from "../matching/symbolMatch";
import type { MatchReply, MatchRequest } from "./symbolWorker";

/** Looks for a symbol on one page. */
export type SymbolMatcher = (
  page: GreyImage,
  template: GreyImage,
  options: MatchOptions,
  onProgress: (fraction: number) => void,
  signal?: AbortSignal,
) => Promise<readonly SymbolMatch[]>;

/** Holds up whoever calls it. */
export const matchHere: SymbolMatcher = async (page, template, options, onProgress, signal) =>
  matchSymbol(page, template, { ...options, onProgress, shouldCancel: () => signal?.aborted === true });

function startWorker(): Worker {
  return new Worker(new URL("./symbolWorker.ts", import.meta.url), { type: "module", name: "quorvel-symbols" });
}

/** Has each page looked over by a worker of its own, so that ending the worker ends the work at once. */
export function symbolMatchClient(createWorker: () => Worker = startWorker): SymbolMatcher {
  return async (page, template, options, onProgress, signal) => {
    if (signal?.aborted) throw new MatchCancelled();
    const worker = createWorker();
    const ended = new AbortController();
    try {
      return await new Promise<readonly SymbolMatch[]>((resolve, reject) => {
        // An empty message counts as none, hence || and not ??.
        const fail = (reason: string | undefined) => reject(new Error(reason || "Find similar failed"));
        // One signal may serve many pages, so the listener goes when this page ends; otherwise
        // they would pile up on it.
        signal?.addEventListener("abort", () => reject(new MatchCancelled()), { signal: ended.signal });
        worker.onerror = ({ message }) => fail(message);
        worker.onmessage = ({ data }: MessageEvent<MatchReply>) => {
          if (data.type === "progress") onProgress(data.fraction);
          else if (data.type === "done") resolve(data.matches);
          else fail(data.error);
        };
        const request: MatchRequest = { image: page, template, options };
        // Sent without a transfer list, so the pixels are copied and the caller can use the same
        // template for the next page.
        worker.postMessage(request);
      });
    } finally {
      // Runs after an answer, a failure and an abort alike, so no worker outlives its page.
      ended.abort();
      worker.terminate();
    }
  };
}

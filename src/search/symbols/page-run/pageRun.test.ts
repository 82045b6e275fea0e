/*
 * Checks how a search goes from page to page and how a worker is started, heard and ended, without
 * matching a single pixel. The first tests hand runFindSimilar a matcher with fixed answers, to
 * see what it asks for and what it makes of them. The last one plays the worker's part by calling
 * the handlers that symbolMatchClient has set.
 */
import { expect, test, vi } from "vitest";
import { MatchCancelled, type SymbolMatch } from "../matching/symbolMatch";
import { runFindSimilar } from "./runFindSimilar";
import { type SymbolMatcher, symbolMatchClient } from "./symbolMatcher";

const picture = { width: 20, height: 10, data: new Uint8Array(200) };
const match: SymbolMatch = { x: 100, y: 100, w: 20, h: 10, score: 1, rotation: 0 };
const request = { template: picture, options: {}, render: async () => picture };

test("stops at 5000 matches", async () => {
  const asked: (number | undefined)[] = [];
  const matcher: SymbolMatcher = async (_page, _template, { maxMatches }) => {
    asked.push(maxMatches);
    return new Array(Math.min(maxMatches!, 4990)).fill(match);
  };
  const found = await runFindSimilar({ ...request, pages: [3, 1, 2], matcher });
  // Page 3 takes 4990 of the 5000, so page 1 is asked for the 10 that are left. Then nothing is
  // left, and page 2 is never searched.
  expect(asked).toEqual([5000, 10]);
  expect([...found].map(([page, { length }]) => [page, length])).toEqual([
    [3, 4990],
    [1, 10],
  ]);
});

test("names each match after the nearest word", async () => {
  const word = (text: string, x: number, y = 100) => ({ text, x, y, w: 10, h: 10 });
  const tagOf = async (...words: readonly ReturnType<typeof word>[]) => {
    const found = await runFindSimilar({
      ...request,
      pages: [0],
      matcher: async () => [match],
      words: async () => words,
    });
    return found.get(0)![0]!.tag;
  };
  // The match spans 100 to 120 across. The blank word lies on it but has no text; "far" is 15
  // away, D-1 and D-2 are both 5 away, and of equals the earlier one stays.
  expect(await tagOf(word(" ", 100), word("far", 135), word(" D-1 ", 125), word("D-2", 85))).toBe("D-1");
  // The radius is the template's longer side, 20, and this word is 141 - 120 = 21 away.
  expect(await tagOf(word("beyond", 141))).toBeNull();
});

class FakeWorker {
  onmessage: ((event: { data: unknown }) => void) | null = null;
  onerror: ((event: { message: string }) => void) | null = null;
  readonly postMessage = vi.fn();
  readonly terminate = vi.fn();
}

test("a worker lives for one page, and ends with it", async () => {
  const workers: FakeWorker[] = [];
  const matcher = symbolMatchClient(() => {
    workers.push(new FakeWorker());
    return workers.at(-1) as unknown as Worker;
  });
  const progress = vi.fn();
  const run = (signal?: AbortSignal) => {
    // The matcher runs up to its first await before it returns, so its worker is already the last
    // in the list and has its handlers.
    const answer = matcher(picture, picture, {}, progress, signal);
    return { answer, worker: workers.at(-1)! };
  };

  const done = run();
  done.worker.onmessage!({ data: { type: "progress", fraction: 0.5 } });
  expect(done.worker.terminate).not.toHaveBeenCalled();
  done.worker.onmessage!({ data: { type: "done", matches: [] } });
  expect(await done.answer).toEqual([]);
  expect(progress.mock.calls).toEqual([[0.5]]);

  const failed = run();
  failed.worker.onerror!({ message: "" });
  await expect(failed.answer).rejects.toThrow("Find similar failed");

  const stop = new AbortController();
  const stopped = run(stop.signal);
  stop.abort();
  await expect(stopped.answer).rejects.toThrow(MatchCancelled);
  for (const { worker } of [done, failed, stopped]) expect(worker.terminate).toHaveBeenCalledOnce();
  // A signal that was aborted beforehand is refused before a worker is made, so the count stays at
  // 3.
  await expect(run(stop.signal).answer).rejects.toThrow(MatchCancelled);
  expect(workers).toHaveLength(3);
  expect(picture.data).toHaveLength(200);
});

/*
 * Checks the order in which HeavyTurns grants turns, and when a granted turn's signal aborts. Each
 * test gets fresh turns and an empty log, which the helper fills as turns are granted, so the log
 * shows the order of granting rather than of asking.
 */
import { beforeEach, expect, test } from "vitest";
import { type HeavyTurn, HeavyTurns } from "./heavyTurns";

let turns: HeavyTurns;
let entered: string[];

beforeEach(() => {
  turns = new HeavyTurns();
  entered = [];
});

async function enter(page: number, name = String(page), signal?: AbortSignal): Promise<HeavyTurn> {
  const turn = await turns.enter(page, signal);
  entered.push(name);
  return turn;
}

test("one page has its turn at a time, with all its renders, and who gives up waiting is passed over", async () => {
  const aborter = new AbortController();
  const first = await enter(5);
  const waiting = [enter(6), enter(7), enter(6, "6 again")];
  const givenUp = enter(4, "4", aborter.signal);
  const second = await enter(5, "5 again");
  aborter.abort();
  await expect(givenUp).rejects.toMatchObject({ name: "AbortError" });

  // Page 5 still has a render running, so page 6 must wait; the awaited microtask would let a turn
  // granted too early reach the log.
  first.leave();
  await Promise.resolve();
  expect(entered).toEqual(["5", "5 again"]);
  second.leave();
  const [six, , sixAgain] = [await waiting[0], null, await waiting[2]];
  expect(entered).toEqual(["5", "5 again", "6", "6 again"]);
  six.leave();
  sixAgain.leave();
  (await waiting[1]).leave();
  expect(entered.at(-1)).toBe("7");
  // Would hang if the given-up wait still held a place.
  (await enter(4)).leave();
});

test("the page looked at comes first, and any other is put off for it", async () => {
  turns.lookAt(5);
  const first = await enter(5);
  const others = [enter(6), enter(7), enter(8)];
  expect(first.signal.aborted).toBe(false);

  turns.lookAt(7); // it waits already
  expect(first.signal.aborted).toBe(true);
  // Aborting only asks the render to stop: page 7 begins once the turn is left.
  expect(entered).toEqual(["5"]);
  first.leave();
  const seven = await others[1];
  const again = enter(5, "5 again");
  turns.lookAt(9);
  expect(seven.signal.aborted).toBe(false); // nobody has asked for the other yet
  const nine = enter(9);
  expect(seven.signal.aborted).toBe(true);
  seven.leave();
  (await nine).leave();
  // Page 7 has left already. The rest must leave in the order they were granted, as each wait ends
  // only when the page before it leaves.
  for (const waiting of [...others.toSpliced(1, 1), again]) (await waiting).leave();
  expect(entered).toEqual(["5", "7", "9", "6", "8", "5 again"]);
});

test("a turn ends with the render's own signal too", async () => {
  const aborter = new AbortController();
  const { signal } = await enter(5, "5", aborter.signal);
  aborter.abort();
  expect(signal.aborted).toBe(true);
});

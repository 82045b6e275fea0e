import { expect, test } from "vitest";
import { HeavyTurns } from "./heavyTurns";

test("one page has its turn at a time, with all its renders, and who gives up waiting is passed over", async () => {
  const turns = new HeavyTurns();
  const entered: string[] = [];
  const enter = async (page: number, name: string, signal?: AbortSignal) => {
    const leave = await turns.enter(page, signal);
    entered.push(name);
    return leave;
  };
  const aborter = new AbortController();
  const first = await enter(5, "5");
  const waiting = [enter(6, "6"), enter(7, "7"), enter(6, "6 again")];
  const givenUp = enter(4, "4", aborter.signal);
  const second = await enter(5, "5 again");
  aborter.abort();
  await expect(givenUp).rejects.toMatchObject({ name: "AbortError" });

  first();
  await Promise.resolve();
  expect(entered).toEqual(["5", "5 again"]);
  second();
  const [leaveSix, , leaveSixAgain] = [await waiting[0], null, await waiting[2]];
  expect(entered).toEqual(["5", "5 again", "6", "6 again"]);
  leaveSix();
  leaveSixAgain();
  (await waiting[1])();
  expect(entered.at(-1)).toBe("7");
  (await enter(4, "4"))();
});

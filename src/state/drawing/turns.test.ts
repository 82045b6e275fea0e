import { expect, test } from "vitest";
import { type Turn, Turns } from "./turns";

const pause = () => new Promise((resolve) => setTimeout(resolve, 1));

test("two turns never overlap, and one that fails doesn't hold up the next", async () => {
  const { inTurn } = new Turns();
  const log: string[] = [];
  const piece = (name: string, fails = false) =>
    inTurn(async () => {
      log.push(`${name} begins`);
      await pause();
      log.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    });
  const results = await Promise.allSettled([piece("open"), piece("close", true), piece("edit")]);
  expect(log).toEqual(["open begins", "open ends", "close begins", "close ends", "edit begins", "edit ends"]);
  expect(results.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled"]);
});

test("a turn that is passed on runs inside, at once; one that is over refuses", async () => {
  const { inTurn } = new Turns();
  const log: string[] = [];
  let kept: Turn | undefined;
  const saveAll = inTurn(async (turn) => {
    kept = turn;
    log.push(await inTurn(() => "show", turn));
    log.push(await inTurn((same) => inTurn(() => "save", same), turn));
  });
  const next = inTurn(() => log.push("next"));
  await Promise.all([saveAll, next]);
  expect(log).toEqual(["show", "save", "next"]);
  await expect(inTurn(() => log.push("late"), kept)).rejects.toThrow("That turn is over.");
  expect(log).toHaveLength(3);
});

/*
 * Takes twenty locks with the shortest patience above zero; while one is held, a second request
 * for it gets null.
 */
import { expect, test } from "vitest";
import { takeLock } from "./browserLocks";

test("a lock that nobody holds is there for whoever has hardly any time to wait", async () => {
  for (let count = 0; count < 20; count++) {
    const letGo = await takeLock(`test free ${count}`, Number.MIN_VALUE);
    expect(letGo).not.toBeNull();
    expect(await takeLock(`test free ${count}`, Number.MIN_VALUE)).toBeNull();
    await letGo!();
  }
});

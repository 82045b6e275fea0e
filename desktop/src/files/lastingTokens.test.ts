/*
 * Lets three instances follow each other on one JSON file, as runs of the application do, and
 * checks which tokens outlast them.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { FileRegistry } from "./access/fileRegistry";
import { LastingTokens } from "./lastingTokens";

test("a file has the same token in the next run, where that opens nothing by itself", async () => {
  const folder = await mkdtemp(join(tmpdir(), "tokens-"));
  const file = join(folder, "tokens.json");
  const [a, b] = [join(folder, "a.pdf"), join(folder, "b.pdf")];
  const first = new LastingTokens(file);
  const [tokenA, tokenB] = [a, b].map(first.tokenFor);
  expect(tokenA).not.toBe(tokenB);
  // Tokens are written in the background, so the next instance may read only after this.
  await first.stored;

  const next = new LastingTokens(file);
  const registry = new FileRegistry("linux", next.tokenFor);
  expect([registry.resolve(tokenA), next.pathOf(tokenA), next.pathOf("other")]).toEqual([null, a, null]);
  expect([registry.register(a), registry.resolve(tokenA)]).toEqual([tokenA, a]);

  // Only the last entry passes: "../forged" doesn't have the form of a token, and 7 is no pair. So
  // `a` gets a new token.
  await writeFile(file, JSON.stringify([[a, "../forged"], 7, [b, tokenB]]));
  const damaged = new LastingTokens(file);
  expect([damaged.tokenFor(a) === tokenA, damaged.tokenFor(b) === tokenB]).toEqual([false, true]);
  await damaged.stored;
  await rm(folder, { recursive: true });
});

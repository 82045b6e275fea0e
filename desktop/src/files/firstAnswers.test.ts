/*
 * Each case puts a reader script and a drawing into a fresh folder, lets prepare() settle, then
 * asks take() for answers by path and bytes. Both must match what was prepared, or nothing is
 * given.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { FirstAnswers } from "./firstAnswers";

let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "quorvel-answers-"));
});

afterEach(() => rm(folder, { recursive: true }));

const ANSWER = 'process.once("message", (drawing) => process.send(drawing));';
/**
 * Each round keeps about 8 MiB of doubles, so some 32 rounds reach the reader's 256 MB heap limit.
 * It dies without a message, and its exit settles prepare().
 */
const GREEDY = "const kept = []; for (;;) kept.push(new Array(2 ** 20).fill(0.5));";

test.each([
  ["go with the file that they are about", ANSWER, "plan.pdf", "a plan", true],
  ["don't go with what is there by now", ANSWER, "plan.pdf", "b plan", false],
  ["don't go with another file", ANSWER, "copy.pdf", "a plan", false],
  ["are missing when their reader takes all memory", GREEDY, "plan.pdf", "a plan", false],
])("answers %s", async (_name, script, opened, text, isGiven) => {
  await writeFile(join(folder, "sheetReader.cjs"), script);
  await writeFile(join(folder, "plan.pdf"), "a plan");
  const answers = new FirstAnswers(folder);
  await answers.prepare(join(folder, "plan.pdf"));
  const taken = answers.take(join(folder, opened), Buffer.from(text));
  expect(taken && Buffer.from(taken).toString()).toBe(isGiven ? "a plan" : undefined);
  // The first take() cleared what was prepared, so even a matching file gets nothing now.
  expect(answers.take(join(folder, opened), Buffer.from(text))).toBeUndefined();
});

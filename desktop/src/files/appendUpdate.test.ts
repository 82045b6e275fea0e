/*
 * Tests appendUpdate on a small PDF that is written anew before each test, and looksLikeUpdate on
 * bytes alone. Sizes carry most of the meaning: OLD has 31 bytes and UPDATE 34, so a good append
 * leaves 65. After a refusal the tests read the file again, since an answer that says no is worth
 * little if bytes were written all the same.
 */
import { mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { appendUpdate, looksLikeUpdate, MAX_UPDATE_BYTES } from "./appendUpdate";

const bytesOf = (text: string) => new TextEncoder().encode(text);
const OLD = "%PDF-1.7 old startxref 9 %%EOF\n";
const UPDATE = bytesOf("new objects startxref\n1234\n%%EOF\r\n");
let folder: string;
let plan: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "append-update-"));
  plan = join(folder, "plan.pdf");
  await writeFile(plan, OLD);
});
afterEach(() => rm(folder, { recursive: true }));

// The second row has exactly 20 bytes, the least allowed, so it fails for its missing number
// alone. The third has 16 digits where PDF_END takes at most 15.
test.each([
  ["startxref 123 %%EOF\r\n", true],
  ["     startxref\n%%EOF", false],
  ["startxref 1234567890123456 %%EOF", false],
  ["startxref 1 %%EOF.", false],
  ["startxref 1 %%EOF", false], // too short for an update
])("%j ends as an update does: %s", (text, isUpdate) => expect(looksLikeUpdate(bytesOf(text))).toBe(isUpdate));

test("an update is at most 1 GiB", () => {
  // One byte too many, with the update at the very end: subarray(1) drops a zero at the front,
  // which leaves the greatest allowed length and the same end.
  const most = new Uint8Array(MAX_UPDATE_BYTES + 1);
  most.set(UPDATE, MAX_UPDATE_BYTES + 1 - UPDATE.length);
  expect([looksLikeUpdate(most), looksLikeUpdate(most.subarray(1))]).toEqual([false, true]);
});

test("appends to the file that the update was made for", async () => {
  const size = OLD.length + UPDATE.length;
  expect(await appendUpdate(plan, OLD.length, UPDATE)).toMatchObject({ ok: true, size });
  expect(await readFile(plan)).toHaveLength(size);
  const error = "The file changed on disk since it was opened, so it was not saved into.";
  // The same call again still expects 31 bytes, but the file has 65 by now.
  expect(await appendUpdate(plan, OLD.length, UPDATE)).toEqual({ ok: false, error, mismatch: "changed" });
  expect(await readFile(plan)).toHaveLength(size);
  // The size given is right this time, so the missing %%EOF must be the reason.
  const cutOff = `${OLD}startxref 9`;
  await writeFile(plan, cutOff);
  expect(await appendUpdate(plan, cutOff.length, UPDATE)).toMatchObject({ ok: false, mismatch: "no-pdf-end" });
});

test("is no success when another file took the place of this one meanwhile", async () => {
  // The 32 MiB keep the write going while the rename happens. If the rename comes before the open,
  // the size is 14 instead of 31; if it comes after, the open handle still writes to the former
  // file and the inodes differ. Both give "changed".
  const long = new Uint8Array(2 ** 25);
  long.set(UPDATE, long.length - UPDATE.length);
  await writeFile(`${plan}.new`, "someone else's");
  const [answer] = await Promise.all([appendUpdate(plan, OLD.length, long), rename(`${plan}.new`, plan)]);
  expect(answer).toMatchObject({ ok: false, mismatch: "changed" });
  expect(await readFile(plan, "utf8")).toBe("someone else's");
});

test("takes the place of an end that broke off, and of no other", async () => {
  const broken = `${OLD}12 0 obj << /Type`;
  await writeFile(plan, broken);
  // The update goes to byte 31, over the 17 bytes that broke off.
  expect(await appendUpdate(plan, OLD.length, UPDATE, broken.length)).toMatchObject({ ok: true });
  const whole = await readFile(plan, "latin1");
  expect(whole).toBe(OLD + Buffer.from(UPDATE).toString("latin1"));
  // Here the size of 65 is right, but what follows byte 31 ends as a PDF does: it is a finished
  // revision, which must not be lost.
  expect(await appendUpdate(plan, OLD.length, UPDATE, whole.length)).toMatchObject({ ok: false, mismatch: "changed" });
  expect(await readFile(plan, "latin1")).toBe(whole);
});

test("writes nothing into any other file", async () => {
  const refusal = async (target: string, size: unknown, bytes: unknown = UPDATE) => {
    const answer = await appendUpdate(target, size, bytes);
    return answer.ok ? "" : answer.error;
  };
  // None of these is a positive safe integer, so the answer comes before the file is opened.
  for (const size of [0, -5, 1.5, 2 ** 53, "31"]) expect(await refusal(plan, size)).toBe("Nothing to save.");
  expect(await refusal(plan, OLD.length, "text")).toContain("not in the form");
  const odd = join(folder, "odd.pdf");
  await writeFile(odd, "no end %%EOF");
  expect(await refusal(odd, 12)).toBe("The file does not end as a PDF does, so it was not saved into.");
  expect(await refusal(join(folder, "gone.pdf"), 9)).toMatch(
    /^The drawing could not be saved: no such file or directory/,
  );
  expect(await readFile(plan, "utf8")).toBe(OLD);
});

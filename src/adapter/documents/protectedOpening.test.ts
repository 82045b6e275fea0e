/*
 * Opens files that are protected in memory, with the test playing the person at the password
 * prompt. Each question that reaches the prompt's store is noted in `asked` and answered with the
 * next of `answers`, so a test sets its answers before it opens a file that will ask. Remembered
 * passwords are shared by the whole module and are wiped before each test.
 */
import { answerPassword, passwordPrompt } from "@app/state/engine-access/passwordPrompt";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  fileIdentityKeys,
  forgetPasswords,
  openProtectedBytes,
  rememberedPasswords,
  rememberPassword,
  trailerIdBytes,
} from "./protectedOpening";

const PLAIN = plainFile(SITE_PLAN);
const LOCKED = protectWithPasswords(PLAIN, { openPassword: "a" });

/** What the person types, one answer after the other, and whether the question said that the last one was wrong. */
let answers: (string | null)[];
let asked: boolean[];
let stop = () => {};
beforeEach(() => {
  forgetPasswords();
  asked = [];
  stop = passwordPrompt.subscribe(() => {
    const { request } = passwordPrompt.get();
    if (!request) return;
    asked.push(request.incorrect);
    // Running out of answers counts as giving up, so one question too many ends in an error
    // instead of waiting forever.
    queueMicrotask(() => answerPassword(answers.shift() ?? null));
  });
});
afterEach(() => stop());

test("a password is asked for until it fits, and once for each file", async () => {
  answers = ["x", "y", "a"];
  const opened = await openProtectedBytes(LOCKED, "plan.pdf");
  expect(asked).toEqual([false, true, true]);
  expect(opened?.lock).toBeDefined();
  expect((await openProtectedBytes(LOCKED, "plan.pdf"))?.bytes).toEqual(opened?.bytes);
  expect(asked).toHaveLength(3);

  // 32 files with two keys each make 64, as many as the memory holds, so the older keys of the
  // locked file are pushed out.
  for (let file = 0; file < 32; file++) rememberPassword([`id:${file}`, `sha256:${file}`], "other");
  answers = [null];
  await expect(openProtectedBytes(LOCKED, "plan.pdf")).rejects.toThrow("It needs a password.");
  expect(asked).toHaveLength(4);
});

test("files that open without a password ask for none, and leave nothing in the memory", async () => {
  const unasked = protectWithPasswords(PLAIN, { permissionsPassword: "boss" });
  expect(await openProtectedBytes(PLAIN, "plan.pdf")).toBeNull();
  expect((await openProtectedBytes(unasked, "plan.pdf"))?.lock).toBeDefined();
  const keys = await fileIdentityKeys(unasked, trailerIdBytes(unasked));
  expect(keys.map((key) => key.split(":")[0])).toEqual(["id", "sha256"]);
  expect([rememberedPasswords(keys), asked]).toEqual([[], []]);
});

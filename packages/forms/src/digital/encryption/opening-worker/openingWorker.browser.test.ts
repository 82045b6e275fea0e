/*
 * Opens one password-protected form both on the page and through a worker, and expects the same
 * bytes from both. It also covers a wrong password and an input that isn't encrypted.
 */
import { encryptCopy } from "@quorvel/pdf/security/document-security/encryptCopy";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";

import { expect, test } from "vitest";
import { testForm } from "../../../fields/testForm";
import { openInWorker } from "./openInWorker";
import { unlockWithPassword } from "./unlockWithPassword";

test("a file that a worker opened can be saved under its own protection again", async () => {
  const file = protectWithPasswords(testForm({ price: { entries: "/FT /Tx" } }), { openPassword: "open" });
  const here = await unlockWithPassword(file, "open");
  const there = await openInWorker(file, { kind: "password", password: "open" });
  if (here.status !== "unlocked" || there.status !== "unlocked") throw new Error(`${here.status} ${there.status}`);
  expect(there.bytes).toEqual(here.bytes);
  // Encrypting with the lock that came back from the worker and opening with the old password
  // shows that the lock is still usable after the crossing.
  const again = await unlockWithPassword(encryptCopy(there.bytes, there.lock), "open");
  expect(again).toMatchObject({ status: "unlocked", bytes: here.bytes });
  expect(await openInWorker(file, { kind: "password", password: "no" })).toEqual({ status: "password" });
  // An empty input resolves as plain instead of rejecting, although a seed is given.
  await expect(
    openInWorker(new Uint8Array(), { kind: "seed", seed: new Uint8Array(20), permissions: 0 }),
  ).resolves.toEqual({
    status: "plain",
  });
});

/*
 * Drives adding, listing, completing and removing IDs through the browser's own store, and once
 * through a stubbed shell that takes its place. The records outlast a test, so the list is emptied
 * before each one, and the case that fills it to 50 counts on that.
 */
import { makeTestId } from "@quorvel/forms/digital/keys/test-ids/makeTestId";
import { beforeEach, expect, test, vi } from "vitest";
import {
  addDigitalId,
  browserIds,
  keepIdCertificate,
  listDigitalIds,
  removeDigitalId,
  storedIdFile,
} from "./digitalIds";

beforeEach(async () => {
  for (const { id } of await listDigitalIds()) await removeDigitalId(id);
});

test("the browser keeps an ID with its file and never its password", async () => {
  const { p12 } = await makeTestId("Ada", "secret");
  const added = await addDigitalId(p12, "secret");
  expect(added).toMatchObject({ subject: "Ada (test certificate)", fingerprint: added.id });
  // 31 pairs with a colon and a last one without make 32 bytes, the length of a SHA-256 digest.
  expect(added.id).toMatch(/^([0-9A-F]{2}:){31}[0-9A-F]{2}$/);
  expect(await storedIdFile(added.id)).toEqual(p12);
  expect(JSON.stringify(await browserIds.get(added.id))).not.toContain("secret");
  await expect(addDigitalId(p12, "secret")).rejects.toThrow("This digital ID is already in the list.");
  await removeDigitalId(added.id);
  expect([await listDigitalIds(), await storedIdFile(added.id)]).toEqual([[], null]);
});

test("files that are no IDs, and more IDs than fit, are refused", async () => {
  const { p12 } = await makeTestId("Ada", "secret");
  await expect(addDigitalId(p12, "Secret")).rejects.toThrow("Wrong password, or not a digital ID.");
  await expect(addDigitalId(new Uint8Array(), "")).rejects.toThrow("The file is empty.");
  // The size is checked before the file is parsed, so these zeros get this message and not the one
  // about the password.
  await expect(addDigitalId(new Uint8Array(262_145), "")).rejects.toThrow("The file is too large for a digital ID.");
  const record = { subject: "", issuer: "", notBefore: 0, notAfter: 0, fingerprint: "", bytes: p12 };
  // Put straight into the store, because `addDigitalId` would refuse the same certificate twice.
  // The real ID below is the 50th, and the next try fails on the count before the duplicate is
  // looked for.
  for (let i = 0; i < 49; i++) await browserIds.put({ ...record, id: String(i) });
  await addDigitalId(p12, "secret");
  await expect(addDigitalId(p12, "secret")).rejects.toThrow("At most 50 digital IDs can be kept.");
  const certificate = Uint8Array.of(1);
  expect([await keepIdCertificate("7", certificate), await keepIdCertificate("x", certificate)]).toEqual([true, false]);
  expect((await listDigitalIds()).find(({ id }) => id === "7")?.certificate).toEqual(certificate);
});

test("an ID that the shell couldn't remove isn't taken for removed", async () => {
  const ids = [{ id: "ada" }];
  // In a browser the global object is `window`, which is where `desktopIds` looks.
  // `removeDigitalId` ignores the false and throws because the list still has "ada".
  vi.stubGlobal("quorvelDesktop", { digitalIds: { list: async () => ({ ids }), remove: async () => false } });
  await expect(removeDigitalId("ada")).rejects.toThrow("still in the list");
  vi.unstubAllGlobals();
});

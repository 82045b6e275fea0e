/*
 * Checks how StandardDecryptor unlocks files, derives permissions and encrypts, and which byte
 * forms a typed password takes. No PDF is parsed: the parameters of stored samples go straight to
 * open, often with a few entries replaced to reach one branch. Handlers made by fromPublicKey keep
 * running padding counts, so the order of calls matters in the test that reads them.
 */
import { createCipheriv, createDecipheriv } from "node:crypto";
import { describe, expect, test } from "vitest";
import { makeR6Values } from "../password-protection/revision6Values";
import { passwordForms } from "./passwordForms";
import { StandardDecryptor } from "./standardDecryptor";
import { PROTECTED_SAMPLES } from "./testSamples";

const ascii = (text: string) => new TextEncoder().encode(text);
const TITLE = ascii("Site plan");
/**
 * A sample that is renamed without its uses here gives undefined, and reading its parameters then
 * throws.
 */
const sampleNamed = (name: string) => PROTECTED_SAMPLES.find((sample) => sample.name === name)!;
const REVISION_6 = sampleNamed("AES-256, revision 6").parameters;

describe.each(PROTECTED_SAMPLES)("a file protected with $name", ({ parameters, title }) => {
  // The samples' passwords are the words "user" and "owner", so the role doubles as the password.
  test.each(["user", "owner"] as const)("opens with the password of the %s", (role) => {
    const handler = StandardDecryptor.open(parameters, role)!;
    expect(handler.role).toBe(role);
    expect(handler.permissions).toBe(parameters.p);
    expect(handler.decryptString(2, 0, title)).toEqual(TITLE);
    // Object 9 with generation 1 brings a nonzero generation into the object key; AES-256 ignores
    // both numbers.
    expect(handler.decryptStream(9, 1, handler.encryptStream(9, 1, TITLE))).toEqual(TITLE);
  });

  test("stays closed without its password", () => {
    expect(StandardDecryptor.open(parameters)).toBeNull();
    expect(StandardDecryptor.open(parameters, "Owner")).toBeNull();
  });
});

test("a file with an empty owner password opens without being asked for one", () => {
  // The constant random source makes the entries repeatable. Opening without a password fails
  // against u, then matches o. The p sealed here must equal the P passed to open, since the two
  // are combined with AND.
  const values = makeR6Values(ascii("user"), ascii(""), -4, (count) => new Uint8Array(count).fill(7));
  const handler = StandardDecryptor.open({ ...REVISION_6, ...values, p: -4 });
  expect(handler).toMatchObject({ role: "owner", permissions: -4 });
});

test.each([
  ["another handler", { filter: "Adobe.PubSec" }],
  ["an unknown version", { v: 3 }],
  ["a key of 44 bits", { length: 44 }],
  ["a short check value", { u: new Uint8Array(31) }],
  ["no owner entry", { o: null }],
])("refuses %s", (_, change) => {
  // The password is right in each row, so null comes from the changed entry alone: 44 bits lie
  // between 40 and 128, but 44 % 8 is 4.
  const { parameters } = sampleNamed("128-bit RC4");
  expect(StandardDecryptor.open({ ...parameters, ...change }, "user")).toBeNull();
});

test("fills a short RC4 key of version 4 up with zeros", () => {
  // Without cfLength the length of 40 bits counts, which gives 5 key bytes and 11 zeros. Only the
  // first 16 bytes of u are compared from revision 3 on; the padding brings it to the required 32.
  const parameters = {
    ...sampleNamed("128-bit RC4 by crypt filter").parameters,
    length: 40,
    cfLength: null,
    o: Uint8Array.from({ length: 32 }, (_, i) => i),
    u: Uint8Array.from(Buffer.from("042405a15aeeb92b9f01463848f4350d".padEnd(64, "0"), "hex")),
    id: ascii("0123456789abcdef"),
  };
  const handler = StandardDecryptor.open(parameters, "user");
  expect(handler?.decryptString(2, 0, Buffer.from("2ac1dc723a89cdb60b", "hex"))).toEqual(TITLE);
});

test("a changed P grants nothing that the encrypted copy refuses", () => {
  const all = { ...REVISION_6, p: -4 };
  expect(StandardDecryptor.open(all, "user")?.permissions).toBe(REVISION_6.p);
  // -3904 is 0xfffff0c0, the reserved bits without any right, so a narrower P holds against a
  // wider Perms too.
  expect(StandardDecryptor.open({ ...REVISION_6, p: -3904 }, "user")?.permissions).toBe(-3904 & REVISION_6.p);
  // Absent, too short, or without the mark once decrypted: each leaves P as it stands.
  for (const perms of [null, new Uint8Array(5), new Uint8Array(16)]) {
    expect(StandardDecryptor.open({ ...all, perms }, "user")?.permissions).toBe(-4);
  }
});

// In the first row 34 characters are cut to 32, and U+0141 keeps only its low byte 0x41, an "A".
// U+1F600 is the pair D83D DE00, which leaves 3D 00.
test.each([
  ["the low bytes of 32 characters", `${"a".repeat(30)}\u0141\u00e9bc`, 4, [`${"a".repeat(30)}A\u00e9`]],
  ["both halves of a character beyond 16 bits", "\u{1f600}", 4, ["\u003d\u0000"]],
  ["as typed, in revision 5", "a\u00adb", 5, ["a\u00adb"]],
  ["prepared, then as typed", "a\u00ad\u00a0\ufb01", 6, ["a fi", "a\u00ad\u00a0\ufb01"]],
  ["once when preparing changes nothing", "plan 2", 6, ["plan 2"]],
  ["127 bytes at most", "x".repeat(200), 6, ["x".repeat(127)]],
])("tries a password: %s", (_, typed, revision, forms) => {
  // Latin-1 shows each byte as one character, so the bytes of revision 4 can be compared as text.
  const encoding = revision === 4 ? "latin1" : "utf8";
  expect(passwordForms(typed, revision).map((form) => Buffer.from(form).toString(encoding))).toEqual(forms);
});

describe("a handler for a recipient's key", () => {
  const key = Uint8Array.from({ length: 32 }, (_, i) => 7 * i);

  test("counts what a wrong key would leave", () => {
    const handler = StandardDecryptor.fromPublicKey(key, 0xfffffffc, "aes256");
    expect(handler).toMatchObject({ role: "user", revision: 6, permissions: -4 });
    // Empty input still gets a whole block of padding: 16 bytes of vector and 16 of padding.
    const stored = handler.encryptString(1, 0, new Uint8Array(0));
    expect(stored).toHaveLength(32);
    const decipher = createDecipheriv("aes-256-cbc", key, stored.subarray(0, 16));
    expect(Buffer.concat([decipher.update(stored.subarray(16)), decipher.final()])).toHaveLength(0);
    expect(handler.decryptString(1, 0, stored)).toHaveLength(0);
    // Fewer than 16 bytes hold no vector, so this returns before anything is counted.
    expect(handler.decryptString(1, 0, stored.subarray(0, 10))).toHaveLength(0);
    expect(handler.paddingCheck).toEqual({ checked: 1, bad: 0 });

    const cipher = createCipheriv("aes-256-cbc", key, new Uint8Array(16)).setAutoPadding(false);
    // The plain block ends in 0, which is no valid padding length, so all 16 bytes come back and
    // count as bad. The vector alone, decrypted next, counts as bad too.
    const unpadded = Buffer.concat([new Uint8Array(16), cipher.update(new Uint8Array(16))]);
    expect(handler.decryptStream(1, 0, unpadded)).toEqual(new Uint8Array(16));
    expect(handler.decryptString(1, 0, unpadded.subarray(0, 16))).toHaveLength(0);
    expect(handler.paddingCheck).toEqual({ checked: 3, bad: 2 });
  });

  test("may leave strings as they are", () => {
    const handler = StandardDecryptor.fromPublicKey(key.slice(0, 16), -4, "aes128", "none");
    expect(handler.decryptString(1, 0, TITLE)).toEqual(TITLE);
    // The 9 bytes of the title are padded to 16, and the vector adds 16.
    expect(handler.encryptStream(1, 0, TITLE)).toHaveLength(32);
  });

  test("needs a key of the method's length and a random source that gives enough", () => {
    expect(() => StandardDecryptor.fromPublicKey(key, -4, "aes128")).toThrow("the file key has the wrong length");
    expect(() => StandardDecryptor.fromPublicKey(key, -4, "rc4")).toThrow("the file key has the wrong length");
    const handler = StandardDecryptor.fromPublicKey(key, -4, "aes256");
    // The vector needs 16 bytes, so a source that gives 15 must make encryption throw.
    expect(() => handler.encryptString(1, 0, TITLE, () => new Uint8Array(15))).toThrow("too few bytes");
  });
});

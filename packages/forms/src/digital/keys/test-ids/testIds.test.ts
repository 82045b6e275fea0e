/*
 * Tests the making of test IDs and the reading of PKCS#12 files against each other, and against
 * OpenSSL where it is installed. The first tests go through this program's own writer or
 * hand-built DER. The later group has OpenSSL export files with many ciphers and passwords, then
 * expects the same key, certificate, chain and name back, or the right error code. One `Openssl`
 * object is shared by all and closed at the end.
 */
import { afterAll, describe, expect, test } from "vitest";
import { w } from "../../asn1/derWriter";
import { formatName } from "../../certificates/certificateNames";
import { verifyIssued } from "../../certificates/checkChain";
import { maySignDocuments } from "../../certificates/purposes";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { hasOpenssl, Openssl } from "../../test-files/openssl";
import { readPkcs12 } from "../pkcs12/readPkcs12";
import { makeTestCertificate } from "./makeTestCertificate";
import { makeTestId } from "./makeTestId";

const openssl = new Openssl();
afterAll(() => openssl.close());

// The name checks that spaces and tabs are tidied. The password has a letter outside ASCII and a
// sign that takes two UTF-16 units, so both encodings of it are put to the test.
test("a test ID opens again with its password only", async () => {
  const { p12, info } = await makeTestId("  Ada \t Lane ", "brücke 🌉");
  expect(info).toMatchObject({ name: "Ada Lane (test certificate)", selfSigned: true, test: true });
  const { certificate, friendlyName, chain } = await readPkcs12(p12, "brücke 🌉");
  expect([friendlyName, chain]).toEqual(["Ada Lane (test certificate)", []]);
  expect([maySignDocuments(certificate), await verifyIssued(certificate, certificate)]).toEqual([true, "valid"]);
  await expect(readPkcs12(p12, "brücke")).rejects.toMatchObject({ message: "Wrong password", code: "password" });
  // Up to here writer and reader could share a mistake and still agree; OpenSSL is an independent
  // judge.
  if (!hasOpenssl) return;
  openssl.write("test.p12", p12);
  const shown = Buffer.from(openssl.run("pkcs12", "-in", "test.p12", "-passin", "pass:brücke 🌉", "-nodes")).toString();
  expect(shown).toContain("PRIVATE KEY");
});

test("a test certificate says what it is and how long it holds", async () => {
  const now = Date.UTC(2027, 0, 1, 12, 0, 30, 500);
  const options = { name: " ", email: " ada@bridges.test ", days: 5000, keyType: "ec", now } as const;
  const { certificate } = await makeTestCertificate(options);
  expect(formatName(certificate.subject)).toBe(
    "E=ada@bridges.test, OU=TEST CERTIFICATE - identity not verified, O=Quorvel PDF test certificate, CN=Test signer (test certificate)",
  );
  // One minute before 12:00:30.500 is 11:59:30.500, and the half second is cut off. The 5000 days
  // asked for are held to 3650.
  expect(certificate.notBefore).toBe(Date.UTC(2027, 0, 1, 11, 59, 30));
  expect(certificate.notAfter - certificate.notBefore).toBe(3650 * 86_400_000);
  // Sixteen bytes make 32 digits, or 31 where the first byte is below 0x10 and its leading zero
  // isn't written.
  expect(certificate.serial).toMatch(/^[0-9a-f]{31,32}$/);
});

test("a file can't ask for an endless check of its password", async () => {
  const info = w.seq(w.oid("1.2.840.113549.1.7.1"), w.explicit(0, w.octets(w.seq())));
  const sha1 = w.seq(w.oid("1.3.14.3.2.26"), w.null());
  // The count is exactly the highest allowed, so it passes that test. The 500,000 bytes given as a
  // SHA-1 result, which has 20, must be refused before any key is derived, or this test would run
  // far too long.
  const check = w.seq(w.seq(sha1, w.octets(new Uint8Array(500_000))), w.octets(new Uint8Array(8)), w.int(10_000_000));
  await expect(readPkcs12(w.seq(w.int(3), info, check), "a")).rejects.toMatchObject({ code: "format" });
});

/**
 * OpenSSL 3 keeps the old ciphers in a separate provider. Naming one provider stops the default
 * from loading by itself, so both are named.
 */
const LEGACY = ["-legacy", "-provider", "default", "-provider", "legacy"];

describe.skipIf(!hasOpenssl)("files that OpenSSL made", () => {
  openssl.person("rsa").person("office");
  // Each call overwrites the same id.p12, so the file is read back at once. The office certificate
  // goes in as an extra one and should come out as the chain.
  const make = (password: string, options: readonly string[]) => {
    const files = ["-inkey", "rsa.key", "-in", "rsa.pem", "-certfile", "office.pem", "-out", "id.p12"];
    openssl.run("pkcs12", "-export", ...files, "-name", "Ada", "-passout", `pass:${password}`, ...options);
    return openssl.read("id.p12");
  };

  test.each<[string, string, string[]]>([
    ["today's ciphers", "secret", []],
    ["no password", "", []],
    ["an odd password", "päss wörd 漢字 🌉", []],
    ["old ciphers", "secret", LEGACY],
    ["old ciphers and an odd password", "Grüße 漢字", LEGACY],
    ["the oldest ciphers", "secret", [...LEGACY, "-keypbe", "PBE-SHA1-RC2-40", "-certpbe", "PBE-SHA1-RC2-128"]],
    ["two keys of triple DES", "secret", [...LEGACY, "-keypbe", "PBE-SHA1-2DES", "-certpbe", "PBE-SHA1-2DES"]],
    ["AES with 192 bits", "secret", ["-keypbe", "AES-192-CBC", "-certpbe", "AES-128-CBC", "-macalg", "sha512"]],
    ["triple DES of today's kind", "secret", ["-keypbe", "DES-EDE3-CBC", "-certpbe", "NONE"]],
    ["no integrity check", "secret", ["-nomac"]],
  ])("%s", async (_, password, options) => {
    const file = make(password, options);
    const contents = await readPkcs12(file, password);
    expect(contents.privateKey).toEqual(authorityFile("rsa.key"));
    expect(contents.certificate.der).toEqual(certificateOf("rsa").der);
    expect(contents.chain.map(({ der }) => der)).toEqual([certificateOf("office").der]);
    expect(contents.friendlyName).toBe("Ada");
    // Also covers the file without an integrity check, where decryption itself has to notice the
    // wrong password.
    await expect(readPkcs12(file, `${password}x`)).rejects.toMatchObject({ code: "password" });
  });

  // Decrypting with a wrong key gives noise that ends in valid CBC padding about once in 256
  // times. Among 1500 passwords some six should get that far by chance, and these too must be
  // reported as wrong passwords.
  test("where no integrity check tells, no wrong password ever gives a key", async () => {
    const file = make("secret", ["-nomac"]);
    for (let count = 0; count < 1500; count++)
      await expect(readPkcs12(file, `secret${count}`)).rejects.toMatchObject({ code: "password" });
  });

  // The files come as functions, so OpenSSL runs inside each test and not while the table is
  // built. The cut file still begins like a long SEQUENCE and counts as damaged. The bare
  // certificate parses well but has no version number in first place, whereas "hello" already
  // fails to parse.
  test.each<[string, string, () => Uint8Array]>([
    ["format", "Damaged file", () => make("a", []).slice(0, 900)],
    ["format", "This is not a PKCS#12 certificate file", () => certificateOf("rsa").der],
    ["format", "This is not a PKCS#12 certificate file", () => new TextEncoder().encode("hello")],
    ["no-key", "This file holds no private key", () => make("a", ["-nokeys"])],
    [
      "unsupported",
      "This file's encryption is not supported",
      () => make("a", [...LEGACY, "-keypbe", "PBE-SHA1-RC4-128"]),
    ],
  ])("%s: %s", async (code, message, file) => {
    await expect(readPkcs12(file(), "a")).rejects.toMatchObject({ code, message });
  });
});

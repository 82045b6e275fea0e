/*
 * Exercises certificates from parsing and naming through path checking and issuer fetching to the
 * stored trust list, using the certificates of a test authority. Paths are judged at a time
 * derived from Ada's certificate, so the results don't hang on the clock. Servers are played by
 * local functions, so nothing goes over the network.
 */
import { bytesToBase64 } from "@quorvel/core/bytes";
import { expect, test } from "vitest";
import { authorityFile, certificateOf } from "../test-files/authority";
import type { ChainPurpose, ParsedCertificate } from "./certificate";
import { formatName, holderName } from "./certificateNames";
import { checkChain } from "./checkChain";
import { fetchIssuer } from "./fetchIssuer";
import { parseCertificate } from "./parseCertificate";
import { readCertificates } from "./readCertificates";
import { TrustStore } from "./trustStore";

/**
 * Ada's certificate goes by the name "rsa" among the test files; the table of paths below uses
 * that name too.
 */
const [root, other, office, ada] = (["root", "other", "office", "rsa"] as const).map(certificateOf) as [
  ParsedCertificate,
  ParsedCertificate,
  ParsedCertificate,
  ParsedCertificate,
];
/**
 * One day into Ada's validity, in milliseconds.
 */
const now = ada.notBefore + 86_400_000;

const trusting = (...certificates: readonly ParsedCertificate[]) => {
  const trust = new TrustStore();
  for (const certificate of certificates) trust.add(certificate);
  return trust;
};

test("a certificate tells whose it is and what it is for", () => {
  // The stored order is O, CN, E; `formatName` turns it round.
  expect(formatName(ada.subject)).toBe("E=ada@bridges.test, CN=Ada Müller, O=Bridges Ltd");
  expect(holderName(office.subject)).toBe("Lane Office");
  // The ldap address stays in the list, as parsing keeps every URI. Leaving out what isn't on the
  // web is up to `webAddresses`.
  expect(ada).toMatchObject({
    version: 3,
    isCa: false,
    keyUsage: ["digitalSignature", "nonRepudiation"],
    extKeyUsage: ["1.3.6.1.5.5.7.3.4"],
    unknownCritical: [],
    crlUrls: ["ldap://ca.test/crl", "http://ca.test/office.crl"],
    ocspUrls: ["http://ca.test/ocsp"],
    caIssuerUrls: ["http://ca.test/office.cer"],
    ocspNoCheck: false,
    authorityKeyId: office.subjectKeyId,
  });
  // A path length of 0 lets the office issue certificates for people, but allows no further
  // authority below it unless that one is self-issued.
  expect(office).toMatchObject({ isCa: true, pathLength: 0 });
  expect(new Date(ada.notAfter).getUTCFullYear() - new Date(ada.notBefore).getUTCFullYear()).toBe(100);
});

const DAY = 86_400_000;

// Each row gives the certificate, the trusted ones, the expected problems, and optionally the
// purpose and a shift of the time in milliseconds. The problems must come in the order of the
// path, from the certificate upwards, with the reason for an untrusted end last. In the row
// "forged", the path runs over Ben and the office to the root: Ben is one authority below the
// office, and 1 exceeds its path length of 0.
test.each<[string, Parameters<typeof certificateOf>[0], ParsedCertificate[], string[], ChainPurpose?, number?]>([
  ["a person's certificate", "rsa", [root], []],
  ["a trusted person without the authority", "rsa", [ada], []],
  ["a root that isn't trusted", "rsa", [], ["untrusted Lane Root"]],
  ["another root of the same name", "rsa", [other], ["untrusted Lane Root"]],
  ["a server's certificate", "server", [root], ["key-usage bridges.test"]],
  ["a time stamp authority that signs documents", "stamp", [root], ["key-usage Lane Clock"]],
  ["a time stamp authority", "stamp", [root], [], "timeStamping"],
  ["a person who stamps times", "rsa", [root], ["key-usage Ada Müller"], "timeStamping"],
  ["an extension that can't be checked", "constrained", [root], ["critical-extension Eve"]],
  ["a person who issues certificates", "forged", [root], ["not-ca Ben", "path-length Lane Office"]],
  ["an office below an office that may have none", "nestedLeaf", [root], ["path-length Lane Office"]],
  [
    "a signature made too early",
    "p256",
    [root],
    ["not-yet-valid Ben", "not-yet-valid Lane Office", "not-yet-valid Lane Root"],
    undefined,
    -DAY * 9,
  ],
  [
    "a signature made too late",
    "p256",
    [root],
    ["expired Ben", "expired Lane Office", "expired Lane Root"],
    undefined,
    DAY * 40_000,
  ],
])("the path of %s", async (_, name, trusted, problems, purpose, later = 0) => {
  // The root is in the pool even where it isn't trusted. The search can thus reach it and report
  // "untrusted"; without it, the path would end at the office with "issuer-missing".
  const pool = (["nested", "office", "p256", "root"] as const).map(certificateOf);
  const result = await checkChain(certificateOf(name), pool, trusting(...trusted), now + later, purpose);
  expect(result.problems.map(({ problem, certificate }) => `${problem} ${holderName(certificate.subject)}`)).toEqual(
    problems,
  );
  // This holds for each row because a path that ends without a trusted certificate gets a problem
  // for its end as well.
  expect(result.trusted).toBe(problems.length === 0);
});

test("a path that lacks an issuer, or has a forged one, is not trusted", async () => {
  // The trusted root is no candidate here, since Ada's certificate names the office as its issuer.
  const alone = await checkChain(ada, [], trusting(root), now);
  expect(alone.problems).toEqual([{ problem: "issuer-missing", certificate: ada }]);
  const at = Buffer.from(ada.der).indexOf("ada@");
  // Flipping bit 32 turns the "a" (97) into "A" (65). All lengths stay right, so the certificate
  // still parses, but the signature no longer fits its content.
  const forged = parseCertificate(ada.der.map((byte, index) => (index === at ? byte ^ 32 : byte)));
  const { problems, path } = await checkChain(forged, [office], trusting(root), now);
  expect(problems).toEqual([{ problem: "bad-signature", certificate: forged }]);
  // An issuer joins the path only after its key has verified the signature, so the office isn't on
  // it.
  expect(path).toHaveLength(1);
});

test("an issuer is fetched only from the web, and only one that signed the certificate counts", async () => {
  const asked: string[] = [];
  // Answers every address with the same certificate and notes which one was asked.
  const serving =
    (certificate: ParsedCertificate) =>
    async ({ url }: { url: string }) => {
      asked.push(url);
      return certificate.der;
    };
  expect((await fetchIssuer(ada, serving(office)))?.der).toEqual(office.der);
  // The root is served properly but isn't the issuer that Ada's certificate names.
  expect(await fetchIssuer(ada, serving(root))).toBeNull();
  expect(await fetchIssuer(ada, () => Promise.reject(new Error("offline")))).toBeNull();
  // Two entries for three calls: the function that rejects notes nothing.
  expect(asked).toEqual(["http://ca.test/office.cer", "http://ca.test/office.cer"]);
});

const text = (value: string) => new TextEncoder().encode(value);
const hexString = (bytes: Uint8Array) => `<${Buffer.from(bytes).toString("hex")}>`;

// The Base64 row breaks the text after every 64 characters, as files often do. In the trust list,
// the 99 bytes of 48 (0x30) are long enough and start like a DER sequence, so they are tried as a
// certificate; they must drop out without losing the real one.
test.each<[string, Uint8Array, ParsedCertificate[]]>([
  ["one certificate", root.der, [root]],
  ["Base64", text(bytesToBase64(root.der).replace(/.{64}/g, "$&\r\n")), [root]],
  ["a PEM message", authorityFile("certificates.p7b"), [root, office]],
  ["a PEM certificate with what it is trusted for", authorityFile("trusted.pem"), [root]],
  [
    "a trust list",
    text(`%FDF-1.2\n1 0 obj << /Cert ${hexString(root.der)} /Key ${hexString(new Uint8Array(99).fill(48))} >>`),
    [root],
  ],
])("certificates are read from %s", (_, bytes, expected) => {
  // Both sides are sorted, so the order in which a file's certificates are read isn't tested.
  const ders = readCertificates(bytes).map(({ der }) => bytesToBase64(der));
  expect(ders.sort()).toEqual(expected.map(({ der }) => bytesToBase64(der)).sort());
});

test("trusted certificates outlast the application", () => {
  const trust = trusting(root);
  // The file holds the root and the office. The root is in the store already, so only one is new.
  expect(trust.addFile(authorityFile("certificates.p7b"))).toBe(1);
  const stored = JSON.parse(JSON.stringify(trust));
  // Entries that are no certificate, no text or too long must be dropped without harming the two
  // good ones.
  const again = TrustStore.fromJSON([...stored, "no certificate", 5, "A".repeat(200_001)]);
  expect([again.size, again.has(root), again.has(other)]).toEqual([2, true, false]);
  again.remove(root);
  expect(again.all().map(({ subject }) => holderName(subject))).toEqual(["Lane Office"]);
  // An object that merely has a length isn't a list, and leaves the store empty.
  expect(TrustStore.fromJSON({ length: 1 }).size).toBe(0);
});

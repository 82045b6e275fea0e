/*
 * Tests how a signer's attributes, a file's validation data and algorithm identifiers are read.
 * For the attribute tests, one signer parsed from a test file is copied with other signed
 * attributes for each case, while the certificate stays the same. The later tests pass small byte
 * arrays and bare identifiers instead.
 */
import { expect, test } from "vitest";
import { type DerNode, parseDer } from "../asn1/derReader";
import { w } from "../asn1/derWriter";
import { CMS } from "../cms/identifiers";
import { parseSignedData } from "../cms/signedData";
import type { SignerInfo } from "../cms/signerInfo";
import { digestAlgorithm } from "../keys/provider/algorithms";
import { digest } from "../keys/provider/digests";
import { authorityFile, certificateOf } from "../test-files/authority";
import { vriKeys } from "../validation-data/readDss";
import {
  digestLabel,
  signatureAlgorithmLabel,
  signingCertificateMatches,
  signingTimeOf,
  validationFor,
} from "./signerAttributes";

const ada = certificateOf("rsa");
const [signer] = parseSignedData(authorityFile("rsa.p7s")).signers as [SignerInfo];
/**
 * The given attributes replace the signer's own instead of joining them, so an empty record makes
 * a signer that names nothing.
 */
const signerWith = (attributes: Record<string, Uint8Array>): SignerInfo => ({
  ...signer,
  signedAttrs: new Map(Object.entries(attributes).map(([oid, value]): [string, DerNode[]] => [oid, [parseDer(value)]])),
});
/**
 * Three sequences deep, as signingCertificateMatches descends: the attribute, its list of
 * identifiers, then the first identifier with these parts.
 */
const named = (...id: Uint8Array[]) => w.seq(w.seq(w.seq(...id)));
const hash = async (name: Parameters<typeof digest>[0]) => w.octets(await digest(name, ada.der));

test("a signer names its certificate by a digest", async () => {
  const [sha1, sha256, sha512] = [await hash("SHA-1"), await hash("SHA-256"), await hash("SHA-512")];
  const { signingCertificate: first, signingCertificateV2: second } = CMS;
  // The older attribute is compared by SHA-1 alone, the newer by SHA-256 unless an algorithm
  // precedes the digest. With both, the newer decides: its bare SHA-512 digest fails although the
  // older one matches. An empty sequence can't be read and gives null, not false.
  const cases: [Record<string, Uint8Array>, boolean | null][] = [
    [{}, null],
    [{ [first]: named(sha1) }, true],
    [{ [first]: named(sha256) }, false],
    [{ [second]: named(sha256) }, true],
    [{ [second]: named(digestAlgorithm("SHA-512"), sha512) }, true],
    [{ [second]: named(digestAlgorithm("SHA-512"), sha256) }, false],
    [{ [first]: named(sha1), [second]: named(sha512) }, false],
    [{ [second]: w.seq() }, null],
  ];
  for (const [attributes, expected] of cases) {
    expect(await signingCertificateMatches(signerWith(attributes), ada)).toBe(expected);
  }
});

test("the signer's clock is read where it can be", () => {
  expect(signingTimeOf(signerWith({ [CMS.signingTime]: w.time(Date.UTC(1999, 0)) }))).toBe(Date.UTC(1999, 0));
  expect([signingTimeOf(signerWith({})), signingTimeOf(signerWith({ [CMS.signingTime]: w.null() }))]).toEqual([
    null,
    null,
  ]);
});

test("a signature's own validation data is found with and without its padding", async () => {
  // An empty DER sequence, 30 00, with two zero bytes of padding.
  const contents = Uint8Array.of(0x30, 0, 0, 0);
  const own = { certs: [Uint8Array.of(2)], crls: [], ocsps: [] };
  const store = { certs: [Uint8Array.of(1)], crls: [], ocsps: [] };
  // One key is stored at a time, so each must lead to the entry by itself.
  for (const key of await vriKeys(contents)) {
    const found = await validationFor({ ...store, vri: new Map([[key, own]]) }, contents);
    expect(found.certs).toEqual([Uint8Array.of(1), Uint8Array.of(2)]);
  }
  expect((await validationFor({ ...store, vri: new Map([["00", own]]) }, contents)).certs).toEqual(store.certs);
});

test("algorithms have names that people know", () => {
  const sha256 = "2.16.840.1.101.3.4.2.1";
  const label = (oid: string, digestOid = sha256) => signatureAlgorithmLabel({ oid, params: null }, digestOid);
  expect([digestLabel(sha256), digestLabel("1.2.840.113549.2.5"), digestLabel("1.2.3")]).toEqual([
    "SHA-256",
    "MD5",
    "1.2.3",
  ]);
  expect([label("1.2.840.113549.1.1.1"), label("1.2.840.113549.1.1.1", "1.2.3")]).toEqual([
    "RSA with SHA-256",
    "RSA with unknown digest",
  ]);
  // This identifier settles its own digest, so the SHA-256 passed along is ignored.
  expect([label("1.2.840.10045.4.3.3"), label("1.2.3")]).toEqual(["ECDSA with SHA-384", "1.2.3"]);
});

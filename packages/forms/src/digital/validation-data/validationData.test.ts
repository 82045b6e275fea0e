/*
 * Tests that validation data is added to signed files, read back and not added twice. OpenSSL
 * plays both the OCSP responder and the time stamp server, so the first suite is skipped without
 * it, while the other tests work on small files built in memory. Several checks use `toBe` on byte
 * arrays, because getting the same array back is how `writeDss` signals that there was nothing to
 * write.
 */
import { spawnSync } from "node:child_process";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { plainFile, SITE_PLAN } from "@quorvel/pdf/security/testFiles";
import { afterAll, describe, expect, test } from "vitest";
import { TrustStore } from "../certificates/trustStore";
import { certificateOf } from "../test-files/authority";
import { checkAsDrawn } from "../test-files/checkAsDrawn";
import { hasOpenssl, Openssl } from "../test-files/openssl";
import { CONTRACT, contract, signAs, signFile } from "../test-files/signedFiles";
import { requestTimestamp } from "../time-stamps/requestTimestamp";
import { addValidationData } from "./addValidationData";
import { readDss, vriKeys } from "./readDss";
import { writeDss } from "./writeDss";

const trust = new TrustStore();
trust.add(certificateOf("office"));

describe.skipIf(!hasOpenssl)("validation data", () => {
  const openssl = new Openssl();
  afterAll(() => openssl.close());
  // Records the requests, so that a second run can be shown to ask for no OCSP answer.
  const asked: string[] = [];
  const fetch = async ({ url, kind, body }: { url: string; kind: string; body?: Uint8Array }) => {
    asked.push(`${kind} ${url}`);
    // Other kinds of request get null, so only certificates with an OCSP answer can become
    // covered.
    return kind === "ocsp" && body ? openssl.ocsp(body) : null;
  };
  const timestamp = (signature: Uint8Array) =>
    requestTimestamp("http://tsa.test", signature, async (_, { body }) => {
      return new Response(new Uint8Array(openssl.timestamp(body)));
    });

  test("a file gets all that its signatures are checked with later, once, and they stay valid", async () => {
    const signed = (await signFile(contract(), (bytes) => signAs("rsa", bytes, { timestamp }))).bytes();
    const added = await addValidationData(signed, { fetch });
    expect(added).toMatchObject({
      written: true,
      signatures: [{ field: "owner", covered: 1, missing: ["Lane Office", "Lane Clock", "Lane Office"] }],
    });
    // The signed bytes must stay as they were at the front, as the signature's digest covers them;
    // the update only follows them.
    expect(added.bytes.subarray(0, signed.length)).toEqual(signed);
    const store = readDss(added.bytes);
    const counts = [store.certs.length, store.crls.length, store.ocsps.length, store.vri.size];
    // The signer's path and the time stamp's path both lead to Lane Office: it is reported missing
    // twice but stored once, which makes three certificates out of four.
    expect(counts).toEqual([3, 0, 1, 1]);
    const { signatures } = await checkAsDrawn(added.bytes, { trust });
    expect(signatures).toMatchObject([
      { badge: "valid", ltv: true, permission: { status: "allowed" }, revocation: { state: "good", method: "ocsp" } },
    ]);
    // Emptied in place, since `fetch` keeps pushing to this same array.
    asked.length = 0;
    const again = await addValidationData(added.bytes, { fetch, fields: ["owner"] });
    // Only OCSP requests are counted, as certificates still without an answer may cause requests
    // of other kinds.
    expect([again.written, again.bytes, asked.filter((one) => one.startsWith("ocsp"))]).toEqual([
      false,
      added.bytes,
      [],
    ]);
    openssl.write("file.pdf", added.bytes);
    const { stdout } = spawnSync("qpdf", ["--check", "file.pdf"], { cwd: openssl.folder });
    // Where qpdf isn't installed, `spawnSync` gives no output instead of throwing, and this check
    // is passed over.
    if (stdout) expect(String(stdout)).toContain("No syntax or stream encoding errors found");
  });
});

test("files that take no validation data are refused", async () => {
  // A DocMDP permission of 1 certifies the file with no changes allowed, which `addValidationData`
  // must refuse.
  const strict = CONTRACT[8]!.replace(
    "/Reason",
    "/Reference [<< /TransformMethod /DocMDP /TransformParams << /P 1 >> >>] /Reason",
  );
  const certified = await signFile(contract({ 8: strict }), (bytes) => signAs("rsa", bytes));
  const encrypted = plainFile(SITE_PLAN, "/Root 1 0 R /Encrypt << /Filter /Other >>");
  await expect(addValidationData(certified.bytes())).rejects.toMatchObject({ code: "certified" });
  // No `encrypted` option is given, so there is nothing to unlock the file with.
  await expect(addValidationData(encrypted)).rejects.toMatchObject({ code: "encrypted" });
  await expect(addValidationData(new Uint8Array(9))).rejects.toMatchObject({ code: "unreadable" });
  const nothing = { certs: [], crls: [], ocsps: [] };
  await expect(writeDss(encrypted, nothing)).rejects.toThrow("Encrypted PDFs cannot take validation data here");
  const plain = plainFile(SITE_PLAN);
  expect(await writeDss(plain, nothing)).toBe(plain);
});

// Covers both shapes of a list: /Certs leads to an array of streams, /CRLs straight to a single
// stream.
test("what a store holds already is referred to, wherever its lists stand", async () => {
  const cert = "<< /Length 4 >>\nstream\ncert\nendstream";
  const bytes = new Uint8Array(
    plainFile({
      ...SITE_PLAN,
      1: SITE_PLAN[1]!.replace(" >>", " /DSS << /Certs 7 0 R /CRLs 9 0 R >> >>"),
      7: "[8 0 R]",
      8: cert,
      9: cert,
    }),
  );
  const text = (value: string) => new TextEncoder().encode(value);
  // An empty SEQUENCE takes two bytes and the other two are padding, so `vriKeys` gives one key
  // over all four bytes and one over the first two.
  const contents = Uint8Array.of(0x30, 0, 0, 0);
  const [key, shortKey] = await vriKeys(contents);
  const entry = { certs: [text("cert")], crls: [text("list")], ocsps: [] };
  const updated = await writeDss(bytes, { ...entry, signatures: [{ contents, entry }], time: 0 });
  const store = readDss(updated);
  // The known certificate isn't stored again, while the new list is added behind the one that was
  // there.
  expect([store.certs, store.crls]).toEqual([[text("cert")], [text("cert"), text("list")]]);
  expect(store.vri.get(key!)).toEqual(entry);
  expect([key?.length, shortKey?.length, key === shortKey]).toEqual([40, 40, false]);
  expect(PdfObjects.open(updated).objectNumbers()).toHaveLength(10);
  // With everything stored already, nothing is written, even though no time is passed in this
  // call.
  expect(await writeDss(updated, { ...entry, signatures: [{ contents, entry }] })).toBe(updated);
});

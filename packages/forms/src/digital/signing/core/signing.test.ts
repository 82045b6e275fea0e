/*
 * Signs small PDFs built in memory and checks the results with the project's own verification, and
 * with OpenSSL where it is installed. Most tests call `signPdf` directly, often feeding the bytes
 * of one signature into the next to see that earlier ones survive. The last test goes through
 * `runSign`, which turns failures into answers. Two fixed signers and one trust store are shared
 * by the tests and aren't changed by them.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import type { SignatureGraphic, SignRequest } from "@quorvel/core/bridge/signing";
import { readClaims } from "@quorvel/editing/pages/standards/fileClaims";
import { keepsClaims } from "@quorvel/editing/pages/standards/keptClaims";
import { toPdfA } from "@quorvel/editing/pages/standards/pdfA";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { decryptWithPassword } from "@quorvel/pdf/security/document-security/unlocking";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { afterAll, describe, expect, test } from "vitest";
import { TrustStore } from "../../certificates/trustStore";
import { makeTestId } from "../../keys/test-ids/makeTestId";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { checkAsDrawn } from "../../test-files/checkAsDrawn";
import { hasOpenssl, Openssl } from "../../test-files/openssl";
import { contract, type Objects, stream } from "../../test-files/signedFiles";
import { scanPdfSignatures } from "../../verification/revisions/scanSignatures";
import { checkSeals } from "../../verification/seals-and-findings/checkSeals";
import { writeAsRevision } from "../../verification/seals-and-findings/writeAsRevision";
import { runSign } from "./runSign";
import { type SignOptions, signPdf } from "./signPdf";

const trust = new TrustStore();
// Ada's own certificate isn't added: hers is trusted through "office", which she sends in her
// chain. Ben's has no chain and is trusted directly.
for (const name of ["office", "p256"] as const) trust.add(certificateOf(name));
const ada = {
  certificate: certificateOf("rsa"),
  chain: [certificateOf("office")],
  privateKey: authorityFile("rsa.key"),
};
const ben = { certificate: certificateOf("p256"), chain: [], privateKey: authorityFile("p256.key") };

/** A form with a free signature field and a page. The field's width has so many digits that programs read it differently. */
function form(changes: Objects = {}): Uint8Array {
  // Objects are given by number, and `changes` is spread last, so a test can replace the field in
  // 7 or add objects such as 9.
  const field = "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect [10.123457 10 60.3 40] >>";
  return contract({ 7: field, 8: "null", ...changes }).bytes();
}

/**
 * Sums up each signature as "field badge permission", for example "owner valid allowed". The last
 * word tells how changes made after that signature are judged.
 */
async function badges(file: Uint8Array): Promise<string[]> {
  const { signatures } = await checkAsDrawn(file, { trust });
  return signatures.map(({ field, badge, permission }) => `${field} ${badge} ${permission.status}`);
}

test("a certified form is filled in, signed by a second person and sealed, and every signature stays valid", async () => {
  // Level 2 still allows filling in fields and signing, which the following steps rely on. The
  // reason has letters beyond Latin-1 and an unmatched bracket, both of which need care in a PDF
  // string.
  const options: SignOptions = { ...ada, certify: 2, audit: { page: true, document: "Plan" }, reason: "Žlutý (ok" };
  const certified = await signPdf(form(), options);
  expect(certified.audit).toMatchObject({
    auditPage: 2,
    field: "Signature1",
    reason: "Žlutý (ok",
    signer: "Ada Müller",
  });
  // Latin-1 maps each byte to one character and back, and "(250)" is as long as "(100)", so no
  // offset in the file moves. `writeAsRevision` then gets the whole edited file and compares it
  // with the certified one.
  const edited = Buffer.from(Buffer.from(certified.bytes).toString("latin1").replace("(100)", "(250)"), "latin1");
  const filled = await writeAsRevision(certified.bytes, new Uint8Array(edited));
  const signed = await signPdf(filled.bytes, { ...ben, field: "owner", audit: { page: true, document: null } });
  // Ben asks for an audit page as well, but the file is already signed by then, and the result
  // names no page.
  expect(signed.audit?.auditPage).toBeNull();
  // The corners are given from top right to bottom left, so the new field has to sort them. The
  // ink is a stroke of a single point, which has no length.
  const rect = [90, 90, 70, 70] as const;
  const graphic: SignatureGraphic = { kind: "ink", strokes: [[{ x: 1, y: 1 }]], width: 2, colour: [0, 0, 1] };
  const sealed = await signPdf(signed.bytes, { ...ada, appearance: { page: 0, rect, seal: true, graphic } });
  // Only the newest signature is "unmodified"; the two before it have later revisions behind them,
  // which their permissions allow. The sealed field is "Signature2" because the certification took
  // "Signature1".
  expect(await badges(sealed.bytes)).toEqual([
    "Signature1 valid allowed",
    "owner valid allowed",
    "Signature2 valid unmodified",
  ]);
  const { signatures } = await checkAsDrawn(sealed.bytes, { trust });
  expect(await checkSeals(sealed.bytes, signatures)).toMatchObject([{ field: "Signature2", state: "valid", page: 0 }]);
  const typed = Buffer.from(Buffer.from(sealed.bytes).toString("latin1").replaceAll("(250)", "(300)"), "latin1");
  const { signatures: judged } = await writeAsRevision(sealed.bytes, new Uint8Array(typed));
  // Filling in is still allowed, so the signature stands, but the page no longer shows what the
  // seal remembers.
  expect(judged.at(-1)).toEqual({ field: "Signature2", status: "allowed", breaksSeal: true });
});

test("lists of fields and annotations that are objects of their own keep earlier signatures valid", async () => {
  const page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Annots 9 0 R >>";
  // Fields and Annots are references here, so a new field has to get into lists that live in
  // objects 10 and 9, apart from the form and the page.
  const lists = { 3: page, 5: "<< /Fields 10 0 R >>", 9: "[6 0 R 7 0 R]", 10: "[6 0 R 7 0 R]" };
  const first = await signPdf(form(lists), { ...ada, field: "owner" });
  const second = await signPdf(first.bytes, { ...ben, newFieldName: "owner" });
  // A wished name never picks an existing field; since "owner" is taken, the number 2 goes behind
  // it.
  expect(second.field).toBe("owner2");
  expect(await badges(second.bytes)).toEqual(["owner valid allowed", "owner2 valid unmodified"]);
});

// Each row gives the rectangle, the page's rotation and the matrix expected in the look. The
// matrix is a quarter turn counterclockwise. [10 10 40 90] is 30 by 80, so its text is turned to
// run along the long side. On a page turned clockwise by 90 the same field is seen as 80 by 30,
// and the turn makes the text upright there.
test.each([
  ["wide", "[10 10 90 40]", "", undefined],
  ["narrow", "[10 10 40 90]", "", [0, 1, -1, 0, 0, 0]],
  ["wide as it is seen", "[10 10 40 90]", "/Rotate 90", [0, 1, -1, 0, 0, 0]],
  ["narrow as it is seen", "[10 10 90 40]", "/Rotate 90", undefined],
])("the texts run along a field that is %s", async (_, rect, rotate, matrix) => {
  const field = `<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect ${rect} >>`;
  const page = `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] ${rotate} /Annots [6 0 R 7 0 R] >>`;
  const { bytes } = await signPdf(form({ 3: page, 7: field }), { ...ada, field: "owner" });
  const objects = PdfObjects.open(bytes);
  // Object 7 keeps its number when it is signed, so its newest state leads through AP to the
  // normal look N.
  const looks = objects.dict(objects.dict(objects.get(7))?.entries.get("AP"));
  expect(objects.dict(looks?.entries.get("N"))?.entries.get("Matrix")).toEqual(matrix);
});

// The second and third row draw the same rectangle. Only the flags differ: 132 is 4 for printed
// plus 128 for locked, and a locked field without a signature loses its old picture.
test.each([
  ["shows who signed, where it had an empty picture", "/Tx BMC\n\nEMC", 4, false],
  ["keeps a picture of its own", "0 0 9 9 re f", 4, true],
  ["shows who signed, where a signature that was taken out has left its text", "0 0 9 9 re f", 132, false],
])("a signed field %s", async (_, drawn, flags, isKept) => {
  const look = stream("/Type /XObject /Subtype /Form /BBox [0 0 80 30]", drawn);
  const entries = `/FT /Sig /T (owner) /F ${flags} /P 3 0 R /Rect [10 10 90 40] /AP << /N 9 0 R >>`;
  const field = `<< /Type /Annot /Subtype /Widget ${entries} >>`;
  const unsigned = form({ 7: field, 9: look });
  // For a field that isn't locked the property is expected to be undefined, not false.
  expect((await scanPdfSignatures(unsigned)).unsigned[0].showsSigner).toBe(flags === 132 || undefined);
  const { bytes } = await signPdf(unsigned, { ...ada, field: "owner" });
  const objects = PdfObjects.open(bytes);
  const looks = objects.dict(objects.dict(objects.get(7))?.entries.get("AP"));
  // The picture was kept if N still points to object 9; a new look gets a number of its own.
  expect(looks?.entries.get("N")).toSatisfy((shown: { num: number }) => (shown.num === 9) === isKept);
});

test("other programs learn from the signature itself which fields it locks", async () => {
  const lock = "/Lock << /Type /SigFieldLock /Action /Include /Fields [(price) (Gr\u00f6\u00dfe)] >>";
  const field = `<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /P 3 0 R /Rect [10 10 90 40] ${lock} >>`;
  const { bytes } = await signPdf(form({ 7: field }), { ...ada, field: "owner" });
  // "/Lack" is as long as "/Lock", so offsets hold while the field's own entry can no longer be
  // found. Whatever lock the scan still reports must come from the signature. The signed bytes
  // change too, which doesn't matter here, as only the lock is looked at.
  const unlocked = Buffer.from(Buffer.from(bytes).toString("latin1").replaceAll("/Lock", "/Lack"), "latin1");
  const { signatures } = await scanPdfSignatures(new Uint8Array(unlocked));
  expect(signatures[0].lock).toEqual({ action: "Include", fields: ["price", "Größe"] });
});

test("an archive that is signed in sight stays one, and names keep their letters", async () => {
  const file = (name: string) => {
    const path = `../../../../../../node_modules/pdfjs-dist/standard_fonts/LiberationSans-${name}.ttf`;
    return new Uint8Array(readFileSync(fileURLToPath(new URL(path, import.meta.url))));
  };
  // An archive has to embed the fonts it uses, so the visible texts need font files that contain
  // these letters.
  const fonts = { plain: file("Regular"), bold: file("Bold") };
  const field =
    "<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) /F 4 /P 3 0 R /Rect [10 10 90 40] /AP << /N 9 0 R >> >>";
  const sheet = form({ 6: "null", 7: field, 9: stream("/Type /XObject /Subtype /Form /BBox [0 0 9 9]", "") });
  const { bytes } = await toPdfA(sheet, { part: "2b", fonts: { regular: fonts.plain } });
  const shown = { field: "owner", reason: "Zażółć", audit: { page: true, document: "Łódź" }, fonts };
  const signed = await signPdf(bytes, { ...ada, ...shown });
  expect((await readClaims(bytesAsBlob(signed.bytes)))?.standards).toEqual(["PDF/A-2b"]);
  expect(await keepsClaims(signed.bytes)).toBe(true);
  // When `pdftotext` can't be started, `error` is set and only the check of the extracted text is
  // left out.
  const { error, stdout } = spawnSync("pdftotext", ["-layout", "-", "-"], { input: signed.bytes });
  if (!error) for (const text of ["Reason: Zażółć", "Łódź"]) expect(String(stdout)).toContain(text);
  const second = await signPdf(signed.bytes, { ...ben, appearance: { page: 0, rect: [10, 50, 90, 90] }, fonts });
  expect(await badges(second.bytes)).toEqual(["owner valid allowed", "Signature1 valid unmodified"]);
});

test("what would break an earlier signature, and what can't be signed, is refused", async () => {
  // Level 1 allows no changes at all, so even a plain second signature has to be refused.
  const certified = (await signPdf(form(), { ...ada, certify: 1 })).bytes;
  // Exclude locks every field but the ones listed. A new "Signature1" is therefore locked, while a
  // new field called "free" is not.
  const lock = "/Lock << /Type /SigFieldLock /Action /Exclude /Fields [(free)] >>";
  const field = `<< /Type /Annot /Subtype /Widget /FT /Sig /T (owner) ${lock} /P 3 0 R /Rect [10 10 60 40] >>`;
  const locked = (await signPdf(form({ 7: field }), { ...ada, field: "owner" })).bytes;
  const cases: [Uint8Array, SignOptions, string][] = [
    [certified, ben, "This file is certified with no changes allowed, so nothing can be added to it"],
    [locked, ben, 'The field "Signature1" is locked by an earlier signature'],
    [locked, { ...ben, certify: 2 }, "This PDF is already signed. Certify a document before anyone signs it."],
    [locked, { ...ben, field: "owner" }, '"owner" is already signed'],
    [form(), { ...ben, field: "price" }, 'There is no signature field "price"'],
    [form(), { ...ben, appearance: { page: 4, rect: [0, 0, 9, 9] } }, "This PDF has no page 5"],
    [form(), { ...ben, privateKey: authorityFile("p384.key") }, "The key does not belong to the certificate"],
    [protectWithPasswords(form(), { openPassword: "a" }), ben, "Encrypted PDFs cannot be signed here"],
    [new Uint8Array(9), ben, "This PDF could not be read"],
  ];
  // Errors are compared by message, since the refusals come from different steps: reading the
  // file, choosing the field, matching the key.
  for (const [file, options, message] of cases) await expect(signPdf(file, options)).rejects.toThrow(message);
  // The counterpart to the refusals: the same locked file takes Ben's signature once the new field
  // has the excluded name.
  expect(await badges((await signPdf(locked, { ...ben, newFieldName: "free" })).bytes)).toEqual([
    "owner valid allowed",
    "free valid unmodified",
  ]);
});

test("an encrypted drawing is signed as it is stored", async () => {
  const stored = protectWithPasswords(form(), { openPassword: "secret" });
  const opened = decryptWithPassword(stored, "secret");
  if (opened.status !== "unlocked") expect.fail(opened.status);
  const { bytes: plain, lock } = opened;
  // The signature is added to the decrypted bytes, and this carries it over to the encrypted file,
  // so what is hashed is what gets stored.
  const lockUpdate = async (signed: Uint8Array) => encryptedUpdate(stored, plain, signed, lock);
  const signed = await signPdf(plain, { ...ada, field: "owner", lockUpdate, lockedBefore: stored });
  // The encrypted file must remain, byte for byte, the beginning of the signed one.
  expect(signed.bytes.subarray(0, stored.length)).toEqual(stored);
  const { signatures } = await checkAsDrawn(signed.bytes, { trust, lock });
  expect(signatures).toMatchObject([{ field: "owner", badge: "valid", coversWholeFile: true }]);
  // This update hands back the stored file without any signature in it, which must be noticed
  // before signing goes on.
  const broken = signPdf(plain, { ...ada, lockUpdate: async () => stored, lockedBefore: stored });
  await expect(broken).rejects.toThrow("The encrypted drawing could not be prepared for signing");
});

describe.runIf(hasOpenssl)("with OpenSSL", () => {
  const openssl = new Openssl().person("office").person("stamp");
  afterAll(() => openssl.close());
  // Time stamps come from the local OpenSSL, whatever address is asked, so no test here needs a
  // network.
  const fetch: SignOptions["fetch"] = async (_, { body }) => new Response(new Uint8Array(openssl.timestamp(body)));
  const validation: SignOptions["validation"] = {
    // Only OCSP questions get an answer; for other kinds null stands for a server that has nothing
    // to give.
    fetch: async ({ kind, body }) => (kind === "ocsp" && body ? openssl.ocsp(body) : null),
  };

  test("it finds our signature valid", async () => {
    const { bytes } = await signPdf(form(), ada);
    const text = Buffer.from(bytes).toString("latin1");
    const range = /\/ByteRange \[0 (\d+) (\d+) (\d+)\]/.exec(text)!.slice(1).map(Number);
    const [start, end, rest] = range as [number, number, number];
    // The second range begins at `end` and must reach the last byte, or something in the file
    // would be left unsigned.
    expect(end + rest).toBe(bytes.length);
    // The gap between the ranges holds the signature as hex in angle brackets, which the slice
    // drops. The zeros at the end only fill up the reserved room.
    openssl.write("signature", Buffer.from(text.slice(start + 1, end - 1).replace(/(00)+$/, ""), "hex"));
    openssl.write("signed", Buffer.concat([bytes.subarray(0, start), bytes.subarray(end)]));
    const trusted = ["-CAfile", "office.pem", "-partial_chain", "-purpose", "any"];
    openssl.run(
      "cms",
      "-verify",
      "-cades",
      "-binary",
      "-inform",
      "DER",
      "-in",
      "signature",
      "-content",
      "signed",
      ...trusted,
    );
  });

  // Level 2 leaves room for validation data in a store added after signing. Level 1 allows no
  // later change, so the data has to be inside the signature.
  test.each([
    [2, "store"],
    [1, "signature"],
  ] as const)("a time stamp and validation data come with a certification of level %i", async (certify, where) => {
    const stamped = {
      timestampUrl: "http://tsa.test",
      fetch,
      validation,
      certify,
      audit: { page: true, document: null },
    };
    const signed = await signPdf(form(), { ...ada, ...stamped });
    expect(signed.validation?.where).toBe(where);
    expect(signed.audit).toMatchObject({
      validationData: where,
      timestamp: { source: "timestamp", url: "http://tsa.test", authority: "Lane Clock" },
      pageTime: { source: "timestamp" },
    });
    const { signatures } = await checkAsDrawn(signed.bytes, { trust });
    expect(signatures).toMatchObject([{ badge: "valid", isTimeTrusted: true, revocation: { state: "good" } }]);
  });
});

/**
 * A blank reason and a location with a space at its end are there on purpose: the answer must give
 * null and "Bern".
 */
const request: SignRequest = {
  pdf: form(),
  identity: { kind: "store", thumbprint: "A".repeat(40) },
  field: "owner",
  appearance: null,
  reason: " ",
  location: "Bern ",
  certify: null,
  timestampUrl: "",
  validation: false,
  auditPage: false,
  documentName: null,
};

test("a request is answered, whatever happens", async () => {
  // The time stamp server always fails, which matters only to the run that gives an address for
  // one.
  const deps = { fetchTsa: () => Promise.reject(new Error("offline")), revocationFetch: async () => null };
  const run = (changes: Partial<SignRequest>) => runSign({ ...request, ...changes }, deps);
  const { p12 } = await makeTestId("Eva", "secret");
  const identity = { kind: "pkcs12", bytes: p12, password: "secret" } as const;
  expect(await run({})).toEqual({
    ok: false,
    error: "Certificates from the computer's store need the desktop app",
    code: "key",
  });
  expect(await run({ identity: { ...identity, password: "x" } })).toMatchObject({ error: "Wrong password" });
  expect(await run({ identity, timestampUrl: "http://tsa.test" })).toEqual({
    ok: false,
    error:
      "The time stamp server could not be reached. Check the time stamp server address, or sign without a time stamp.",
    code: "timestamp",
  });
  expect(await run({ identity, encrypted: true })).toMatchObject({ code: "file" });
  const signed = await run({ identity });
  expect(signed).toMatchObject({
    ok: true,
    field: "owner",
    audit: { reason: null, location: "Bern" },
    validation: null,
  });
  // The caller's ID must still be intact after signing; a buffer wiped by `runSign` would be all
  // zeros.
  expect(p12.some((byte) => byte !== 0)).toBe(true);
});

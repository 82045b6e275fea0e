/*
 * Runs the signing channels in a started test shell, asking them as the page would. Each test gets
 * a new shell to which the same ID file is added, and the certificate fetched from it is what the
 * signatures are checked against. For encrypted drawings the test also plays the page's part: it
 * waits for the lock request, encrypts the signed file and sends the reply.
 */
import type { AddedId, OpenedEnvelope, SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import { parseCertificate } from "@quorvel/forms/digital/certificates/parseCertificate";
import { TrustStore } from "@quorvel/forms/digital/certificates/trustStore";
import { decryptWithSeed } from "@quorvel/forms/digital/encryption/encrypted-files/decryptFile";
import { readRecipients } from "@quorvel/forms/digital/encryption/encrypted-files/recipients";
import { encryptForRecipients } from "@quorvel/forms/digital/encryption/recipient-encryption/encryptForRecipients";
import { makeTestId } from "@quorvel/forms/digital/keys/test-ids/makeTestId";
import { checkAsDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { PDFDocument, savePdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptedUpdate } from "@quorvel/pdf/security/document-security/encryptedUpdate";
import { beforeEach, expect, test } from "vitest";
import type { FakeHost } from "../platform/fakeHost";
import { startTestShell, type TestShell } from "../startup/testShell";

/**
 * The ID file and the drawing are made once for all tests, as none of them changes either.
 */
const { p12 } = await makeTestId("Ada", "secret");
const document = await PDFDocument.create();
document.addPage([200, 200]);
const pdf = await savePdfAsIs(document);

let shell: TestShell;
let host: FakeHost;
let id: { id: string; thumbprint: string };
let certificate: Uint8Array;
beforeEach(async () => {
  shell = await startTestShell();
  host = shell.host;
  // The ID must be added first, because the answer holds the reference by which its certificate is
  // asked for.
  const added = (await host.ask("desktop:ids-add", [p12, "secret"])) as AddedId;
  if (!added.ok) expect.fail(added.error);
  id = added.id;
  certificate = (await host.ask("desktop:ids-certificate", [id.id])) as Uint8Array;
});

/**
 * A function, not a constant: the thumbprint is known only once beforeEach has run.
 */
const request = (changes: Partial<SignRequest> = {}): SignRequest => ({
  pdf,
  identity: { kind: "store", thumbprint: id.thumbprint },
  field: null,
  appearance: null,
  reason: "",
  location: "",
  certify: null,
  timestampUrl: "",
  validation: false,
  auditPage: false,
  documentName: null,
  ...changes,
});
/**
 * The second argument, where there is one, is the call ID under which the page is asked to
 * encrypt.
 */
const sign = (...args: unknown[]) => host.ask("desktop:sign-pdf", args) as Promise<SignResult>;

/**
 * The store of trusted certificates is new for each check and holds the ID's own certificate
 * alone. The lock is given for an encrypted file.
 */
async function badgeOf(file: Uint8Array, lock?: DocumentSecurity) {
  const trust = new TrustStore();
  trust.add(parseCertificate(certificate));
  return (await checkAsDrawn(file, { trust, lock })).signatures.map(({ badge }) => badge);
}

test("a kept ID signs for the page, and its key stays here", async () => {
  const signed = await sign(request());
  if (!signed.ok) expect.fail(signed.error);
  expect(await badgeOf(signed.bytes)).toEqual(["valid"]);
  // Forty letters "A" are a well-formed thumbprint, so the request is understood and fails only
  // when the key is looked for.
  expect(await sign(request({ identity: { kind: "store", thumbprint: "A".repeat(40) } }))).toEqual({
    ok: false,
    error: "That digital ID is no longer in the list",
    code: "key",
  });
  // Spread outside the helper, since its parameter type doesn't allow a 9.
  expect(await sign({ ...request(), certify: 9 })).toMatchObject({ error: "The signing request was not understood." });
  expect(await host.ask("desktop:list-certificates", [])).toEqual([]);
  expect(await host.ask("desktop:ids-remove", [id.id])).toBe(true);
  expect(await host.ask("desktop:ids-certificate", [id.id])).toBeNull();
});

test("a file encrypted for a kept ID is opened, signed and encrypted again by the page", async () => {
  const stored = await encryptForRecipients(pdf, { recipients: [{ certificate: parseCertificate(certificate) }] });
  const listing = readRecipients(stored);
  if ("reason" in listing) expect.fail(listing.reason);
  const open = (...args: unknown[]) => host.ask("desktop:ids-open-envelopes", args) as Promise<OpenedEnvelope>;
  const envelope = await open(id.id, listing.envelopes);
  if (!envelope.ok) expect.fail(envelope.reason);
  // The shell gives away the seed from the envelope, not the key. The file itself is decrypted on
  // this side.
  const opened = await decryptWithSeed(stored, envelope.seed, envelope.p);
  if (opened.status !== "unlocked") expect.fail(opened.status);
  // No envelope, an empty one, too many and something that is no list: all are turned down before
  // the ID's key is used.
  for (const envelopes of [[], [new Uint8Array()], Array(257).fill(Uint8Array.of(1)), "x"]) {
    expect(await open(id.id, envelopes)).toEqual({ ok: false, reason: "input" });
  }
  // One byte is within the bounds, so this gets as far as the key, which can't open it.
  expect(await open(id.id, [Uint8Array.of(1)])).toEqual({ ok: false, reason: "recipient" });

  const { bytes: plain, lock } = opened;
  const encrypted = request({ pdf: plain, encrypted: true, before: stored });
  // "ABC" is too short for a call ID and in upper case, so the signer gets no way to have the file
  // encrypted.
  expect(await sign(encrypted, "ABC")).toMatchObject({ ok: false, code: "file" });
  // Not awaited yet: the signing can't end before the reply that is sent further down.
  const signing = sign(encrypted, "call-1");
  const message = () => shell.page.received.find(([channel]) => channel === "desktop:lock-request");
  await expect.poll(message).toBeDefined();
  const [, callId, unsigned] = message()!;
  const locked = encryptedUpdate(stored, plain, unsigned as Uint8Array, lock);
  // Nothing waits under "call-2", so this reply must be ignored and leave the real one to settle
  // the signing.
  host.send("desktop:lock-reply", ["call-2", locked, null]);
  host.send("desktop:lock-reply", [callId, locked, null]);
  const signed = await signing;
  if (!signed.ok) expect.fail(signed.error);
  expect(await badgeOf(signed.bytes, lock)).toEqual(["valid"]);
});

test("the page's reason for not encrypting a signed file is told", async () => {
  const signing = sign(request({ encrypted: true }), "call-1");
  await expect.poll(() => shell.received("desktop:lock-request")).toBe("call-1");
  // With no bytes, a short error text is passed on as it is. Without one the general sentence
  // would stand here.
  host.send("desktop:lock-reply", ["call-1", null, "No drawing to lock"]);
  expect(await signing).toEqual({ ok: false, error: "No drawing to lock", code: "other" });
});

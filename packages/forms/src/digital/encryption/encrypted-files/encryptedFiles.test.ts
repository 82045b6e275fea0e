/*
 * Encrypts one contract for three certificates when the module loads, then opens, lists, damages
 * and re-encrypts that result to check that writing and reading agree. The two table tests need no
 * such file: one spells out encryption dictionaries as text to see which ones readPubsecHandler
 * takes and with what sentence it refuses the rest, the other assembles whole encrypted files by
 * hand for three ciphers. Tests share the encrypted bytes, so the one that damages them works on a
 * copy.
 */
import { hexText } from "@quorvel/core/hexText";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { dictValue, nameValue, type PdfValue } from "@quorvel/pdf/objects/syntax/pdfValue";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { encryptCopy } from "@quorvel/pdf/security/document-security/encryptCopy";
import { DEFAULT_PERMISSIONS } from "@quorvel/pdf/security/password-protection/permissions";
import { secureRandom } from "@quorvel/pdf/security/standard-handler/randomSource";
import { StandardDecryptor } from "@quorvel/pdf/security/standard-handler/standardDecryptor";
import { expect, test } from "vitest";
import { authorityFile, certificateOf } from "../../test-files/authority";
import { contract, revise, stream } from "../../test-files/signedFiles";
import { openRecipientEnvelopes } from "../envelopes/openEnvelopes";
import { namesRecipient, recipientKeyOf } from "../identities";
import { encryptForRecipients } from "../recipient-encryption/encryptForRecipients";
import { makeEnvelope } from "../recipient-encryption/makeEnvelope";
import { RecipientError } from "../recipient-encryption/recipientKeys";
import { decryptWithCertificate, decryptWithSeed } from "./decryptFile";
import { isCertificateEncrypted, pubsecFileKey, readPubsecHandler } from "./pubsecHandler";
import { readRecipients } from "./recipients";

const plain = contract().bytes();
/**
 * Pairs a certificate with the private key stored under the same name. "stamp" is not among the
 * recipients below and so plays the outsider.
 */
const idOf = (name: "rsa" | "p256" | "p384" | "stamp") => ({
  certificate: certificateOf(name),
  privateKey: authorityFile(`${name}.key`),
});
/**
 * Differs from the default rights in editing only and leaves printing alone, so a test can tell
 * the two sets apart by "modify" while "print" stays allowed for both.
 */
const readOnly = { ...DEFAULT_PERMISSIONS, modify: false, annotate: false, fillForms: false, assemble: false };
/**
 * Rights are stored inside an envelope, next to the seed, so recipients can share one only if
 * their rights are equal. Here rsa and p384 share the default rights and p256 needs an envelope of
 * its own, which makes 2 envelopes for 3 recipients.
 */
const encrypted = await encryptForRecipients(plain, {
  recipients: [
    { certificate: certificateOf("rsa") },
    { certificate: certificateOf("p256"), permissions: readOnly },
    { certificate: certificateOf("p384") },
  ],
});

test("each recipient opens the file with their own rights", async () => {
  expect(isCertificateEncrypted(encrypted)).toBe(true);
  for (const [name, mayEdit] of [
    ["rsa", true],
    ["p256", false],
    ["p384", true],
  ] as const) {
    const opened = await decryptWithCertificate(encrypted, idOf(name));
    // Failing here also narrows the union, so the lines below may read the lock, the permissions
    // and the bytes.
    if (opened.status !== "unlocked") expect.fail(opened.status);
    expect([opened.lock.allows("modify"), opened.lock.allows("print")]).toEqual([mayEdit, true]);
    // As a signed 32-bit number, -1 has all bits set and withholds nothing. The restricted
    // recipient must get some other number.
    expect(opened.permissions === -1).toBe(mayEdit);
    const objects = PdfObjects.open(opened.bytes);
    // Reading a known text back shows that the plain copy holds usable objects, which the status
    // alone would not prove.
    expect(objects.text(objects.dict(objects.get(6))?.entries.get("V"))).toBe("100");
  }
  // No envelope names this certificate, so there is no seed to try and the answer is a status, not
  // an exception.
  expect(await decryptWithCertificate(encrypted, idOf("stamp"))).toEqual({ status: "not-recipient" });
});

test("the seed from an envelope opens the file, and is forgotten", async () => {
  const listing = readRecipients(encrypted);
  if ("reason" in listing) expect.fail(listing.reason);
  // The counts differ because one envelope serves two recipients.
  expect([listing.envelopes.length, listing.recipients.length]).toEqual([2, 3]);
  for (const [name, isNamed] of [
    ["p384", true],
    ["stamp", false],
  ] as const) {
    const identity = await recipientKeyOf(certificateOf(name).der);
    // The listing answers this from the certificate alone, so a program can tell whether an
    // identity fits before it needs the private key.
    expect(namesRecipient(listing.recipients, identity!)).toBe(isNamed);
  }
  const opened = await openRecipientEnvelopes(listing.envelopes, idOf("rsa"));
  if (!opened || !("seed" in opened)) expect.fail("The envelope doesn't open");
  expect((await decryptWithSeed(encrypted, opened.seed, opened.p)).status).toBe("unlocked");
  // decryptWithSeed overwrites the caller's own array in its finally block, after success and
  // failure alike. A caller who needs the seed again must copy it first.
  expect(opened.seed).toEqual(new Uint8Array(20));
  // The array no longer holds the seed, so a second call with it derives a different file key, and
  // the failure comes back as "not-recipient".
  expect(await decryptWithSeed(encrypted, opened.seed, -1)).toEqual({ status: "not-recipient" });
});

// The file's key is a hash over the seed and all the envelopes, so a flipped bit in one of them
// changes the key even for somebody whose own envelope is intact.
test("a change in anybody's envelope locks everybody out", async () => {
  const listing = readRecipients(encrypted);
  const other = "envelopes" in listing ? listing.envelopes[1]! : expect.fail(listing.reason);
  const changed = encrypted.slice();
  // Latin-1 turns a byte into exactly one character, so an index in the text is also an offset in
  // the file. The envelope stands there as hex digits, whose case is evened out before the search;
  // its last 12 bytes give 24 digits to look for.
  const place = Buffer.from(changed)
    .toString("latin1")
    .toLowerCase()
    .indexOf(hexText(other.slice(-12)));
  // A failed search gives -1, and the change below would then leave the file as it was.
  expect(place).toBeGreaterThan(0);
  // Changes one hex character, for example 0 into 1, and keeps the length, so no offset in the
  // file moves.
  changed[place]! ^= 1;
  expect(await decryptWithCertificate(changed, idOf("rsa"))).toEqual({ status: "not-recipient" });
});

/**
 * Uses one crypt filter, F, for streams and strings. Some rows cut out or rename its StrF entry to
 * get the other combinations.
 */
const filter = (text: string) => `/CF << /F << ${text} /Recipients [(a)] >> >> /StmF /F /StrF /F`;
// Version 1 ignores Length 128 and gives 5 bytes, version 2 gives 128 / 8 = 16. In a filter, 12
// counts as bytes, while 130 counts as bits and fails because it is not a multiple of 8. Without
// StrF, strings stay unencrypted. The 257 recipients are one above the limit.
test.each([
  ["/SubFilter /adbe.pkcs7.s4 /V 1 /Length 128 /Recipients [(a)]", { method: "rc4", keyBytes: 5 }],
  ["/SubFilter /adbe.pkcs7.s3 /V 2 /Length 128 /Recipients [(a)]", { keyBytes: 16 }],
  ["/SubFilter /adbe.x509.rsa /V 4 /Recipients [(a)]", "the file uses an older kind of certificate security"],
  [`/SubFilter /adbe.pkcs7.s5 /V 4 ${filter("/CFM /V2 /Length 12")}`, { keyBytes: 12, encryptMetadata: true }],
  [
    `/SubFilter /adbe.pkcs7.s5 /V 4 ${filter("/CFM /V2 /Length 130")}`,
    "the file's cipher is not one this reader takes",
  ],
  [`/SubFilter /adbe.pkcs7.s5 /V 4 ${filter("/CFM /AESV3")}`, "the file's cipher is not one this reader takes"],
  [
    `/SubFilter /adbe.pkcs7.s5 /V 4 ${filter("/CFM /AESV2 /EncryptMetadata false").replace("/StrF /F", "")}`,
    { method: "aes128", encryptStrings: false, encryptMetadata: false },
  ],
  [
    `/SubFilter /adbe.pkcs7.s5 /V 5 ${filter("/CFM /AESV3").replace("/StrF /F", "/StrF /G")}`,
    "the file's crypt filters are not ones this reader takes",
  ],
  ["/SubFilter /adbe.pkcs7.s4 /V 2 /Recipients []", "the file lists no recipients"],
  [`/SubFilter /adbe.pkcs7.s4 /V 2 /Recipients [${"(a)".repeat(257)}]`, "the file lists too many recipients"],
  ["/SubFilter /adbe.pkcs7.s4 /V 2 /Recipients [7]", "the file's recipient list is damaged"],
])("reads %s", (entries, expected) => {
  // The recipients "(a)" are no real envelopes. That is enough here, since the handler only
  // collects the strings and doesn't parse them.
  const trailer = `/Size 40 /Root 1 0 R /Encrypt << /Filter /Adobe.PubSec ${entries} >>`;
  const handler = readPubsecHandler(
    PdfObjects.open(revise(new TestFile(), { 1: "<< /Type /Catalog >>" }, trailer).bytes()),
  );
  // A string is the exact reason for a refusal. An object names only the fields that the row is
  // about, and others may differ.
  if (typeof expected === "string") expect(handler).toBe(expected);
  else expect(handler).toMatchObject(expected);
});

test("certificates that can't be encrypted for are refused with a sentence", async () => {
  const encrypt = (names: readonly Parameters<typeof certificateOf>[0][], options = {}) =>
    encryptForRecipients(plain, {
      recipients: names.map((name) => ({ certificate: certificateOf(name) })),
      ...options,
    });
  await expect(encrypt([])).rejects.toThrow("Add at least one recipient's certificate.");
  // The limit counts entries, even when they all repeat one certificate.
  await expect(encrypt(Array(257).fill("rsa"))).rejects.toThrow("At most 256 recipients can be added.");
  await expect(encrypt(["brainpool"])).rejects.toThrow(
    new RecipientError("Only P-256, P-384 and P-521 elliptic-curve certificates can be used to encrypt a file."),
  );
  await expect(encrypt(["p256"], { allowEcdh: false })).rejects.toThrow("Only RSA certificates");
  const again = encryptForRecipients(encrypted, { recipients: [{ certificate: certificateOf("rsa") }] });
  await expect(again).rejects.toThrow("the file is already encrypted");
  // Bytes that hold no PDF count as not encrypted and raise no error.
  expect(await decryptWithCertificate(latin1Bytes("nothing"), idOf("rsa"))).toEqual({ status: "plain" });
});

/**
 * Here the metadata flag stands in the crypt filter, while the aes256 row puts it in the Encrypt
 * dictionary. Together they cover both places where the reader looks.
 */
const AES = { CFM: "AESV2", EncryptMetadata: false };
test.each([
  ["rc4", 16, { SubFilter: "adbe.pkcs7.s4", V: 2, Length: 128 }, null],
  ["aes128", 16, { SubFilter: "adbe.pkcs7.s5", V: 4 }, AES],
  ["aes256", 32, { SubFilter: "adbe.pkcs7.s5", V: 5, EncryptMetadata: false }, { CFM: "AESV3" }],
] as const)("opens what other programs encrypt with %s", async (method, keyBytes, entries, filter) => {
  const seed = new Uint8Array(20).fill(7);
  const style = { keyTransport: "rsa-pkcs1", recipientId: "issuer", allowEcdh: true, allowXdh: false } as const;
  const certificates = [certificateOf("rsa")];
  const envelope = await makeEnvelope(seed, -1, certificates, { ...style, xdhKdf: "x963" }, secureRandom);
  // The row without a crypt filter is the old form, which has no way here to leave metadata
  // readable.
  const encryptMetadata = filter === null;
  // The key must come from the same envelope bytes and the same metadata flag that are stored
  // below, because both go into the hash.
  const key = await pubsecFileKey(seed, { method, keyBytes, envelopes: [envelope], encryptMetadata });
  const Recipients = [{ kind: "string", bytes: envelope } as const];
  // Strings in the tables stand for PDF names; numbers and booleans go in unchanged.
  const value = (plain: string | number | boolean) => (typeof plain === "string" ? nameValue(plain) : plain);
  const dict = (plain: object, more: Record<string, PdfValue>) =>
    dictValue(
      new Map([...Object.entries(plain).map(([name, one]) => [name, value(one)] as const), ...Object.entries(more)]),
    );
  // With crypt filters the recipients belong inside filter F; in the old form they stand directly
  // in the Encrypt dictionary.
  const filters = filter && {
    CF: dict({}, { F: dict(filter, { Recipients }) }),
    StmF: nameValue("F"),
    StrF: nameValue("F"),
  };
  const encrypt = dict({ Filter: "Adobe.PubSec", ...entries }, filters ?? { Recipients });
  const handler = StandardDecryptor.fromPublicKey(key, -1, method);
  const metadata = {
    1: "<< /Type /Catalog /Metadata 2 0 R /Name (plan) >>",
    2: stream("/Type /Metadata", "<x:xmpmeta/>"),
  };
  const file = revise(new TestFile(), metadata).bytes();
  const stored = encryptCopy(file, new DocumentSecurity(handler, encrypt, null, encryptMetadata, "1.7"));
  // The stored file may show the metadata as readable text only when the flag says that it is left
  // unencrypted.
  expect(Buffer.from(stored).includes("<x:xmpmeta/>")).toBe(!encryptMetadata);
  const opened = await decryptWithCertificate(stored, idOf("rsa"));
  if (opened.status !== "unlocked") expect.fail(opened.status);
  // Once opened, the metadata must be readable in both cases. If the reader decrypted text that
  // was stored plain, this would fail.
  expect(Buffer.from(opened.bytes).includes("<x:xmpmeta/>")).toBe(true);
  const objects = PdfObjects.open(opened.bytes);
  expect(objects.text(objects.dict(objects.trailer?.entries.get("Root"))?.entries.get("Name"))).toBe("plan");
});

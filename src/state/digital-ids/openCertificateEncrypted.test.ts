/*
 * Plays the person who answers the certificate prompt while `openCertificateEncrypted` keeps
 * asking. Reading the recipients and decrypting are mocked, whereas the prompt, the loop around it
 * and the reading of ID files are real. Each test starts an opening without awaiting it, waits for
 * a question, answers, and looks at the next question or at the outcome.
 */
import { makeTestId } from "@quorvel/forms/digital/keys/test-ids/makeTestId";
import { afterEach, expect, test, vi } from "vitest";
import { answerCertificatePrompt, askCertificatePrompt, currentCertificatePrompt } from "./certificatePrompt";
import { browserIds } from "./digitalIds";
import { openCertificateEncrypted } from "./openCertificateEncrypted";

/** Decryption itself is told apart by what these answer. */
const files = vi.hoisted(() => ({
  readRecipients: vi.fn(() => ({ envelopes: [Uint8Array.of(1), new Uint8Array()], recipients: [] })),
  recipientKeyOf: vi.fn(async (certificate: Uint8Array) => ({ issuer: certificate })),
  namesRecipient: vi.fn((_: unknown, { issuer }: { issuer: Uint8Array }) => issuer[0] === 1),
  decryptWithSeed: vi.fn(),
  decryptWithCertificate: vi.fn(),
}));
// Vitest moves these calls above the imports, so `files` has to come from `vi.hoisted` to exist by
// then. One object can stand for all three modules, since each importer takes only the names it
// needs.
vi.mock("@quorvel/forms/digital/encryption/encrypted-files/recipients", () => files);
vi.mock("@quorvel/forms/digital/encryption/encrypted-files/decryptFile", () => files);
vi.mock("@quorvel/forms/digital/encryption/identities", () => files);

// A `window` left over from the shell test would send the later ones to the shell instead of the
// browser's IDs.
afterEach(() => vi.unstubAllGlobals());

const drawing = Uint8Array.of(37);
const unlocked = { status: "unlocked", bytes: Uint8Array.of(80), lock: "lock", permissions: -1 };
/**
 * `expect.fail` throws, which makes `waitFor` try again. An answer clears the prompt at once, so
 * the next call can't pick up the question that was just answered.
 */
const asked = () => vi.waitFor(() => currentCertificatePrompt() ?? expect.fail("Nothing is asked"));

test("the shell opens a drawing with the ID that it is for", async () => {
  const ids = ["ada", "ben"].map((id) => ({ id, subject: id }));
  const openEnvelopes = vi.fn(async () => ({ ok: true, seed: new Uint8Array(20), p: -4 }));
  const certificate = async (id: string) => Uint8Array.of(id === "ada" ? 1 : 2);
  vi.stubGlobal("window", {
    quorvelDesktop: { digitalIds: { list: async () => ({ ids }), certificate, openEnvelopes } },
  });
  // Two results for three answers: "ben" isn't among the offered IDs and is turned down before
  // anything is decrypted. The first "ada" gets "not-recipient" and is asked again, the second one
  // opens the drawing.
  files.decryptWithSeed.mockResolvedValueOnce({ status: "not-recipient" }).mockResolvedValueOnce(unlocked);
  const opening = openCertificateEncrypted(drawing, "Bridge");
  expect(await asked()).toMatchObject({ name: "Bridge", problem: null, stored: [{ id: "ada" }], noneMatch: false });
  answerCertificatePrompt({ storedId: "ben", password: "" });
  expect(await asked()).toMatchObject({ problem: "recipient" });
  answerCertificatePrompt({ storedId: "ada", password: "" });
  await asked();
  answerCertificatePrompt({ storedId: "ada", password: "" });
  expect(await opening).toEqual({ bytes: unlocked.bytes, lock: "lock" });
  // `readRecipients` gave two envelopes, and the empty one was dropped on the way to the shell.
  expect(openEnvelopes).toHaveBeenCalledWith("ada", [Uint8Array.of(1)]);
});

test("an ID file opens a drawing, and its key is forgotten", async () => {
  const { p12 } = await makeTestId("Ada", "secret");
  // One result is enough, because the wrong password already fails while the ID file is read.
  files.decryptWithCertificate.mockResolvedValueOnce(unlocked);
  const opening = openCertificateEncrypted(drawing, "Bridge");
  await asked();
  answerCertificatePrompt({ file: p12, password: "wrong" });
  expect(await asked()).toMatchObject({ problem: "id", storedNeedsPassword: true });
  answerCertificatePrompt({ file: p12, password: "secret" });
  expect((await opening).bytes).toBe(unlocked.bytes);
  // The mock holds the very array it was called with, so it shows what became of the key after the
  // call.
  const [, { privateKey }] = files.decryptWithCertificate.mock.lastCall!;
  expect(privateKey.every((byte: number) => byte === 0)).toBe(true);
});

test("after a wrong password the same ID is offered first", async () => {
  const common = { subject: "", issuer: "", notBefore: 0, notAfter: 0, fingerprint: "", bytes: new Uint8Array(1) };
  // With a certificate that matches, both IDs are offered from the start. Their one-byte file is
  // no ID file, so whatever password is typed leads to the problem "id".
  const ids = ["ada", "ben"].map((id) => ({ ...common, id, certificate: Uint8Array.of(1) }));
  vi.spyOn(browserIds, "all").mockResolvedValueOnce(ids);
  vi.spyOn(browserIds, "get").mockResolvedValueOnce(ids[1]);
  const opening = openCertificateEncrypted(drawing, "Bridge");
  expect(await asked()).toMatchObject({ stored: [{ id: "ada" }, { id: "ben" }] });
  answerCertificatePrompt({ storedId: "ben", password: "wrong" });
  // Only "ben" scores 1 in the sort, so it moves to the front and the rest keep their order.
  expect(await asked()).toMatchObject({ problem: "id", stored: [{ id: "ben" }, { id: "ada" }] });
  answerCertificatePrompt(null);
  await expect(opening).rejects.toThrow();
});

test("cancelling, and keys that can't be used, end it", async () => {
  const options = { stored: [], noneMatch: false, storedNeedsPassword: true };
  const first = askCertificatePrompt("Old", null, options);
  const opening = openCertificateEncrypted(drawing, "Bridge");
  // The new question cancels the old one and is set in the same step. Once `first` has settled,
  // the answer below therefore reaches the question about "Bridge".
  expect(await first).toBeNull();
  answerCertificatePrompt(null);
  await expect(opening).rejects.toThrow("it needs the digital ID it was encrypted for.");
  const { p12 } = await makeTestId("Ada", "secret");
  // Another password wouldn't help here, so the loop ends with an error instead of asking again.
  files.decryptWithCertificate.mockResolvedValueOnce({ status: "unsupported", reason: "odd key" });
  const another = openCertificateEncrypted(drawing, "Bridge");
  await asked();
  answerCertificatePrompt({ file: p12, password: "secret" });
  await expect(another).rejects.toThrow("in a way this app cannot open (odd key).");
});

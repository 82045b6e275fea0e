/*
 * Tests how a signing request finds its signer, how the page and the signing worker talk, and how
 * the results are packed, read and put into words. The worker client runs against a fake worker
 * whose replies the test sends by hand. For the routing, the worker and the shell are both
 * replaced by functions that fail with their own name, so the error shows which one was asked. The
 * checks of signatures and stamped records run on PDFs that the imported helpers build.
 */
import type { SignRequest } from "@quorvel/core/bridge/signing";
import type {
  SigningWorkerReply,
  SigningWorkerRequest,
} from "@quorvel/forms/digital/signing/page-worker/signingMessages";
import { certificateOf } from "@quorvel/forms/digital/test-files/authority";
import { readDrawn } from "@quorvel/forms/digital/test-files/checkAsDrawn";
import { CONTRACT, contract, signAs, signFile } from "@quorvel/forms/digital/test-files/signedFiles";
import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { afterEach, expect, test, vi } from "vitest";
import { lookAtSignatures } from "./lookAtSignatures";
import { packChecks, unpackChecks } from "./packedChecks";
import { routeSignRequest } from "./routeSignRequest";
import { SigningWorkerClient } from "./signingWorker";
import { readStampedRecords } from "./stampedRecords";
import { validationNote, validationResultNote } from "./validationTexts";

/**
 * Vitest moves the mock below above the imports, so the function that its factory uses has to be
 * hoisted as well.
 */
const inWorker = vi.hoisted(() => vi.fn(async () => ({ ok: false, error: "worker", code: "other" })));
// Only signInWorker is replaced. The rest of the module stays real, because the first test needs
// the actual SigningWorkerClient.
vi.mock("./signingWorker", async (original) => ({ ...(await original<object>()), signInWorker: inWorker }));
// The routing depends on the global window, so a desktop stubbed by one test must not last into
// the next.
afterEach(() => vi.unstubAllGlobals());

/**
 * Keeps what the page posts and answers nothing by itself: a test plays the worker by calling
 * onmessage or onerror, which the client sets.
 */
class FakeWorker {
  readonly sent: SigningWorkerRequest[] = [];
  onmessage: (event: { data: SigningWorkerReply }) => void = () => {};
  onerror: () => void = () => {};
  isTerminated = false;
  postMessage(message: SigningWorkerRequest) {
    this.sent.push(message);
  }
  terminate() {
    this.isTerminated = true;
  }
}

// Two questions share one worker and are told apart by their ids, 1 and 2. The second brings no
// lock function, so its request for locking has to be answered with an error instead of being left
// waiting.
test("the signing worker has the page lock files, and is started anew after a crash", async () => {
  const workers: FakeWorker[] = [];
  const client = new SigningWorkerClient(() => {
    workers.push(new FakeWorker());
    return workers.at(-1) as unknown as Worker;
  });
  const question = { op: "inspect", bytes: Uint8Array.of(1), password: "x" } as const;
  // Adding one to the byte proves that the lock function ran: the 7 sent by the worker goes back
  // as 8.
  const asked = client.ask(question, async ([byte]) => Uint8Array.of(byte + 1));
  const other = client.ask(question);
  const [worker] = workers;
  const tell = (data: SigningWorkerReply) => worker.onmessage({ data });
  tell({ id: 1, lock: Uint8Array.of(7) });
  tell({ id: 2, lock: Uint8Array.of(7) });
  // Locking is asynchronous, so its answers come later. Four messages are the two questions and
  // one "locked" answer for each.
  await vi.waitFor(() => expect(worker.sent).toHaveLength(4));
  // The two answers may be posted in either order, hence arrayContaining.
  expect(worker.sent.slice(2)).toEqual(
    expect.arrayContaining([
      { id: 1, op: "locked", bytes: Uint8Array.of(8) },
      { id: 2, op: "locked", error: "No drawing to lock" },
    ]),
  );
  // An error reply settles its own question only. The first one stays open until the crash below
  // rejects it.
  tell({ id: 2, error: "Wrong password" });
  await expect(other).rejects.toThrow("Wrong password");
  worker.onerror();
  await expect(asked).rejects.toThrow("The signing worker stopped");
  // Nobody answers this question. It is asked to make the client start a second worker, and the
  // catch keeps a rejection from going unhandled.
  void client.ask(question).catch(() => {});
  // Ids go on counting across workers: the new one's first message has id 3, not 1.
  expect([workers.length, worker.isTerminated, workers[1].sent[0].id]).toEqual([2, true, 3]);
});

const file = { kind: "pkcs12", bytes: Uint8Array.of(1), password: "x" } as const;
const store = { kind: "store", thumbprint: "ab" } as const;
const lock = async (bytes: Uint8Array) => bytes;

test.each([
  ["a browser signs in the worker", false, file, null, "", "worker"],
  ["the shell signs every plain drawing", true, file, null, "", "shell"],
  ["an encrypted one is signed in the worker", true, file, lock, "", "worker"],
  ["but not where a server has to be asked", true, file, lock, "http://tsa", "shell"],
  ["the store's keys are with the shell", true, store, lock, "", "shell"],
  ["the shell would refuse half an address", true, file, null, "tsa.example.com", "has to begin with"],
  ["a browser has no such keys", false, store, lock, "", "An encrypted drawing is signed with a certificate file"],
])("%s", async (_, isDesktop, identity, key, timestampUrl, expected) => {
  const signPdf = vi.fn(async () => ({ ok: false, error: "shell", code: "other" }));
  vi.stubGlobal("window", isDesktop ? { quorvelDesktop: { signPdf, signsEncrypted: true } } : {});
  // The cast allows a request with just the fields that these cases need.
  const request = { identity, timestampUrl, validation: false } as SignRequest;
  expect(await routeSignRequest(request, null, key)).toMatchObject({ error: expect.stringContaining(expected) });
});

// A rejected call must become a result with ok false and the error's message, since the caller
// reads a result and shows its error.
test("a failure of the shell is an answer, too", async () => {
  vi.stubGlobal("window", { quorvelDesktop: { signPdf: () => Promise.reject(new Error("gone")) } });
  expect(await routeSignRequest({ identity: file } as SignRequest, null, null)).toMatchObject({
    ok: false,
    error: "gone",
  });
});

// The root certificate is handed over as trusted, which the badge "valid" relies on.
// structuredClone copies the packed checks as posting them from a worker would, so anything that
// can't be cloned or is lost in packing fails here.
test("what a worker finds out about signatures arrives whole, without the file", async () => {
  const file = await signFile(contract(), (bytes) => signAs("rsa", bytes));
  const trust = [Buffer.from(certificateOf("root").der).toString("base64")];
  const found = await lookAtSignatures({ bytes: file.bytes(), trust, relay: null }, readDrawn);
  expect(found.signatures).toMatchObject([{ badge: "valid", signer: "Ada Müller" }]);
  expect(unpackChecks(structuredClone(packChecks(found)))).toEqual(found);
});

// Twelve entries go in and nine come out: the one with an empty name is dropped, and the list is
// cut short besides. The line break in the first name becomes a space.
test("records of signing requests are read from the file's catalogue", async () => {
  const record = (entries: string) => `<< ${entries} >>`;
  const entries = [
    record("/T (owner) /Name (Ada\\nLane) /P 0 /M (D:20240131120000+05'00')"),
    record("/T (owner) /Name ()"),
    record("/T (owner) /Name (Ben) /P 1"),
    ...Array.from({ length: 9 }, () => record("/T (a) /Name (b)")),
  ];
  // A string pattern replaces the first match only, so the array goes in before the first closing
  // bracket pair of the catalogue, and those inside the records are left alone.
  const catalogue = CONTRACT[1].replace(">>", `/QuorvelStamped [${entries.join(" ")}] >>`);
  const records = await readStampedRecords(latin1Bytes(contract({ 1: catalogue }).text));
  expect(records).toHaveLength(9);
  expect(records.slice(0, 2)).toEqual([
    { field: "owner", name: "Ada Lane", page: 0, at: "2024-01-31T12:00:00.000Z" },
    { field: "owner", name: "Ben", page: null, at: null },
  ]);
  // Bytes that are no PDF give an empty list, not an error.
  expect(await readStampedRecords(latin1Bytes("no PDF at all"))).toEqual([]);
});

// Of four missing names, three are written out and the last is counted as "1 more".
test("what came of validation data is told by at most three names", () => {
  const missing = ["A", "B", "C", "D"];
  expect(validationNote({ where: "store", missing })).toBe("No revocation answer for A, B, C and 1 more.");
  expect(validationNote({ where: "signature", missing: [] })).toBe("Validation data is inside the signature.");
  // The same name twice is told once, so "A" and "A" give "none for A".
  const signature = { field: "a", covered: 0, missing: ["A", "A"], revoked: [] };
  expect(validationResultNote({ written: true, signatures: [signature] })).toBe("Validation data added; none for A.");
  expect(validationResultNote({ written: true, signatures: [{ ...signature, missing: [], revoked: ["B"] }] })).toBe(
    "Validation data added. Revoked: the certificate of B.",
  );
  expect(validationResultNote({ written: false, signatures: [] })).toBe("The validation data was already in the file.");
});

/*
 * Runs the real signing worker in a browser and talks to it by messages: it first makes a test ID,
 * and the ID from that reply then signs a PDF with a visible field and an audit page.
 */
import type { SignRequest } from "@quorvel/core/bridge/signing";
import { expect, onTestFinished, test } from "vitest";
import { contract } from "../../test-files/signedFiles";
import type { SigningWorkerReply, SigningWorkerRequest } from "./signingMessages";
import { startSigningWorker } from "./startSigningWorker";

test("the worker signs with an ID that it made", async () => {
  const worker = startSigningWorker();
  // Registered at once, so the worker also ends when a later step fails.
  onTestFinished(() => worker.terminate());
  const ask = (request: SigningWorkerRequest) =>
    new Promise<SigningWorkerReply>((resolve, reject) => {
      // Each question replaces the handlers of the one before, so a question must be answered
      // before the next is asked.
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message));
      worker.postMessage(request);
    });
  const made = await ask({ id: 1, op: "makeTest", name: "Eva", password: "secret" });
  if (!("made" in made)) expect.fail("No ID was made");
  const request: SignRequest = {
    pdf: contract({ 7: "null", 5: "<< /Fields [6 0 R] >>", 8: "null" }).bytes(),
    identity: { kind: "pkcs12", bytes: made.made.p12, password: "secret" },
    field: null,
    appearance: { page: 0, rect: [9, 9, 90, 50] },
    reason: "",
    location: "",
    certify: null,
    timestampUrl: "",
    validation: false,
    auditPage: true,
    documentName: null,
  };
  expect(await ask({ id: 2, op: "sign", request, relay: null })).toMatchObject({
    id: 2,
    reply: { ok: true, field: "Signature1", audit: { auditPage: 2, signer: "Eva (test certificate)" } },
  });
});

/*
 * Runs the signing host in Node without a worker. The first test feeds it messages and looks up
 * its replies by id; the second lets the relay's two fetches ask a small HTTP server on this
 * computer. That server chooses its answer by words in the address and notes each request, so a
 * test can compare what was asked with what came back.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { SignRequest } from "@quorvel/core/bridge/signing";
import { afterAll, beforeAll, expect, test } from "vitest";
import { contract } from "../../test-files/signedFiles";
import { relayFetchTsa, relayRevocationFetch } from "./relayFetches";
import { SigningHost } from "./signingHost";
import type { SigningWorkerReply, SigningWorkerRequest } from "./signingMessages";

/** The page's side: answers by their ids. */
function startHost() {
  const replies: SigningWorkerReply[] = [];
  // Cloning with the transfer list detaches the buffers as a real `postMessage` does, so a host
  // that used bytes after posting them would fail here too.
  const host = new SigningHost((reply, transfer = []) => replies.push(structuredClone(reply, { transfer })));
  const ask = async (message: SigningWorkerRequest) => {
    await host.answer(message);
    return replies.findLast(({ id }) => id === message.id);
  };
  return { ask, replies };
}

test("it makes a test ID, shows it and signs with it", async () => {
  const { ask, replies } = startHost();
  const made = await ask({ id: 1, op: "makeTest", name: "Eva", password: "secret" });
  if (!made || !("made" in made)) expect.fail("No ID was made");
  const { p12, info } = made.made;
  expect(await ask({ id: 2, op: "inspect", bytes: p12, password: "secret" })).toEqual({ id: 2, info });
  expect(await ask({ id: 3, op: "inspect", bytes: p12, password: "x" })).toEqual({ id: 3, error: "Wrong password" });
  const request: SignRequest = {
    pdf: contract({ 7: "null", 5: "<< /Fields [6 0 R] >>" }).bytes(),
    identity: { kind: "pkcs12", bytes: p12, password: "secret" },
    field: null,
    appearance: null,
    reason: "",
    location: "",
    certify: null,
    timestampUrl: "",
    validation: false,
    auditPage: false,
    documentName: null,
  };
  expect(await ask({ id: 4, op: "sign", request, relay: null })).toMatchObject({ reply: { ok: true } });

  // Not awaited yet: this signing stays pending until a `locked` message with id 5 arrives, so
  // waiting here would hang.
  const signing = ask({ id: 5, op: "sign", request: { ...request, encrypted: true }, relay: null });
  await expect.poll(() => replies.some((reply) => "lock" in reply)).toBe(true);
  // Nobody waits under id 9, so this answer changes nothing and signing 5 goes on waiting.
  await ask({ id: 9, op: "locked", bytes: p12 });
  await ask({ id: 5, op: "locked", error: "No drawing to lock" });
  expect(await signing).toEqual({ id: 5, reply: { ok: false, error: "No drawing to lock", code: "other" } });
});

let address = "";
const asked: string[] = [];
const server = createServer((request, response) => {
  asked.push(`${request.method} ${request.url}`);
  // Leaves the request open, so only the caller's own limit of 200 ms can end it.
  if (request.url?.includes("silent")) return;
  response.writeHead(request.url?.includes("missing") ? 404 : 200);
  // 20,971,521 is 20 × 1024 × 1024 + 1, one byte over 20 MiB, which the test expects to be
  // refused.
  response.end(request.url?.includes("empty") ? "" : Buffer.alloc(request.url?.includes("long") ? 20_971_521 : 3, 7));
});
beforeAll(async () => {
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  // `close` alone stops new connections but lets open ones be, such as one that got no answer.
  server.closeAllConnections();
  server.close();
});

test("servers are asked directly or through the relay, and not for ever", async () => {
  const body = Uint8Array.of(1);
  const direct = relayRevocationFetch(null);
  expect(await direct({ url: `${address}/crl`, kind: "crl" })).toEqual(new Uint8Array([7, 7, 7]));
  // The spaces must be trimmed, and since the relay has a parameter already, the address is added
  // with "&" and not "?".
  const through = relayRevocationFetch(` ${address}/relay?key=1 `);
  await through({ url: "http://ca.test/ocsp", kind: "ocsp", body });
  expect(asked).toEqual(["GET /crl", "POST /relay?key=1&url=http%3A%2F%2Fca.test%2Focsp"]);
  for (const path of ["missing", "empty", "long"]) {
    expect(await direct({ url: `${address}/${path}`, kind: "crl" }), path).toBeNull();
  }
  expect(await direct({ url: "ldap://ca.test/crl", kind: "crl" })).toBeNull();
  const impatient = relayRevocationFetch(null, 200);
  await expect(impatient({ url: `${address}/silent`, kind: "crl" })).rejects.toThrow();
  const headers = { "Content-Type": "application/timestamp-query" } as const;
  const request = { method: "POST", headers, body } as const;
  await expect(relayFetchTsa(null, 200)(`${address}/silent`, request)).rejects.toThrow();
});

import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { isPublicAddress, signingServers } from "./signingServers";

test.each([
  ["8.8.8.8", true],
  ["2606:4700::1111", true],
  ["::ffff:8.8.8.8", true],
  ["64:ff9b::808:808", true],
  ["10.1.2.3", false],
  ["172.31.0.1", false],
  ["192.168.0.1", false],
  ["100.64.0.1", false],
  ["127.0.0.1", false],
  ["169.254.169.254", false],
  ["0.0.0.0", false],
  ["255.255.255.255", false],
  ["::1", false],
  ["::ffff:10.0.0.1", false],
  ["::7f00:1", false],
  ["64:ff9b::a00:1", false],
  ["fe80::1", false],
  ["fd00::1", false],
  ["2002:a00:1::1", false],
  ["name", false],
])("whether %s is public: %s", (address, isPublic) => {
  expect(isPublicAddress(address)).toBe(isPublic);
});

test("servers inside the network aren't asked, nor are others further than once", async () => {
  const asked: string[] = [];
  const server = createServer((request, response) => {
    asked.push(`${request.method} ${request.headers.host} ${request.url}`);
    // Left without an answer, so that only the time limit can end the request.
    if (request.url === "/silent") return;
    response.writeHead(request.url === "/moved" ? 302 : 200, { Location: "/elsewhere" });
    // One byte more than an answer may have.
    response.end(request.url === "/long" ? Buffer.alloc(20_971_521) : "ok");
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  onTestFinished(() => {
    // The silent request may still hold a connection, and close alone would wait for it.
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  const url = (path: string) => `http://ca.test:${port}${path}`;
  const resolve = async () => ["127.0.0.1"];
  const strict = signingServers({ resolve });
  const ask = { kind: "crl" } as const;
  expect(await strict.revocationFetch({ ...ask, url: url("/crl") })).toBeNull();
  // An address in the URL itself skips the resolver and must be refused all the same.
  expect(await strict.revocationFetch({ ...ask, url: `http://127.0.0.1:${port}/crl` })).toBeNull();
  // One inner address among several is enough for a refusal, even when a public one comes first.
  const mixed = signingServers({ resolve: async () => ["8.8.8.8", "10.0.0.1"] });
  expect(await mixed.revocationFetch({ ...ask, url: url("/crl") })).toBeNull();
  // Has to stand before the lenient servers below, whose requests do arrive.
  expect(asked).toEqual([]);

  const servers = signingServers({ resolve, allowsLocal: true });
  expect(await servers.revocationFetch({ ...ask, url: url("/crl") })).toEqual(new Uint8Array(Buffer.from("ok")));
  for (const path of ["/moved", "/long"]) {
    expect(await servers.revocationFetch({ ...ask, url: url(path) }), path).toBeNull();
  }
  // The connection goes to the looked-up address, but the Host header keeps the name.
  expect(asked[0]).toBe(`GET ca.test:${port} /crl`);
  expect(asked).not.toContain(`GET ca.test:${port} /elsewhere`);
  const headers = { "Content-Type": "application/timestamp-query" } as const;
  const query = { method: "POST", headers, body: Uint8Array.of(1) } as const;
  expect(await servers.fetchTsa(url("/tsa"), query)).toMatchObject({ ok: true, status: 200 });
  // The same silence gives null for a revocation question and an error for a timestamp.
  const impatient = signingServers({ resolve, allowsLocal: true, timeout: 200 });
  expect(await impatient.revocationFetch({ ...ask, url: url("/silent") })).toBeNull();
  await expect(impatient.fetchTsa(url("/silent"), query)).rejects.toThrow();
});

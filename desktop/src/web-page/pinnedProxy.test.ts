import { createServer, type IncomingHttpHeaders, request } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { text } from "node:stream/consumers";
import { expect, onTestFinished, test, vi } from "vitest";
import { startPinnedProxy } from "./pinnedProxy";

async function startSite() {
  const requests: { url?: string; headers: IncomingHttpHeaders; body: string }[] = [];
  const server = createServer(async (message, response) => {
    requests.push({ url: message.url, headers: message.headers, body: await text(message) });
    // A flat list of names and values keeps the two cookies as two header lines. 201 is not the
    // default status, so seeing it at the client shows that the site's own was passed on.
    response.writeHead(201, ["set-cookie", "a=1", "set-cookie", "b=2"]).end("page");
  });
  await new Promise<void>((done) => void server.listen(0, "127.0.0.1", done));
  onTestFinished(() => void server.close());
  return { port: (server.address() as AddressInfo).port, requests };
}

async function startProxy(resolve: (host: string) => Promise<string[]>, limits = {}) {
  const proxy = await startPinnedProxy(resolve, limits);
  onTestFinished(() => proxy.close());
  const ask = (path: string, body = "") =>
    new Promise<{ status?: number; headers: IncomingHttpHeaders; body: string }>((done, fail) => {
      // `length` counts characters, so a body must be ASCII for the header to match the bytes
      // sent.
      const headers = { "proxy-authorization": "secret", "content-length": body.length };
      const options = { port: proxy.port, host: "127.0.0.1", path, method: "POST", headers, agent: false as const };
      const message = request(options, async (answer) =>
        done({ status: answer.statusCode, headers: answer.headers, body: await text(answer) }),
      );
      message.on("error", fail).end(body);
    });
  /** All that comes back to these words. */
  const talk = (words: string) => text(connect({ port: proxy.port, host: "127.0.0.1" }).end(words));
  return { proxy, ask, talk };
}

test("a host is looked up once, and reached at the checked address alone", async () => {
  const site = await startSite();
  // Only the first lookup leads to the site. A second one would give a link-local address, and the
  // second request would end in 403 instead of 201.
  const resolve = vi.fn().mockResolvedValueOnce(["127.0.0.1"]).mockResolvedValue(["169.254.169.254"]);
  const { ask } = await startProxy(resolve);
  // Both spellings normalise to `plans.example` and so must share one pin.
  for (const name of ["plans.example", "PLANS.example."]) {
    const answer = await ask(`http://${name}:${site.port}/a?b=1`, "body");
    expect(answer).toMatchObject({ status: 201, headers: { "set-cookie": ["a=1", "b=2"] }, body: "page" });
  }
  expect(resolve).toHaveBeenCalledTimes(1);
  expect(site.requests[0]).toMatchObject({
    url: "/a?b=1",
    body: "body",
    headers: { host: `plans.example:${site.port}` },
  });
  expect(site.requests[0]!.headers).not.toHaveProperty("proxy-authorization");
  expect((await ask("http://other.example/")).status).toBe(403);
});

test("what is no request to a proxy, or leads nowhere, gets no more than a number", async () => {
  const { ask } = await startProxy(async () => ["127.0.0.1"]);
  const statuses = [
    "/path",
    "https://example.com/",
    "http://169.254.169.254/",
    "http://[fe80::1]/",
    "http://a.example:1/",
  ];
  // `/path` does not parse as a whole URL and https is not the protocol forwarded, hence 400
  // twice. The two link-local literals are refused without the resolver, hence 403. The last host
  // passes the check, but nothing is expected to listen on port 1, hence 502.
  expect(await Promise.all(statuses.map(async (path) => (await ask(path)).status))).toEqual([400, 400, 403, 403, 502]);
});

test("tunnels lead to checked hosts", async () => {
  const site = await startSite();
  const { talk } = await startProxy(async () => ["127.0.0.1"]);
  const open = (target: string) => `CONNECT ${target} HTTP/1.1\r\nhost: x\r\n\r\n`;
  const inside = "GET /inside HTTP/1.1\r\nhost: x\r\nconnection: close\r\n\r\n";
  // The inner request follows the CONNECT at once, so it may reach the proxy together with it and
  // must still be passed to the site once the tunnel is open.
  const answer = await talk(open(`site.example:${site.port}`) + inside);
  expect(answer).toMatch(/^HTTP\/1\.1 200 Connection Established\r\n\r\nHTTP\/1\.1 201 /);
  expect(site.requests[0]!.url).toBe("/inside");
  // 0 and 65536 fit the pattern of up to five digits but fall outside 1 to 65535. A target without
  // a port leaves the digits empty, which count as 0. The last two have a good port and fail on
  // their address.
  for (const target of ["a.example:0", "a.example:65536", "a.example", "169.254.169.254:443", "[fe80::1]:443"]) {
    expect(await talk(open(target))).toBe("HTTP/1.1 403 Forbidden\r\n\r\n");
  }
  expect(await talk(open("a.example:1"))).toBe("HTTP/1.1 502 Bad Gateway\r\n\r\n");
});

test("a page asks for so many hosts and no more", async () => {
  const resolve = vi.fn(async () => ["10.0.0.1"]);
  const { proxy } = await startProxy(resolve, { hosts: 2 });
  // The third name finds two pins taken and gets null without a lookup. The repeated `a` still
  // gets its address, because known pins are looked for before the limit is checked, and a pin is
  // stored before its lookup has finished.
  const found = await Promise.all(["a", "b", "c", "a"].map(proxy.pinned));
  expect(found).toEqual(["10.0.0.1", "10.0.0.1", null, "10.0.0.1"]);
  expect(resolve).toHaveBeenCalledTimes(2);
});

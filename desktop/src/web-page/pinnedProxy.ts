import { createServer, type IncomingMessage, request, type ServerResponse } from "node:http";
import { type AddressInfo, connect, type Server, type Socket } from "node:net";
import type { Duplex } from "node:stream";
import { allowedAddress, normaliseHost, type ResolveHost } from "./webAddress";

const PROXY_LIMITS = {
  /** Different hosts that one page may ask for. */
  hosts: 500,
  /** Connections open at once. */
  connections: 64,
  /** For the host to answer. */
  connectMs: 15_000,
} as const;

const MAX_HEADERS = 200;
const HEADERS_MS = 20_000;

export interface PinnedProxy {
  /** On 127.0.0.1. */
  readonly port: number;
  /** The one address that this host is reached at from now on; null when it is refused. */
  pinned(host: string): Promise<string | null>;
  close(): Promise<void>;
}

/**
 * Starts a proxy that looks up each host once, checks all its addresses, and connects to the checked one alone. A host
 * whose name changes its answer meanwhile gains nothing.
 */
export async function startPinnedProxy(
  resolve: ResolveHost,
  limits: { hosts?: number; connections?: number } = {},
): Promise<PinnedProxy> {
  const { hosts, connections } = { ...PROXY_LIMITS, ...limits };
  const pins = new Map<string, Promise<string | null>>();
  const sockets = new Set<Duplex>();

  async function pinned(host: string): Promise<string | null> {
    const name = normaliseHost(host);
    const known = pins.get(name);
    if (known) return known;
    if (pins.size >= hosts) return null;
    const checking = allowedAddress(name, resolve);
    pins.set(name, checking);
    return checking;
  }
  function track(socket: Duplex): void {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
    socket.on("error", () => socket.destroy());
  }

  const server = createServer({ headersTimeout: HEADERS_MS, connectionsCheckingInterval: 5000 });
  server.maxHeadersCount = MAX_HEADERS;
  server.maxConnections = connections;
  server.on("connection", track);
  server.on("request", (client, response) => {
    forward(client, response, pinned).catch(() => response.destroy());
  });
  server.on("connect", ({ url = "" }, client, first) => {
    tunnel(url, { client, first, pinned, track }).catch(() => client.destroy());
  });
  await listen(server);
  return {
    port: (server.address() as AddressInfo).port,
    pinned,
    close: () =>
      new Promise((done) => {
        server.close(() => done());
        for (const socket of sockets) socket.destroy();
      }),
  };
}

type Pin = PinnedProxy["pinned"];

function listen(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(0, "127.0.0.1", resolve);
  });
}

/** Passes a plain request on. The host gets neither the window's word to the proxy nor a request for another host. */
async function forward(client: IncomingMessage, response: ServerResponse, pinned: Pin): Promise<void> {
  const answer = (status: number) => void response.writeHead(status).end();
  const url = URL.canParse(client.url ?? "") ? new URL(client.url!) : null;
  if (url?.protocol !== "http:") return answer(400);
  const address = await pinned(url.hostname);
  if (!address) return answer(403);
  const { "proxy-connection": _, "proxy-authorization": __, ...headers } = client.headers;
  const upstream = request({
    host: address,
    port: url.port || 80,
    method: client.method,
    path: url.href.slice(url.origin.length),
    headers: { ...headers, host: url.host },
    agent: false,
    timeout: PROXY_LIMITS.connectMs,
  });
  upstream.on("timeout", () => upstream.destroy(new Error("timeout")));
  upstream.on("error", () => {
    if (response.headersSent)
      response.destroy(); // half an answer must not pass for a whole one
    else answer(502);
  });
  upstream.on("response", (found) => {
    found.on("error", () => response.destroy());
    try {
      response.writeHead(found.statusCode ?? 502, found.statusMessage, found.rawHeaders);
      found.pipe(response);
    } catch {
      response.destroy(); // no answer that HTTP allows
    }
  });
  response.on("close", () => upstream.destroy());
  client.pipe(upstream);
}

interface Tunnel {
  client: Duplex;
  /** What the client sent right behind its request. */
  first: Buffer;
  pinned: Pin;
  track: (socket: Duplex) => void;
}

/** Joins the client with a host, for what only the two can read. */
async function tunnel(target: string, { client, first, pinned, track }: Tunnel): Promise<void> {
  const [, host = "", digits = ""] = /^(\[[^\]]+\]|[^:[\]]+):(\d{1,5})$/.exec(target) ?? [];
  const port = Number(digits);
  const address = port >= 1 && port <= 65_535 ? await pinned(host) : null;
  if (!address) return void client.end("HTTP/1.1 403 Forbidden\r\n\r\n");
  const upstream: Socket = connect({ host: address, port });
  track(upstream);
  client.on("close", () => upstream.destroy());
  upstream.on("close", () => client.destroy());
  upstream.setTimeout(PROXY_LIMITS.connectMs, () => upstream.destroy());
  let isOpen = false;
  upstream.on("error", () => {
    if (!isOpen && client.writable) client.write("HTTP/1.1 502 Bad Gateway\r\n\r\n");
  });
  upstream.once("connect", () => {
    isOpen = true;
    upstream.setTimeout(0);
    client.write("HTTP/1.1 200 Connection Established\r\n\r\n");
    if (first.length > 0) upstream.write(first);
    client.pipe(upstream).pipe(client);
  });
}

import { createHash } from "node:crypto";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import type { TestSessionServer } from "./TestSessionServer";

/** For tests and for trying things by hand: puts the server on a port of this machine. */
export async function serveOverHttp(
  sessions: TestSessionServer,
  port = 0,
): Promise<{ readonly address: string; close(): void }> {
  const answerTo = (request: Request) => sessions.answer(request).catch(() => null);
  const http = createServer(async (incoming, outgoing) => {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk);
    const isAsking = incoming.method === "OPTIONS"; // a browser, whether the page may
    const answer = isAsking ? new Response() : await answerTo(requestOf(incoming, Buffer.concat(chunks)));
    if (!answer) return incoming.socket.destroy(); // the server breaks off
    outgoing.writeHead(answer.status, {
      ...Object.fromEntries(answer.headers),
      "Access-Control-Allow-Origin": "*",
      "Access-Control-Allow-Headers": "authorization, content-type, x-quorvel-user, x-quorvel-sender-key",
      "Access-Control-Allow-Methods": "GET, POST, PUT, DELETE",
    });
    outgoing.end(new Uint8Array(await answer.arrayBuffer()));
  });
  http.on("upgrade", (incoming: IncomingMessage, socket: Duplex) => openSocket(sessions, incoming, socket));
  await new Promise<void>((done) => http.listen(port, "127.0.0.1", done));
  const address = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  const close = () => {
    http.close();
    http.closeAllConnections();
  };
  return { address, close };
}

function requestOf({ url, method, headers }: IncomingMessage, body: Buffer): Request {
  const given = Object.entries(headers).map(([name, value]): [string, string] => [name, String(value)]);
  const sent = body.length > 0 ? { body: new Uint8Array(body) } : {};
  return new Request(`http://${headers.host}${url}`, { method, headers: new Headers(given), ...sent });
}

/** What every server adds to the key of a client that opens a socket (RFC 6455). */
const SOCKET_KEY = "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

function openSocket(sessions: TestSessionServer, { url, headers }: IncomingMessage, socket: Duplex): void {
  const accept = createHash("sha1")
    .update(headers["sec-websocket-key"] + SOCKET_KEY)
    .digest("base64");
  const lines = ["HTTP/1.1 101 Switching Protocols", "Upgrade: websocket", "Connection: Upgrade"];
  socket.write(`${[...lines, `Sec-WebSocket-Accept: ${accept}`].join("\r\n")}\r\n\r\n`);
  const send = (text: string) => void socket.write(textFrame(text));
  const line = sessions.connect(`http://${headers.host}${url}`, send, () => void socket.end());
  let received = Buffer.alloc(0);
  let parts: Buffer[] = [];
  socket.on("data", (data: Buffer) => {
    received = Buffer.concat([received, data]);
    for (let frame = readFrame(received); frame; frame = readFrame(received)) {
      received = received.subarray(frame.end);
      if (!frame.data) {
        socket.end();
        continue;
      }
      parts.push(frame.data);
      if (!frame.isLast) continue;
      const text = Buffer.concat(parts).toString();
      parts = [];
      line.receive(text);
    }
  });
  socket.on("end", () => socket.end()); // a page that crashed says nothing more
  socket.on("close", line.close);
  socket.on("error", line.close);
}

/** Shorter texts have their length in the frame's second byte; these numbers there announce 2 or 8 bytes of it. */
const [TWO_BYTES, EIGHT_BYTES] = [126, 127];

function textFrame(text: string): Buffer {
  const bytes = Buffer.from(text);
  const { length } = bytes;
  if (length < TWO_BYTES) return Buffer.concat([Buffer.from([0x81, length]), bytes]);
  const isLong = length > 0xffff; // browsers refuse more bytes of length than are needed
  const told = Buffer.alloc(isLong ? 8 : 2);
  if (isLong) told.writeBigUInt64BE(BigInt(length));
  else told.writeUInt16BE(length);
  return Buffer.concat([Buffer.from([0x81, isLong ? EIGHT_BYTES : TWO_BYTES]), told, bytes]);
}

interface Frame {
  /** A text or a part of one; null for the frame that closes the socket. */
  readonly data: Buffer | null;
  /** Browsers send a long text in several frames. */
  readonly isLast: boolean;
  readonly end: number;
}

/** The first frame, once it is there as a whole. Clients mask theirs. */
function readFrame(received: Buffer): Frame | null {
  const told = (received[1] ?? 0) & 127;
  const maskAt = told === EIGHT_BYTES ? 10 : told === TWO_BYTES ? 4 : 2;
  const start = maskAt + 4;
  if (received.length < start) return null;
  const length =
    told === EIGHT_BYTES ? Number(received.readBigUInt64BE(2)) : told === TWO_BYTES ? received.readUInt16BE(2) : told;
  const end = start + length;
  if (received.length < end) return null;
  const isLast = received[0]! >= 0x80;
  const kind = received[0]! & 15;
  if (kind > 1) return { data: null, isLast, end };
  const mask = received.subarray(maskAt, start);
  return {
    data: Buffer.from(received.subarray(start, end).map((byte, index) => byte ^ mask[index % 4]!)),
    isLast,
    end,
  };
}

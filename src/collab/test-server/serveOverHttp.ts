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
  const http = createServer(async (incoming, outgoing) => {
    const chunks: Buffer[] = [];
    for await (const chunk of incoming) chunks.push(chunk);
    const isAsking = incoming.method === "OPTIONS"; // a browser, whether the page may
    const answer = isAsking ? new Response() : await sessions.answer(requestOf(incoming, Buffer.concat(chunks)));
    outgoing.writeHead(answer.status, {
      ...Object.fromEntries(answer.headers),
      "Access-Control-Allow-Origin": "*",
      "Access-Control-Allow-Headers": "authorization, content-type, x-quorvel-user, x-quorvel-sender-key",
      "Access-Control-Allow-Methods": "GET, POST, PUT",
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
  const line = sessions.connect(`http://${headers.host}${url}`, (text) => socket.write(textFrame(text)));
  socket.on("data", (data: Buffer) => {
    const text = readFrame(data);
    if (text === null) socket.end();
    else line.receive(text);
  });
  socket.on("close", line.close);
  socket.on("error", line.close);
}

function textFrame(text: string): Buffer {
  const bytes = Buffer.from(text);
  const head = bytes.length < 126 ? Buffer.from([0x81, bytes.length]) : Buffer.from([0x81, 126, 0, 0]);
  if (bytes.length >= 126) head.writeUInt16BE(bytes.length, 2); // nothing here is longer than 64 KB
  return Buffer.concat([head, bytes]);
}

/** A short masked text, as clients here send it; null for the frame that closes the socket. */
function readFrame(frame: Buffer): string | null {
  if ((frame[0]! & 15) !== 1) return null;
  const length = frame[1]! & 127;
  const [mask, masked] = [frame.subarray(2, 6), frame.subarray(6, 6 + length)];
  return Buffer.from(masked.map((byte, index) => byte ^ mask[index % 4]!)).toString();
}

import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage, Server, ServerResponse } from "node:http";
import type { Socket } from "node:net";
import { messageOf } from "@quorvel/core/messageOf";
import type { MessageSender, PageResponse } from "../desktopHost";
import {
  APP_ORIGIN,
  DOCUMENT_HEADER,
  HOST_PATHS,
  KEY_HEADER,
  MESSAGE_HEADER,
  RECEIVED_HEADER,
  SERVED_HOST,
  SERVED_ORIGIN,
  START_PAGE,
} from "./addresses";
import { DocumentLink } from "./documentLink";
import { decode } from "./encoding";
import { type MessageRouter, type PageMessage, parsePageMessage } from "./pageMessages";

/** The browser gives up connections that it opened ahead and didn't use before this is over. */
const PATIENCE_MS = 90_000;
const MOST_STRANGERS = 100;

/**
 * Connections from which no key has come yet. Any program of this computer can open them, but only so many, so that
 * there are always some left for the window.
 */
class Strangers {
  readonly #timers = new Map<Socket, NodeJS.Timeout>();

  /** Takes note of a new connection; the oldest stranger makes way. */
  greet(socket: Socket): void {
    const [oldest] = this.#timers.keys();
    if (oldest && this.#timers.size >= MOST_STRANGERS) this.#turnAway(oldest);
    this.#timers.set(socket, setTimeout(() => this.#turnAway(socket), PATIENCE_MS).unref());
    socket.once("close", () => this.trust(socket));
  }

  /** The connection has shown its key, or is gone. */
  trust(socket: Socket): void {
    clearTimeout(this.#timers.get(socket));
    this.#timers.delete(socket);
  }

  #turnAway(socket: Socket): void {
    this.trust(socket);
    socket.destroy();
  }
}

/** The largest message taken from the page: two of the largest drawings that are saved whole, and their record. */
const MAX_MESSAGE_BYTES = 2 * 1024 ** 3 + 1024 ** 2;

const COOKIE = "quorvel-key";

export interface PageServerOptions {
  /** Listens already. */
  server: Server;
  router: MessageRouter;
  /** Who the window's main frame is right now; null while there is no window. */
  sender: () => MessageSender | null;
  onNewDocument: () => void;
}

/**
 * Serves the page's files and carries its messages on a port of this computer. Only the window gets an answer: each
 * request must name our host, which no foreign page can, and all but the first carry this run's keys, which no other
 * program has.
 */
export class PageServer {
  /** Goes into the window's cookie, which scripts can't read. */
  readonly cookieKey = randomBytes(32).toString("base64url");
  /** Goes to the bridge script, so that frames inside the page can send nothing. */
  readonly messageKey = randomBytes(32).toString("base64url");
  readonly link: DocumentLink;
  readonly #server: Server;
  readonly #options: PageServerOptions;
  readonly #strangers = new Strangers();
  #answerPage: (url: string) => Promise<PageResponse> = async () => NOT_FOUND;
  #tellFirstPage: (url: string) => void = () => {};
  /** The window's first request waits for this address until the window is ready for its page. */
  readonly #firstPage = new Promise<string>((resolve) => {
    this.#tellFirstPage = resolve;
  });

  constructor(options: PageServerOptions) {
    this.#options = options;
    this.#server = options.server;
    this.#server.on("request", (request, response) => this.#serve(request, response));
    this.link = new DocumentLink(options.onNewDocument);
    // The browser keeps connections for later; closing them from here would lose a message that is under way.
    this.#server.keepAliveTimeout = 0;
    this.#server.requestTimeout = 0;
    this.#server.on("connection", (socket) => this.#strangers.greet(socket));
  }

  get cookie(): { name: string; value: string } {
    return { name: COOKIE, value: this.cookieKey };
  }

  close(): void {
    this.link.close();
    this.#server.close();
    this.#server.closeAllConnections();
  }

  servePage(answer: (url: string) => Promise<PageResponse>): void {
    this.#answerPage = answer;
  }

  /** Lets the window go on to its first page. */
  showFirstPage(url: string): void {
    this.#tellFirstPage(url);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      respond(response, await this.#route(request, response));
    } catch (error) {
      console.error("The page's request failed:", error);
      if (response.headersSent) response.destroy();
      else respond(response, { status: 500, headers: {}, body: "" });
    }
  }

  /** The answer to a request; null when it is answered bit by bit. */
  async #route(request: IncomingMessage, response: ServerResponse): Promise<PageResponse | null> {
    const path = request.url ?? "/";
    if (request.headers.host !== SERVED_HOST) return REFUSED;
    const mayTalk = path.startsWith("/.host/") && sameKey(request.headers[KEY_HEADER], this.messageKey);
    if (!sameKey(readCookie(request), this.cookieKey)) {
      if (path === START_PAGE && !this.link.isUsed) return this.#answerFirst();
      if (!mayTalk) return REFUSED;
      // The browser's network process has failed: the one that took its place knows no cookies.
      response.setHeader("set-cookie", `${COOKIE}=${this.cookieKey}; Path=/; HttpOnly; SameSite=Strict`);
    }
    this.#strangers.trust(request.socket);
    // What a page puts between itself and the host would still be there at the next start.
    if (request.headers["service-worker"]) return REFUSED;
    if (!path.startsWith("/.host/")) return this.#answerPage(APP_ORIGIN + path);

    const document = request.headers[DOCUMENT_HEADER];
    if (!mayTalk || typeof document !== "string" || !this.link.admits(document)) return REFUSED;
    this.link.confirm(Number(request.headers[RECEIVED_HEADER]));
    if (path === HOST_PATHS.stream) {
      this.link.listen(response);
      return null;
    }
    const message = parsePageMessage(decode(await readBody(request)));
    const isNew = path === HOST_PATHS.wait || this.link.takes(document, Number(request.headers[MESSAGE_HEADER]));
    return isNew ? this.#take(path, message, document) : TAKEN;
  }

  /** The window is given its key while it waits here. Nothing in the page's own file is secret. */
  async #answerFirst(): Promise<PageResponse> {
    const url = await this.#firstPage;
    if (url === SERVED_ORIGIN + START_PAGE) return this.#answerPage(APP_ORIGIN + START_PAGE);
    return { status: 302, headers: { location: url }, body: "" };
  }

  #take(path: string, message: PageMessage | null, document: string): PageResponse {
    const { router, sender: currentSender } = this.#options;
    const sender = currentSender();
    if (!message || !sender) return REFUSED;
    if (path === HOST_PATHS.wait) {
      return { status: 200, headers: {}, body: JSON.stringify({ reply: router.answerSync(sender, message) }) };
    }
    if (message.id === undefined) router.deliver(sender, message);
    else this.#reply(document, message.id, router.answer(sender, message));
    return TAKEN;
  }

  async #reply(document: string, id: number, answer: Promise<unknown>): Promise<void> {
    try {
      this.link.reply(document, { id, reply: await answer });
    } catch (error) {
      this.link.reply(document, { id, error: messageOf(error) });
    }
  }
}

const TAKEN: PageResponse = { status: 204, headers: {}, body: "" };
const REFUSED: PageResponse = { status: 403, headers: {}, body: "" };
const NOT_FOUND: PageResponse = { status: 404, headers: {}, body: "Not found" };

function respond(response: ServerResponse, answer: PageResponse | null): void {
  if (!answer) return;
  const length = Buffer.byteLength(answer.body);
  response.writeHead(answer.status, {
    ...answer.headers,
    ...(answer.status === 204 ? {} : { "content-length": length }),
  });
  response.end(answer.body);
}

function readCookie(request: IncomingMessage): string | undefined {
  const cookies = (request.headers.cookie ?? "").split("; ");
  return cookies.find((cookie) => cookie.startsWith(`${COOKIE}=`))?.slice(COOKIE.length + 1);
}

function sameKey(given: string | string[] | undefined, key: string): boolean {
  if (typeof given !== "string" || given.length !== key.length) return false;
  const [one, other] = [Buffer.from(given), Buffer.from(key)];
  return one.length === other.length && timingSafeEqual(one, other);
}

async function readBody(request: IncomingMessage): Promise<Uint8Array> {
  const length = Number(request.headers["content-length"]);
  if (!(length <= MAX_MESSAGE_BYTES)) throw new Error("a message is too long");
  const body = new Uint8Array(length);
  let filled = 0;
  for await (const chunk of request as AsyncIterable<Uint8Array>) {
    body.set(chunk, filled);
    filled += chunk.length;
  }
  if (filled < length) throw new Error("a message broke off");
  return body;
}

import { wait } from "@quorvel/core/events/wait";
import { socketAddress } from "../../server-sign-in/signIns";
import { readServerMessage } from "../protocol/readMessage";
import type { ClientMessage, ServerMessage } from "../protocol/sessionMessages";

/** In milliseconds: the pause before the first, second, third and every later attempt since the last connection. */
const PAUSES = [1000, 2000, 5000, 10_000] as const;
/** While the browser says that there is no network, which isn't always right. */
const OFFLINE_PAUSE = 20_000;
/** A connection can be gone without a word, as when the lid was closed or a router forgot it. Looked for this often. */
const LOOK_MS = 10_000;
/** The longest that a page in the background is kept from looking. Whoever didn't for longer has slept. */
const SLEPT_MS = 150_000;
/** A server answers every change, and sooner than this. */
const SILENT_MS = 30_000;

export interface ConnectionListener {
  opened(): void;
  /** Does ahead what takes long with these messages. */
  prepare?(messages: readonly ServerMessage[]): Promise<void>;
  /** Thousands can come at once. */
  heard(messages: readonly ServerMessage[]): void;
  /** There is no connection any more, or not yet. */
  lost(): void;
}

/** Keeps a connection to a session server up, until it is stopped. */
export class SessionConnection {
  #socket: WebSocket | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #attempts = 0;
  #isStopped = false;
  #looks: ReturnType<typeof setInterval> | undefined;
  #lookedAt = 0;
  /** The names of the changes that the server has yet to answer. */
  readonly #unanswered = new Set<string>();
  /** When the server last said anything, or more of a change went out. */
  #heardAt = 0;
  #unsentBytes = 0;
  readonly #heard: ServerMessage[] = [];
  #isTelling = false;

  constructor(
    private readonly server: string,
    private readonly listener: ConnectionListener,
  ) {}

  get isOpen(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  start(): void {
    globalThis.addEventListener?.("online", this.#online);
    globalThis.addEventListener?.("offline", this.#offline);
    this.#lookedAt = Date.now();
    this.#looks = setInterval(this.#look, LOOK_MS);
    this.#connect();
  }

  stop(): void {
    this.#isStopped = true;
    globalThis.removeEventListener?.("online", this.#online);
    globalThis.removeEventListener?.("offline", this.#offline);
    clearTimeout(this.#timer);
    clearInterval(this.#looks);
    this.#drop();
  }

  /** False when there is no connection: then the message goes nowhere. */
  send(message: ClientMessage): boolean {
    if (!this.isOpen) return false;
    this.#socket?.send(JSON.stringify(message));
    if (message.t === "op") {
      if (this.#unanswered.size === 0) this.#heardAt = Date.now();
      this.#unanswered.add(message.rid);
    }
    return true;
  }

  readonly #look = (): void => {
    const now = Date.now();
    const hasSlept = now - this.#lookedAt > SLEPT_MS;
    this.#lookedAt = now;
    if (!this.#socket) return;
    const { bufferedAmount } = this.#socket;
    if (bufferedAmount !== this.#unsentBytes) this.#heardAt = now; // a slow line
    this.#unsentBytes = bufferedAmount;
    const isSilent = this.#unanswered.size > 0 && now - this.#heardAt > SILENT_MS;
    if (!hasSlept && !isSilent) return;
    this.#drop();
    this.#connectIn(0);
  };

  readonly #online = (): void => {
    if (this.#socket) return;
    this.#attempts = 0;
    this.#connect();
  };

  readonly #offline = (): void => {
    this.#drop();
    this.#connect();
  };

  #connect(): void {
    clearTimeout(this.#timer);
    if (this.#isStopped) return;
    if (globalThis.navigator?.onLine === false) {
      this.#connectIn(OFFLINE_PAUSE);
      return;
    }
    let socket: WebSocket;
    try {
      socket = new WebSocket(socketAddress(this.server));
    } catch {
      this.listener.lost(); // an address that no socket can have: trying again wouldn't help
      return;
    }
    this.#socket = socket;
    socket.onopen = () => {
      if (this.#socket !== socket) return;
      this.#attempts = 0;
      this.listener.opened();
    };
    socket.onmessage = ({ data }) => {
      if (this.#socket !== socket) return;
      this.#heardAt = Date.now();
      const message = readServerMessage(data);
      if (!message) return;
      if (message.t === "welcome") this.#unanswered.clear(); // they are sent again
      if (message.t === "ack" || message.t === "refused") this.#unanswered.delete(message.rid);
      this.#heard.push(message);
      if (!this.#isTelling) void this.#tell();
    };
    socket.onclose = () => {
      if (this.#socket !== socket) return;
      this.#drop();
      this.#connectIn(PAUSES[Math.min(this.#attempts++, PAUSES.length - 1)]!);
    };
  }

  /** After each time the page has as long for other things, and more messages gather. */
  async #tell(): Promise<void> {
    this.#isTelling = true;
    while (this.#heard.length > 0) {
      const start = performance.now();
      const messages = [...this.#heard];
      await (this.listener.prepare?.(messages) ?? Promise.resolve())
        .finally(() => this.#tellHeard(messages.length))
        .catch((error) => console.error("What the session server told could not be taken in:", error));
      await wait(performance.now() - start);
    }
    this.#isTelling = false;
  }

  #tellHeard(count = this.#heard.length): void {
    const messages = this.#heard.splice(0, count);
    if (messages.length > 0) this.listener.heard(messages);
  }

  #connectIn(milliseconds: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#connect(), milliseconds);
    this.listener.lost();
  }

  /** What the old socket still tells is no news. */
  #drop(): void {
    this.#tellHeard();
    const socket = this.#socket;
    this.#socket = null;
    this.#unanswered.clear();
    socket?.close();
  }
}

import { socketAddress } from "../../server-sign-in";
import { type ClientMessage, readServerMessage, type ServerMessage } from "../protocol";

/** In milliseconds: the pause before the first, second, third and every later attempt since the last connection. */
const PAUSES = [1000, 2000, 5000, 10_000] as const;
/** While the browser says that there is no network, which isn't always right. */
const OFFLINE_PAUSE = 20_000;

export interface ConnectionListener {
  opened(): void;
  heard(message: ServerMessage): void;
  /** There is no connection any more, or not yet. */
  lost(): void;
}

/** Keeps a connection to a session server up, until it is stopped. */
export class SessionConnection {
  #socket: WebSocket | null = null;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #attempts = 0;
  #isStopped = false;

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
    this.#connect();
  }

  stop(): void {
    this.#isStopped = true;
    globalThis.removeEventListener?.("online", this.#online);
    globalThis.removeEventListener?.("offline", this.#offline);
    clearTimeout(this.#timer);
    this.#drop();
  }

  /** False when there is no connection: then the message goes nowhere. */
  send(message: ClientMessage): boolean {
    if (!this.isOpen) return false;
    this.#socket?.send(JSON.stringify(message));
    return true;
  }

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
      const message = this.#socket === socket ? readServerMessage(data) : null;
      if (message) this.listener.heard(message);
    };
    socket.onclose = () => {
      if (this.#socket !== socket) return;
      this.#socket = null;
      this.#connectIn(PAUSES[Math.min(this.#attempts++, PAUSES.length - 1)]!);
    };
  }

  #connectIn(milliseconds: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#connect(), milliseconds);
    this.listener.lost();
  }

  /** What the old socket still tells is no news. */
  #drop(): void {
    const socket = this.#socket;
    this.#socket = null;
    socket?.close();
  }
}

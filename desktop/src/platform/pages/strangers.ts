import type { Socket } from "node:net";

/** The browser gives up connections that it opened ahead and didn't use before this is over. */
const PATIENCE_MS = 90_000;
const MOST_STRANGERS = 100;

/**
 * Connections from which no key has come yet. Any program of this computer can open them, but only so many, so that
 * there are always some left for the window.
 */
export class Strangers {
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

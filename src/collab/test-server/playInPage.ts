import { vi } from "vitest";
import type { TestSessionServer } from "./TestSessionServer";

/** For tests: the addresses under `address` reach the server, without a network. `vi.unstubAllGlobals` ends it. */
export function playInPage(server: TestSessionServer, address: string): void {
  const reach = globalThis.fetch;
  vi.stubGlobal("fetch", async (input: RequestInfo | URL, init?: RequestInit) => {
    const isServers = String(input).startsWith(address);
    return isServers ? server.answer(new Request(input, init)) : reach(input, init);
  });

  class PlayedSocket {
    static readonly OPEN = 1;
    readyState = 0;
    onopen: (() => void) | null = null;
    onmessage: ((event: { readonly data: string }) => void) | null = null;
    onclose: (() => void) | null = null;
    #line: ReturnType<TestSessionServer["connect"]> | null = null;

    constructor(readonly url: string) {
      queueMicrotask(() => {
        if (this.readyState !== 0) return;
        this.readyState = 1;
        // Comes before `connect`, so what this handler sends still goes to `#waiting` and is
        // received first below.
        this.onopen?.();
        const hear = (data: string) => this.#later(() => this.onmessage?.({ data }));
        this.#line = server.connect(url, hear, () => this.close());
        for (const text of this.#waiting) this.#line.receive(text);
      });
    }

    readonly #waiting: string[] = [];

    send(text: string): void {
      if (this.#line) this.#later(() => this.#line?.receive(text));
      else this.#waiting.push(text);
    }

    /** Both sides go on before a message arrives, and what is on its way when the connection ends never does. */
    #later(arrive: () => void): void {
      const { delay } = server.live;
      const end = () => {
        if (this.readyState === 1) arrive();
      };
      if (delay > 0) setTimeout(end, delay);
      else queueMicrotask(end);
    }

    close(): void {
      if (this.readyState === 3) return;
      // Set before the line closes, so that a second call, from either side, ends at the check
      // above.
      this.readyState = 3;
      this.#line?.close();
      this.onclose?.();
    }
  }
  vi.stubGlobal("WebSocket", PlayedSocket);
}

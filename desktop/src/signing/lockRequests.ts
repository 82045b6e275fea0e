import type { PageLink } from "../bridge/pageLink";

const LOCK_FAILED = "The encrypted drawing could not be prepared for signing";
const TIME_LIMIT_MS = 60_000;
/** How much longer an encrypted file may be than its plain copy. */
const MAX_GROWTH = 64 * 2 ** 20;
const MAX_ERROR = 300;

interface LockWait {
  readonly resolve: (bytes: Uint8Array) => void;
  readonly reject: (error: Error) => void;
  readonly maxBytes: number;
}

/** Has the page encrypt signed files: the key of an encrypted drawing never comes here. */
export class LockRequests {
  /** By the id that the page gave the signing. */
  readonly #waits = new Map<string, LockWait>();

  constructor(
    private readonly page: Pick<PageLink, "on" | "send">,
    private readonly timeLimit = TIME_LIMIT_MS,
  ) {
    page.on("desktop:lock-reply", (callId, bytes, error) => this.#answer(callId, bytes, error));
  }

  async ask(callId: string, unsigned: Uint8Array): Promise<Uint8Array> {
    if (this.#waits.has(callId)) throw new Error(LOCK_FAILED);
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise((resolve, reject) => {
        timer = setTimeout(() => reject(new Error(LOCK_FAILED)), this.timeLimit);
        this.#waits.set(callId, { resolve, reject, maxBytes: unsigned.length + MAX_GROWTH });
        this.page.send("desktop:lock-request", callId, unsigned);
      });
    } finally {
      clearTimeout(timer);
      this.#waits.delete(callId);
    }
  }

  #answer(callId: unknown, bytes: unknown, error: unknown): void {
    const wait = this.#waits.get(callId as string);
    if (!wait) return;
    const isFile = bytes instanceof Uint8Array;
    if (isFile && bytes.length <= wait.maxBytes) {
      wait.resolve(bytes);
      return;
    }
    const isSentence = !isFile && typeof error === "string" && error.length < MAX_ERROR;
    wait.reject(new Error((isSentence && error) || LOCK_FAILED));
  }
}

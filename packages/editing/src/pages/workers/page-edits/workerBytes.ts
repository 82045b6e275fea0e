import { WorkQueue } from "@quorvel/core/events/workQueue";
import type { PageEditsRequest, ReleaseMessage } from "./pageEditsMessages";

/** Keeps the one file that was sent last, so that a big one crosses to the worker once. */
export class WorkerBytesHolder {
  #held: { readonly number: number; readonly bytes: Uint8Array } | null = null;

  release({ release }: ReleaseMessage): void {
    if (this.#held?.number === release) this.#held = null;
  }

  /** The file that a request is about; null when it is no longer here. */
  take(request: PageEditsRequest): Uint8Array | null {
    if ("ref" in request) return this.#held?.number === request.ref ? this.#held.bytes : null;
    const { bytes, hold } = request;
    if (hold !== undefined) this.#held = { number: hold, bytes };
    return bytes;
  }
}

/** Files that are longer, in bytes, are worked on one at a time: each takes several times its size in memory. */
export const BIG_FILE_BYTES = 128 * 1024 * 1024;

export class BigJobQueue {
  readonly #big = new WorkQueue();

  run<Result>(size: number, task: () => Promise<Result>): Promise<Result> {
    return size <= BIG_FILE_BYTES ? task() : this.#big.run(task);
  }
}

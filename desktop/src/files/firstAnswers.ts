import { readFile, stat } from "node:fs/promises";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { Worker } from "node:worker_threads";

/** Larger files are read part by part. */
const MAX_FILE_BYTES = 16 * 2 ** 20;
/** With fewer the browser would start later for it. */
const LEAST_PROCESSORS = 4;
const MEMORY = { maxOldGenerationSizeMb: 256, maxYoungGenerationSizeMb: 64 };

interface Prepared {
  readonly path: string;
  readonly bytes: Buffer;
  readonly thread: Worker;
  answers?: Uint8Array;
}

/**
 * This process has nothing to do while the browser starts. Until the page asks for its first drawing, a thread asks the
 * renderer what the page would have to ask a worker of its own for before it can show the first sheet. The page does all of
 * that itself when the thread doesn't get done, or fails.
 */
export class FirstAnswers {
  readonly #script: string;
  #prepared: Prepared | null = null;

  /** `resources` is the folder of the program's own files. */
  constructor(resources: string) {
    this.#script = join(resources, "sheetThread.cjs");
  }

  /** Settles when there are answers, or won't be any. */
  async prepare(path: string): Promise<void> {
    if (availableParallelism() < LEAST_PROCESSORS || (await stat(path)).size > MAX_FILE_BYTES) return;
    const bytes = await readFile(path);
    const thread = new Worker(this.#script, { workerData: bytes, resourceLimits: MEMORY, env: {} });
    const prepared: Prepared = { path, bytes, thread };
    this.#prepared = prepared;
    thread.unref();
    await new Promise<void>((resolve) => {
      thread.once("message", (answers: Uint8Array) => {
        prepared.answers = answers;
        resolve();
      });
      thread.once("error", () => resolve());
      thread.once("exit", () => resolve());
    });
  }

  /** What there is for a file that goes to the page now. */
  take(path: string, bytes: Uint8Array): Uint8Array | undefined {
    const prepared = this.#prepared;
    this.#prepared = null;
    void prepared?.thread.terminate();
    return prepared?.path === path && prepared.bytes.equals(bytes) ? prepared.answers : undefined;
  }
}

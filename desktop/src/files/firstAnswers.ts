import { type ChildProcess, spawn } from "node:child_process";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { readPdf, statPdf } from "./access/readPdf";

/** Larger files are read part by part. */
const MAX_FILE_BYTES = 16 * 2 ** 20;
/** With fewer the browser would start later for it. */
const LEAST_PROCESSORS = 4;
/** The page may never ask, and a file may keep its reader busy for ever. */
const MOST_MS = 10_000;
const MOST_MEMORY = "--max-old-space-size=256";

interface Prepared {
  readonly path: string;
  readonly bytes: Uint8Array;
  readonly reader: ChildProcess;
  answers?: Uint8Array;
}

/**
 * This process has nothing to do while the browser starts. Until the page asks for its first drawing, another one asks the
 * renderer what the page would have to ask a worker of its own for before it can show the first sheet. The page does all of
 * that itself when it doesn't get done, or fails. In a thread of this process, a file that takes all memory would end the
 * application.
 */
export class FirstAnswers {
  readonly #script: string;
  #prepared: Prepared | null = null;
  /** Whether the page has its first drawing: then nobody needs answers any more. */
  #isOver = false;

  /** `resources` is the folder of the program's own files. */
  constructor(resources: string) {
    this.#script = join(resources, "sheetReader.cjs");
  }

  /** Settles when there are answers, or won't be any. */
  async prepare(path: string): Promise<void> {
    if (availableParallelism() < LEAST_PROCESSORS || (await statPdf(path)) > MAX_FILE_BYTES) return;
    const bytes = await readPdf(path);
    if (this.#isOver) return;
    const reader = startReader(this.#script);
    const prepared: Prepared = { path, bytes, reader };
    this.#prepared = prepared;
    await new Promise<void>((resolve) => {
      reader.once("message", (answers) => {
        prepared.answers = answers as Uint8Array;
        resolve();
      });
      reader.on("error", () => resolve());
      reader.once("exit", () => resolve());
      reader.send(bytes, () => {}); // a reader that has ended already is heard of above
    });
  }

  /** What there is for a file that goes to the page now. */
  take(path: string, bytes: Uint8Array): Uint8Array | undefined {
    const prepared = this.#prepared;
    this.#prepared = null;
    this.#isOver = true;
    prepared?.reader.kill();
    return prepared?.path === path && Buffer.compare(prepared.bytes, bytes) === 0 ? prepared.answers : undefined;
  }
}

/** It ends with this process. */
function startReader(script: string): ChildProcess {
  const reader = spawn(process.execPath, [MOST_MEMORY, script], {
    env: { SystemRoot: process.env.SystemRoot }, // Windows starts nothing without it
    serialization: "advanced",
    stdio: ["ignore", "ignore", "ignore", "ipc"],
    timeout: MOST_MS,
    windowsHide: true,
  });
  const end = () => void reader.kill();
  process.once("exit", end);
  reader.once("exit", () => process.off("exit", end));
  return reader;
}

import { createPageEditsWorker } from "@quorvel/editing/pages/workers/createWorkers";
import type { PageEditResult } from "@quorvel/editing/pages/workers/page-edits/handlePageEdits";
import type {
  PageEditJob,
  PageEditsReply,
  PageRead,
  PageReads,
} from "@quorvel/editing/pages/workers/page-edits/pageEditsMessages";
import { BIG_FILE_BYTES } from "@quorvel/editing/pages/workers/page-edits/workerBytes";

/** Large, and seldom needed. */
const inPage = () => import("@quorvel/editing/pages/workers/page-edits/handlePageEdits");

/** How long a worker that holds a big file may be idle, in milliseconds. */
const IDLE_PATIENCE = 500;

export interface PageEditOutcome extends PageEditResult {
  /** Null unless the job asked for them and they could be read. */
  readonly facts: Promise<PageReads["facts"] | null>;
}

type Question = { readonly job: PageEditJob } | { readonly read: PageRead };

/** Who waits for the replies to one request. */
interface Waiting {
  /** Answers whether that was the last reply. */
  reply(message: PageEditsReply): boolean;
  lost(): void;
  end(): void;
}

/** Edits and reads whole files in a worker, and in the page whenever that fails. */
export class PageEditsClient {
  /** Undefined until one is needed, null when none serves. */
  #worker: Worker | null | undefined;
  #lastId = 0;
  #idleEnd: ReturnType<typeof setTimeout> | undefined;
  readonly #waiting = new Map<number, Waiting>();
  readonly #sender = new WorkerBytesSender();

  constructor(private readonly createWorker: () => Worker) {}

  async run(bytes: Uint8Array, job: PageEditJob): Promise<PageEditOutcome> {
    const worker = this.#start();
    return (worker && (await this.#edit(worker, bytes, job).catch(() => null))) ?? runPageEditJobInPage(bytes, job);
  }

  async read<Read extends PageRead>(bytes: Uint8Array, read: Read): Promise<PageReads[Read]> {
    const worker = this.#start();
    const value = worker && (await this.#readIn(worker, bytes, read).catch(() => undefined));
    return value ? (value as PageReads[Read]) : (await inPage()).readPages(bytes, read);
  }

  #edit(worker: Worker, bytes: Uint8Array, job: PageEditJob): Promise<PageEditOutcome> {
    return new Promise((resolve, reject) => {
      let giveFacts = (_: PageReads["facts"] | null) => {};
      const reply = (message: PageEditsReply) => {
        if (message.kind === "bytes") {
          const facts = new Promise<PageReads["facts"] | null>((give) => {
            giveFacts = give;
          });
          const { clean } = message;
          const edited = "same" in message ? { bytes } : { bytes: message.bytes, links: message.links };
          resolve({ ...edited, clean, facts });
          return false;
        }
        if (message.kind === "facts") giveFacts(message.facts);
        else reject(new Error("the page edit could not be written"));
        return true;
      };
      const lost = () => {
        giveFacts(null);
        reject(new Error("the worker stopped"));
      };
      this.#ask(worker, bytes, { job }, reply, lost);
    });
  }

  #readIn(worker: Worker, bytes: Uint8Array, read: PageRead): Promise<PageReads[PageRead]> {
    return new Promise((resolve, reject) => {
      const reply = (message: PageEditsReply) => {
        if (message.kind === "read") resolve(message.value);
        else reject(new Error("the file could not be read"));
        return true;
      };
      this.#ask(worker, bytes, { read }, reply, () => reject(new Error("the worker stopped")));
    });
  }

  #ask(worker: Worker, bytes: Uint8Array, question: Question, reply: Waiting["reply"], lost: () => void): void {
    const id = ++this.#lastId;
    const release = this.#sender.post(worker, { id, ...question }, bytes);
    const end = () => {
      release();
      if (bytes.length > BIG_FILE_BYTES) this.#endWhenIdle(worker);
    };
    this.#waiting.set(id, { reply, lost, end });
  }

  #start(): Worker | null {
    if (this.#worker !== undefined) return this.#worker;
    try {
      const worker = this.createWorker();
      worker.onmessage = ({ data }: MessageEvent<PageEditsReply>) => this.#hear(data);
      worker.onerror = () => this.#lose(worker);
      this.#worker = worker;
    } catch {
      this.#worker = null; // the page does the work
    }
    return this.#worker;
  }

  #hear(message: PageEditsReply): void {
    const waiting = this.#waiting.get(message.id);
    if (!waiting?.reply(message)) return;
    this.#waiting.delete(message.id);
    waiting.end();
  }

  /** A worker that failed once isn't started again. */
  #lose(worker: Worker): void {
    this.#end(worker, null);
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { lost } of waiting) lost();
  }

  /** Its copy of the file takes room that the page may need. */
  #endWhenIdle(worker: Worker): void {
    clearTimeout(this.#idleEnd);
    this.#idleEnd = setTimeout(() => {
      if (this.#worker === worker && this.#waiting.size === 0) this.#end(worker, undefined);
    }, IDLE_PATIENCE);
  }

  #end(worker: Worker, next: null | undefined): void {
    this.#sender.forget(worker);
    worker.terminate();
    this.#worker = next;
  }
}

interface HeldBytes {
  readonly worker: Worker;
  readonly bytes: Uint8Array;
  readonly hold: number;
  users: number;
}

/** Sends a file once, however many requests on it wait at the same time. */
export class WorkerBytesSender {
  #held: HeldBytes | null = null;
  #lastHold = 0;

  /** Gives the function that says that the request no longer needs the file. */
  post(worker: Worker, message: object, bytes: Uint8Array): () => void {
    const isHeld = this.#held?.worker === worker && this.#held.bytes === bytes;
    const held = isHeld ? this.#held! : { worker, bytes, hold: ++this.#lastHold, users: 0 };
    if (isHeld) worker.postMessage({ ...message, ref: held.hold });
    else {
      const copy = bytes.slice();
      worker.postMessage({ ...message, bytes: copy, hold: held.hold }, [copy.buffer]);
      this.#held = held;
    }
    held.users++;
    let isReleased = false;
    return () => {
      if (isReleased) return;
      isReleased = true;
      held.users--;
      if (held.users > 0 || this.#held !== held) return;
      this.#held = null;
      worker.postMessage({ release: held.hold });
    };
  }

  forget(worker: Worker): void {
    if (this.#held?.worker === worker) this.#held = null;
  }
}

const client = new PageEditsClient(createPageEditsWorker);

/** Changes the pages of a file. Fails only when the change itself can't be made. */
export function runPageEditJob(bytes: Uint8Array, job: PageEditJob): Promise<PageEditOutcome> {
  return client.run(bytes, job);
}

export async function runPageEditJobInPage(bytes: Uint8Array, job: PageEditJob): Promise<PageEditOutcome> {
  const { applyPageEditJob, factsAfter } = await inPage();
  const result = await applyPageEditJob(bytes, job);
  return { ...result, facts: factsAfter(job, result.bytes) };
}

export function readThroughWorker<Read extends PageRead>(bytes: Uint8Array, read: Read): Promise<PageReads[Read]> {
  return client.read(bytes, read);
}

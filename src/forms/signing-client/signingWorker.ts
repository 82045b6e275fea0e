/*
 * Sends signing jobs to a web worker and turns its numbered replies back into promises. A request
 * is filed under a fresh id before it is posted, and the reply with the same id settles it. While
 * a request is pending, the worker may hand back bytes to be locked; the page answers with a
 * second message under that id, and the request stays open until its final reply. The exported
 * functions share one client, so their requests share one worker, and an error event of that
 * worker rejects all that are pending.
 */
import type { LockUpdate, SignRequest, SignResult } from "@quorvel/core/bridge/signing";
import type { CertificateSummary } from "@quorvel/forms/digital/keys/test-ids/certificateSummary";
import type {
  SigningWorkerReply,
  SigningWorkerRequest,
} from "@quorvel/forms/digital/signing/page-worker/signingMessages";
import { startSigningWorker } from "@quorvel/forms/digital/signing/page-worker/startSigningWorker";

/**
 * Omit is applied to each member of the union in turn. A plain Omit over the union would keep only
 * the properties that all requests have in common, and fields such as relay or password would be
 * lost.
 */
type Asked = SigningWorkerRequest extends infer Request
  ? Request extends unknown
    ? Omit<Request, "id">
    : never
  : never;
/**
 * What ask() can resolve with: errors reject the call instead, and a lock message comes in the
 * middle of a call.
 */
type Answer = Exclude<SigningWorkerReply, { readonly error: string } | { readonly lock: Uint8Array }>;

interface Call {
  readonly resolve: (answer: Answer) => void;
  readonly reject: (error: Error) => void;
  readonly lock: LockUpdate | null;
}

/** The worker that has the keys of ID files while it signs. It starts with the first call; after a crash the next starts another. */
export class SigningWorkerClient {
  readonly #calls = new Map<number, Call>();
  #worker: Worker | null = null;
  #lastId = 0;

  constructor(private readonly start: () => Worker = startSigningWorker) {}

  ask(request: Asked, lock: LockUpdate | null = null): Promise<Answer> {
    const worker = this.#started();
    const id = ++this.#lastId;
    return new Promise<Answer>((resolve, reject) => {
      // The entry has to exist before the request is posted. If posting throws, the promise
      // rejects and the entry is removed again.
      this.#calls.set(id, { resolve, reject, lock });
      worker.postMessage({ ...request, id });
    }).finally(() => this.#calls.delete(id));
  }

  #started(): Worker {
    if (this.#worker) return this.#worker;
    const worker = this.start();
    worker.onmessage = ({ data }: MessageEvent<SigningWorkerReply>) => this.#take(worker, data);
    worker.onerror = () => this.#stop(worker);
    this.#worker = worker;
    return worker;
  }

  #take(worker: Worker, reply: SigningWorkerReply): void {
    const call = this.#calls.get(reply.id);
    // Leaves the call in the map, because the worker's final reply still has to find it.
    if ("lock" in reply) void this.#lock(worker, reply.id, reply.lock, call?.lock);
    else if ("error" in reply) call?.reject(new Error(reply.error));
    else call?.resolve(reply);
  }

  /** Only the page has the key of an encrypted drawing. */
  async #lock(worker: Worker, id: number, signed: Uint8Array, lock?: LockUpdate | null): Promise<void> {
    const answer = { id, op: "locked" } as const;
    try {
      // Thrown inside the try so that the worker gets an error as its answer and doesn't wait for
      // bytes.
      if (!lock) throw new Error("No drawing to lock");
      worker.postMessage({ ...answer, bytes: await lock(signed) });
    } catch (error) {
      const message = (error as Error | null)?.message;
      worker.postMessage({ ...answer, error: message || "The encrypted drawing could not be prepared for signing" });
    }
  }

  #stop(worker: Worker): void {
    worker.terminate();
    // A late error from a former worker must not drop the one that replaced it.
    if (this.#worker === worker) this.#worker = null;
    for (const { reject } of this.#calls.values()) reject(new Error("The signing worker stopped"));
    this.#calls.clear();
  }
}

const client = new SigningWorkerClient();

export async function signInWorker(
  request: SignRequest,
  relay: string | null,
  lock: LockUpdate | null,
): Promise<SignResult> {
  const answer = await client.ask({ op: "sign", request, relay }, lock);
  // The check narrows the union of answers to the one that belongs to this request.
  if ("reply" in answer) return answer.reply;
  throw new Error("The signature could not be made");
}

/** The certificate of an ID file. Fails with a sentence. */
export async function inspectIdFile(bytes: Uint8Array, password: string): Promise<CertificateSummary> {
  const answer = await client.ask({ op: "inspect", bytes, password });
  if ("info" in answer) return answer.info;
  throw new Error("That file could not be read");
}

export interface TestIdFile {
  readonly p12: Uint8Array;
  readonly info: CertificateSummary;
}

export async function makeTestIdFile(name: string, password: string): Promise<TestIdFile> {
  const answer = await client.ask({ op: "makeTest", name, password });
  if ("made" in answer) return answer.made;
  throw new Error("The test certificate could not be made");
}

/** One request to a worker that lives for it alone, so that ending the worker ends the work at once. */

type Reply<Answer> = { readonly ok: true; readonly answer: Answer } | { readonly ok: false; readonly error: string };

interface WorkerRequest<Request, Answer> {
  readonly createWorker: () => Worker;
  readonly request: Request;
  /** Buffers that are handed over: the caller has them no more. */
  readonly transfer?: readonly Transferable[];
  /** Does the work on the page when no worker can be started. */
  readonly workHere: (request: Request) => Answer | Promise<Answer>;
  readonly signal?: AbortSignal;
}

/** Fails with the worker's own reason, or with the signal's when that aborts. */
export async function askWorker<Request, Answer>({
  createWorker,
  request,
  transfer = [],
  workHere,
  signal,
}: WorkerRequest<Request, Answer>): Promise<Answer> {
  signal?.throwIfAborted();
  let worker: Worker;
  try {
    worker = createWorker();
  } catch (error) {
    console.error("The work is done without its worker:", error);
    return workHere(request);
  }
  const ended = new AbortController();
  try {
    return await new Promise<Answer>((resolve, reject) => {
      signal?.addEventListener("abort", () => reject(signal.reason), { signal: ended.signal });
      worker.onerror = ({ message }) => reject(new Error(message || "The worker could not be started."));
      worker.onmessage = ({ data }: MessageEvent<Reply<Answer>>) => {
        if (data.ok) resolve(data.answer);
        else reject(new Error(data.error));
      };
      worker.postMessage(request, [...transfer]);
    });
  } finally {
    ended.abort();
    worker.terminate();
  }
}

/** The worker's side. */
export function answerRequests<Request, Answer>(
  work: (request: Request) => Answer | Promise<Answer>,
  transferOf: (answer: Answer) => readonly Transferable[] = () => [],
): void {
  addEventListener("message", async ({ data }: MessageEvent<Request>) => {
    try {
      const answer = await work(data);
      postMessage({ ok: true, answer } satisfies Reply<Answer>, { transfer: [...transferOf(answer)] });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      postMessage({ ok: false, error: message } satisfies Reply<Answer>);
    }
  });
}

/** One request to a worker that lives for it alone. */

import { askOnce } from "@quorvel/core/events/workerReply";
import { messageOf } from "@quorvel/core/messageOf";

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
  const reply = await askOnce<Reply<Answer>>(worker, request, { transfer, signal });
  if (!reply.ok) throw new Error(reply.error);
  return reply.answer;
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
      const message = messageOf(error);
      postMessage({ ok: false, error: message } satisfies Reply<Answer>);
    }
  });
}

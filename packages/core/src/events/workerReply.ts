export interface ReplyOptions {
  /** What the error says of a worker that fails; its own reason when this isn't given. */
  readonly failure?: string;
  /** The reply fails with its reason when it aborts. */
  readonly signal?: AbortSignal;
  /** Hears of the messages with a `percent`: they are no reply. */
  readonly onPercent?: (percent: number) => void;
}

/** What a worker answers, for a question that takes several messages. Whoever asks also ends the worker. */
export function workerReply<Reply>(worker: Worker, { failure, signal, onPercent }: ReplyOptions = {}): Promise<Reply> {
  const heard = new AbortController();
  const reply = new Promise<Reply>((resolve, reject) => {
    const fail = (reason?: string) => reject(new Error(failure ?? (reason || "The worker could not be started.")));
    worker.onmessage = ({ data }: MessageEvent<Reply>) => {
      const { percent } = (data ?? {}) as { readonly percent?: unknown };
      if (typeof percent === "number") onPercent?.(percent);
      else resolve(data);
    };
    worker.onerror = ({ message }) => fail(message);
    worker.onmessageerror = () => fail("The worker's answer could not be read.");
    signal?.addEventListener("abort", () => reject(signal.reason), { signal: heard.signal });
  }).finally(() => heard.abort());
  reply.catch(() => {}); // it may fail before anybody waits for it
  return reply;
}

export interface QuestionOptions extends ReplyOptions {
  /** Buffers that are handed over: the caller has them no more. */
  readonly transfer?: readonly Transferable[];
}

/** Asks a worker that lives for this question alone: ending the worker ends the work at once. */
export async function askOnce<Reply>(
  worker: Worker,
  question: unknown,
  { transfer = [], ...options }: QuestionOptions = {},
): Promise<Reply> {
  try {
    options.signal?.throwIfAborted();
    const reply = workerReply<Reply>(worker, options);
    worker.postMessage(question, [...transfer]);
    return await reply;
  } finally {
    worker.terminate();
  }
}

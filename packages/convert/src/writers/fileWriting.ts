import { workerReply } from "@quorvel/core/events/workerReply";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import type { PageReading } from "../reading/pageRecord";

/** What pages can be written as, by the ending of such files. */
export type WrittenFormat = "docx" | "xlsx" | "pptx" | "txt" | "rtf" | "html";

export interface WritingRequest {
  readonly pages: readonly PageReading[];
  readonly format: WrittenFormat;
  readonly title: string;
  /** Texts that are numbers for sure, however the other texts write theirs: each with a decimal point. */
  readonly numbers?: ReadonlyMap<string, string>;
}

/** The pages come first, one by one, since all at once would hold up the page's thread, too. */
export type WritingMessage = { readonly page: PageReading } | Omit<WritingRequest, "pages">;

export type WritingReply = { readonly file: Uint8Array | string } | { readonly error: string };

const PAUSE_MS = 12;

/** Writes pages beside the page's thread, which thousands of lines would hold up. The pages' pictures move there. */
export async function writeInBackground(
  { pages, ...request }: WritingRequest,
  signal?: AbortSignal,
): Promise<Uint8Array | string> {
  signal?.throwIfAborted();
  const worker = new Worker(new URL("./writingWorker.ts", import.meta.url), { type: "module", name: "quorvel-export" });
  const send = (message: WritingMessage, moved: Transferable[] = []) => worker.postMessage(message, moved);
  const reply = workerReply<WritingReply>(worker, { failure: "The file could not be written.", signal });
  try {
    const pause = pauseEvery(PAUSE_MS);
    for (const page of pages) {
      send({ page }, page.picture ? [page.picture.bytes.buffer as ArrayBuffer] : []);
      await pause();
      signal?.throwIfAborted();
    }
    send(request);
    const written = await reply;
    if ("error" in written) throw new Error(written.error);
    return written.file;
  } finally {
    worker.terminate();
  }
}

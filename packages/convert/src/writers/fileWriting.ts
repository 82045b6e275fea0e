import type { PageReading } from "../reading/pageRecord";

/** What pages can be written as, by the ending of such files. */
export type WrittenFormat = "docx" | "xlsx" | "pptx" | "txt" | "rtf" | "html";

export interface WritingRequest {
  readonly pages: readonly PageReading[];
  readonly format: WrittenFormat;
  readonly title: string;
}

export type WritingReply = { readonly file: Uint8Array | string } | { readonly error: string };

/** Writes pages beside the page's thread, which thousands of lines would hold up. The pages' pictures move there. */
export async function writeInBackground(request: WritingRequest, signal?: AbortSignal): Promise<Uint8Array | string> {
  signal?.throwIfAborted();
  const worker = new Worker(new URL("./writingWorker.ts", import.meta.url), { type: "module", name: "quorvel-export" });
  const failed = new Error("The file could not be written.");
  try {
    const reply = await new Promise<WritingReply>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<WritingReply>) => resolve(data);
      worker.onerror = () => reject(failed);
      worker.onmessageerror = () => reject(failed);
      signal?.addEventListener("abort", () => reject(signal.reason), { once: true });
      worker.postMessage(
        request,
        request.pages.flatMap(({ picture }) => (picture ? [picture.bytes.buffer as ArrayBuffer] : [])),
      );
    });
    if ("error" in reply) throw new Error(reply.error);
    return reply.file;
  } finally {
    worker.terminate();
  }
}

/*
 * Does one piece of file work per message and posts back the result or an error text. The lock's
 * numbers go along, so that the page's lock can continue after them.
 */
import { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import type { FileWorkReply, FileWorkRequest } from "./fileWork";
import { runFileWork } from "./runFileWork";

addEventListener("message", async ({ data: { work, security } }: MessageEvent<FileWorkRequest>) => {
  try {
    const lock = security && DocumentSecurity.received(security);
    const { bytes, signatures } = await runFileWork(work, lock);
    const isSame = "original" in work && bytes === work.original;
    const reply: FileWorkReply = {
      result: { bytes: isSame ? null : bytes, signatures },
      isSame,
      numbers: lock?.numbers ?? null,
    };
    // Transferring moves the bytes without a copy. An unchanged original isn't sent, as the page
    // has it.
    postMessage(reply, { transfer: bytes && !isSame ? [bytes.buffer] : [] });
  } catch (error) {
    postMessage({ error: (error as Error | null)?.message || "The file could not be written" } satisfies FileWorkReply);
  }
});

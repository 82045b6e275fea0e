/*
 * Runs one tagging job in a worker made for that call and returns its answer. The worker replies
 * with either an answer or an error text, and the text is thrown here as an Error.
 */
import type { TaggingJob, TaggingJobs } from "./taggingJobs";

export type { ReadingOrder, ShownBlock } from "./taggingJobs";

export interface TaggingRequest {
  readonly bytes: Uint8Array;
  readonly job: TaggingJob;
  readonly ask: TaggingJobs[TaggingJob]["ask"];
}

export type TaggingReply = { readonly answer: TaggingJobs[TaggingJob]["answer"] } | { readonly error: string };

/** Works on the tags of a file beside the page, which a big one would hold up. Fails with a sentence. */
export async function tagInBackground<Job extends TaggingJob>(
  bytes: Uint8Array,
  job: Job,
  ask: TaggingJobs[Job]["ask"],
): Promise<TaggingJobs[Job]["answer"]> {
  const worker = new Worker(new URL("./taggingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-tagging",
  });
  try {
    const reply = await new Promise<TaggingReply>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<TaggingReply>) => resolve(data);
      worker.onerror = () => reject(new Error("The tags of this file could not be read."));
      // No transfer list is given, so the bytes are copied and the caller can go on using its own.
      worker.postMessage({ bytes, job, ask } satisfies TaggingRequest);
    });
    if ("error" in reply) throw new Error(reply.error);
    return reply.answer;
  } finally {
    // Runs after a failure too, so no worker outlives its call.
    worker.terminate();
  }
}

import { askOnce } from "@quorvel/core/events/workerReply";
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
  const request: TaggingRequest = { bytes, job, ask };
  const reply = await askOnce<TaggingReply>(worker, request, { failure: "The tags of this file could not be read." });
  if ("error" in reply) throw new Error(reply.error);
  return reply.answer;
}

/*
 * Runs the job in each message and posts one reply. The job is awaited inside the try, so its
 * failures are also sent, as text.
 */
import { messageOf } from "@quorvel/core/messageOf";
import { runTaggingJob } from "./taggingJobs";
import type { TaggingReply, TaggingRequest } from "./tagInBackground";

self.onmessage = async ({ data: { bytes, job, ask } }: MessageEvent<TaggingRequest>) => {
  const reply = (message: TaggingReply) => self.postMessage(message);
  try {
    reply({ answer: await runTaggingJob(bytes, job, ask as never) });
  } catch (error) {
    reply({ error: messageOf(error) });
  }
};

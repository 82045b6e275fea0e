import type { CheckReply } from "./checkInWorker";
import { type FileToCheck, lookAtSignatures } from "./lookAtSignatures";
import { packChecks } from "./packedChecks";

addEventListener("message", async ({ data }: MessageEvent<FileToCheck>) => {
  try {
    postMessage({ found: packChecks(await lookAtSignatures(data)) } satisfies CheckReply);
  } catch (error) {
    const message = (error as Error | null)?.message || "The signatures could not be read";
    postMessage({ error: message } satisfies CheckReply);
  }
});

import type { CheckReply } from "./checkInWorker";
import { type FileToCheck, lookAtSignatures } from "./lookAtSignatures";
import { packChecks } from "./packedChecks";

const reply = (message: CheckReply) => postMessage(message);

addEventListener("message", async ({ data }: MessageEvent<FileToCheck>) => {
  let told = 0;
  const tell = (share: number) => {
    if (Math.floor(share * 100) === told) return;
    told = Math.floor(share * 100);
    reply({ percent: told });
  };
  try {
    reply({ found: packChecks(await lookAtSignatures(data, tell)) });
  } catch (error) {
    reply({ error: (error as Error | null)?.message || "The signatures could not be read" });
  }
});

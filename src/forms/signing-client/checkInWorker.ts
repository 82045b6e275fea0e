import { askOnce } from "@quorvel/core/events/workerReply";
import type { FileToCheck, FoundSignatures } from "./lookAtSignatures";
import { unpackChecks } from "./packedChecks";

type CheckResult = { readonly found: unknown } | { readonly error: string };
export type CheckReply = CheckResult | { readonly percent: number };

/**
 * Checks a file beside the page: one of a hundred thousand objects would hold it up for seconds, and only there can the
 * renderer's reading be kept from taking all memory.
 */
export async function checkFile(file: FileToCheck, onPercent: (percent: number) => void): Promise<FoundSignatures> {
  const worker = new Worker(new URL("./checkingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-signatures",
  });
  const reply = await askOnce<CheckResult>(worker, file, { onPercent, failure: "The signatures could not be checked" });
  if ("error" in reply) throw new Error(reply.error);
  return unpackChecks(reply.found) as FoundSignatures;
}

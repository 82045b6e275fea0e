import { askOnce } from "@quorvel/core/events/workerReply";
import type { FileToCheck, FoundSignatures } from "./lookAtSignatures";
import { unpackChecks } from "./packedChecks";

type CheckResult = { readonly found: unknown } | { readonly error: string };
export type CheckReply = CheckResult | { readonly percent: number };

/** Smaller files are checked before a worker has started. */
const WORKER_MIN_BYTES = 2 * 1024 * 1024;

/** Checks a file beside the page, which one of a hundred thousand objects would hold up for seconds. */
export async function checkFile(file: FileToCheck, onPercent: (percent: number) => void): Promise<FoundSignatures> {
  const reply = file.bytes.length < WORKER_MIN_BYTES ? null : await askWorker(file, onPercent);
  if (!reply) return (await import("./lookAtSignatures")).lookAtSignatures(file);
  if ("error" in reply) throw new Error(reply.error);
  return unpackChecks(reply.found) as FoundSignatures;
}

/** Null when the worker doesn't start. */
async function askWorker(file: FileToCheck, onPercent: (percent: number) => void): Promise<CheckResult | null> {
  const worker = new Worker(new URL("./checkingWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-signatures",
  });
  return askOnce<CheckResult>(worker, file, { onPercent }).catch(() => null);
}

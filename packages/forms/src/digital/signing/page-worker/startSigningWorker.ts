/** Signing inside the page, away from what the person sees. */

/** It takes `SigningWorkerRequest` messages and answers with `SigningWorkerReply`. */
export function startSigningWorker(): Worker {
  return new Worker(new URL("./signWorker.ts", import.meta.url), { type: "module", name: "quorvel-signing" });
}

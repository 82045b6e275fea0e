/*
 * Hands one named piece of standards work to a new worker and turns the reply back into a result
 * or a thrown error. Where there is no Worker, the same work runs in place and its code is loaded
 * only then.
 */
import { askOnce } from "@quorvel/core/events/workerReply";
import { PagesError } from "@quorvel/editing/pages/frame/pagesError";
import type { StandardsWork } from "./standardsWork";
import type { StandardsReply, StandardsRequest } from "./standardsWorker";

/** Checks or converts a file beside the page, which a large one would hold up for seconds. Fails with a sentence. */
export async function inStandardsWorker<Name extends keyof StandardsWork>(
  name: Name,
  bytes: Uint8Array,
  options: Parameters<StandardsWork[Name]>[0],
  signal?: AbortSignal,
): Promise<ReturnType<StandardsWork[Name]>> {
  if (typeof Worker === "undefined") return (await import("./standardsWork")).doStandardsWork(name, bytes, options);
  const worker = new Worker(new URL("./standardsWorker.ts", import.meta.url), {
    type: "module",
    name: "quorvel-standards",
  });
  const request: StandardsRequest<Name> = { name, bytes, options };
  const reply = await askOnce<StandardsReply<ReturnType<StandardsWork[Name]>>>(worker, request, { signal });
  if ("result" in reply) return reply.result;
  // An error's class doesn't come through the reply, so a PagesError is built again from its code;
  // a null code gives a plain Error.
  throw reply.code ? new PagesError(reply.code, reply.error) : new Error(reply.error);
}

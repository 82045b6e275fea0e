/*
 * Does the named standards work inside a worker and answers each request with one message, either
 * the result or the error's text and code.
 */
import { PagesError } from "@quorvel/editing/pages/frame/pagesError";
import { doStandardsWork, type StandardsWork } from "./standardsWork";

export interface StandardsRequest<Name extends keyof StandardsWork = keyof StandardsWork> {
  readonly name: Name;
  readonly bytes: Uint8Array;
  readonly options: Parameters<StandardsWork[Name]>[0];
}

export type StandardsReply<Result> =
  { readonly result: Result } | { readonly error: string; readonly code: PagesError["code"] | null };

addEventListener("message", async ({ data: { name, bytes, options } }: MessageEvent<StandardsRequest>) => {
  try {
    const result = await doStandardsWork(name, bytes, options);
    // A converted file's buffer is moved, not copied. Checks and refusals have no bytes, so
    // nothing is transferred.
    const made = "bytes" in result ? [result.bytes.buffer] : [];
    postMessage({ result } satisfies StandardsReply<unknown>, { transfer: made });
  } catch (error) {
    // Null tells the page to throw a plain Error.
    const code = error instanceof PagesError ? error.code : null;
    postMessage({ error: (error as Error).message, code } satisfies StandardsReply<unknown>);
  }
});

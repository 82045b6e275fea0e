import type { PageText } from "@quorvel/text/page-text/building";
import { type WordDifference, wordDiff } from "./wordDiff";

export interface WordDiffRequest {
  readonly before: PageText | null;
  readonly after: PageText | null;
  readonly maxSteps: number;
}

export type WordDiffReply =
  ({ readonly ok: true } & Partial<WordDifference>) | { readonly ok: false; readonly error: string };

addEventListener("message", ({ data }: MessageEvent<WordDiffRequest>) => {
  try {
    const { before, after, maxSteps } = data;
    postMessage({ ok: true, ...wordDiff(before, after, { maxSteps }) } satisfies WordDiffReply);
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    postMessage({ ok: false, error: message } satisfies WordDiffReply);
  }
});

/*
 * Runs in the worker: takes one request, searches the page and posts progress on the way, then
 * either the matches or an error.
 */
import { messageOf } from "@quorvel/core/messageOf";
import { matchSymbol } from "../matching/matchSymbol";
import type { GreyImage, MatchOptions, SymbolMatch } from "../matching/symbolMatch";

/** One page. The worker ends with its answer. */
export interface MatchRequest {
  readonly image: GreyImage;
  readonly template: GreyImage;
  readonly options: MatchOptions;
}

export type MatchReply =
  | { readonly type: "progress"; readonly fraction: number }
  | { readonly type: "done"; readonly matches: readonly SymbolMatch[] }
  | { readonly type: "error"; readonly error: string };

function reply(message: MatchReply): void {
  postMessage(message);
}

// The search holds this thread until it is done, so a message to cancel would not be read in time.
// Whoever started the worker has to terminate it instead.
addEventListener("message", ({ data: request }: MessageEvent<MatchRequest>) => {
  const { image, template, options } = request;
  try {
    const onProgress = (fraction: number) => reply({ type: "progress", fraction });
    reply({ type: "done", matches: matchSymbol(image, template, { ...options, onProgress }) });
  } catch (error) {
    reply({ type: "error", error: messageOf(error) });
  }
});

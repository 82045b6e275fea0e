import { messageOf } from "@quorvel/core/messageOf";
import { matchSymbol } from "../matching/matchSymbol";
import { type GreyImage, MatchCancelled, type MatchOptions, type SymbolMatch } from "../matching/symbolMatch";

export interface MatchRequest {
  readonly type: "match";
  readonly id: number;
  readonly page: number;
  readonly image: GreyImage;
  readonly template: GreyImage;
  readonly options: MatchOptions;
}

export type MatchReply =
  | { readonly type: "progress"; readonly id: number; readonly page: number; readonly fraction?: number }
  | { readonly type: "done"; readonly id: number; readonly page: number; readonly matches?: readonly SymbolMatch[] }
  | { readonly type: "cancelled"; readonly id: number }
  | { readonly type: "error"; readonly id: number; readonly error: string };

function reply(message: MatchReply): void {
  postMessage(message);
}

addEventListener("message", ({ data: request }: MessageEvent<MatchRequest>) => {
  const { id, page, image, template, options } = request;
  try {
    const onProgress = (fraction: number) => reply({ type: "progress", id, page, fraction });
    reply({ type: "done", id, page, matches: matchSymbol(image, template, { ...options, onProgress }) });
  } catch (error) {
    if (error instanceof MatchCancelled) reply({ type: "cancelled", id });
    else reply({ type: "error", id, error: messageOf(error) });
  }
});

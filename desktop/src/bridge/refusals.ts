import { type PageRequestChannel, REFUSALS } from "@quorvel/core/bridge/channels";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Refuses a request with words that the page may read. Any other error stays in the shell. */
export class StatedRefusal extends Error {}

/** What a request gets whose handler failed in a way that nobody foresaw. The error may name paths, so it stays here. */
export function failureOf(channel: PageRequestChannel): unknown {
  const refusal: unknown = REFUSALS[channel]();
  const hasSentence = isPlainObject(refusal) && "error" in refusal;
  return hasSentence ? { ...refusal, error: "Something went wrong in the application." } : refusal;
}

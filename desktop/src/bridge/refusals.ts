import type { PageRequestChannel, PageRequests } from "@quorvel/core/bridge/channels";
import { isPlainObject } from "@quorvel/core/plainObject";

const NOT_ALLOWED = { ok: false, error: "Not allowed." } as const;

function reject(): never {
  throw new Error("refused");
}

/** What a request gets that doesn't come from the application's own page. */
export const REFUSALS: { readonly [Channel in PageRequestChannel]: () => ReturnType<PageRequests[Channel]> } = {
  "desktop:recent": () => [],
  "desktop:read-range": () => null,
  "desktop:save": () => NOT_ALLOWED,
  "desktop:append-update": () => NOT_ALLOWED,
  "desktop:save-as": () => null,
  "desktop:stream-save-begin": () => null,
  "desktop:stream-save-append": () => false,
  "desktop:stream-save-end": () => null,
  "desktop:stream-save-abort": () => {},
  "desktop:ids-list": () => ({ ids: [], persistent: false }),
  "desktop:ids-add": () => NOT_ALLOWED,
  "desktop:ids-certificate": () => null,
  "desktop:ids-remove": () => false,
  "desktop:ids-open-envelopes": () => ({ ok: false, reason: "input" }),
  "desktop:sign-pdf": () => ({ ...NOT_ALLOWED, code: "other" }),
  "desktop:list-certificates": () => [],
  "desktop:default-pdf-status": () => ({ supported: false, isDefault: false }),
  "desktop:default-pdf-make": () => ({ ok: false, how: "none", isDefault: false }),
  "desktop:web-page": () => NOT_ALLOWED,
  "desktop:bates-index-load": () => null,
  "desktop:bates-index-save": () => false,
  "desktop:catalog-index-load": () => null,
  "desktop:catalog-index-save": () => false,
  "desktop:set-member-read": () => null,
  "desktop:folder-write": () => null,
  "desktop:folder-begin": () => null,
  "desktop:folder-put": () => null,
  "desktop:folder-end": () => {},
  "desktop:folder-abort": () => {},
  "desktop:side-pick": () => false,
  "desktop:side-list": () => [],
  "desktop:side-size": reject,
  "desktop:side-read": reject,
  "desktop:side-write": reject,
  "desktop:siblings-list": () => [],
};

/** Refuses a request with words that the page may read. Any other error stays in the shell. */
export class StatedRefusal extends Error {}

/** What a request gets whose handler failed in a way that nobody foresaw. The error may name paths, so it stays here. */
export function failureOf(channel: PageRequestChannel): unknown {
  const refusal: unknown = REFUSALS[channel]();
  const hasSentence = isPlainObject(refusal) && "error" in refusal;
  return hasSentence ? { ...refusal, error: "Something went wrong in the application." } : refusal;
}

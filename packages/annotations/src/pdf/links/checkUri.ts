/** What a form action may open. Links that people type or draw go through `checkLinkAddress` instead. */
export const URI_SCHEMES: readonly string[] = ["http", "https", "mailto", "tel"];

/** What a form may be sent to. */
export const SUBMIT_SCHEMES: readonly string[] = ["http", "https"];

export const MAX_URI_LENGTH = 2048;

export type UriCheck =
  | { readonly ok: true; readonly uri: string; readonly scheme: string }
  | { readonly ok: false; readonly reason: string };

const HOST_SCHEMES = ["http", "https", "ftp"];

/** Checks an address of a file before anything is opened or sent; one that starts with "www." is completed. */
export function checkUri(text: string, schemes: readonly string[] = URI_SCHEMES): UriCheck {
  const trimmed = text.trim();
  if (trimmed === "") return refused("empty URI");
  if (trimmed.length > MAX_URI_LENGTH) return refused(`URI longer than ${MAX_URI_LENGTH} characters`);
  if (/\p{Cc}/u.test(trimmed)) return refused("URI contains control characters");
  const uri = /^www\./i.test(trimmed) ? `https://${trimmed}` : trimmed;
  const scheme = /^([a-z][a-z\d+.-]*):/i.exec(uri)?.[1].toLowerCase();
  if (!scheme) return refused("URI has no scheme");
  const allowed = schemes.map((entry) => entry.toLowerCase().replace(/:$/, ""));
  if (!allowed.includes(scheme)) return refused(`scheme "${scheme}" is not allowed`);
  if (HOST_SCHEMES.includes(scheme)) {
    if (/^[^:]+:[/\\]*([?#:]|$)/.test(uri)) return refused("URI has no host");
    if (!URL.canParse(uri)) return refused("URI does not parse");
  }
  return { ok: true, uri, scheme };
}

function refused(reason: string): UriCheck {
  return { ok: false, reason };
}

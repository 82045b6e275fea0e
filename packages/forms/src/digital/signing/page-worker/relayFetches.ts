import { joinBytes } from "@quorvel/core/bytes";
import type { RevocationFetch } from "../../certificates/certificate";
import type { TimestampFetch } from "../../time-stamps/requestTimestamp";

/** How long servers may take, in milliseconds. */
const SERVER_LIMITS = { timestampMs: 30_000, revocationMs: 20_000, revocationBytes: 20_971_520 } as const;

/** Where a request goes that the relay passes on; the server's own address when there is no relay. */
function relayed(url: string, relay: string | null | undefined): string {
  const address = relay?.trim();
  return address ? `${address}${address.includes("?") ? "&" : "?"}url=${encodeURIComponent(url)}` : url;
}

/** Asks time stamp servers from the page. */
export function relayFetchTsa(
  relay: string | null | undefined,
  timeout: number = SERVER_LIMITS.timestampMs,
): TimestampFetch {
  return (url, request) =>
    fetch(relayed(url, relay), {
      ...request,
      mode: "cors",
      credentials: "omit",
      signal: AbortSignal.timeout(timeout),
    });
}

/** Asks about revocation from the page. A server that can't be reached makes it fail. */
export function relayRevocationFetch(
  relay: string | null | undefined,
  timeout: number = SERVER_LIMITS.revocationMs,
): RevocationFetch {
  return async ({ url, kind, body }) => {
    if (!/^https?:\/\//i.test(url)) return null;
    const headers = { "Content-Type": "application/ocsp-request" };
    const isQuestion = kind === "ocsp" && body;
    const response = await fetch(relayed(url, relay), {
      ...(isQuestion && { method: "POST", headers, body: new Uint8Array(body) }),
      mode: "cors",
      credentials: "omit",
      signal: AbortSignal.timeout(timeout),
    });
    return response.ok ? wholeBody(response, SERVER_LIMITS.revocationBytes) : null;
  };
}

/** Null for an empty answer and for one that is too long, which isn't read to its end. */
async function wholeBody({ body }: Response, maxBytes: number): Promise<Uint8Array | null> {
  const reader = body?.getReader();
  const parts: Uint8Array[] = [];
  let length = 0;
  for (let next = await reader?.read(); next?.value; next = await reader?.read()) {
    parts.push(next.value);
    length += next.value.length;
    if (length > maxBytes) {
      await reader?.cancel();
      return null;
    }
  }
  return length > 0 ? joinBytes(parts) : null;
}

/**
 * The addresses of texts that are links. Unlike other links these are only web and mail addresses, and a typed text that
 * doesn't look like one is no link at all.
 */
const MAX_TYPED_LENGTH = 8192;
const MAX_ADDRESS_LENGTH = 2048;

const ADDRESS = /^(?:https?:\/\/|mailto:)\S+$/i;
const DOMAIN = /^(?:www\.\S+\.\S+|[a-z\d-]+(?:\.[a-z\d-]+)+(?:\/\S*)?)$/i;
const MAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const SAFE_START = /^(?:https?:\/\/[^/?#\\]|mailto:[^/])/i;

/** The address that somebody means, completed where its beginning is missing. */
export function normaliseLink(typed: string): string | null {
  const text = typed.trim();
  if (ADDRESS.test(text)) return cleanLinkAddress(text);
  if (DOMAIN.test(text)) return cleanLinkAddress(`https://${text}`);
  return MAIL.test(text) ? cleanLinkAddress(`mailto:${text}`) : null;
}

/** An address as files hold it, null for one that isn't to be followed. */
export function cleanLinkAddress(address: unknown): string | null {
  if (typeof address !== "string" || address.length > MAX_TYPED_LENGTH) return null;
  const text = address.trim();
  if (/[\s\p{Cc}\p{Cs}]/u.test(text)) return null; // half a character can't be written
  const written = text.replace(/[^!-~]+/g, encodeURIComponent);
  return written.length <= MAX_ADDRESS_LENGTH && SAFE_START.test(written) ? written : null;
}

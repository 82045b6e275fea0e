const LINK_SCHEMES: readonly string[] = ["http", "https", "mailto", "tel"];

const MAX_ADDRESS_LENGTH = 2048;
const MAX_PATH_LENGTH = 260;
/** Without the signs that a system keeps for itself, and those that an address reads as the end of a name or a code. */
const PATH_SEGMENT = /^(?:[^\p{C}\p{Zl}\p{Zp}<>:"\\|?*#%]|%(?![\da-f]{2}))+$/iu;

export type AddressCheck =
  { readonly ok: true; readonly uri: string } | { readonly ok: false; readonly reason: string };

/** Checks an address that was typed or came from a file, completing one without a scheme. */
export function checkLinkAddress(text: string): AddressCheck {
  const trimmed = text.trim();
  if (trimmed === "") return refused("Type an address");
  if (trimmed.length > MAX_ADDRESS_LENGTH) return refused("The address is too long");
  const address = hasScheme(trimmed, LINK_SCHEMES) ? trimmed : `https://${trimmed.replace(/^\/+/, "")}`;
  const colon = address.indexOf(":");
  const scheme = address.slice(0, colon).toLowerCase();
  if (!LINK_SCHEMES.includes(scheme)) return refused(`Links to ${scheme}: addresses are not allowed`);
  if (scheme === "http" || scheme === "https") return checkWebAddress(address);
  if (/\s/.test(address.slice(colon + 1).trim())) return refused("The address has spaces in it");
  return { ok: true, uri: address };
}

/** "tel:112" begins with a scheme; "plans.local:8080/a" only looks so, with a host name and its port. */
function hasScheme(text: string, schemes: readonly string[]): boolean {
  const [scheme] = /^[a-z][a-z\d+.-]*(?=:)/i.exec(text) ?? [];
  if (scheme === undefined) return false;
  return schemes.includes(scheme.toLowerCase()) || !/^[a-z\d.-]+:\d+(\/|$)/i.test(text);
}

function checkWebAddress(address: string): AddressCheck {
  const url = URL.canParse(address) ? new URL(address) : null;
  if (!url || url.hostname === "" || /\s|%20/.test(url.hostname)) return refused("That is not a web address");
  return { ok: true, uri: url.href };
}

function refused(reason: string): AddressCheck {
  return { ok: false, reason };
}

/** A path to another PDF that stays inside the drawing's own folder. */
export function isRelativePdfPath(path: string): boolean {
  if (path.length > MAX_PATH_LENGTH || !/\.pdf$/i.test(path)) return false;
  return path.split("/").every((segment) => segment !== "." && segment !== ".." && PATH_SEGMENT.test(segment));
}

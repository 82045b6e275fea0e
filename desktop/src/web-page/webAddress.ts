import type { WebPageRequest } from "@quorvel/core/bridge/shell";
import { isPlainObject } from "@quorvel/core/plainObject";

const WEB_PAGE_SIZES = ["A4", "Letter", "A3"] as const;
const WEB_PAGE_MARGINS = ["none", "narrow", "normal"] as const;

export const WEB_PAGE_LIMITS = {
  urlChars: 2048,
  /** For the page to finish loading. */
  loadMs: 30_000,
  /** For everything, from the first request to the printed page. */
  totalMs: 60_000,
  pdfBytes: 64 * 2 ** 20,
} as const;

const MARGIN_INCHES = { none: 0, narrow: 0.25, normal: 0.4 } as const;

export function marginInches(margin: WebPageRequest["margin"]): number {
  return MARGIN_INCHES[margin];
}

const ERROR_TEXTS = {
  busy: "A web page is already being read. Try again in a moment.",
  timeout: "The page took too long to load.",
  "too-large": "The page is too large to turn into a PDF.",
  refused: "That address cannot be opened.",
  "load-failed": "The page could not be loaded.",
} as const;
export type WebPageErrorCode = keyof typeof ERROR_TEXTS;

/** All that the page is ever told of a failure. */
export function webPageErrorText(code: WebPageErrorCode): string {
  return ERROR_TEXTS[code];
}

/** Where machines in a cloud ask for their own keys. */
const BLOCKED_HOSTS: readonly string[] = [
  "metadata.google.internal",
  "instance-data.ec2.internal",
  "metadata.azure.internal",
  "metadata",
  "instance-data",
];
const BLOCKED_IPV4 = /^(?:169\.254\.|100\.100\.100\.200$|192\.0\.0\.192$)/;
const IPV4 = /^(?:(?:25[0-5]|2[0-4]\d|1?\d?\d)(?:\.(?!$)|$)){4}$/;
const METADATA_IPV6 = "fd00:ec2::254";

/** The form in which host names are compared. */
export function normaliseHost(host: string): string {
  return host
    .replace(/^\[(.*)\]$/, "$1")
    .toLowerCase()
    .replace(/\.$/, "");
}

function isBlockedHost(host: string): boolean {
  return BLOCKED_HOSTS.includes(normaliseHost(host));
}

function isIpAddress(text: string): boolean {
  return IPV4.test(text) || ipv6Groups(text) !== null;
}

/** Whether an address is link-local or gives out a machine's keys, however it is written. */
export function blockedAddress(text: string): boolean {
  const address = withoutZone(normaliseHost(text));
  if (IPV4.test(address)) return BLOCKED_IPV4.test(address);
  const groups = ipv6Groups(address);
  if (!groups) return false;
  const [first, , , , , sixth, high, low] = groups as [number, number, number, number, number, number, number, number];
  if (first >= 0xfe80 && first <= 0xfebf) return true;
  if (groups.join() === ipv6Groups(METADATA_IPV6)!.join()) return true;
  const wrapsIpv4 = groups.slice(0, 5).every((group) => group === 0) && (sixth === 0 || sixth === 0xffff);
  return wrapsIpv4 && BLOCKED_IPV4.test([high >> 8, high & 255, low >> 8, low & 255].join("."));
}

/** An address without the name of the network card that it is reached by. */
function withoutZone(address: string): string {
  return address.split("%", 1)[0]!;
}

/** The eight 16-bit groups of an IPv6 address; null for anything else. */
export function ipv6Groups(text: string): number[] | null {
  const whole = text.replace(/(\d+)\.(\d+)\.(\d+)\.(\d+)$/, (ipv4, ...parts: string[]) => {
    const [a, b, c, d] = parts.map(Number) as [number, number, number, number];
    return IPV4.test(ipv4) ? `${(a * 256 + b).toString(16)}:${(c * 256 + d).toString(16)}` : ipv4;
  });
  const halves = whole.split("::").map((half) => (half === "" ? [] : half.split(":")));
  if (halves.length > 2) return null;
  const [start = [], end] = halves;
  const missing = 8 - start.length - (end?.length ?? 0);
  if (missing < 0 || (!end && missing > 0)) return null;
  const parts = [...start, ...Array<string>(missing).fill("0"), ...(end ?? [])];
  return parts.every((part) => /^[\da-f]{1,4}$/i.test(part)) ? parts.map((part) => Number.parseInt(part, 16)) : null;
}

export type CheckedUrl = { ok: true; url: URL } | { ok: false; error: string };

/** Whether an address may be opened. Hosts of the person's own network may, and this computer too. */
export function checkWebUrl(text: unknown): CheckedUrl {
  const refuse = (error: string) => ({ ok: false, error }) as const;
  if (typeof text !== "string" || text.trim() === "") return refuse("Type a web address.");
  const address = text.trim();
  if (address.length > WEB_PAGE_LIMITS.urlChars) return refuse("That address is too long.");
  if (!URL.canParse(address)) return refuse("That is not a web address.");
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol)) return refuse("Only http and https addresses can be opened.");
  if (url.username || url.password) return refuse("Leave the user name and password out of the address.");
  if (normaliseHost(url.hostname) === "") return refuse("That is not a web address.");
  if (isBlockedHost(url.hostname) || blockedAddress(url.hostname)) return refuse(ERROR_TEXTS.refused);
  return { ok: true, url };
}

export type ParsedRequest = { ok: true; request: WebPageRequest } | { ok: false; error: string };

export function parseWebPageRequest(value: unknown): ParsedRequest {
  const { url, size, landscape, margin, backgrounds } = isPlainObject(value) ? value : {};
  const checked = checkWebUrl(url);
  if (!checked.ok) return checked;
  const request: WebPageRequest = {
    url: checked.url.href,
    size: WEB_PAGE_SIZES.find((known) => known === size) ?? "A4",
    landscape: landscape === true,
    margin: WEB_PAGE_MARGINS.find((known) => known === margin) ?? "normal",
    backgrounds: backgrounds !== false,
  };
  return { ok: true, request };
}

/** Gives every address of a name. */
export type ResolveHost = (host: string) => Promise<readonly string[]>;

/**
 * The one address at which a host may be reached; null when it may not. A name is refused for any blocked address among
 * its own.
 */
export async function allowedAddress(host: string, resolve: ResolveHost): Promise<string | null> {
  const name = normaliseHost(host);
  if (name === "" || isBlockedHost(name)) return null;
  const literal = withoutZone(name);
  if (isIpAddress(literal)) return blockedAddress(literal) ? null : literal;
  const addresses = await resolve(name).catch(() => []);
  return addresses.some(blockedAddress) ? null : (addresses[0] ?? null);
}

import { type PageIndex, type PageNumber, pageIndexOf, pageNumberOf } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";

/** Where the markups of a saved tool lead. */
export type SavedToolLink =
  { readonly kind: "url"; readonly url: string } | { readonly kind: "page"; readonly page: PageNumber };

/** A link as tool files of other programs bring it. */
export interface LinkAction {
  readonly enabled: boolean;
  readonly kind: string;
  readonly uri?: string;
  readonly path?: string;
  readonly page?: PageIndex;
}

export type PlacedLinkTarget =
  { readonly kind: "uri"; readonly uri: string } | { readonly kind: "page"; readonly page: PageIndex };

const MAX_ADDRESS_LENGTH = 2000;
const MAX_PAGE = 100_000;

export function readLinkTarget(value: unknown): SavedToolLink | null {
  if (!isPlainObject(value)) return null;
  if (value.kind === "url") return readAddress(value.url);
  const { kind, page } = value;
  const isPage = typeof page === "number" && Number.isInteger(page) && page >= 1 && page <= MAX_PAGE;
  return kind === "page" && isPage ? { kind, page } : null;
}

function readAddress(address: unknown): SavedToolLink | null {
  if (typeof address !== "string" || address.length > MAX_ADDRESS_LENGTH) return null;
  if (/[\s\p{Cc}]/u.test(address) || !URL.canParse(address)) return null;
  const { protocol, username, password, href } = new URL(address);
  if (!["http:", "https:"].includes(protocol) || username || password) return null;
  // The normal form may be longer, and has to read again.
  return href.length <= MAX_ADDRESS_LENGTH ? { kind: "url", url: href } : null;
}

export function linkFromEngine({ enabled, kind, uri, path, page }: LinkAction): SavedToolLink | null {
  if (!enabled) return null;
  if (kind === "uri") return readLinkTarget({ kind: "url", url: uri });
  return kind === "goto-file" && !path ? readLinkTarget({ kind: "page", page: pageNumberOf(page ?? 0) }) : null;
}

/** The link over markups in a drawing; a page that the drawing doesn't have gives null. */
export function linkToEngine(link: SavedToolLink, pageCount: number): PlacedLinkTarget | null {
  if (link.kind === "url") return { kind: "uri", uri: link.url };
  return link.page <= pageCount ? { kind: "page", page: pageIndexOf(link.page) } : null;
}

export function toolLinkLabel(link: SavedToolLink): string {
  return link.kind === "url" ? `Open ${new URL(link.url).host}` : `Go to page ${link.page}`;
}

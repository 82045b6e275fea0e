import { groupBy } from "@quorvel/core/groupBy";
import { withAttributes } from "./markupText";
import { shortHash } from "./shortHash";

/** One person's version of a markup. */
export interface SideEntry {
  /** The markup's id, the same in everybody's file. */
  readonly id: string;
  /** Who made this version; when it is empty, the layer's author did. */
  readonly author: string;
  /** Larger is newer. */
  readonly modified: number;
  /** The markup's XFDF element; empty for a deletion. */
  readonly payload: string;
  readonly deleted: boolean;
}

/** What one person's file holds. */
export interface ReviewerLayer<Entry extends SideEntry = SideEntry> {
  readonly author: string;
  readonly markups: readonly Entry[];
}

/** `conflictOf` is the id of the markup that a copy was made from. */
export type MergedEntry<Entry extends SideEntry = SideEntry> = Entry & { readonly conflictOf?: string };

export interface MarkupConflict {
  readonly id: string;
  /** The author of the version that won; empty when that is a deletion. */
  readonly kept: string;
  readonly copied: string;
  readonly copiedAuthor: string;
}

const MAX_SLUG = 40;

/** A person's name as it stands in the names of files and in the ids of copies. */
export function authorSlug(name: string): string {
  const slug = name
    .normalize("NFKD")
    .replace(/[^A-Za-z0-9]+/g, "-")
    .replace(/^-+|-+$/g, "")
    .toLowerCase()
    .slice(0, MAX_SLUG);
  if (slug) return slug;
  return /[\p{L}\p{N}]/u.test(name) ? `someone-${shortHash(name)}` : "someone";
}

/**
 * Every markup once, in its newest version. Each other version that says something else stays as a copy beside it: nobody's
 * work is lost.
 */
export function mergeReviewerLayers<Entry extends SideEntry>(
  layers: readonly ReviewerLayer<Entry>[],
): { readonly markups: MergedEntry<Entry>[]; readonly conflicts: MarkupConflict[] } {
  const versions = layers.flatMap(({ author, markups }) =>
    markups.map((entry) => (entry.author ? entry : { ...entry, author })),
  );
  const byId = groupBy(versions, ({ id }) => id);
  const taken = new Set(byId.keys());
  const markups: MergedEntry<Entry>[] = [];
  const conflicts: MarkupConflict[] = [];
  for (const id of [...byId.keys()].sort()) {
    const [winner, ...others] = newestVersionsFirst(byId.get(id)!);
    if (!winner!.deleted) markups.push(winner!);
    const seen = new Set([payloadContent(winner!.payload)]);
    for (const version of others) {
      const content = payloadContent(version.payload);
      if (version.deleted || seen.has(content)) continue;
      seen.add(content);
      const copied = freeId(`${id}~${authorSlug(version.author)}`, content, taken);
      taken.add(copied);
      markups.push({ ...version, id: copied, conflictOf: id });
      conflicts.push({ id, kept: winner!.deleted ? "" : winner!.author, copied, copiedAuthor: version.author });
    }
  }
  return { markups, conflicts };
}

/** Among equal times the author that sorts first counts as newer. */
export function newestVersionsFirst<Entry extends SideEntry>(versions: readonly Entry[]): Entry[] {
  const order = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0);
  return versions.toSorted((a, b) => b.modified - a.modified || order(a.author, b.author));
}

/** What the payload says, whatever its markup is called and whose file it stands in. */
export function payloadContent(payload: string): string {
  return withAttributes(payload, { name: null, title: null, "qv-modified": null });
}

/**
 * Further copies have a number that is made from what they say. Counted numbers would give one id to different versions: not
 * every computer knows of the same ones.
 */
function freeId(id: string, content: string, taken: ReadonlySet<string>): string {
  let [free, hash] = [id, content];
  while (taken.has(free)) {
    hash = shortHash(hash);
    free = `${id}-${Number.parseInt(hash.slice(0, 8), 36)}`;
  }
  return free;
}

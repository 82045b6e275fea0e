import { readPdfDate } from "@quorvel/annotations/xfdf/reader/dates";
import { groupBy } from "@quorvel/core/groupBy";
import { firstIndexInSorted } from "@quorvel/core/sortedList";
import { attributeIn, withName } from "../markupText";
import {
  authorSlug,
  type MergedEntry,
  mergeReviewerLayers,
  newestVersionsFirst,
  payloadContent,
  type SideEntry,
} from "../mergeLayers";
import { shortHash } from "../shortHash";
import { joinReviews } from "./joinReviews";

/**
 * A version of a markup as it stands in the folder. It names those that its author had before them when they made it. So
 * everybody can tell a newer version, which takes the place of those, from one that was made at the same time elsewhere:
 * of these both stay. Clocks can't tell that.
 */
export interface SharedVersion extends SideEntry {
  /** The marks of earlier versions. */
  readonly replaced: readonly string[];
  /** It came with the drawing's file: what somebody has changed there since takes its place. */
  readonly isFromFile?: boolean;
}

/** Enough for somebody who was away while a markup was changed this often. */
const MAX_REPLACED = 60;

const marks = new WeakMap<SideEntry, string>();

/** Tells a version from all others of its markup: the second of its last change, and a hash of what it says. */
export function markOf(version: SideEntry): string {
  const known = marks.get(version);
  if (known) return known;
  const { deleted, modified, payload } = version;
  const mark = deleted
    ? `x${modified.toString(36)}`
    : `${secondIn(payload).toString(36)}.${shortHash(payloadContent(payload))}`;
  marks.set(version, mark);
  return mark;
}

function secondIn(payload: string): number {
  return secondOf(readPdfDate(/^<[^>]*\sdate="([^"]*)"/.exec(payload)?.[1]));
}

/** Files tell dates in whole seconds. */
export function secondOf(time: number | null): number {
  return Math.round((time ?? 0) / 1000);
}

/** When this version was made, by the clock there, and then the same of those that it replaced. */
export function knownSeconds(version: SharedVersion): number[] {
  return [markOf(version), ...version.replaced]
    .filter((mark) => !isOfDeletion(mark))
    .map((mark) => Number.parseInt(mark, 36));
}

function isOfDeletion(mark: string): boolean {
  return mark.startsWith("x");
}

/** The markup was deleted, and stands all the same: whoever deleted it didn't know of this version. */
export function outlivedDeletion({ replaced }: SharedVersion): boolean {
  return replaced.some(isOfDeletion);
}

/** The marks of these versions and of all that they replaced, in an order that is the same for everybody. */
export function lineOf(...versions: readonly SharedVersion[]): string[] {
  return latestMarks([...versions.map(markOf), ...versions.flatMap(({ replaced }) => replaced)]);
}

/** Each once, the newest first: they begin with their time. */
export function latestMarks(all: readonly string[]): string[] {
  return [...new Set(all)].sort().reverse().slice(0, MAX_REPLACED);
}

/** Clocks differ: what follows a version is newer than it, whatever the time is here. */
export function timeAfter(time: number, versions: readonly SideEntry[]): number {
  return Math.round(versions.reduce((latest, { modified }) => Math.max(latest, modified + 1), time));
}

export interface MergedVersions {
  /** Every markup once, with the copies of those that were changed by two people at a time. */
  readonly markups: readonly MergedEntry<SharedVersion>[];
  /** The deletions that hold. */
  readonly deletions: readonly SharedVersion[];
}

export function mergeVersions(all: readonly SharedVersion[]): MergedVersions {
  const versions = withoutOutdatedCopies(all);
  const ofEach = [...groupBy(versions, ({ id }) => id).values()].map((ofMarkup) => {
    const isReplaced = (version: SharedVersion) =>
      ofMarkup.some((other) => other.modified > version.modified && other.replaced.includes(markOf(version)));
    const current = ofMarkup.filter((version) => !isReplaced(version));
    return settled(current.map((version) => withFormer(version, ofMarkup)));
  });
  const answered = new Set(ofEach.map(([newest]) => attributeIn(newest!.payload, "inreplyto")));
  const standing = ofEach.flatMap((ofMarkup) => (answered.has(ofMarkup[0]!.id) ? outliving(ofMarkup) : ofMarkup));
  const { markups } = mergeReviewerLayers([{ author: "", markups: standing }]);
  const there = new Set(markups.filter(({ conflictOf }) => conflictOf === undefined).map(({ id }) => id));
  return {
    markups: withoutKnownCopies(markups, versions).map((markup) =>
      markup.conflictOf === undefined ? markup : { ...markup, payload: withName(markup.payload, markup.id) },
    ),
    deletions: standing.filter(({ id, deleted }) => deleted && !there.has(id)),
  };
}

/** Whoever deleted a markup that has an answer didn't know of that: it would go, too. */
function outliving(ofMarkup: readonly SharedVersion[]): readonly SharedVersion[] {
  const [deletion, version, ...others] = ofMarkup;
  if (!deletion!.deleted || !version) return ofMarkup;
  return [{ ...replacing(version, [deletion!], true), modified: timeAfter(0, [version, deletion!]) }, ...others];
}

/** Whether this can be the id of a copy of that version. Another by the same person has a number behind it. */
export function isCopyId(id: string, version: Pick<SharedVersion, "id" | "author">): boolean {
  const first = `${version.id}~${authorSlug(version.author)}`;
  return id.startsWith(first) && /^(?:-\d+)?$/.test(id.slice(first.length));
}

/**
 * Whoever first hears of somebody else's change makes a copy of the version that lost. When its author has gone on with that
 * elsewhere meanwhile, the copy is deleted.
 */
function withoutOutdatedCopies(versions: readonly SharedVersion[]): SharedVersion[] {
  const copied = new Set(versions.flatMap(({ id }) => (copiedId(id) === id ? [] : rootOf(id))));
  const replacedBy = idsByReplaced(versions.filter(({ id }) => copied.has(rootOf(id))));
  return versions.map((version) => {
    const { id, deleted } = version;
    if (deleted || copiedId(id) === id) return version;
    const by = replacedBy.get(replacedKey(id, markOf(version)));
    if (by === undefined || by === id) return version;
    return { ...version, payload: "", deleted: true, modified: timeAfter(0, [version]), replaced: lineOf(version) };
  });
}

/** For each replaced version the id of the one that took its place; null for several. */
function idsByReplaced(versions: readonly SharedVersion[]): ReadonlyMap<string, string | null> {
  const ids = new Map<string, string | null>();
  for (const { id, replaced } of versions) {
    for (const mark of replaced) {
      const key = replacedKey(id, mark);
      const before = ids.get(key);
      ids.set(key, before === undefined || before === id ? id : null);
    }
  }
  return ids;
}

function replacedKey(id: string, mark: string): string {
  return `${mark} ${rootOf(id)}`;
}

/** Copies of copies belong to the same markup. */
export function rootOf(id: string): string {
  return id.replace(/~.*$/, "");
}

/** The id of the markup that a copy was made from. Others give their own. */
export function copiedId(id: string): string {
  return id.replace(/~[^~]*$/, "");
}

/** A copy that somebody has taken over is a markup of its own by now. It may have been changed since, or deleted. */
function withoutKnownCopies(
  markups: readonly MergedEntry<SharedVersion>[],
  versions: readonly SharedVersion[],
): MergedEntry<SharedVersion>[] {
  if (markups.every(({ conflictOf }) => conflictOf === undefined)) return [...markups];
  const known = new Descendants(versions);
  return markups.filter((copy) => copy.conflictOf === undefined || !known.hasCopy(copy, copy.conflictOf));
}

/**
 * What was made from which version. Anybody can put tens of thousands of copies into the folder, too many to be compared with
 * each other.
 */
export class Descendants {
  /** Sorted, by the marks of the versions themselves and of all that they replaced. */
  readonly #ids = new Map<string, string[]>();

  constructor(versions: readonly SharedVersion[]) {
    for (const version of versions) {
      for (const mark of lineOf(version)) {
        const ids = this.#ids.get(mark);
        if (ids) ids.push(version.id);
        else this.#ids.set(mark, [version.id]);
      }
    }
    for (const ids of this.#ids.values()) ids.sort();
  }

  /** Whether there is a copy of the markup with this id that was made from this version of it. */
  hasCopy(version: SharedVersion, id: string): boolean {
    return this.#firstFrom(version, `${id}~`)?.startsWith(`${id}~`) === true;
  }

  /** Whether the markup with this id, or a copy of it, was made from this version. */
  has(version: SharedVersion, id: string): boolean {
    return this.#firstFrom(version, id) === id || this.hasCopy(version, id);
  }

  #firstFrom(version: SharedVersion, start: string): string | undefined {
    const ids = this.#ids.get(markOf(version)) ?? [];
    return ids[firstIndexInSorted(ids, (id) => id >= start)];
  }
}

/**
 * Of the versions of one markup those that say something of their own, the newest first. What the others replaced stays
 * replaced. Two people may review the same markup at a time: neither changed the markup itself.
 */
function settled(versions: readonly SharedVersion[]): SharedVersion[] {
  const alike = groupBy(newestVersionsFirst(versions), markOf).values();
  const standing: SharedVersion[] = [];
  for (const same of alike) {
    const version = replacing(same[0]!, same.slice(1), false);
    if (!version.deleted && standing.some((newer, place) => joins(standing, place, newer, version))) continue;
    standing.push(version);
  }
  const [newest, ...others] = standing;
  if (!newest) return [];
  const isDeletion = ({ deleted }: SharedVersion) => deleted;
  return [replacing(newest, others.filter(isDeletion), true), ...others.filter((version) => !isDeletion(version))];
}

/** What the replaced versions had replaced themselves may be known from them alone. */
function withFormer(version: SharedVersion, versions: readonly SharedVersion[]): SharedVersion {
  const former = versions.filter((other) => other !== version && version.replaced.includes(markOf(other)));
  const next = replacing(version, former, false);
  return next === version || next.replaced.length === version.replaced.length ? next : withFormer(next, versions);
}

/** The same version if that is nothing new. */
function replacing(version: SharedVersion, others: readonly SharedVersion[], themselves: boolean): SharedVersion {
  const known = new Set(version.replaced);
  const more = others.flatMap((other) => (themselves ? lineOf(other) : other.replaced));
  if (more.every((mark) => known.has(mark))) return version;
  return { ...version, replaced: latestMarks([...version.replaced, ...more]) };
}

/** Puts both versions in the newer one's place, if they are one markup with different reviews. */
function joins(standing: SharedVersion[], place: number, newer: SharedVersion, older: SharedVersion): boolean {
  const payload = newer.deleted ? null : joinReviews(newer.payload, older.payload);
  if (payload === null) return false;
  if (payload !== newer.payload) {
    standing[place] = { ...newer, payload, modified: timeAfter(0, [newer, older]), replaced: lineOf(newer, older) };
  }
  return true;
}

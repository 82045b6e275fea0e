import { type Annotation, UNNAMED_AUTHOR } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { groupBy } from "@quorvel/core/groupBy";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import { SharedStacking } from "../../SharedStacking";
import { type MergedEntry, payloadContent } from "../mergeLayers";
import { withNumbersOf } from "./folderPlaces";
import { isSameButFollowing } from "./joinReviews";
import {
  copiedId,
  Descendants,
  isCopyId,
  knownSeconds,
  latestMarks,
  lineOf,
  markOf,
  mergeVersions,
  outlivedDeletion,
  rootOf,
  type SharedVersion,
  secondOf,
  timeAfter,
} from "./versions";

/** The drawing that the markups of the folder are shown in, as it is during one pass. */
export interface ReviewedSheets {
  readonly store: AnnotationStore;
  readonly person: string;
  /** In milliseconds since 1970. */
  readonly now: number;
  /** All that the drawing ever held: what is gone was deleted. What went with its page isn't among these. */
  readonly heldIds: ReadonlySet<string>;
  /** The markup as the drawing's file brought it along. */
  readonly asRead: (id: string) => Annotation | undefined;
  /** Whether the drawing's file brought it along as it is now. */
  readonly isAsRead: (markup: Annotation) => boolean;
  /** The markup as older drafts brought it back, in place of what the file has. */
  readonly asDrafted: (id: string) => Annotation | undefined;
  /** The marks that the drawing's file gives for a markup, as `marksToSave` told them. */
  readonly savedMarks: (id: string) => readonly string[];
  /** Null for a markup that has no place in the file in the folder. */
  readonly payloadOf: (markup: Annotation) => string | null;
  /** Ready for the store; null for what has no place on the sheets here. */
  readonly markupOf: (payload: string) => Annotation | null;
}

/** What the files in the folder hold. */
export interface FolderVersions {
  readonly own: readonly SharedVersion[];
  readonly others: readonly SharedVersion[];
  /** Those of the others that the person made themselves, in another window: nobody has to tell them. */
  readonly ownElsewhere: readonly SharedVersion[];
}

export interface Outcome {
  /** New copies beside markups of the person's file, which were changed elsewhere at the same time. */
  readonly copies: readonly string[];
  /** What somebody else has deleted of the person's markups. */
  readonly deleted: readonly LostMarkup[];
  /** What somebody else has written anew, which only works under the person's name. */
  readonly rewritten: readonly LostMarkup[];
}

export interface LostMarkup {
  /** As it was before. */
  readonly markup: Annotation;
  /** The name of who did it, which can be the person's own: anybody can type it. */
  readonly by: string;
}

/** What the folder holds of one markup. */
interface KnownVersions {
  readonly told: readonly SharedVersion[];
  /** The same and those of its copies, or of what it is a copy of. */
  readonly related: readonly SharedVersion[];
  /** All that the person's own file holds. */
  readonly own: readonly SharedVersion[];
}

interface Standing {
  /** As it was on the sheets at the end of the last pass; null when it wasn't there. */
  readonly markup: Annotation | null;
  /** Null for what the drawing's file brought along, as long as nobody changes it. */
  readonly version: MergedEntry<SharedVersion> | null;
}

export const FROM_FOLDER = { origin: "import", source: "import", keepDates: true } as const;

/**
 * What one drawing knows of the markups that are shared in a folder. Each pass takes note of what was done on the sheets,
 * merges it with what others did, and shows the outcome. The person's file holds all that they made, changed or deleted, as it
 * stands after the merge: if another file disappears, nothing of theirs goes with it.
 */
export class SharedMarkups {
  readonly #standing = new Map<string, Standing>();
  /** The ids that belong in the person's file. */
  readonly #held = new Set<string>();
  /** That of the last pass: pages may have moved since. */
  #payloadOf: ReviewedSheets["payloadOf"] = () => null;

  readonly #stacking = new SharedStacking();
  #isFileRead = false;

  constructor(store: AnnotationStore) {
    store.events.on("change", (change) => {
      const { origin, source, modified } = change;
      if (origin !== "import" || source === LOADED_BY_PERSON) this.#stacking.follow(change);
      // Markups as they were left some time ago are no changes to what others have made of them since.
      if (source === "draft") for (const { after } of modified) this.#standing.delete(after.id);
    });
  }

  pass(folder: FolderVersions, sheets: ReviewedSheets): Outcome {
    const { store } = sheets;
    const isFirst = !this.#isFileRead;
    if (isFirst) this.#stacking.readFile(store.all().flatMap(({ id }) => sheets.asRead(id) ?? []));
    this.#isFileRead = true;
    store.transaction(() => this.#stacking.settle(store), FROM_FOLDER);
    for (const { id } of folder.own) this.#held.add(id);
    if (isFirst) this.#takeUpDrafted(folder, sheets);
    this.#noteSheets(folder, sheets);
    const held = this.entries();
    const ownMarks = new Set([...folder.own, ...held].map(markOf));
    const marksElsewhere = new Set(folder.ownElsewhere.map(markOf));
    const versions = [...folder.others, ...folder.own, ...held];
    const { markups, deletions } = mergeVersions(versions);
    // Also where somebody else has the copy already: their file can disappear.
    for (const markup of markups) if (ownMarks.has(markOf(markup))) this.#held.add(markup.id);
    this.#dropSettledCopies(versions, new Set(markups.map(({ id }) => id)), store);
    // Deleted by the person before, or there still as a copy. Later on nobody but others writes such into the person's file.
    const untold = new Set(folder.own.flatMap(({ id, deleted }) => (deleted && isFirst ? id : [])));
    for (const { conflictOf } of markups) if (conflictOf !== undefined) untold.add(conflictOf);
    const deleted = deletions.flatMap((version): LostMarkup[] => {
      const markup = store.get(version.id);
      const isKnown = untold.has(version.id) || marksElsewhere.has(markOf(version));
      return markup && isBy(sheets.person, markup) && !isKnown ? [{ markup, by: version.author }] : [];
    });
    const before = new Map(isFirst ? [] : store.all().map((markup) => [markup.id, markup]));
    const copies = this.#show(markups, deletions, sheets);
    const copied = new Set(markups.map(({ conflictOf }) => conflictOf));
    const rewritten = markups.flatMap((version): LostMarkup[] => {
      const [markup, now] = [before.get(version.id), store.get(version.id)];
      const mark = markOf(version);
      const isOthers = !ownMarks.has(mark) && !marksElsewhere.has(mark) && !copied.has(version.id);
      const isLost = isOthers && markup && now && isBy(sheets.person, markup) && saysOther(markup, now);
      return isLost ? [{ markup, by: version.author }] : [];
    });
    store.transaction(() => this.#stacking.restack(store), FROM_FOLDER);
    this.#payloadOf = sheets.payloadOf;
    const gone = deleted.filter(({ markup }) => !store.has(markup.id));
    return { copies: isFirst ? [] : copies, deleted: gone, rewritten };
  }

  /** Also a markup that somebody has deleted since. */
  knows(id: string): boolean {
    return this.#standing.has(id);
  }

  /** For the person's file, by their ids. */
  entries(): SharedVersion[] {
    return [...this.#held].sort().flatMap((id) => this.#standing.get(id)?.version ?? []);
  }

  /**
   * For the drawing's file: the marks of the versions that a save of it holds now, by id. Those that nobody had changed
   * before are left out. What was changed since the last pass is given with what it was changed from.
   */
  marksToSave(store: AnnotationStore): ReadonlyMap<string, readonly string[]> {
    const marks = new Map<string, readonly string[]>();
    for (const [id, { markup, version }] of this.#standing) {
      const now = store.get(id);
      const former = version ? [markOf(version)] : [];
      const payload = now && now !== markup ? this.#payloadOf(now) : null;
      if (payload !== null)
        marks.set(id, [markOf({ id, author: "", modified: 0, payload, deleted: false }), ...former]);
      else if (now && version && version.replaced.length > 0) marks.set(id, former);
    }
    return marks;
  }

  // ---- What was done here

  /** A version that drafts have brought back just as the folder has it was on the sheets, whatever was made of it since. */
  #takeUpDrafted({ own, others }: FolderVersions, sheets: ReviewedSheets): void {
    const versions = [...own, ...others];
    if (!versions.some(({ id }) => sheets.asDrafted(id))) return; // mostly there were no drafts, and nothing has to be merged
    for (const version of [...versions, ...mergeVersions(versions).markups]) {
      const markup = sheets.asDrafted(version.id);
      if (!markup || version.deleted) continue;
      const drafted = versionOf(markup, sheets);
      if (drafted && markOf(drafted) === markOf(version)) this.#standing.set(version.id, { markup, version });
    }
  }

  #noteSheets(folder: FolderVersions, sheets: ReviewedSheets): void {
    const { store, heldIds } = sheets;
    const versions = [...folder.own, ...folder.others];
    const told = groupBy(versions, ({ id }) => id);
    const related = groupBy(versions, ({ id }) => rootOf(id));
    for (const markup of store.all()) {
      if (markup.type === "unknown") continue;
      const { id } = markup;
      const known = { told: told.get(id) ?? [], related: related.get(rootOf(id)) ?? [], own: folder.own };
      if (!this.#isFormerCopy(markup, known, sheets)) this.#noteMarkup(markup, known, sheets);
    }
    for (const [id, { markup, version }] of this.#standing) {
      if (!markup || store.has(id)) continue;
      const before = version ?? versionOf(markup, sheets, this.#payloadOf(markup));
      if (before && heldIds.has(id)) this.#hold(null, deletionOf(before, sheets));
      else this.#standing.set(id, { markup: null, version });
    }
    // Deleted before the review began, or before the page was loaded again.
    let taken: Descendants | null = null;
    for (const version of folder.own) {
      const { id, deleted } = version;
      if (deleted || this.#standing.has(id) || store.has(id) || !heldIds.has(id)) continue;
      // Another window of the person's has taken over what somebody else made of the markup, and knows of the deletion.
      if (version.author !== sheets.person && outlivedDeletion(version)) continue;
      taken ??= new Descendants(folder.own);
      if (taken.hasCopy(version, id)) continue; // it is on the sheets as a copy
      const opened = openedFromFile(id, sheets);
      if (opened && !isOfSecond(version, opened)) continue; // wasn't on the sheets; what was is looked at below
      this.#hold(null, deletionOf(version, sheets));
    }
    for (const id of heldIds) {
      if (!this.#standing.has(id) && !store.has(id)) this.#noteDeletedBefore(id, related.get(rootOf(id)) ?? [], sheets);
    }
  }

  /** Unless the folder has another version than the one that was on the sheets: whoever deleted that didn't know. */
  #noteDeletedBefore(id: string, related: readonly SharedVersion[], sheets: ReviewedSheets): void {
    const opened = openedFromFile(id, sheets);
    const version = opened && versionOf(opened, sheets);
    if (!version) return;
    const told = related.filter((other) => other.id === id);
    const same = told.filter((other) => !other.deleted && isOfSecond(other, opened));
    // Files of people who have been away still tell what it was made from.
    const seen = [...marksBefore(id, related, sheets), ...lineOf(...same)];
    if (!told.every((other) => seen.includes(markOf(other)))) return;
    const replaced = lineOf({ ...version, replaced: seen }, ...told);
    this.#hold(null, deletionOf({ ...version, modified: timeAfter(0, [version, ...told]), replaced }, sheets));
  }

  /** A copy that was shown here only, back on the sheets with the person's drafts. It is nobody's until it is changed. */
  #isFormerCopy(markup: Annotation, { told, related }: KnownVersions, sheets: ReviewedSheets): boolean {
    const conflictOf = copiedId(markup.id);
    if (conflictOf === markup.id || this.#standing.has(markup.id)) return false;
    const version = versionOf(markup, sheets);
    if (!version) return false;
    if (related.some((other) => lineOf(other).includes(markOf(version)))) {
      // Where the folder has another version under this id, that takes its place.
      this.#standing.set(markup.id, { markup, version: told.length > 0 ? null : { ...version, conflictOf } });
      return true;
    }
    // Changed since, or made by the last pass before the page ended: then nobody else can know of it.
    const copied = related.filter((other) => isCopyId(markup.id, other));
    const isUntold = isCopyId(markup.id, { ...version, id: conflictOf });
    if (told.length > 0 || sheets.asRead(markup.id) || !(copied.length > 0 || isUntold)) return false;
    this.#hold(markup, { ...version, replaced: this.#copiedFrom(markup.id, copied, related, sheets) });
    return true;
  }

  /** What a copy was made from that was changed since. What it never held must not count as replaced: it would be lost. */
  #copiedFrom(
    id: string,
    copied: readonly SharedVersion[],
    related: readonly SharedVersion[],
    sheets: ReviewedSheets,
  ): readonly string[] {
    const markup = sheets.asDrafted(id);
    const drafted = markup && versionOf(markup, sheets);
    if (drafted && related.some((other) => lineOf(other).includes(markOf(drafted)))) return [markOf(drafted)];
    const [version, ...others] = copied;
    if (!version || others.length > 0) return [];
    const beside = this.#standing.get(version.id)?.version;
    const wasBeside = beside && markOf(beside) === markOf(version);
    return wasBeside ? [] : lineOf(version);
  }

  #noteMarkup(markup: Annotation, known: KnownVersions, sheets: ReviewedSheets): void {
    const { told, related } = known;
    const before = this.#standing.get(markup.id);
    if (before?.markup === markup && (before.version || told.length === 0)) return;
    // A copy that the file alone has needs its id: others would give it to the next copy.
    const isNew = !before && related.length === 0;
    if (isNew && (sheets.isAsRead(markup) ? !isBy(sheets.person, markup) : !isOwn(markup, sheets))) {
      this.#standing.set(markup.id, { markup, version: null });
      return;
    }
    const found = versionOf(markup, sheets);
    if (!found) return;
    // Of what follows other markups the others hear by whom it is: their windows write it anew, too.
    const isOthers = (before?.version?.author ?? markup.author) !== sheets.person;
    if (before?.markup && isOthers && isSameButFollowing(before.markup, markup)) {
      this.#standing.set(markup.id, { ...before, markup });
      return;
    }
    const change = before && this.#changeOf(before, found, sheets);
    if (change) this.#hold(markup, change);
    else if (before && (before.version || told.length === 0)) this.#standing.set(markup.id, { ...before, markup });
    else {
      const version = newVersion(markup, found, known, sheets, !before);
      if (version) this.#hold(markup, version);
      else this.#standing.set(markup.id, { markup, version: null });
    }
  }

  /** Null when the markup says the same as at the last pass. */
  #changeOf({ markup, version }: Standing, found: SharedVersion, sheets: ReviewedSheets): SharedVersion | null {
    const shown = markup && this.#payloadOf(markup);
    const former = version ?? (markup && versionOf(markup, sheets, shown));
    const isSame = shown
      ? shown === withNumbersOf(shown, found.payload) // its sheet may have been replaced by one that is stored otherwise
      : former !== null && markOf(former) === markOf(found);
    if (isSame || !former) return null;
    return { ...found, modified: timeAfter(found.modified, [former]), replaced: lineOf(former) };
  }

  #hold(markup: Annotation | null, version: SharedVersion): void {
    this.#held.add(version.id);
    this.#standing.set(version.id, { markup, version });
  }

  // ---- What others did

  /** Copies that stand on the sheets here only, until their version was changed, deleted, or taken over as another copy. */
  #dropSettledCopies(versions: readonly SharedVersion[], merged: ReadonlySet<string>, store: AnnotationStore): void {
    let known: Descendants | null = null;
    const settled = [...this.#standing].flatMap(([id, { version }]) => {
      const conflictOf = version?.conflictOf;
      if (!version || conflictOf === undefined || this.#held.has(id) || merged.has(id)) return [];
      known ??= new Descendants(versions);
      return known.has(version, conflictOf) && store.childrenOf(id).length === 0 ? [id] : [];
    });
    // They stay known: nobody here has deleted them.
    for (const id of settled) this.#standing.set(id, { markup: null, version: null });
    if (settled.length > 0) store.remove(settled, FROM_FOLDER);
  }

  #show(
    markups: readonly MergedEntry<SharedVersion>[],
    deletions: readonly SharedVersion[],
    sheets: ReviewedSheets,
  ): readonly string[] {
    const { store } = sheets;
    const put = new Map<Annotation, SharedVersion>();
    for (const version of markups) {
      const there = store.get(version.id) ?? null;
      const markup = this.#isShown(version, there, sheets) ? null : sheets.markupOf(version.payload);
      if (markup) put.set(markup, version);
      else this.#standing.set(version.id, { markup: there, version });
    }
    const isDeleted = new Set(deletions.map(({ id }) => id));
    const parents = new Set([...put.keys()].map(({ inReplyTo }) => inReplyTo));
    const isAnswered = (id: string): boolean =>
      parents.has(id) || store.childrenOf(id).some((child) => !isDeleted.has(child.id));
    const remove: string[] = [];
    for (const version of deletions) {
      const there = store.get(version.id);
      const payload = there && isAnswered(there.id) ? sheets.payloadOf(there) : null;
      if (there && payload !== null) {
        // Whoever deleted it didn't know of the answer, which would go with it.
        const found = versionOf(there, sheets, payload)!;
        this.#hold(there, { ...found, modified: timeAfter(0, [version]), replaced: lineOf(version) });
      } else {
        if (there) remove.push(version.id);
        this.#standing.set(version.id, { markup: null, version });
      }
    }
    if (put.size + remove.length === 0) return [];
    store.transaction(() => {
      store.remove(remove);
      store.put([...put.keys()]);
    }, FROM_FOLDER);
    const copies = [...put.keys()].flatMap(({ id }) => {
      const original = copiedId(id);
      const isNews = original !== id && !this.#standing.has(id) && this.#held.has(original) && store.has(original);
      return isNews ? [id] : [];
    });
    for (const [{ id }, version] of put) this.#standing.set(id, { markup: store.get(id) ?? null, version });
    return copies;
  }

  #isShown(version: SharedVersion, there: Annotation | null, { payloadOf, isAsRead }: ReviewedSheets): boolean {
    if (!there) return false;
    const before = this.#standing.get(version.id);
    if (before?.version) return markOf(before.version) === markOf(version);
    // Read from a PDF, the same markup can be written a little differently.
    const isUnchanged = isAsRead(there) && isOfSecond(version, there);
    return isUnchanged || payloadContent(payloadOf(there) ?? "") === payloadContent(version.payload);
  }
}

function versionOf(
  markup: Annotation,
  { person, payloadOf }: ReviewedSheets,
  payload = payloadOf(markup),
): SharedVersion | null {
  const { id, modifiedAt } = markup;
  if (payload === null) return null;
  return { id, author: person, modified: modifiedAt ?? 0, payload, deleted: false, replaced: [] };
}

function deletionOf(version: SharedVersion, { person, now }: ReviewedSheets): SharedVersion {
  const { id } = version;
  const modified = timeAfter(now, [version]);
  return { id, author: person, modified, payload: "", deleted: true, replaced: lineOf(version) };
}

/** A markup of the drawing's file as it was on the sheets before the person went on with it. */
function openedFromFile(id: string, { asRead, asDrafted }: ReviewedSheets): Annotation | undefined {
  return asRead(id) && (asDrafted(id) ?? asRead(id));
}

function isOfSecond(version: SharedVersion, { modifiedAt }: Annotation): boolean {
  return knownSeconds(version)[0] === secondOf(modifiedAt);
}

/** Review states are for everybody to give. */
function saysOther(one: Annotation, other: Annotation): boolean {
  if (one === other) return false;
  const textOf = ({ contents, page, rect, colour }: Annotation) =>
    JSON.stringify([contents, page, colour, Object.values(rect).map(Math.round)]);
  return textOf(one) !== textOf(other);
}

function isBy(person: string, { author }: Annotation): boolean {
  return author === person && author !== UNNAMED_AUTHOR;
}

/**
 * Nobody's markups are everyone's. Those that are still as in the drawing's file needn't be shared: everybody has them. What
 * neither that file nor drafts brought along was loaded by the person, such as the answers of somebody without the folder.
 */
function isOwn(markup: Annotation, { person, asRead, asDrafted }: ReviewedSheets): boolean {
  const isUnnamed = !markup.author || markup.author === UNNAMED_AUTHOR;
  const isLoaded = asDrafted(markup.id) === undefined;
  return isUnnamed || isBy(person, markup) || asRead(markup.id) !== undefined || isLoaded;
}

/** A markup of the sheets as the folder is to have it; null where the folder has it already, or a newer one. */
function newVersion(
  markup: Annotation,
  found: SharedVersion,
  known: KnownVersions,
  sheets: ReviewedSheets,
  isJustRead: boolean,
): SharedVersion | null {
  const second = secondOf(markup.modifiedAt);
  if (known.related.some((version) => knownSeconds(version).includes(second))) return null;
  const isFromFile = sheets.isAsRead(markup);
  const former = isFromFile ? replacedByFile(markup, known, sheets, isJustRead) : replacedBy(markup, known, sheets);
  if (!former) return null;
  // Everybody who opens the file finds it: they are to say the same of it.
  const origin = isFromFile && { author: markup.author ?? "", isFromFile };
  const seen = [...lineOf(...former), ...marksBefore(markup.id, known.related, sheets)];
  const replaced = latestMarks(seen.filter((mark) => mark !== markOf(found)));
  return { ...found, ...origin, modified: timeAfter(found.modified, former), replaced };
}

/**
 * Of the versions that a markup was made from before the folder was read: those that the drawing's file brought along or was
 * made from, and what drafts brought back. Beside drafts the file's version can stand as a copy, which is to stay. Then those
 * count that the copy was made from.
 */
function marksBefore(id: string, related: readonly SharedVersion[], sheets: ReviewedSheets): readonly string[] {
  const marksOfOne = (markup: Annotation | undefined) => {
    const version = markup && versionOf(markup, sheets);
    return version ? [markOf(version)] : [];
  };
  const inFile = [...sheets.savedMarks(id), ...marksOfOne(sheets.asRead(id))];
  const drafted = marksOfOne(sheets.asDrafted(id));
  if (drafted.length === 0) return inFile;
  const madeFrom = inFile.flatMap((mark) => {
    const copy = related.find((other) => other.id !== id && !other.deleted && markOf(other) === mark);
    return copy?.replaced ?? [mark];
  });
  return [...drafted, ...madeFrom];
}

/**
 * The versions that the file's own markup takes the place of, which the folder doesn't know: somebody who doesn't take part
 * has changed it there, and had before them only what the file held. Null for an older save of the drawing.
 */
function replacedByFile(
  markup: Annotation,
  { told, related }: KnownVersions,
  { asRead, savedMarks }: ReviewedSheets,
  isJustRead: boolean,
): readonly SharedVersion[] | null {
  const marks = savedMarks(markup.id);
  // A file that tells of no versions has held only such as nobody had changed before.
  const isUntold = marks.length === 0;
  const isSince = ({ replaced }: SharedVersion) => isUntold || marks.some((mark) => replaced.includes(mark));
  const wasInFile = (version: SharedVersion) =>
    marks.includes(markOf(version)) || (version.isFromFile === true && isSince(version));
  // What the file held before can be a copy by now; the file may have that as well.
  const isCopy = ({ id }: SharedVersion) => id !== markup.id && copiedId(id) === markup.id && !asRead(id);
  const before = [
    ...told.filter((version) => wasInFile(version) || (isUntold && version.replaced.length === 0)),
    ...related.filter((version) => isCopy(version) && wasInFile(version)),
  ];
  const isNewer = (second = 0) => second > secondOf(markup.modifiedAt);
  // The file may have been saved again since it was read. Of one just read the time tells nothing: clocks differ.
  const known = isJustRead ? [] : told.flatMap(knownSeconds);
  const isOlder =
    (known.length > 0 && known.every((second) => isNewer(second))) ||
    before.some((version) => version.isFromFile && isNewer(knownSeconds(version)[0]));
  return isOlder ? null : before;
}

/** The versions that a markup takes the place of, which stood on the sheets before the folder told of it. */
function replacedBy(
  markup: Annotation,
  { told, own }: KnownVersions,
  sheets: ReviewedSheets,
): readonly SharedVersion[] {
  const second = secondOf(markup.modifiedAt);
  const read = sheets.asRead(markup.id);
  const before = [read, sheets.asDrafted(markup.id)].flatMap((one) => (one ? [secondOf(one.modifiedAt)] : []));
  return told.filter((version) => {
    const made = version.deleted ? secondOf(version.modified) : knownSeconds(version)[0]!;
    // What the file has can be older than what the person shared last time, and that wasn't on the sheets then.
    const isOwn = !read && own.includes(version) && version.author === sheets.person && made <= second;
    return isOwn || before.includes(made);
  });
}

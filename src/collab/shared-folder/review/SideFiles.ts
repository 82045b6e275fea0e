import { UNNAMED_AUTHOR } from "@quorvel/annotations/model/markupRecord";
import { messageOf } from "@quorvel/core/messageOf";
import { shortHash } from "../shortHash";
import type { PageOrder } from "./commonPages";
import type { ToldSheets } from "./folderPlaces";
import { MAX_SIDE_FILES, type SharedFolder, sideFilesIn } from "./folders";
import type { FolderVersions } from "./SharedMarkups";
import type { MeasuresNews } from "./sharedMeasures";
import { authorOfSideFile, isSideFileOf, sideFileName } from "./sideFileNames";
import {
  MAX_SIDE_BYTES,
  NOTHING_BESIDE,
  ownerOfSideFile,
  readSideFile,
  type SideElements,
  type SideFile,
  UNFINISHED,
  writeSideFile,
} from "./sideFileText";
import { lineOf, type SharedVersion } from "./versions";

export interface RefusedFile {
  readonly name: string;
  /** A phrase. */
  readonly reason: string;
  /** There is nothing in it that could be lost. */
  readonly isEmpty?: boolean;
}

/** Who writes: two people can have one name, and one person two computers. */
export interface Writer {
  readonly person: string;
  readonly id: string;
  /** The ids of the person's other windows. */
  readonly otherWindows?: ReadonlySet<string>;
}

export interface FolderReading extends FolderVersions {
  readonly refused: readonly RefusedFile[];
  /** The person's file could not be read: nothing may be written in its place. */
  readonly unreadOwn: string | null;
  /** What the person's file holds beside the markups. */
  readonly ownBeside: SideElements;
  /** The scales and viewports that the others have set. */
  readonly othersMeasures: readonly MeasuresNews[];
  /** How the others count the drawing's pages. */
  readonly othersPages: readonly PageOrder[];
  /** How those pages were stored, and what has replaced them. */
  readonly othersSheets: readonly ToldSheets[];
}

/** Of the files that are listed. */
const MOST_LOOKED_AT = 200;

interface ReadFile {
  readonly text: string;
  readonly content: SideFile;
}

/**
 * Everybody's markups beside one drawing. A file that can't be read at the moment, or is gone, counts as it last was: what
 * people delete they say so. Only files from elsewhere, which name no writer, just leave it out.
 */
export class SideFiles {
  readonly #read = new Map<string, ReadFile>();
  /** What files from elsewhere held before they were last changed, by id. */
  readonly #former = new Map<string, SharedVersion>();
  /** The hashes of those that were not complete the last time, by name. */
  readonly #unfinished = new Map<string, string>();
  #names: ReadonlySet<string> = new Set();

  constructor(
    readonly folder: SharedFolder,
    readonly drawing: string,
  ) {}

  /** Null when the folder doesn't hold the drawing, as while a network share is gone. */
  async readAll(writer: Writer): Promise<FolderReading | null> {
    const listed = await this.folder.list();
    if (!listed.includes(this.drawing)) return null;
    const names = sideFilesIn(listed, this.drawing);
    const refused = await this.#readFiles(names, writer);
    this.#names = new Set(names);
    const versionsOf = (wantsOwn: boolean) =>
      [...this.#read.values()]
        .filter(({ content }) => isBy(writer, content) === wantsOwn)
        .flatMap(({ content }) => content.layer.markups);
    const [own, others] = [versionsOf(true), versionsOf(false)];
    const unreadOwn = this.#unreadOwn(refused, writer);
    const [ownName] = this.#ownNames(writer);
    const ownBeside = this.#read.get(ownName ?? "")?.content ?? NOTHING_BESIDE;
    const othersFiles = [...this.#read.values()].flatMap(({ content }) =>
      content.writer && content.writer !== writer.id ? content : [],
    );
    const othersMeasures = othersFiles.flatMap(({ measures, layer }) =>
      measures.map((news) => ({ ...news, by: layer.author })),
    );
    const othersPages = othersFiles.map(({ pages }) => pages);
    const othersSheets = othersFiles.map(({ places, issues }) => ({ places, issues }));
    const all = [...others, ...this.#leftOut([...own, ...others])];
    const ownElsewhere = othersFiles
      .filter((file) => writer.otherWindows?.has(file.writer))
      .flatMap(({ layer }) => layer.markups.filter(({ author }) => author === writer.person));
    return { own, others: all, ownElsewhere, refused, unreadOwn, ownBeside, othersMeasures, othersPages, othersSheets };
  }

  /** The person's own files come first. What can't be read, which anybody can leave by the hundred, takes nobody's place. */
  async #readFiles(names: readonly string[], writer: Writer): Promise<RefusedFile[]> {
    const isOwn = (name: string) => this.#mayBeOwn(name, writer);
    const ordered = [...names.filter(isOwn), ...names.filter((name) => !isOwn(name))].slice(0, MOST_LOOKED_AT);
    const refused: RefusedFile[] = [];
    let places = MAX_SIDE_FILES;
    while (ordered.length > 0 && places > 0) {
      const next = ordered.splice(0, places);
      const unread = (await Promise.all(next.map((name) => this.#readOne(name)))).filter((one) => one !== null);
      refused.push(...unread);
      places -= next.length - unread.length;
    }
    return [...refused, ...ordered.map((name) => ({ name, reason: `more than ${MAX_SIDE_FILES} people's files` }))];
  }

  /** As long as there is one that can be read, others that only have the person's name keep nothing from being shared. */
  #unreadOwn(refused: readonly RefusedFile[], writer: Writer): string | null {
    const own = this.#ownNames(writer);
    const unread = refused.filter(({ name, isEmpty }) =>
      own.length > 0 ? own.includes(name) : !isEmpty && this.#mayBeOwn(name, writer),
    );
    return unread[0]?.name ?? null;
  }

  /** Deletions of what no file holds any more. Whoever changed such a markup meanwhile has a newer version. */
  #leftOut(versions: readonly SharedVersion[]): SharedVersion[] {
    const there = new Set(versions.map(({ id }) => id));
    return [...this.#former.values()]
      .filter(({ id }) => !there.has(id))
      .map((version) => ({ ...version, payload: "", deleted: true, replaced: lineOf(version) }));
  }

  async #readOne(name: string): Promise<RefusedFile | null> {
    try {
      const size = await this.folder.size(name);
      if (size === 0) return { name, reason: this.#unfinishedReason(name, ""), isEmpty: true };
      if (!(size <= MAX_SIDE_BYTES)) return { name, reason: "over 2 MB" };
      const text = await this.folder.read(name);
      const before = this.#read.get(name);
      if (text === before?.text) return null;
      const content = readSideFile(text, authorOfSideFile(name));
      if (!content.ok) {
        return { name, reason: content.reason === UNFINISHED ? this.#unfinishedReason(name, text) : content.reason };
      }
      this.#unfinished.delete(name);
      if (before && !before.content.writer && !content.writer) {
        for (const version of before.content.layer.markups) this.#former.set(version.id, version);
      }
      this.#read.set(name, { text, content });
      return null;
    } catch (error) {
      return { name, reason: messageOf(error) };
    }
  }

  /** A file of which nothing more has come since the last time isn't being written. */
  #unfinishedReason(name: string, text: string): string {
    const hash = shortHash(text);
    const isStill = this.#unfinished.get(name) === hash;
    this.#unfinished.set(name, hash);
    if (!isStill) return UNFINISHED;
    const owner = this.#read.get(name)?.content.layer.author ?? ownerOfSideFile(text, authorOfSideFile(name));
    return `the file with ${owner}'s markups is ${text === "" ? "empty" : "damaged"}`;
  }

  #mayBeOwn(name: string, writer: Writer): boolean {
    const known = this.#read.get(name);
    if (known) return isBy(writer, known.content) && isSideFileOf(this.drawing, name);
    const [start, end] = sideFileName(this.drawing, writer.person).split(/(?=\.markups\.xfdf$)/);
    return (
      name.startsWith(start!) && /^(?:-\d+)?$/.test(name.slice(start!.length, -end!.length)) && name.endsWith(end!)
    );
  }

  /**
   * Brings the person's file up to date. To be called after `readAll`. Gives the sentence of a refusal. Who has shared nothing
   * yet has none, unless `isNeeded` for how the pages are ordered or placed.
   */
  async write(
    entries: readonly SharedVersion[],
    writer: Writer,
    beside = NOTHING_BESIDE,
    isNeeded = false,
  ): Promise<string | null> {
    const written = writeSideFile(writer.person, entries, writer.id, beside);
    if (!written.ok) return written.reason;
    const { text } = written;
    const isNew = isNeeded || entries.length > 0 || beside.measures.length > 0;
    const name = this.#ownNames(writer)[0] ?? (isNew ? await this.#freeName(writer) : null);
    if (name === null || (this.#names.has(name) && this.#read.get(name)?.text === text)) return null;
    await this.folder.write(name, text);
    const content = readSideFile(text, authorOfSideFile(name));
    if (content.ok) this.#read.set(name, { text, content });
    return null;
  }

  #ownNames(writer: Writer): string[] {
    const own = [...this.#read].filter(
      ([name, { content }]) => isSideFileOf(this.drawing, name) && isBy(writer, content),
    );
    return own.map(([name]) => name).sort();
  }

  /** Nobody's file is written over, also not one that the list left out. */
  async #freeName({ person }: Writer): Promise<string> {
    for (let count = 1; ; count++) {
      const name = sideFileName(this.drawing, person, count);
      const isThere = this.#names.has(name) || this.#read.has(name) || (await this.#exists(name));
      if (!isThere) return name;
    }
  }

  #exists(name: string): Promise<boolean> {
    return this.folder.size(name).then(
      () => true,
      () => false,
    );
  }
}

/** Files from elsewhere name no writer: they belong to the person under whose name alone they are. */
function isBy({ person, id }: Writer, { writer, layer }: SideFile): boolean {
  if (writer) return writer === id;
  const markups = layer.markups.filter(({ deleted }) => !deleted);
  return person !== UNNAMED_AUTHOR && markups.length > 0 && markups.every(({ author }) => author === person);
}

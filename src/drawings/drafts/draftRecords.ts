import type { SavedPlace } from "@app/model/sheets/sheetWays";
import type { RedactionLeftover, TypedPageText } from "@app/state/engine-access/hooks/commandHooks";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";

/** Markups of a drawing that its file doesn't have yet, laid over that file when it is opened again. */
export interface DraftRecord {
  /** The drawing's name. */
  readonly name: string;
  /** All markups, and what the drawing holds beside them. Pages count as in the file that the draft lies over. */
  readonly xfdf: string;
  /**
   * When markups were last changed, by their ids, in ms since 1970: the XFDF tells whole seconds, and who works together needs to
   * know which of two changes is newer.
   */
  readonly modified?: Readonly<Record<string, number>>;
  /** When it was written, in ms since 1970. */
  readonly at: number;
  /** The last change of the journal that it holds. */
  readonly seq?: number;
  /** The id of the copy of the drawing that is kept with it. */
  readonly file?: string;
  /** The id of the drawing's file in the library. The file may have another name than the drawing. */
  readonly libraryFile?: string;
  /** The ids of markups that the drawing once held and that were deleted. */
  readonly gone?: readonly string[];
  /** As `documentIdOf` gives it for the file: another program may change that before the draft is needed. */
  readonly documentId?: string;
  /** How the file's sheets were stored: another program may store their next issue turned, or with its origin elsewhere. */
  readonly sheets?: readonly (SavedPlace | null)[];
  /** Pages of the file that the drawing had no longer: the draft tells nothing of them. */
  readonly withoutPages?: readonly number[];
  /** The ids of markups that a redaction took, its marks included: the file still holds what was redacted. */
  readonly unredacted?: readonly string[];
  /** The drawing's pages were others than those of the file. */
  readonly changedPages?: ChangedPages;
  /** What stood in the text field over a page. */
  readonly typed?: TypedPageText;
  /** What the redaction check still had to say. */
  readonly redactionLeft?: readonly RedactionLeftover[];
}

/** A copy of a drawing that has its pages as they were changed. */
export interface ChangedPages {
  /** The copy's id. Its own drafts lie under it, too. */
  readonly file: string;
  /** For each of its pages, which one of the file on the disk that was; -1 for a new one. */
  readonly pages: readonly number[];
  /** The file on the disk, as copies of drawings are named. */
  readonly of: string | null;
  /** How many pages the file on the disk has. */
  readonly count: number;
  /** The next save must not build on the file on the disk. */
  readonly isAfresh?: true;
  /** The copy is only what stands behind the file, which has this size. */
  readonly behind?: number;
}

/** What changed since the draft was written. */
export type JournalRecord = JournalledChange | ManyChanges;

export interface JournalledChange {
  /** Only ever rises. */
  readonly seq: number;
  readonly id: string;
  /** The markup by itself; null when it was deleted. */
  readonly xfdf: string | null;
  /** When it was changed, as in drafts. */
  readonly modified?: number | null;
}

/** Some of many markups that changed at once. Their texts would take too long: the next draft has them. */
export interface ManyChanges {
  readonly seq: number;
  readonly markups: readonly Annotation[];
  readonly removed: readonly string[];
}

/** A copy of a drawing that the browser keeps, since it can't open the file on the disk again by itself. */
export interface KeptFileMeta {
  readonly id: string;
  readonly name: string;
  readonly size: number;
  /** When it was kept, in ms since 1970. */
  readonly at: number;
  /** The file of the library that the drawing is. */
  readonly libraryFile?: string;
  /** The page that wrote it, as `thisPage` names it. */
  readonly writer?: string;
  /** The drawing was made here and never saved. Its drafts lie under the copy's id. */
  readonly isNew?: true;
  /** The name of a protected file whose pages it holds. The copy has that file's password, the drawing has none. */
  readonly guardedBy?: string;
}

/**
 * Where drafts, their journals and copies of drawings outlive the page. Drafts and journals stand under the key of the
 * file that they lie over. Writes are done in the order in which they were asked for.
 */
export interface DurableStore {
  appendJournal(key: string, records: readonly JournalRecord[]): Promise<void>;
  /** In the order of their numbers. */
  readJournal(key: string): Promise<readonly JournalRecord[]>;
  /** Replaces the draft and, in the same step, drops what the journal had up to its `seq`. */
  putDraft(key: string, record: DraftRecord): Promise<void>;
  getDraft(key: string): Promise<DraftRecord | null>;
  /** Drops the journal too. */
  dropDraft(key: string): Promise<void>;
  /** Drops the changes of the journal that have higher numbers. */
  dropChangesAfter(key: string, seq: number): Promise<void>;
  /** Keys that start like this and have a draft or a journal. */
  keysWithDrafts(start: string): Promise<ReadonlySet<string>>;

  putFile(meta: KeptFileMeta, bytes: Uint8Array): Promise<void>;
  getFile(id: string): Promise<{ readonly meta: KeptFileMeta; readonly bytes: Uint8Array } | null>;
  listFiles(): Promise<readonly KeptFileMeta[]>;
  deleteFile(id: string): Promise<void>;
}

/** The last change of each markup after that number, with its text or as its record; null when it was deleted. */
export function replayJournal(
  records: readonly JournalRecord[],
  after: number,
): ReadonlyMap<string, JournalledChange | Annotation | null> {
  const last = new Map<string, JournalledChange | Annotation | null>();
  for (const record of records.toSorted((a, b) => a.seq - b.seq)) {
    if (record.seq <= after) continue;
    if ("id" in record) last.set(record.id, record.xfdf === null ? null : record);
    else {
      for (const markup of record.markups) last.set(markup.id, markup);
      for (const id of record.removed) last.set(id, null);
    }
  }
  return last;
}

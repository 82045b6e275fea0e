import { isUnsaved } from "@app/state/drawing/changes";
import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { afterPaint } from "@quorvel/viewer/layers/page-overlays/moments";
import type { JournalRecord } from "../drafts/draftRecords";
import { draftStorage } from "../drafts/draftStorage";
import { DraftTexts, withoutWords } from "../drafts/draftTexts";
import { pageWay } from "../drafts/pageWays";
import { Rest } from "./rest";

/** From so many markups on that change at once, their records are kept and not their texts, which take far longer. */
const MANY = 100;
/** So many are on their way within milliseconds. Painting them first takes longer, and a page can end meanwhile. */
const AT_ONCE = 1000;
/** Who has changed nothing for so long pauses. A key that is held down repeats faster. */
const PAUSE_MS = 100;
/** So many records stand in one entry: the browser puts what is much bigger into files of its own. */
const MANY_IN_ENTRY = 50;
/** What a journal may hold before the whole draft takes its place. */
const MAX_HELD = { changes: 400, characters: 1_500_000, ofMany: 20_000 } as const;
const CHANGE_CHARACTERS = 24;

/** Numbers the changes of all journals. Times make it go on where the last run of the page ended. */
let lastSeq = 0;
export function nextSeq(): number {
  lastSeq = Math.max(lastSeq + 1, Date.now());
  return lastSeq;
}

/** Tells whether the clock was set back since the last run: what has got a number by now seems older than it is. */
export function goOnFromSeq(seq: number): boolean {
  const isAhead = seq > lastSeq;
  lastSeq = Math.max(lastSeq, seq);
  return isAhead;
}

/** Keeps each change of a drawing's markups at once, in every place that the drawing has for drafts. */
export class ChangeJournal {
  #held = { changes: 0, characters: 0, ofMany: 0 };
  /** Markups whose present state isn't kept yet: many changed at once, or a place failed to take it. */
  #due = new Set<string>();
  /** Somebody may move thousands of markups again and again. They are kept now and then, and once the person pauses. */
  readonly #rest = new Rest(3);
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isKeepingMany = false;
  /** Those before it are done by then. */
  #lastWrite: Promise<void> = Promise.resolve();
  /** Whole drafts are made of them, too. */
  texts = new DraftTexts();

  constructor(
    private readonly drawing: Drawing,
    /** Told when a place failed to take changes. */
    private readonly failed: () => void,
  ) {}

  /** The whole draft should take its place. */
  get isFull(): boolean {
    const { changes, characters, ofMany } = this.#held;
    return changes > MAX_HELD.changes || characters > MAX_HELD.characters || ofMany > MAX_HELD.ofMany;
  }

  /** A whole draft is being written that holds all there is now. */
  startAnew(): void {
    this.#held = { changes: 0, characters: 0, ofMany: 0 };
  }

  /** The file has everything: nothing is left to be kept. */
  forgetDue(): void {
    this.#due = new Set();
  }

  note(markups: readonly Annotation[], removed: readonly Annotation[]): void {
    const count = markups.length + removed.length;
    if (count >= MANY) {
      for (const { id } of [...markups, ...removed]) this.#due.add(id);
      this.#keepManySoon();
      return;
    }
    this.#held.changes += count;
    for (const place of this.drawing.drafts) {
      const way = pageWay(this.drawing.pageIds, place.pageIds);
      const written = markups.flatMap((markup): JournalRecord[] => {
        const xfdf = this.texts.one(markup, way);
        this.#held.characters += markup.id.length + (xfdf?.length ?? 0) + CHANGE_CHARACTERS;
        return xfdf ? [{ seq: nextSeq(), id: markup.id, xfdf, modified: markup.modifiedAt }] : [];
      });
      const deleted = removed.map(({ id }): JournalRecord => ({ seq: nextSeq(), id, xfdf: null }));
      const records = [...written, ...deleted];
      if (records.length > 0) this.#append(place, records).catch(this.failed);
    }
  }

  /** Keeps these markups anew, as they are now. */
  noteAgain(ids: Iterable<string>): void {
    for (const id of ids) this.#due.add(id);
    this.hurry();
  }

  /** Keeps at once what would be kept after a rest: the page may be closing. */
  hurry(): void {
    if (this.#due.size > 0) this.keepDue().catch(this.failed);
  }

  #keepManySoon(): void {
    clearTimeout(this.#timer);
    if (this.#isKeepingMany) return;
    const waitMs = Math.min(this.#rest.leftMs, PAUSE_MS);
    if (waitMs === 0) void this.#keepMany();
    else this.#timer = setTimeout(() => isUnsaved(this.drawing) && void this.#keepMany(), waitMs);
  }

  async #keepMany(): Promise<void> {
    this.#isKeepingMany = true;
    if (this.#due.size > AT_ONCE) await afterPaint(); // the person sees the change first
    try {
      await this.#rest.after(() => this.keepDue());
    } catch {
      this.failed();
      return;
    } finally {
      this.#isKeepingMany = false;
    }
    if (this.#due.size > 0) this.#keepManySoon();
  }

  /** Done once every place has all changes that were made until now. Fails when one doesn't take them. */
  async keepDue(): Promise<void> {
    const ids = [...this.#due];
    this.#due = new Set();
    this.#held.ofMany += ids.length;
    if (ids.length === 0) {
      await this.#lastWrite;
      if (this.#due.size > 0) await this.keepDue(); // it failed, or there are more by now
    } else await Promise.all(this.drawing.drafts.map((place) => this.#append(place, this.#entriesFor(place, ids))));
  }

  #entriesFor(place: DraftPlace, ids: readonly string[]): JournalRecord[] {
    const { store, heldIds, pageIds } = this.drawing;
    const way = pageWay(pageIds, place.pageIds);
    const entries: JournalRecord[] = [];
    for (let at = 0; at < ids.length; at += MANY_IN_ENTRY) {
      const some = ids.slice(at, at + MANY_IN_ENTRY);
      const markups = some.flatMap((id) => {
        const markup = store.get(id);
        return (markup && markupOnMovedPages(withoutWords(markup), way)) ?? [];
      });
      // What went with its page, or with a redaction, isn't deleted: the file still has it.
      const removed = some.filter((id) => !store.has(id) && heldIds.has(id) && !place.redacted?.ids.has(id));
      entries.push({ seq: nextSeq(), markups, removed });
    }
    return entries;
  }

  async #append({ key }: DraftPlace, records: readonly JournalRecord[]): Promise<void> {
    const writing = draftStorage().appendJournal(key, records);
    this.#lastWrite = writing.catch(() => {});
    try {
      await writing;
    } catch (error) {
      for (const record of records) for (const id of idsIn(record)) this.#due.add(id);
      throw error;
    }
  }
}

function idsIn(record: JournalRecord): readonly string[] {
  return "id" in record ? [record.id] : [...record.markups.map(({ id }) => id), ...record.removed];
}

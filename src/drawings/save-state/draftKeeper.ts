import { showToast } from "@app/state/app-store";
import { type DraftPlace, type Drawing, frontDrawing, isUnsaved, noteChange } from "@app/state/drawing";
import {
  currentAdapter,
  libraryHooks,
  liveSessionHooks,
  pageTextHooks,
  reportEngineFailure,
} from "@app/state/engine-access";
import type { StoreChange } from "@quorvel/annotations/model/store";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { pauseEvery, yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { messageOf } from "@quorvel/core/messageOf";
import type { XmlElement } from "@quorvel/core/xml/guardedXml";
import { afterPaint, whileInSight } from "@quorvel/viewer/layers/page-overlays/moments";
import {
  comeBackUnasked,
  DraftTexts,
  documentIdOf,
  draftStorage,
  type FileParts,
  isSameBeside,
  type JournalRecord,
  type KeptWork,
  mergedBeside,
  movedBeside,
  pageWay,
  readKeptWork,
} from "../drafts";
import { newDraftKey } from "./draftPlaces";
import { FileCopy } from "./fileCopy";
import { markupsWithWork, putMarkups } from "./layingOver";
import { PageKeeper } from "./pageKeeper";
import { clockTime } from "./saveBadge";
import { type DrawingSaveState, NOTHING_TO_SAVE, saveState, saveTargetOf } from "./saveState";

/** The whole draft follows once the person rests for so long. */
const QUIET_MS = 1500;
/** Changes that the journal can't hold have the whole draft written at once, but not more often than this. */
const BETWEEN_DRAFTS_MS = 500;
/** What a journal may hold before the whole draft takes its place. */
const MAX_JOURNAL = { records: 400, characters: 1_500_000 } as const;
const RECORD_CHARACTERS = 24;
const REDACTION_LOST =
  "The last redaction was not saved, so its text is in this drawing again. The marks are back: apply them again, and save.";
/** Writing a big draft gives the page a turn this often. */
const SLICE_MS = 8;

/** Numbers the changes of all journals. Times make it go on where the last run of the page ended. */
let lastSeq = 0;
function nextSeq(): number {
  lastSeq = Math.max(lastSeq + 1, Date.now());
  return lastSeq;
}

/**
 * Keeps what is drawn on one drawing until a save has it: each change in the journal at once, and the whole draft a
 * moment later, in every place that the drawing has for drafts.
 */
export class DraftKeeper {
  #told: DrawingSaveState = NOTHING_TO_SAVE;
  /**
   * The place that the drawing was opened with, until its older drafts are laid over the drawing or discarded. Only the
   * journal goes there: a whole draft would replace them.
   */
  #unanswered: DraftPlace | null;
  /** What waits there, once the person was asked about it. */
  #offer: KeptWork | null = null;
  /** Why the whole draft can't be written there, once that is known. */
  #hindrance: string | null = null;
  /** Changes that its journal failed to take. */
  #unwritten: readonly JournalRecord[] = [];
  /** Markups that the person changed since the opening. Older drafts leave them alone. */
  readonly #touched = new Set<string>();

  #texts = new DraftTexts();
  #journal = { records: 0, characters: 0 };
  /** The changes told in this moment, and how many of them came from the markups and are in the journal. */
  #changes = { noted: 0, journalled: 0 };
  /** There are changes that only the next whole draft holds: other ones than of markups, or made in a live session. */
  #isBeyondJournal = false;

  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Writes to the same places happen one after the other. */
  #writing: Promise<unknown> = Promise.resolve();
  #nextWhole: Promise<void> | null = null;
  #wholeAt = 0;
  #wholePages: readonly string[];

  /** What the drawing held beside its markups when it was left, while that isn't on the drawing yet. */
  #besideLeft: readonly XmlElement[] | null = null;
  readonly #fileCopy = new FileCopy();
  readonly pages: PageKeeper;

  constructor(readonly drawing: Drawing) {
    this.pages = new PageKeeper(drawing, {
      keepWhole: () => this.keepWhole(),
      areWanted: () => !isInSession(drawing) && saveTargetOf(drawing) !== "library",
      tried: () => {
        if (isUnsaved(drawing) && saveTargetOf(drawing) !== "library") void this.#keep();
      },
    });
    this.#unanswered = drawing.drafts[0] ?? null;
    this.#wholePages = drawing.pageIds;
  }

  get told(): DrawingSaveState {
    return this.#told;
  }

  get isDraftOffered(): boolean {
    return this.#offer !== null;
  }

  tell(news: Partial<DrawingSaveState>): void {
    this.#told = { ...this.#told, ...news };
    if (frontDrawing() === this.drawing) saveState.set({ ...this.#told, target: saveTargetOf(this.drawing) });
  }

  // ---- What happens to the drawing

  /** Gives the function that ends it. */
  follow(): () => void {
    this.#besideLeft = null;
    const off = this.drawing.store.events.on("change", (change) => this.#journalChange(change));
    this.retarget();
    return off;
  }

  /** The drawing may belong elsewhere from now on: what was not kept there yet goes to the new place. */
  retarget(): void {
    this.tell({});
    if (this.#told.state.kind === "pending") this.#schedule(QUIET_MS);
  }

  /** To be told of everything that leaves the drawing unsaved. */
  noted(): void {
    if (frontDrawing() !== this.drawing) this.#besideLeft = null; // it is on the drawing by now, and may have changed
    this.#tally("noted");
    if (this.#told.state.kind !== "pending") this.tell({ state: { kind: "pending" } });
    this.#schedule(QUIET_MS);
    // A drawing from the disk can be opened again from there.
    const isInBrowser = !this.drawing.token && this.drawing.drafts.length > 0 && !isInSession(this.drawing);
    if (isInBrowser) this.#fileCopy.keep(this.drawing, (keepNote) => this.tell({ keepNote }));
    this.pages.noted();
  }

  #journalChange({ origin, added, modified, removed }: StoreChange): void {
    if (origin === "import" || origin === "remote") return;
    this.#tally("journalled");
    const markups = [...added, ...modified.map(({ after }) => after)];
    if (this.#unanswered) for (const { id } of [...markups, ...removed]) this.#touched.add(id);
    if (isInSession(this.drawing)) {
      this.#isBeyondJournal = true;
      return;
    }
    const records = this.#journal.records + markups.length + removed.length;
    const isFull = records > MAX_JOURNAL.records || this.#journal.characters > MAX_JOURNAL.characters;
    if (isFull || (this.#isBeyondJournal && !this.#unanswered)) void this.#autosave();
    this.#journal.records = records;
    for (const place of this.drawing.drafts) {
      // The whole draft has these changes, too. Where it can't go, the journal goes on whatever its length.
      if (isFull && place !== this.#unanswered) continue;
      const way = pageWay(this.drawing.pageIds, place.pageIds);
      const written = markups.flatMap((markup): JournalRecord[] => {
        const xfdf = this.#texts.one(markup, way);
        return xfdf ? [{ seq: nextSeq(), id: markup.id, xfdf }] : [];
      });
      const deleted = removed.map(({ id }): JournalRecord => ({ seq: nextSeq(), id, xfdf: null }));
      this.#append(place, [...written, ...deleted]);
    }
  }

  #append(place: DraftPlace, records: readonly JournalRecord[]): void {
    for (const { id, xfdf } of records) {
      this.#journal.characters += id.length + (xfdf?.length ?? 0) + RECORD_CHARACTERS;
    }
    draftStorage()
      .appendJournal(place.key, records)
      .catch(() => {
        if (place === this.#unanswered) this.#unwritten = [...this.#unwritten, ...records];
        this.#schedule(BETWEEN_DRAFTS_MS); // the whole draft may find room, or else tells why not
      });
  }

  /** Other changes than those of markups aren't in the journal. Which they are shows only when all were told. */
  #tally(what: "noted" | "journalled"): void {
    const { noted, journalled } = this.#changes;
    if (noted + journalled === 0) {
      queueMicrotask(() => {
        const told = this.#changes;
        this.#changes = { noted: 0, journalled: 0 };
        if (told.noted <= told.journalled) return;
        this.#isBeyondJournal = true;
        this.#keepSoon();
      });
    }
    this.#changes[what]++;
  }

  #keepSoon(): void {
    const wait = this.#wholeAt + BETWEEN_DRAFTS_MS - Date.now();
    if (wait <= 0 || this.drawing.pageIds !== this.#wholePages) void this.#autosave();
    else this.#schedule(Math.min(wait, BETWEEN_DRAFTS_MS)); // the clock may have been set back
  }

  #schedule(milliseconds: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#autosave(), milliseconds);
  }

  // ---- Writing drafts

  /** The drawing is being left: writes what is due, and what the engine alone knows of it while it still does. */
  leave(): void {
    clearTimeout(this.#timer);
    this.#besideLeft = besideOf(this.drawing);
    const isPending = this.#told.state.kind === "pending";
    // The library gets the drawing when it is in front again: until then it stays pending.
    if (isPending && saveTargetOf(this.drawing) === "library") void this.keepWhole().catch(() => {});
    else if (isPending) void this.#keep();
    void this.#inOrder(async () => {
      if (frontDrawing() !== this.drawing) this.#texts = new DraftTexts(); // of no use while nobody draws
    });
  }

  /** The page may be closing. */
  hide(): void {
    if (this.#told.state.kind === "pending") void this.#autosave();
  }

  /** The page is about to end: done once everything is kept, as far as that can be. */
  async finish(): Promise<void> {
    await this.pages.hurry();
    if (isInSession(this.drawing)) return;
    if (this.#told.state.kind !== "saved") await this.keepWhole();
  }

  async #autosave(): Promise<void> {
    clearTimeout(this.#timer);
    if (saveTargetOf(this.drawing) !== "library") await this.#keep();
    else if (!this.drawing.writing) await this.#keep(libraryHooks.saveBack);
    else {
      this.#schedule(QUIET_MS);
      await this.keepWhole().catch(() => {}); // tried again then
    }
  }

  /** Tells whether it is kept, and never fails: the badge tells why not. */
  async #keep(saveBack?: (drawing: Drawing) => Promise<void>): Promise<boolean> {
    if (isInSession(this.drawing)) return false;
    this.tell({ state: { kind: "saving" } });
    try {
      await this.keepWhole();
      if (saveBack) await saveBack(this.drawing);
      else if (this.pages.isWaiting) {
        this.tell({ state: { kind: "pending" } });
        return false;
      } else if (this.drawing.drafts.length === 0) throw new Error(noPlaceText(this.drawing));
      else if (this.pages.hindrance) throw new Error(this.pages.hindrance);
    } catch (error) {
      this.tell({ state: { kind: "error", message: messageOf(error) } });
      return false;
    }
    const { kind } = this.#told.state;
    if (kind === "pending") return true; // there are newer changes
    const isWaiting = this.#unanswered !== null && this.#isBeyondJournal;
    if (isWaiting) this.tell({ state: { kind: "pending" } });
    else if (kind !== "idle" || saveBack) this.tell({ state: { kind: "saved", at: Date.now() } });
    return !isWaiting;
  }

  /** Writes the whole draft into every place, and is done when all that the drawing held at the call is there. */
  keepWhole(): Promise<void> {
    this.#nextWhole ??= this.#inOrder(async () => {
      await afterPaint(); // thousands of markups may have changed in this frame
      this.#nextWhole = null;
      return this.#writeWhole();
    });
    return this.#nextWhole;
  }

  #inOrder<Result>(work: () => Promise<Result>): Promise<Result> {
    const done = this.#writing.then(work);
    this.#writing = done.catch(() => {});
    return done;
  }

  async #writeWhole(): Promise<void> {
    const { drawing } = this;
    const { store, heldIds, pageIds, name } = drawing;
    // All of this is taken at one moment: the journal holds what comes after it.
    const texts = this.#texts;
    const markups = store.all();
    const gone = [...heldIds].filter((id) => !store.has(id));
    const beside = this.#besideLeft ?? besideOf(drawing);
    const typed = pageTextHooks.typedOn?.(drawing) ?? null;
    const [seq, at] = [nextSeq(), Date.now()];
    this.#journal = { records: 0, characters: 0 };
    if (!this.#unanswered) this.#isBeyondJournal = false;
    this.#wholeAt = at;
    this.#wholePages = pageIds;

    const failures: unknown[] = [];
    const pause = pauseEvery(SLICE_MS, () => whileInSight((done) => void yieldToLoop().then(done)));
    const there = new Set(pageIds);
    const file = drawing.disk?.bytes ?? drawing.bytes;
    const documentId = file && documentIdOf(file);
    const writeTo = async (place: DraftPlace) => {
      const way = pageWay(pageIds, place.pageIds);
      const { redacted } = place;
      const changedPages = this.pages.copyFor(place);
      const xfdf = await texts.all(markups, movedBeside(beside, way), way, pause, redacted?.marks);
      if (!drawing.drafts.includes(place) || !isUnsaved(drawing)) return; // a save has it all
      const withoutPages = place.pageIds.flatMap((id, page) => (there.has(id) ? [] : [page]));
      const typedPage = typed ? way(typed.page) : -1;
      await draftStorage().keep(place.key, {
        ...{ name, xfdf, at, seq, gone: gone.filter((id) => !redacted?.ids.has(id)) },
        ...(documentId && { documentId }),
        ...(redacted && { unredacted: [...redacted.ids] }),
        ...(withoutPages.length > 0 && { withoutPages }),
        ...(changedPages && { changedPages }),
        ...(typed && typedPage >= 0 && { typed: { ...typed, page: typedPage } }),
        ...(this.#fileCopy.id && { file: this.#fileCopy.id }),
      });
    };
    for (const place of drawing.drafts) {
      const isWritten = place === this.#unanswered ? this.#completeJournal(place) : writeTo(place);
      await isWritten.catch((error) => failures.push(error)); // the other places get theirs all the same
    }
    if (failures.length > 0) throw failures[0];
  }

  /** Where older drafts wait, the journal has to hold everything. */
  async #completeJournal({ key }: DraftPlace): Promise<void> {
    const records = this.#unwritten;
    if (records.length > 0) await draftStorage().appendJournal(key, records);
    this.#unwritten = this.#unwritten.slice(records.length);
    if (this.#isBeyondJournal && this.#hindrance) throw new Error(this.#hindrance);
  }

  // ---- Older drafts

  /**
   * Lays the drafts that wait for this drawing over the markups of its file, or offers them to the person where the file
   * may be another one than they remember. Tells whether markups came back.
   */
  async layOver(): Promise<boolean> {
    const place = this.#unanswered;
    if (!place || this.#offer) return false;
    let work: KeptWork | null;
    try {
      work = await readWork(place.key);
    } catch (error) {
      // They may be there: nothing replaces them.
      this.#hindrance = messageOf(error);
      this.tell({ state: { kind: "error", message: this.#hindrance } });
      return false;
    }
    if (this.#unanswered !== place) return false;
    lastSeq = Math.max(lastSeq, work?.lastSeq ?? 0);
    const isKnownFile = this.drawing.token !== null || globalThis.window?.quorvelDesktop !== undefined;
    const isUnasked = comeBackUnasked(place.key, isKnownFile);
    if (!work || !this.#isNews(work, place)) {
      this.#answered();
      if (isUnsaved(this.drawing)) this.#schedule(QUIET_MS);
      else if (work) void this.#drop([place]);
      return false;
    }
    if (work.file) this.#fileCopy.found(work.file);
    if (!isUnasked) {
      this.#offer = work;
      this.#hindrance = "an older draft has to be restored or discarded first";
      this.tell({ draft: { name: this.drawing.name, at: work.at } });
      return false;
    }
    if (await this.#take(work, place)) {
      showToast(
        work.isUnredacted ? REDACTION_LOST : `Unsaved markups from ${clockTime(work.at)} are back. Save to keep them.`,
      );
    }
    return true;
  }

  async restoreOffer(): Promise<void> {
    const [place, work] = [this.#unanswered, this.#offer];
    if (place && work && (await this.#take(work, place)) && work.isUnredacted) showToast(REDACTION_LOST);
  }

  discardOffer(): void {
    const place = this.#unanswered;
    if (!place || !this.#offer) return;
    this.#answered();
    if (this.drawing.drafts.includes(place) && isUnsaved(this.drawing)) void this.#autosave();
    else void this.#drop([place]);
  }

  /** Whole drafts go to every place from here on. */
  #answered(): void {
    this.#unanswered = null;
    this.#offer = null;
    this.#hindrance = null;
    this.#unwritten = [];
    this.#touched.clear();
    this.tell({ draft: null });
  }

  #isNews(work: KeptWork, place: DraftPlace): boolean {
    const { drawing } = this;
    const way = pageWay(place.pageIds, drawing.pageIds);
    const isOther = (beside: readonly XmlElement[]) => !isSameBeside(beside, besideOf(drawing));
    const beside = besideWithWork(drawing, work, place);
    if (work.typed) return true;
    return markupsWithWork(drawing, work, way, this.#touched) !== null || (beside !== null && isOther(beside));
  }

  /** False when only the markups are back, which the person is told. The older draft stays then. */
  async #take(work: KeptWork, place: DraftPlace): Promise<boolean> {
    const { drawing } = this;
    const markups = markupsWithWork(drawing, work, pageWay(place.pageIds, drawing.pageIds), this.#touched);
    const beside = besideWithWork(drawing, work, place);
    for (const id of work.gone) if (!this.#touched.has(id)) drawing.heldIds.add(id);
    if (markups) putMarkups(drawing, markups);
    try {
      if (beside && !isSameBeside(beside, besideOf(drawing))) await putBeside(drawing, beside);
    } catch (error) {
      this.#hindrance = messageOf(error);
      noteChange(drawing);
      reportEngineFailure("Restoring the scales", error);
      return false;
    }
    this.#answered();
    const typedPage = work.typed ? pageWay(place.pageIds, drawing.pageIds)(work.typed.page) : -1;
    if (work.typed && typedPage >= 0) pageTextHooks.bringBack?.(drawing, { ...work.typed, page: typedPage });
    noteChange(drawing);
    const isKept = await this.#keep();
    if (isKept && !drawing.drafts.includes(place)) await this.#drop([place]);
    return true;
  }

  // ---- Saves

  /**
   * Keeps drafts for a file that is about to be written, too. When it is done, that file and its draft together have
   * everything: `changes` is the drawing's count when the file's content was taken.
   */
  async addPlace(name: string, file: FileParts, changes: number): Promise<DraftPlace | null> {
    const { drawing } = this;
    const takeKey = await newDraftKey(name, file);
    const place = { key: takeKey(), pageIds: drawing.pageIds };
    drawing.drafts = [...drawing.drafts, place];
    if (drawing.changes !== changes) await this.keepWhole().catch(() => {}); // no reason not to save: it is tried again
    return place;
  }

  /** A save has ended well: the file of `place` lies there now. Null when nothing had to be written. */
  saved(place: DraftPlace | null): void {
    const { drawing } = this;
    const isClean = !isUnsaved(drawing);
    void this.pages.done();
    const before = drawing.drafts;
    if (place) drawing.drafts = [place];
    if (place || isClean) void this.#drop(before.filter((other) => other !== place && other !== this.#unanswered));
    this.#fileCopy.drop();
    if (isClean) clearTimeout(this.#timer);
    else this.#schedule(QUIET_MS);
    this.tell({ state: { kind: isClean ? "idle" : "pending" }, keepNote: null });
  }

  /** The person doesn't want what was drawn since the last save. Drafts that they were never shown stay. */
  async discard(): Promise<void> {
    clearTimeout(this.#timer);
    const { drafts } = this.drawing;
    this.drawing.drafts = [];
    if (this.pages.isPlaceOfCopy(this.#unanswered)) return;
    await this.#drop(drafts.filter((place) => place !== this.#unanswered));
    if (!this.#unanswered) this.#fileCopy.drop();
    await this.pages.done();
  }

  /** Drafts that can't be dropped are only left over: what they hold is in the file. */
  #drop(places: readonly DraftPlace[]): Promise<void> {
    return this.#inOrder(async () => {
      for (const { key } of places)
        await draftStorage()
          .drop(key)
          .catch(() => {});
    });
  }
}

const keepers = new WeakMap<Drawing, DraftKeeper>();

export function keeperOf(drawing: Drawing): DraftKeeper {
  const keeper = keepers.get(drawing) ?? new DraftKeeper(drawing);
  keepers.set(drawing, keeper);
  return keeper;
}

/** The session's server keeps the markups. It no longer does when the session has ended. */
function isInSession(drawing: Drawing): boolean {
  const live = liveSessionHooks.savingOf?.(drawing) ?? null;
  return live !== null && live.status !== "ended";
}

/** A draft that can't be read any more still has its journal. */
async function readWork(key: string): Promise<KeptWork | null> {
  const stored = await draftStorage().read(key);
  try {
    return readKeptWork(stored);
  } catch (error) {
    console.warn("A draft could not be read:", error);
    return readKeptWork({ ...stored, draft: null });
  }
}

/** Page scales, viewports, matchlines and columns as they are now. */
function besideOf(drawing: Drawing): readonly XmlElement[] {
  if (frontDrawing() !== drawing) return drawing.beside;
  try {
    return readXfdf(currentAdapter().exportXfdf([])).other;
  } catch {
    return drawing.beside; // drafts of the markups don't wait for an engine that has failed
  }
}

function besideWithWork(drawing: Drawing, { whole }: KeptWork, { pageIds }: DraftPlace): readonly XmlElement[] | null {
  if (!whole) return null;
  const back = pageWay(drawing.pageIds, pageIds);
  const kept = movedBeside(whole.beside, pageWay(pageIds, drawing.pageIds));
  return mergedBeside(besideOf(drawing), kept, (page) => whole.withoutPages.has(back(page)));
}

async function putBeside(drawing: Drawing, elements: readonly XmlElement[]): Promise<void> {
  if (frontDrawing() === drawing) {
    await currentAdapter().importXfdf(writeXfdf([], { other: elements }), { replaceElements: true });
  } else drawing.beside = elements;
}

/** A draft lies over a file that is there, and that can be told from others. */
function noPlaceText({ bytes }: Drawing): string {
  return bytes ? "the drawing itself is not in its file yet" : "the drawing is too large for drafts";
}

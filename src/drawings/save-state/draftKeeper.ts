import { isUnsaved, noteChange, noteTakenBack } from "@app/state/drawing/changes";
import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { showToastOf } from "@app/state/drawing/drawingToast";
import { frontDrawing } from "@app/state/drawing/front";
import { markupAsTyped, markupsAsTyped } from "@app/state/drawing/typing";
import {
  libraryHooks,
  liveSessionHooks,
  pageTextHooks,
  redactionCheckHooks,
} from "@app/state/engine-access/hooks/commandHooks";
import { endsWithSave } from "@app/state/textEditing";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { FileToken } from "@quorvel/core/bridge/files";
import { Emitter } from "@quorvel/core/events/emitter";
import { WorkQueue } from "@quorvel/core/events/workQueue";
import { pauseEvery, yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { messageOf } from "@quorvel/core/messageOf";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import { afterPaint, whileInSight } from "@quorvel/viewer/layers/page-overlays/moments";
import { documentIdOf, type FileParts } from "../drafts/draftKeys";
import { draftStorage } from "../drafts/draftStorage";
import { changeTimes, DraftTexts } from "../drafts/draftTexts";
import { letGoOfDraftKey } from "../drafts/openPages";
import { movedBeside, movedLeftovers, pageWay } from "../drafts/pageWays";
import { ChangeJournal, nextSeq } from "./changeJournal";
import { dropFormerDrafts, hasFoundDrafts, homeOfDrawing, newDraftKey } from "./draftPlaces";
import { sheetsUnderDrafts } from "./draftsOnNewSheets";
import { FileCopy } from "./fileCopy";
import { besideOf } from "./layingOver";
import { OlderDrafts } from "./olderDrafts";
import { PageKeeper } from "./pageKeeper";
import { Rest } from "./rest";
import { ONLY_HERE, withoutStop } from "./saveBadge";
import { SavedDrawing } from "./savedDrawing";
import { type DrawingSaveState, NOTHING_TO_SAVE, saveState, saveTargetOf } from "./saveState";

/** The whole draft follows once the person rests for so long. */
const QUIET_MS = 1500;
/** A full disk may have room again after so long. */
const AGAIN_MS = 10_000;
/** So often the journal gets what somebody types. */
const TYPED_MS = 300;
/** Writing a big draft gives the page a turn this often. */
const SLICE_MS = 8;

/**
 * Keeps what is drawn on one drawing until a save has it: each change in the journal at once, and the whole draft a
 * moment later, in every place that the drawing has for drafts.
 */
export class DraftKeeper {
  #told: DrawingSaveState = NOTHING_TO_SAVE;
  /** Until they are laid over the drawing or discarded, no whole draft goes to their place, and the journal holds everything. */
  readonly older: OlderDrafts;

  readonly #journal: ChangeJournal;
  /** The changes told in this moment, and how many of them came from the markups and are in the journal. */
  #changes = { noted: 0, journalled: 0 };
  /** There are changes that only the next whole draft holds: other ones than of markups, or made in a live session. */
  #isBeyondJournal = false;

  #timer: ReturnType<typeof setTimeout> | undefined;
  /** The markups that somebody typed about since the journal last got them. */
  readonly #typedAbout = new Set<string>();
  #typedTimer: ReturnType<typeof setTimeout> | undefined;
  /** Writes to the same places happen one after the other. */
  readonly #writing = new WorkQueue();
  #nextWhole: Promise<void> | null = null;
  /** Changes that the journal can't hold have the whole draft written at once, but for its rests. */
  readonly #wholeRest = new Rest(4, 250);
  #wholePages: readonly string[];

  /** What the drawing held beside its markups when it was left, while that isn't on the drawing yet. */
  #besideLeft: readonly XmlElement[] | null = null;
  readonly #fileCopy: FileCopy;
  /** Nothing keeps the last changes, which the person was told. */
  #isOnlyHere = false;
  #endWarning = () => {};
  /** The drawing's count of changes when all of it was last in its drafts. Null once they may be gone. */
  #kept: { readonly changes: number; readonly at: number } | null = null;
  /** The last save didn't write the file that drafts lie over, but to My documents, say: they have to hold what it saved. */
  #isSavedElsewhere = false;
  readonly pages: PageKeeper;
  readonly #savedDrawing: SavedDrawing;

  constructor(readonly drawing: Drawing) {
    this.#savedDrawing = new SavedDrawing(drawing);
    this.#fileCopy = new FileCopy(drawing);
    this.#journal = new ChangeJournal(drawing, () => {
      if (!this.older.place) this.#isBeyondJournal = true;
      this.#keepSoon(); // the whole draft may find room, or else tells why not
    });
    this.older = new OlderDrafts(drawing, {
      journal: this.#journal,
      tell: (news) => this.tell(news),
      foundCopy: (id) => this.#fileCopy.found(id),
      keep: () => this.#keep(),
      keepSoon: () => this.#keepSoon(),
      tookBack: (at) => this.tookBack(at),
      drop: (place) => this.#drop([place]),
    });
    this.pages = new PageKeeper(drawing, {
      keepWhole: () => this.keepWhole(),
      areWanted: () => !isInSession(drawing) && saveTargetOf(drawing) !== "library",
      // While its pages change, a drawing of the library isn't in front, and was taken for one without a place.
      tried: () => {
        if (isUnsaved(drawing)) void this.#autosave();
      },
    });
    this.#wholePages = drawing.pageIds;
  }

  get told(): DrawingSaveState {
    return this.#told;
  }

  /** Its last changes are gone once the page ends. */
  get isOnlyHere(): boolean {
    return this.#isOnlyHere;
  }

  /** The drawing has just got what its drafts hold, which leaves it unsaved. That is still there when the disk is full. */
  tookBack(at: number): void {
    const { drawing } = this;
    const isNewer = drawing.changes !== (this.#kept?.changes ?? drawing.savedChanges);
    noteChange(drawing);
    if (!isNewer) this.#kept = { changes: drawing.changes, at };
  }

  tell(news: Partial<DrawingSaveState>): void {
    this.#told = { ...this.#told, ...news };
    if (frontDrawing() !== this.drawing) return;
    // Nobody reads "Saved" while drafts are on their way.
    const isUnknown = this.#told.state.kind === "idle" && this.older.areComing && hasFoundDrafts(this.drawing);
    saveState.set({ ...this.#told, target: isUnknown ? "none" : saveTargetOf(this.drawing) });
  }

  // ---- What happens to the drawing

  /** All that its file holds is there. Lays what was kept over it. */
  async layOver(): Promise<void> {
    if (!(await this.older.layOver())) this.#seeSaved();
  }

  /** Others may have changed it while nobody followed it. */
  #seeSaved(): void {
    if (!isUnsaved(this.drawing) && this.drawing.ownMarkups === "read") this.#savedDrawing.renew();
  }

  /** Gives the function that ends it. */
  follow(): () => void {
    this.#besideLeft = null;
    this.#seeSaved();
    const off = this.drawing.store.events.on("change", (change) => this.#journalChange(change));
    this.retarget();
    return off;
  }

  /**
   * The drawing may belong elsewhere from now on, or its place may take it again: what was not kept there yet goes to it.
   */
  retarget(): void {
    const { drawing } = this;
    const isAtRest = this.#told.state.kind === "saved" || this.#told.state.kind === "error";
    const isOnlyInDrafts = isAtRest && isUnsaved(drawing) && saveTargetOf(drawing) === "library";
    this.tell(isOnlyInDrafts ? { state: { kind: "pending" } } : {});
    if (this.#told.state.kind === "pending") this.#schedule(QUIET_MS);
  }

  /** To be told of everything that leaves the drawing unsaved. */
  noted(): void {
    if (frontDrawing() !== this.drawing) this.#besideLeft = null; // it is on the drawing by now, and may have changed
    this.#tally("noted");
    if (this.#told.state.kind !== "pending") this.tell({ state: { kind: "pending" } });
    this.#schedule(QUIET_MS);
    this.#keepFile();
    this.pages.noted();
  }

  /** For an unsaved drawing. One from the disk can be opened again from there. */
  #keepFile(): void {
    const isInBrowser = !this.drawing.token && this.drawing.drafts.length > 0 && !isInSession(this.drawing);
    const isFirst = isInBrowser && this.#fileCopy.keep((keepNote) => this.tell({ keepNote }));
    // The library keeps markups beside the file, too.
    const isFileBehind = this.#isSavedElsewhere || saveTargetOf(this.drawing) === "library";
    if (isFirst && isFileBehind) void this.keepWhole().catch(() => {}); // tried again once the person rests
  }

  #journalChange(change: StoreChange): void {
    const { origin, source, added, modified, removed } = change;
    this.#savedDrawing.changed(change);
    const isLoaded = source === LOADED_BY_PERSON; // what came along with them isn't in the journal
    if (!isLoaded && (origin === "import" || origin === "remote")) return;
    if (!isLoaded) this.#tally("journalled");
    const present = modified.map(({ after }) => after);
    const markups = added.length > 0 ? [...added, ...present] : present;
    this.older.touched(markups, removed);
    if (isInSession(this.drawing)) {
      this.#isBeyondJournal = true;
      return;
    }
    this.#journal.note(markups, removed);
    if (this.#journal.isFull || (this.#isBeyondJournal && !this.older.place)) void this.#autosave();
  }

  /** To be told, before `noted`, of what undo takes back whole. */
  notedUndoable(): void {
    this.#savedDrawing.notedUndoable();
  }

  /** To be told of each letter that is typed about a markup, before `noted`. The markup itself hasn't changed yet. */
  typed(id: string): void {
    this.#savedDrawing.typed();
    this.#tally("journalled");
    this.older.touched([{ id }]);
    this.#typedAbout.add(id);
    this.#typedTimer ??= setTimeout(() => this.#keepTyped(), TYPED_MS);
  }

  #keepTyped(): void {
    clearTimeout(this.#typedTimer);
    this.#typedTimer = undefined;
    if (this.#typedAbout.size === 0) return;
    const { drawing } = this;
    const stored = [...this.#typedAbout].flatMap((id) => drawing.store.get(id) ?? []);
    this.#typedAbout.clear();
    const markups = stored.flatMap((markup) => markupAsTyped(drawing, markup) ?? []);
    const kept = new Set(markups.map(({ id }) => id));
    const gone = stored.filter(({ id }) => !kept.has(id)); // new text boxes without a letter: the journal has them already
    if (isInSession(drawing)) this.#isBeyondJournal = true;
    else if (isUnsaved(drawing) && stored.length > 0) this.#journal.note(markups, gone);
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
    const { leftMs } = this.#wholeRest;
    if (leftMs === 0 || this.drawing.pageIds !== this.#wholePages) void this.#autosave();
    else this.#schedule(leftMs);
  }

  #schedule(milliseconds: number, keep: () => Promise<unknown> = () => this.#autosave()): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void keep(), milliseconds);
  }

  // ---- Writing drafts

  /** The drawing is being left: writes what is due, and what the engine alone knows of it while it still does. */
  async leave(): Promise<void> {
    clearTimeout(this.#timer);
    const { kind } = this.#told.state;
    const isInLibrary = saveTargetOf(this.drawing) === "library";
    const isForLibrary = isInLibrary && kind === "pending";
    this.#besideLeft = besideOf(this.drawing);
    this.#keepTyped();
    if (kind === "pending" || kind === "error") {
      this.#journal.hurry();
      // The library may not get it before it is in front again.
      if (isInLibrary) void this.keepWhole().catch(() => {});
      else void this.#keep();
    }
    void this.#writing.run(async () => {
      if (frontDrawing() !== this.drawing) this.#journal.texts = new DraftTexts();
    });
    // A text that is still being typed for a page would end with the picture of a save.
    if (isForLibrary && !pageTextHooks.typedOn?.(this.drawing)) await libraryHooks.saveLeft?.(this.drawing);
  }

  /** The page may be closing. */
  hide(): void {
    this.#keepTyped();
    this.#journal.hurry();
    if (this.#told.state.kind === "pending") void this.#autosave();
  }

  /** What was kept may be gone. */
  keepAnew(): void {
    this.#kept = null;
    void this.older.keepAnew().catch((error) => console.warn("An older draft could not be kept again:", error));
    if (!isUnsaved(this.drawing)) return;
    this.#fileCopy.drop();
    this.#keepFile();
    this.pages.keepAnew();
    void this.#keep();
  }

  /** The page is about to end: done once everything is kept, as far as that can be. */
  async finish(): Promise<void> {
    await this.pages.hurry();
    if (isInSession(this.drawing)) return;
    if (this.#told.state.kind !== "saved") await this.keepWhole();
  }

  async #autosave(): Promise<void> {
    clearTimeout(this.#timer);
    const waitsFor = this.drawing.changing?.ended ?? this.drawing.writing;
    if (saveTargetOf(this.drawing) !== "library") await this.#keep();
    else if (pageTextHooks.typedOn?.(this.drawing)) {
      // A save would put the text on its page, and end the typing. It follows once the person is done.
      await this.keepWhole().catch(() => {}); // tried again then
    } else if (endsWithSave()) {
      this.#schedule(QUIET_MS, () => this.#saveOnceTyped());
      await this.keepWhole().catch(() => this.#schedule(QUIET_MS));
    } else if (!waitsFor) await this.#keep(libraryHooks.saveBack);
    else {
      // Page edits are only safe once the library has them.
      void waitsFor.then(() => this.#schedule(0));
      await this.keepWhole().catch(() => {}); // tried again then
    }
  }

  /** The draft has everything, and isn't written again until there is more. */
  async #saveOnceTyped(): Promise<void> {
    if (endsWithSave()) this.#schedule(QUIET_MS, () => this.#saveOnceTyped());
    else await this.#autosave();
  }

  /** Tells whether it is kept, and never fails: the badge tells why not. */
  async #keep(saveBack?: (drawing: Drawing) => Promise<void>): Promise<boolean> {
    if (isInSession(this.drawing)) return false;
    if (this.#told.state.kind !== "error") this.tell({ state: { kind: "saving" } });
    const [drafts] = await Promise.allSettled([this.keepWhole()]);
    const hindrance = drafts.status === "rejected" ? messageOf(drafts.reason) : null;
    const pagesHindrance = this.pages.hindrance;
    if (hindrance !== null && !saveBack && this.#kept && this.#isAllKept) {
      this.tell({ state: { kind: "saved", at: this.#kept.at } });
      return false;
    }
    const hasNoPlace = this.drawing.drafts.length === 0 || pagesHindrance !== null;
    // Older drafts that have to be answered first lie beside a journal of the changes.
    const isOnlyHere = hindrance === null ? hasNoPlace : hindrance !== this.older.hindrance;
    if (!isOnlyHere && this.#isOnlyHere) {
      this.#setOnlyHere(false);
      this.#fileCopy.forgetFailure(); // there is room for it again, too
      this.#keepFile();
    }
    try {
      // The library may have room where the drafts have none.
      if (saveBack) await saveBack(this.drawing);
      else if (drafts.status === "rejected") throw drafts.reason;
      else if (this.pages.isWaiting) {
        this.tell({ state: { kind: "pending" } });
        return false;
      } else if (this.drawing.drafts.length === 0) throw new Error(noPlaceText(this.drawing));
      else if (pagesHindrance !== null) throw new Error(pagesHindrance);
    } catch (error) {
      const isStillDue = isUnsaved(this.drawing); // else a save has it all by now
      const message = isOnlyHere && hindrance !== null ? hindrance : messageOf(error); // the library only says that it has none
      const failed = { kind: "error", message, ...(isOnlyHere && { isOnlyHere }) } as const;
      const hasNewer = this.#told.state.kind === "pending"; // they are kept in a moment
      this.tell({ state: isStillDue ? failed : { kind: "idle" } });
      if (!isStillDue || !isOnlyHere) return false;
      this.#tellOnlyHere(message);
      if ((hindrance !== null || this.pages.hasFailed) && !hasNewer) this.#schedule(AGAIN_MS, () => this.#tryAgain());
      return false;
    }
    const { kind } = this.#told.state;
    if (kind === "pending") return true; // there are newer changes
    const isWaiting = this.older.place !== null && this.#isBeyondJournal;
    if (isWaiting) this.tell({ state: { kind: "pending" } });
    else if (kind !== "idle" || saveBack) {
      this.tell({ state: { kind: "saved", at: Date.now() } });
      if (!saveBack) this.retarget();
    }
    return !isWaiting;
  }

  /** Nothing has changed since all of it was written, so that it doesn't matter whether it can be written again. */
  get #isAllKept(): boolean {
    const { drawing, pages } = this;
    return (
      this.#kept?.changes === drawing.changes && isUnsaved(drawing) && !pages.isWaiting && pages.hindrance === null
    );
  }

  async #tryAgain(): Promise<void> {
    this.pages.noted();
    if (!this.pages.isWaiting) await this.#keep(); // else that follows
  }

  /** Nobody looks at the badge while they draw. A file on the disk can still be saved, and its badge says so. */
  #tellOnlyHere(cause: string): void {
    if (this.#isOnlyHere || this.drawing.token) return;
    this.#setOnlyHere(true);
    const text = `${this.drawing.name} can't be kept: ${withoutStop(cause)}. ${ONLY_HERE}`;
    this.#endWarning = showToastOf(this.drawing, text, "error");
  }

  #setOnlyHere(isOnlyHere: boolean): void {
    if (this.#isOnlyHere === isOnlyHere) return;
    this.#isOnlyHere = isOnlyHere;
    if (!isOnlyHere) this.#endWarning();
    events.emit("only-here", this.drawing);
  }

  /** Writes the whole draft into every place, and is done when all that the drawing held at the call is there. */
  keepWhole(): Promise<void> {
    this.#nextWhole ??= this.#writing.run(async () => {
      await afterPaint(); // thousands of markups may have changed in this frame
      this.#nextWhole = null;
      return this.#wholeRest.after(() => this.#writeWhole());
    });
    return this.#nextWhole;
  }

  async #writeWhole(): Promise<void> {
    const { drawing } = this;
    const sheets = await sheetsUnderDrafts(drawing);
    const { store, heldIds, pageIds, name, changes } = drawing;
    // All of this is taken at one moment: the journal holds what comes after it.
    const { texts } = this.#journal;
    const markups = markupsAsTyped(drawing);
    const times = changeTimes(markups);
    const gone = [...heldIds].filter((id) => !store.has(id));
    const beside = this.#besideLeft ?? besideOf(drawing);
    const typed = pageTextHooks.typedOn?.(drawing) ?? null;
    const redactionLeft = redactionCheckHooks.leftIn?.(drawing) ?? null;
    const [seq, at] = [nextSeq(), Date.now()];
    this.#journal.startAnew();
    if (!this.older.place) this.#isBeyondJournal = false;
    this.#wholePages = pageIds;

    const failures: unknown[] = [];
    const pause = pauseEvery(SLICE_MS, () => whileInSight((done) => void yieldToLoop().then(done)));
    const there = new Set(pageIds);
    const file = drawing.disk?.bytes ?? drawing.bytes;
    const documentId = file && documentIdOf(file);
    const libraryFile = libraryHooks.fileOf?.(drawing);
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
        ...(times && { modified: times }),
        ...(documentId && { documentId }),
        ...(libraryFile && { libraryFile }),
        ...(sheets && { sheets }),
        ...(redacted && { unredacted: [...redacted.ids] }),
        // Over a file that isn't redacted there is nothing to tell of a check.
        ...(redactionLeft && !redacted && { redactionLeft: movedLeftovers(redactionLeft, way) }),
        ...(withoutPages.length > 0 && { withoutPages }),
        ...(changedPages && { changedPages }),
        ...(typed && typedPage >= 0 && { typed: { ...typed, page: typedPage } }),
        ...(this.#fileCopy.id && { file: this.#fileCopy.id }),
      });
    };
    // The copy of changed pages lies last. What stands on it has to be there before the file's draft leads to it.
    for (const place of drawing.drafts.toReversed()) {
      const isWritten = place === this.older.place ? this.#completeJournal() : writeTo(place);
      await isWritten.catch((error) => failures.push(error)); // the other places get theirs all the same
    }
    if (failures.length > 0) throw failures[0];
    if (drawing.drafts.length > 0) this.#kept = { changes, at };
  }

  /** Where older drafts wait, the journal has to hold everything. */
  async #completeJournal(): Promise<void> {
    await this.#journal.keepDue();
    const { hindrance } = this.older;
    if (this.#isBeyondJournal && hindrance) throw new Error(hindrance);
  }

  // ---- Saves

  /**
   * Keeps drafts for a file that is about to be written, too. When it is done, that file and its draft together have
   * everything: `changes` is the drawing's count when the file's content was taken.
   */
  async addPlace(name: string, file: FileParts, changes: number, token: FileToken | null): Promise<DraftPlace | null> {
    const { drawing } = this;
    const key = await newDraftKey(name, file, token ?? homeOfDrawing(drawing));
    const place = { key, pageIds: drawing.pageIds };
    drawing.drafts = [...drawing.drafts, place];
    if (drawing.changes !== changes) await this.keepWhole().catch(() => {}); // no reason not to save: it is tried again
    return place;
  }

  /** A save has ended well: the file of `place` lies there now. Null when nothing had to be written. */
  saved(place: DraftPlace | null): void {
    this.#isSavedElsewhere = !place;
    this.#startAnew(place);
    if (place) void this.#writing.run(() => dropFormerDrafts(this.drawing, this.older.place)).catch(() => {}); // only left over
  }

  /** A save was called off: the files of `places` will never lie there. */
  calledOff(places: readonly DraftPlace[]): void {
    this.drawing.drafts = this.drawing.drafts.filter((place) => !places.includes(place));
    void this.#drop(places);
  }

  /** To be called after undo and redo, which may have brought the drawing back to what was saved. */
  stepped(): void {
    const target = saveTargetOf(this.drawing);
    // My documents and sessions have got each change by themselves, and have to get what took it back, too.
    if (target === "library" || target === "session" || !isUnsaved(this.drawing)) return;
    if (this.#savedDrawing.areBack) noteTakenBack(this.drawing);
  }

  /** The drawing is again as it was last saved. */
  takenBack(): void {
    this.#startAnew(null);
  }

  #startAnew(place: DraftPlace | null): void {
    const { drawing } = this;
    const isClean = !isUnsaved(drawing);
    this.#savedDrawing.renew();
    this.#kept = null;
    void this.pages.done();
    const before = drawing.drafts;
    if (place) drawing.drafts = [place];
    if (place || isClean) {
      void this.#drop(before.filter((other) => other !== place && other !== this.older.place));
      if (place || !this.older.place) this.#fileCopy.drop(); // older drafts that still wait lie over it
      this.tell({ keepNote: null });
    }
    if (isClean) {
      this.#setOnlyHere(false);
      clearTimeout(this.#timer);
      if (!this.older.place) this.#journal.forgetDue(); // over older drafts it still tells what undo took back
    } else {
      this.#schedule(QUIET_MS);
      this.#keepFile(); // what was drawn while the save ran lies over the file that it wrote
    }
    this.tell({ state: { kind: isClean ? "idle" : "pending" } });
  }

  /** The person doesn't want what was drawn since the last save. Drafts that they were never shown stay. */
  async discard(): Promise<void> {
    clearTimeout(this.#timer);
    clearTimeout(this.#typedTimer);
    const { drafts } = this.drawing;
    this.drawing.drafts = [];
    if (!this.pages.isPlaceOfCopy(this.older.place)) {
      await this.#drop(drafts.filter((place) => place !== this.older.place));
      if (this.older.place) await this.#writing.run(() => this.older.dropNewer()).catch(() => {});
      else this.#fileCopy.drop();
      await this.pages.done();
    }
    this.letGo(drafts);
  }

  /** The drawing is closed: other windows may open it, and find what drafts there are. */
  letGo(places = this.drawing.drafts): void {
    const written = this.#writing.run(async () => {
      this.drawing.drafts = [];
    });
    for (const { key } of places) letGoOfDraftKey(key, written);
  }

  /** Drafts that can't be dropped are only left over: what they hold is in the file. */
  #drop(places: readonly DraftPlace[]): Promise<void> {
    return this.#writing.run(async () => {
      for (const place of places) {
        const isInUse = this.drawing.drafts.includes(place);
        if (isInUse && isUnsaved(this.drawing)) {
          void this.keepWhole().catch(() => {}); // it holds what was drawn since by now, and a whole draft takes its place
          continue;
        }
        await draftStorage()
          .drop(place.key)
          .catch(() => {});
        if (!isInUse) letGoOfDraftKey(place.key);
      }
    });
  }
}

const events = new Emitter<{ "only-here": Drawing }>();

/** Tells when a drawing has changes that nothing keeps, and when it no longer does. */
export function onOnlyHere(listener: (drawing: Drawing) => void): () => void {
  return events.on("only-here", listener);
}

const keepers = new WeakMap<Drawing, DraftKeeper>();

export function keeperOf(drawing: Drawing): DraftKeeper {
  const keeper = keepers.get(drawing) ?? new DraftKeeper(drawing);
  keepers.set(drawing, keeper);
  return keeper;
}

/** The session's server keeps the markups. It no longer does when the session has ended. */
export function isInSession(drawing: Drawing): boolean {
  const live = liveSessionHooks.savingOf?.(drawing) ?? null;
  return live !== null && live.status !== "ended";
}

/** A draft lies over a file that is there, and that can be told from others. */
function noPlaceText({ bytes }: Drawing): string {
  return bytes ? "the drawing itself is not in its file yet" : "the drawing is too large for drafts";
}

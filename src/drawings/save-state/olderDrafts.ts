import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { showToastOf, showToastUntilSaved } from "@app/state/drawing/drawingToast";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { pageTextHooks, redactionCheckHooks } from "@app/state/engine-access/hooks/commandHooks";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { draftStorage, type StoredDrafts } from "../drafts/draftStorage";
import { type KeptWork, readKeptWork } from "../drafts/draftTexts";
import { movedLeftovers, pageWay } from "../drafts/pageWays";
import { comeBackUnasked } from "../drafts/wantedDrafts";
import { type ChangeJournal, goOnFromSeq, nextSeq } from "./changeJournal";
import { hasWorkElsewhere } from "./draftPlaces";
import { draftsOnNewSheets } from "./draftsOnNewSheets";
import { besideWithWork, markupsWithWork, putBeside, putMarkups } from "./layingOver";
import { clockTime } from "./saveBadge";
import { type DrawingSaveState, saveTargetOf } from "./saveState";

const REDACTION_LOST =
  "The last redaction was not saved, so its text is in this drawing again. The marks are back: apply them again, and save.";

interface DraftKeeping {
  readonly journal: ChangeJournal;
  readonly tell: (news: Partial<DrawingSaveState>) => void;
  /** A copy of the drawing's file lies beside them. */
  readonly foundCopy: (id: string) => void;
  /** Writes whole drafts, and tells whether all is kept. */
  readonly keep: () => Promise<boolean>;
  readonly keepSoon: () => void;
  /** To be told, in place of `noteChange`, of work from this time that has come back. */
  readonly tookBack: (at: number) => void;
  readonly drop: (place: DraftPlace) => Promise<void>;
}

/** The drafts that a drawing was opened with, until they are laid over it or discarded. */
export class OlderDrafts {
  /** Only the journal goes there: a whole draft would replace them. Null once they are dealt with. */
  #place: DraftPlace | null;
  /** What waits there, once the person was asked about it. */
  #offer: { readonly work: KeptWork; readonly stored: StoredDrafts } | null = null;
  #hindrance: string | null = null;
  /** The journal's changes with higher numbers were made since the opening. */
  #openedAt = nextSeq();
  /** Markups that the person changed since the opening. These drafts leave them alone. */
  readonly #touched = new Set<string>();

  /** Pages of the drawing's file that have another size now. */
  #unsurePages: readonly PageIndex[] = [];

  constructor(
    private readonly drawing: Drawing,
    private readonly keeping: DraftKeeping,
  ) {
    this.#place = drawing.drafts[0] ?? null;
  }

  get place(): DraftPlace | null {
    return this.#place;
  }

  get areOffered(): boolean {
    return this.#offer !== null;
  }

  /** Nobody has looked yet what waits there. */
  get areComing(): boolean {
    return this.#place !== null && !this.#offer && this.#hindrance === null;
  }

  /** Why no whole draft can be written there, once that is known. */
  get hindrance(): string | null {
    return this.#hindrance;
  }

  touched(...changed: readonly (readonly { readonly id: string }[])[]): void {
    if (this.#place) for (const { id } of changed.flat()) this.#touched.add(id);
  }

  /**
   * Lays them over the markups of the drawing's file, or offers them to the person where the file may be another one than
   * they remember. Tells whether markups came back.
   */
  async layOver(): Promise<boolean> {
    const place = this.#place;
    if (!place || this.#offer) return false;
    let work: KeptWork | null;
    let stored: StoredDrafts;
    try {
      stored = await this.#onPresentSheets(await draftStorage().read(place.key), place);
      work = workIn(stored);
    } catch (error) {
      // They may be there: nothing replaces them.
      this.#hindrance = messageOf(error);
      this.keeping.tell({ state: { kind: "error", message: this.#hindrance } });
      const text = `${this.drawing.name} may have unsaved markups that can't be read now: ${this.#hindrance}`;
      showToastOf(this.drawing, text, "error");
      return false;
    }
    if (this.#place !== place) return false;
    if (goOnFromSeq(work?.lastSeq ?? 0)) {
      this.#openedAt = nextSeq();
      this.keeping.journal.noteAgain(this.#touched);
    }
    const isKnownFile = this.drawing.token !== null || globalThis.window?.quorvelDesktop !== undefined;
    const isUnasked = comeBackUnasked(place.key, isKnownFile);
    if (!work || !this.#isNews(work, place)) {
      this.#answered();
      if (hasWorkElsewhere(this.drawing)) showToastOf(this.drawing, elsewhereText(this.drawing));
      if (work) this.#bringBackCheck(work, place);
      if (isUnsaved(this.drawing)) this.keeping.keepSoon();
      else if (work) void this.keeping.drop(place);
      return false;
    }
    if (work.file) this.keeping.foundCopy(work.file);
    if (!isUnasked) {
      this.#offer = { work, stored };
      this.#hindrance = "an older draft has to be restored or discarded first";
      this.keeping.tell({ draft: { name: this.drawing.name, at: work.at } });
      if (isKnownFile) this.#tellOffer(work.at);
      return false;
    }
    if (await this.#take(work, place)) {
      const text = `Unsaved markups from ${clockTime(work.at)} are back.`;
      if (work.isUnredacted) showToast(REDACTION_LOST);
      else if (saveTargetOf(this.drawing) === "library")
        showToastOf(this.drawing, text); // it gets them by itself
      else showToastUntilSaved(this.drawing, `${text} Save to keep them.`);
    }
    return true;
  }

  /** They are kept like that: what is drawn from here on joins them. */
  async #onPresentSheets(stored: StoredDrafts, { key }: DraftPlace): Promise<StoredDrafts> {
    try {
      const carried = await draftsOnNewSheets(stored, this.drawing, key, this.#openedAt);
      if (!carried) return stored;
      this.#unsurePages = carried.unsure;
      await draftStorage()
        .keep(key, carried.stored.draft)
        .catch((error) => console.warn("Fitted drafts could not be kept:", error));
      return carried.stored;
    } catch (error) {
      console.warn("Older drafts could not be fitted to the sheets as they are now:", error);
      return stored;
    }
  }

  /** On their own computer people were told that it comes back. */
  #tellOffer(at: number): void {
    const { drawing } = this;
    const run = () => void this.restore().catch((error) => reportEngineFailure("Restoring the markups", error));
    const text = `Unsaved markups from ${clockTime(at)} are kept. ${drawing.name} may have changed since.`;
    showToastOf(drawing, text, "info", { label: "Restore", run });
  }

  /** The person doesn't want what was drawn since the opening: only what waited there before stays. */
  async dropNewer(): Promise<void> {
    if (this.#place) await draftStorage().dropChangesAfter(this.#place.key, this.#openedAt);
  }

  /** What waits there may be gone, with what was drawn since. */
  async keepAnew(): Promise<void> {
    const [place, stored] = [this.#place, this.#offer?.stored];
    if (!place) return;
    this.keeping.journal.noteAgain(this.#touched);
    // Both are on their way before the person can answer.
    await Promise.all([
      stored?.draft && draftStorage().keep(place.key, stored.draft),
      stored?.journal.length && draftStorage().appendJournal(place.key, stored.journal),
    ]);
  }

  async restore(): Promise<void> {
    const [place, work] = [this.#place, this.#offer?.work];
    if (!place || !work || !(await this.#take(work, place))) return;
    if (work.isUnredacted) showToast(REDACTION_LOST);
    else if (this.#unsurePages.length > 0) showToastOf(this.drawing, sizesText(this.#unsurePages));
  }

  discard(): void {
    const place = this.#place;
    if (!place || !this.#offer) return;
    this.#answered();
    if (this.drawing.drafts.includes(place) && isUnsaved(this.drawing)) this.keeping.keepSoon();
    else void this.keeping.drop(place);
  }

  /** Whole drafts go to every place from here on. */
  #answered(): void {
    this.#place = null;
    this.#offer = null;
    this.#hindrance = null;
    this.#touched.clear();
    this.keeping.tell({ draft: null });
  }

  #isNews(work: KeptWork, place: DraftPlace): boolean {
    const { drawing } = this;
    const way = pageWay(place.pageIds, drawing.pageIds);
    if (work.typed || markupsWithWork(drawing, work, way, this.#touched)) return true;
    return besideWithWork(drawing, work, place) !== null;
  }

  #bringBackCheck({ redactionLeft }: KeptWork, { pageIds }: DraftPlace): void {
    const { drawing } = this;
    if (!redactionLeft) return;
    redactionCheckHooks.bringBack?.(drawing, movedLeftovers(redactionLeft, pageWay(pageIds, drawing.pageIds)));
  }

  /** False when only the markups are back, which the person is told. The older draft stays then. */
  async #take(work: KeptWork, place: DraftPlace): Promise<boolean> {
    const { drawing, keeping } = this;
    const way = pageWay(place.pageIds, drawing.pageIds);
    const markups = markupsWithWork(drawing, work, way, this.#touched);
    const beside = besideWithWork(drawing, work, place);
    for (const id of work.gone) if (!this.#touched.has(id)) drawing.heldIds.add(id);
    if (markups) putMarkups(drawing, markups);
    try {
      if (beside) await putBeside(drawing, beside);
    } catch (error) {
      this.#hindrance = messageOf(error);
      noteChange(drawing);
      reportEngineFailure("Restoring the scales", error);
      return false;
    }
    this.#answered();
    const typedPage = work.typed ? way(work.typed.page) : -1;
    if (work.typed && typedPage >= 0) pageTextHooks.bringBack?.(drawing, { ...work.typed, page: typedPage });
    this.#bringBackCheck(work, place);
    keeping.tookBack(work.at);
    const isKept = await keeping.keep();
    if (isKept && !drawing.drafts.includes(place)) await keeping.drop(place);
    return true;
  }
}

function sizesText(pages: readonly PageIndex[]): string {
  const [where, verb] =
    pages.length === 1 ? [`page ${pages[0]! + 1}`, "has"] : [countText(pages.length, "page"), "have"];
  return `Check where the markups lie on ${where}, which ${verb} another size now.`;
}

const elsewhereText = ({ name }: Drawing) =>
  `${name} is open in another tab, too. The unsaved markups there aren't in this one.`;

/** A draft that can't be read any more still has its journal. */
function workIn(stored: StoredDrafts): KeptWork | null {
  try {
    return readKeptWork(stored);
  } catch (error) {
    console.warn("A draft could not be read:", error);
    return readKeptWork({ ...stored, draft: null });
  }
}

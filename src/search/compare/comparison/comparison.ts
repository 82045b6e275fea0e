/*
 * Compares two drawings sheet by sheet and writes what it finds into the viewer state. A build
 * walks the sheets in order, gets picture and text differences of a sheet side by side, sorts them
 * into lists and publishes after each sheet, so the views fill up meanwhile. Two abort signals
 * bound the work: one lasts for a single build, the other for as long as the sides stay as they
 * are, so a new build can still use pictures begun by the last one. Finished word-by-word results
 * are kept and enter the list through the next build.
 */
import { lettersByTurn } from "@app/adapter/documents/readers/sheetTitleBlock";
import type { CompareChange, CompareState } from "@app/state/viewer-store/compareState";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Matrix, PageGeometry } from "@quorvel/core/geometry/geometry";
import { invertMatrix } from "@quorvel/core/geometry/matrix";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { buildSheetOverlay, type ComparedPage, type ComparedSheets, shownAlikeTransform } from "../raster/sheetOverlay";
import { dropCoveredLineWork } from "../report/coveredLineWork";
import { compareTexts, type TextDifference } from "../textDifference";
import type { WordChange, WordDifference } from "../word-difference/wordDiff";
import { stopWordDiff, wordDiffInWorker } from "../word-difference/wordDiffInWorker";
import {
  drawingChanges,
  type ListedSheet,
  listedSheets,
  type PagePair,
  type SheetNames,
  sheetChange,
  sheetInfoOf,
  type TextGroup,
  textChanges,
} from "./changeList";
import type { ComparedSide } from "./comparedSide";
import { OverlayCache } from "./overlayCache";
import { placesOn } from "./placeOnSheet";

export type SideName = "old" | "new";

export interface ComparisonParts {
  readonly sides: { readonly [side in SideName]: ComparedSide };
  readonly pairs: readonly PagePair[];
  readonly names: SheetNames | null;
  /** Only sheets with markups are compared, and reports leave the markups out. */
  readonly markedOnly: boolean;
}

type TextChanges = { readonly [group in TextGroup]: readonly CompareChange[] };
/**
 * Spread under each result of #listTexts, so that the groups it leaves out are still there as
 * empty lists.
 */
const NO_TEXTS: TextChanges = { t: [], h: [], o: [] };

/** Writes into the state that the views follow, for as long as a comparison runs. */
export function changeCompare(patch: Partial<CompareState>): void {
  const { compare } = viewerStore.get();
  // The patch is dropped while no comparison is in the state, so work that ends late can't bring a
  // closed one back.
  if (compare) viewerStore.set({ compare: { ...compare, ...patch } });
}

/**
 * Gives this one geometry for whatever page is asked, so the result fits a single page. Rendering
 * still goes to the real document.
 */
function withGeometry(document: ComparedPage["document"], geometry: PageGeometry): ComparedPage["document"] {
  return { geometry: () => geometry, render: (...request) => document.render(...request) };
}

/** Two drawings that are being compared: what is known of their sheets, and the work that finds out more. */
export class Comparison {
  sheets: readonly ListedSheet[];
  readonly #overlays = new OverlayCache();
  /**
   * By sheet number, as given to lineUp. Unlike placements, these survive a swap.
   */
  readonly #lineUps = new Map<number, Matrix>();
  /** From the original to the revision, for sheets that have been laid over each other. */
  readonly #placements = new Map<number, Matrix>();
  /**
   * Holds only results that aren't coarse, found without a line-up. Builds reuse them; a swap
   * empties them, since added and removed trade places.
   */
  readonly #wordByWord = new Map<number, WordDifference>();
  /** Pictures that are being made, by their key. */
  readonly #pending = new Map<string, Promise<ComparedSheets | null>>();
  /** Aborts when the sides change or close. */
  #sidesKept = new AbortController();
  /** Aborts when the list is made anew. */
  #building = new AbortController();

  constructor(public parts: ComparisonParts) {
    this.sheets = listedSheets(parts.pairs, parts.names);
  }

  get state(): CompareState | null {
    return viewerStore.get().compare;
  }

  close(): void {
    this.#stop();
    // Both sides can be one object, as when a drawing is shown beside itself; its close is then
    // called twice.
    for (const side of Object.values(this.parts.sides)) side.close();
  }

  /**
   * Ends the work under way and forgets pictures and placements, which depend on which side is the
   * original. Pictures begun earlier hold the old signal and so can't enter the emptied caches.
   * The signal of the build stays aborted until the next build.
   */
  #stop(): void {
    stopWordDiff();
    this.#building.abort();
    this.#sidesKept.abort();
    this.#sidesKept = new AbortController();
    this.#pending.clear();
    this.#overlays.clear();
    this.#placements.clear();
  }

  /** The original becomes the revision. Sheets keep their numbers. */
  swap(): void {
    this.#stop();
    const { sides, pairs, names, markedOnly } = this.parts;
    this.parts = {
      sides: { old: sides.new, new: sides.old },
      pairs: pairs.map((pair) => ({ old: pair.new, new: pair.old })),
      names: names && { old: names.new, new: names.old },
      markedOnly,
    };
    this.sheets = listedSheets(this.parts.pairs, this.parts.names);
    // The matrix leads from the original to the revision, so trading them inverts it. Setting a
    // key that exists adds no entry to the walk, so each is inverted once.
    for (const [sheet, lineUp] of this.#lineUps) this.#lineUps.set(sheet, invertMatrix(lineUp));
    this.#wordByWord.clear();
    changeCompare({
      ...{ oldName: sides.new.name, newName: sides.old.name, selected: null, picks: null, wordLimit: [] },
      sheetInfo: this.sheets.map(sheetInfoOf),
    });
  }

  /** The sheet that a page is compared on. */
  sheetOf(side: SideName, page: PageIndex): ListedSheet | null {
    return this.sheets.find(({ pair }) => pair[side] === page) ?? null;
  }

  lineUp(sheet: number, transform: Matrix | null): void {
    if (transform) this.#lineUps.set(sheet, transform);
    else this.#lineUps.delete(sheet);
    // Pictures and placement of this sheet rest on the former line-up. The list of changes stays
    // as it is until the next build.
    this.#overlays.clear(sheet);
    this.#placements.delete(sheet);
    // Keys come in the order they were set, and a sort without a comparer would put 10 before 2.
    changeCompare({ linedUp: [...this.#lineUps.keys()].sort((a, b) => a - b) });
  }

  /** From the original to the revision; null where that isn't known. */
  toRevised(sheet: number): Matrix | null {
    return this.#lineUps.get(sheet) ?? this.#placements.get(sheet) ?? null;
  }

  /** The picture of a sheet with what changed on it. Null when neither drawing has the sheet. */
  async compareSheet(sheet: number): Promise<ComparedSheets | null> {
    const align = this.state?.align ?? true;
    const lineUp = this.#lineUps.get(sheet) ?? null;
    // Everything the picture depends on, apart from the sides: sheet 3, aligned and without a
    // line-up, gives "3:true:". The sides needn't be in it, because a swap empties both maps.
    const key = [sheet, align, (lineUp ?? []).join(",")].join(":");
    const known = this.#overlays.get(key);
    if (known) return known;
    let pending = this.#pending.get(key);
    if (!pending) {
      pending = this.#buildOverlay(sheet, lineUp, align, key).finally(() => {
        // After #stop, a newer promise may stand under the same key, and an older one that settles
        // late must not remove it.
        if (this.#pending.get(key) === pending) this.#pending.delete(key);
      });
      this.#pending.set(key, pending);
    }
    return pending;
  }

  async #buildOverlay(sheet: number, lineUp: Matrix | null, align: boolean, key: string) {
    // Signal and sides are taken before the first wait, because a swap replaces both.
    const { signal } = this.#sidesKept;
    const { sides } = this.parts;
    const pair = this.sheets[sheet - 1]?.pair;
    const pageOf = (side: SideName) => {
      const page = pair?.[side] ?? null;
      return page === null ? null : { document: sides[side].backend, page };
    };
    const [before, after] = [pageOf("old"), pageOf("new")];
    const geometry = before && after && !lineUp ? await this.#oldGeometry(before.page, after.page) : null;
    const original = before && geometry ? { ...before, document: withGeometry(before.document, geometry) } : before;
    const compared = await buildSheetOverlay(sheet, { before: original, after, lineUp }, align, signal);
    // A picture finished after a swap would otherwise get into the emptied cache, with a placement
    // that leads the wrong way.
    signal.throwIfAborted();
    if (!compared) return null;
    this.#overlays.put(key, compared, this.state?.sheet ?? sheet);
    if (compared.toRevised) this.#placements.set(sheet, compared.toRevised);
    return compared;
  }

  /** Makes the list of changes, sheet after sheet. One that fails is left out and named. Another call ends this one. */
  async build(): Promise<void> {
    stopWordDiff();
    this.#building.abort();
    this.#building = new AbortController();
    // Held here because the next build replaces the field, and this run has to notice its own end.
    const { signal } = this.#building;
    const noChanges = (): CompareChange[] => [];
    const listed = { changes: noChanges(), heldChanges: noChanges(), outsideChanges: noChanges() };
    const coarseText: number[] = [];
    const failedSheets: number[] = [];
    let failure: unknown = null;
    // The lists are copied since the loop goes on pushing into them, and a new array is also how
    // subscribers notice that the changes are others.
    const publish = (busy: boolean, comparedSheets: number) =>
      changeCompare({
        ...{ busy, comparedSheets },
        changes: [...listed.changes],
        heldChanges: [...listed.heldChanges],
        heldText: listed.heldChanges.length,
        outsideChanges: [...listed.outsideChanges],
        outsideText: listed.outsideChanges.length,
        coarseText: [...coarseText],
        failedSheets: [...failedSheets],
      });
    changeCompare({ error: null, wordByWord: null });
    publish(true, 0);
    for (const sheet of this.sheets) {
      try {
        const alone = this.#aloneOn(sheet);
        if (alone) {
          listed.changes.push(alone);
        } else {
          const [compared, found] = await Promise.all([
            this.compareSheet(sheet.sheet),
            this.#compareTexts(sheet, signal),
          ]);
          signal.throwIfAborted();
          // Has to follow the wait for the picture: building it stores the placement that
          // toRevised reads for these texts.
          const texts = this.#listTexts(sheet, found);
          const drawn = compared ? await this.#withPlaces(sheet, drawingChanges(sheet, compared)) : [];
          signal.throwIfAborted();
          // Nothing is pushed before the last wait of the sheet, so one that fails there leaves no
          // half of its changes behind. Held and outside texts have no say in which line work is
          // dropped.
          listed.changes.push(...dropCoveredLineWork([...texts.t, ...drawn]));
          listed.heldChanges.push(...texts.h);
          listed.outsideChanges.push(...texts.o);
          if (found.coarse) coarseText.push(sheet.sheet);
        }
      } catch (error) {
        // An ended run must not count this as a failed sheet, nor publish over the run that
        // replaced it.
        if (signal.aborted) return;
        console.error(`Comparing sheet ${sheet.sheet} of the drawings:`, error);
        failedSheets.push(sheet.sheet);
        failure = error;
      }
      publish(true, sheet.sheet);
    }
    publish(false, this.sheets.length);
    // Without the first test, a comparison of no sheets would count as failed, 0 being equal to 0.
    // If 1 of 3 fails, only failedSheets tells; if all 3 do, the last message is shown.
    const isAllFailed = failedSheets.length > 0 && failedSheets.length === this.sheets.length;
    if (isAllFailed) changeCompare({ error: messageOf(failure) });
  }

  /**
   * Places are told by the texts of the revision, so changes on a sheet without a revised page,
   * and those without an area, stay as they are.
   */
  async #withPlaces({ pair }: ListedSheet, drawn: readonly CompareChange[]): Promise<readonly CompareChange[]> {
    const { backend, text } = this.parts.sides.new;
    if (drawn.length === 0 || pair.new === null) return drawn;
    const placeOf = placesOn(backend.geometry(pair.new), await text.get(pair.new));
    return drawn.map((change) => (change.area ? { ...change, place: placeOf(change.area) } : change));
  }

  /**
   * Null when both drawings have the sheet. Otherwise the whole crop box of the one page becomes a
   * single change; the pair must have at least one page.
   */
  #aloneOn(sheet: ListedSheet): CompareChange | null {
    const { sides } = this.parts;
    const { pair } = sheet;
    if (pair.old !== null && pair.new !== null) return null;
    const geometry = pair.new !== null ? sides.new.backend.geometry(pair.new) : sides.old.backend.geometry(pair.old!);
    return sheetChange(sheet, geometry.cropBox);
  }

  /**
   * Needs both pages. The build deals with lone sheets before it gets here, and coarseText names
   * only sheets that passed that test.
   */
  async #textsOf({ pair }: ListedSheet) {
    const { sides } = this.parts;
    const [before, after] = await Promise.all([sides.old.text.get(pair.old!), sides.new.text.get(pair.new!)]);
    const oldPage = await this.#oldGeometry(pair.old!, pair.new!);
    return { before, after, toRevised: shownAlikeTransform(oldPage, sides.new.backend.geometry(pair.new!)) };
  }

  /**
   * The original as it is compared. Some programs store sheets upside down and show them upright; where the texts of both
   * pages run the same way, somebody has turned one of them by hand, and that doesn't count.
   */
  async #oldGeometry(oldPage: PageIndex, newPage: PageIndex): Promise<PageGeometry> {
    const { old: before, new: after } = this.parts.sides;
    const [geometry, { rotation }] = [before.backend.geometry(oldPage), after.backend.geometry(newPage)];
    // Rotations of 0 and 180, or 90 and 270, go on to the texts; 0 and 90 don't, and the geometry
    // stays as stored.
    if (Math.abs(geometry.rotation - rotation) !== 180) return geometry;
    const texts = await Promise.all([before.text.get(oldPage), after.text.get(newPage)]);
    const [way, newWay] = texts.map(({ lines }) => {
      const letters = lettersByTurn(lines);
      // The turn with the most letters wins, the first one on a tie: counts of 5, 80, 0 and 2 give
      // 1.
      return letters.indexOf(Math.max(...letters));
    });
    return way === newWay ? { ...geometry, rotation } : geometry;
  }

  async #compareTexts(sheet: ListedSheet, signal: AbortSignal): Promise<TextDifference> {
    const lineUp = this.#lineUps.get(sheet.sheet) ?? null;
    const known = lineUp ? undefined : this.#wordByWord.get(sheet.sheet);
    // Marked as the same drawing, so that #listTexts lists these words instead of holding them
    // back.
    if (known) return { ...known, outside: [], sameDrawing: true };
    return compareTexts({ ...(await this.#textsOf(sheet)), lineUp }, signal);
  }

  #listTexts(sheet: ListedSheet, { changes, outside, sameDrawing }: TextDifference): TextChanges {
    const { showHeldText = false, showOutsideText = false } = this.state ?? {};
    const list = (group: TextGroup, texts: readonly WordChange[]) =>
      textChanges(sheet, group, texts, this.toRevised(sheet.sheet));
    const all = [...changes, ...outside];
    // With 4 changes and 2 outside on sheets that don't seem the same drawing, all 6 are held.
    // Once held texts are shown, the lines below decide: 4 listed and 2 outside, or all 6 listed.
    if (!sameDrawing && !showHeldText) return { ...NO_TEXTS, h: list("h", all) };
    if (showOutsideText) return { ...NO_TEXTS, t: list("t", all) };
    return { ...NO_TEXTS, t: list("t", changes), o: list("o", outside) };
  }

  /** Compares the words of sheets that were compared by lines only, however long that takes. */
  async listWordByWord(): Promise<void> {
    const { signal } = this.#building;
    const sheets = (this.state?.coarseText ?? []).filter((sheet) => !this.#wordByWord.has(sheet));
    const stillCoarse: number[] = [];
    for (const [index, sheet] of sheets.entries()) {
      changeCompare({ wordByWord: { sheet, done: index + 1, total: sheets.length } });
      const { before, after, toRevised } = await this.#textsOf(this.sheets[sheet - 1]!);
      // Checked after each wait, since another build or a close ends this work too, and it must
      // not write progress after that.
      if (signal.aborted) return;
      const found = await wordDiffInWorker(before, after, toRevised);
      if (signal.aborted) return;
      // Ends the loop but keeps what was found so far; the sheets not reached stay coarse in the
      // next build.
      if (!found) break;
      if (found.coarse) stillCoarse.push(sheet);
      else this.#wordByWord.set(sheet, found);
    }
    changeCompare({ wordByWord: null, wordLimit: stillCoarse });
    // Only a build brings the kept words into the list. It leaves wordLimit alone, so the sheets
    // noted there remain.
    await this.build();
  }
}

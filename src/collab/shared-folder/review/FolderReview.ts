import { elementsAsRead, isAsRead, markupAsRead } from "@app/adapter/documents/saving/asRead";
import { toldLayers } from "@app/adapter/markups/exchange/drawingElements";
import { idsOnHiddenLayers } from "@app/adapter/markups/exchange/layerStates";
import { type PageWay, pageWay } from "@app/drawings/drafts/pageWays";
import { keptText } from "@app/model/keptSetting";
import { leftOutIds, untoldIds } from "@app/model/measuring/rules/leftOutMarkups";
import { countText } from "@app/model/wording";
import type { Toast, ToastAction } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { endOfferOnceSeen, showToast } from "@app/state/app-store/toasts";
import { DEFAULT_AUTHOR } from "@app/state/authorName";
import { namesOfLocks, takeLock } from "@app/state/browserLocks";
import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { addColumnDefs, exportColumnDefs, onColumnDefsSet } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { reviewHooks } from "@app/state/reviewFolder";
import { hasTab, viewerStore } from "@app/state/viewer-store/viewerStore";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { parseViewport } from "@quorvel/annotations/model/quantities/viewports";
import { groupBy } from "@quorvel/core/groupBy";
import { isSameList } from "@quorvel/core/isSameList";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { LOADED_BY_PERSON } from "@quorvel/tools/editing/markupHistory";
import { oneAtATime } from "../../oneAtATime";
import { stayHidden } from "../../stayHidden";
import { nameOfAll, tellDeletion } from "../../tellDeletion";
import { attributeIn, markupIn } from "../markupText";
import { shortHash } from "../shortHash";
import { CommonPages, orderTold } from "./commonPages";
import { FolderPlaces } from "./folderPlaces";
import type { SharedFolder } from "./folders";
import { type HiddenCopies, keepHiddenCopies, readHiddenCopies } from "./hiddenCopies";
import { FROM_FOLDER, type LostMarkup, type ReviewedSheets, SharedMarkups } from "./SharedMarkups";
import { type FolderReading, type RefusedFile, SideFiles, type Writer } from "./SideFiles";
import { readSavedMarks, type SavedMarks, withSavedMarks } from "./savedVersions";
import {
  type MeasuresNews,
  measuresByPage,
  measuresInElements,
  measuresNewsText,
  type PageMeasures,
  SharedMeasures,
  UNMEASURED,
} from "./sharedMeasures";
import { sheetNames } from "./sheetNames";
import { fitsIntoSideFile, MAX_SIDE_ENTRIES } from "./sideFileText";
import { copiedId, rootOf, type SharedVersion } from "./versions";

/** Changes go into the folder once the person rests for so many milliseconds. */
const QUIET_MS = 1500;
const POLL_MS = 3000;
/** The drawing isn't ready for others' markups yet: its own are still being read, or one is being dragged. */
const BUSY_MS = 300;
/** A network share can be gone for a while. */
const RETRY_MS = 10_000;
/** Of the files that can't be read: there can be many. */
const MOST_NAMED = 3;
const COMPUTER_KEY = "quorvel-markup.sideFiles";

/** What each drawing knows outlives its review: it can be started again. */
const known = new WeakMap<Drawing, SharedMarkups>();
/** Of those that are shared now. */
const placesOf = new WeakMap<Drawing, FolderPlaces>();

reviewHooks.besideToSave = (drawing, beside) => {
  const markups = known.get(drawing);
  return markups ? withSavedMarks(drawing, beside, markups.marksToSave(drawing.store)) : beside;
};

reviewHooks.sheetsReplaced = (drawing, to, ways) => placesOf.get(drawing)?.replaced({ ...drawing }, to, ways);

reviewHooks.takeAnswers = async (drawing, file) => {
  const { takeAnswers } = await import("./fileAnswers");
  return takeAnswers(drawing, file, (id) => known.get(drawing)?.knows(id) === true);
};

/** Has one drawing show everybody's markups, and keeps the person's own file beside it. It rests while another is in front. */
export class FolderReview {
  readonly #files: SideFiles;
  readonly #markups: SharedMarkups;
  readonly #measures = new SharedMeasures();
  readonly #places = new FolderPlaces();
  readonly #pageIds: readonly string[];
  #pages: CommonPages | null = null;
  /** The pages of the drawing's file that were counted last. */
  #counted: readonly string[] = [];
  /** Some files can't be looked into. How their pages are counted tells the others nothing. */
  #hasNames = false;
  readonly #offs: readonly (() => void)[];
  #isOver = false;
  #soon: ReturnType<typeof setTimeout> | undefined;
  #poll: ReturnType<typeof setInterval> | undefined;
  #stamp = "";
  #wasUnsaved = false;
  /** Those that the drawing's file came with. */
  #savedMarks: SavedMarks | null = null;
  #running: Promise<void> = Promise.resolve();
  /** Files that could not be read in the last pass, with whether the person was told. */
  #refused = new Map<string, { readonly isTold: boolean }>();
  #told = "";
  /** The names of pages whose markups the person was asked to check. */
  readonly #toldUnsure = new Set<string>();
  /** The message of the last pass, as long as no other pass has begun. */
  #news: Toast | null = null;
  #hasColumns = false;
  /** The numbers of those that the person had open at the last pass. */
  #otherWindows: readonly number[] = [];
  /** The person's own file that the last pass could not read: until it can, nothing is written there. */
  #unreadOwn: string | null = null;
  /** What this browser keeps of the person's hidden markups; null until that was read. People may change their name. */
  #hiddenCopies: HiddenCopies | null = null;

  constructor(
    readonly drawing: Drawing,
    readonly folder: SharedFolder,
    private readonly ended: () => void,
  ) {
    this.#files = new SideFiles(folder, drawing.name);
    this.#markups = known.get(drawing) ?? new SharedMarkups(drawing.store);
    known.set(drawing, this.#markups);
    placesOf.set(drawing, this.#places);
    this.#pageIds = drawing.drafts[0]?.pageIds ?? drawing.pageIds;
    this.#offs = [
      drawing.store.events.on("change", ({ origin, source }) => {
        const isOwn = source === LOADED_BY_PERSON || source === "draft";
        if ((origin !== "import" && origin !== "remote") || isOwn) this.#passSoon();
      }),
      onColumnDefsSet(() => frontDrawing() === drawing && this.#passSoon()),
      onScalesOrLayersSet(() => frontDrawing() === drawing && this.#passSoon()),
      onFrontChange(({ drawing: front, before }) => {
        if (front === drawing || before === drawing) this.#passSoon(0);
      }),
      viewerStore.subscribe(() => {
        if (hasTab(drawing)) this.#followSaves();
        else void this.shareRest().then(() => this.stop());
      }),
    ];
  }

  get unreadOwn(): string | null {
    return this.#unreadOwn;
  }

  /** Follows a folder that doesn't tell of changes itself. */
  watch(): void {
    const { folder, drawing } = this;
    this.#poll = setInterval(async () => {
      if (frontDrawing() !== drawing) return;
      const stamp = await folder.stamp?.(drawing.name).catch(() => this.#stamp);
      if (this.#isOver || stamp === undefined || stamp === this.#stamp) return;
      this.#stamp = stamp;
      this.passQuietly();
    }, POLL_MS);
  }

  /** Shares what was drawn last, if that hasn't happened yet. Never fails. */
  async shareRest(): Promise<void> {
    const isDue = this.#soon !== undefined;
    clearTimeout(this.#soon);
    this.#soon = undefined;
    const rest = isDue ? this.pass() : this.#running;
    await rest.catch((error) => console.warn("The last markups were not shared:", error));
  }

  stop(): void {
    if (this.#isOver) return;
    this.#isOver = true;
    clearTimeout(this.#soon);
    clearInterval(this.#poll);
    for (const off of this.#offs) off();
    if (placesOf.get(this.drawing) === this.#places) placesOf.delete(this.drawing);
    this.ended();
  }

  /** Whoever opens the saved drawing needs to hear which of the others' versions its markups were made from. */
  #followSaves(): void {
    const wasUnsaved = this.#wasUnsaved;
    this.#wasUnsaved = isUnsaved(this.drawing);
    if (wasUnsaved && !this.#wasUnsaved) this.#passSoon(0);
  }

  #passSoon(wait = QUIET_MS): void {
    clearTimeout(this.#soon);
    if (this.#isOver) return;
    this.#soon = setTimeout(() => {
      this.#soon = undefined;
      this.pass().catch((error) => {
        this.#tellOnce(`Work together failed: ${messageOf(error)}`);
        this.#passSoon(RETRY_MS);
      });
    }, wait);
  }

  /** For changes in the folder, which nobody waits for. It tells of each only once: a pass that fails is made up for. */
  passQuietly(): void {
    if (this.#isOver) return;
    void this.pass().catch((error) => {
      console.warn("The shared folder could not be read:", error);
      if (this.#soon === undefined) this.#passSoon(RETRY_MS);
    });
  }

  /** Shows a message. What the pass before it has just told, such as a deletion, would pass by unread: it stays behind it. */
  tell(text: string, kind: Toast["kind"] = "info", action?: ToastAction): void {
    const { toast } = appStore.get();
    const news = toast === this.#news ? toast : null;
    showToast(news ? `${text} ${news.text}` : text, news?.kind === "error" ? "error" : kind, action ?? news?.action);
    this.#news = appStore.get().toast;
  }

  /** Reads everybody's markups, and writes the person's own if they changed. Passes run one after another. */
  pass(): Promise<void> {
    // Two windows of one browser would give their new files the same name.
    const pass = this.#running.then(() => oneAtATime(`${COMPUTER_KEY} ${this.drawing.name}`, () => this.#pass()));
    this.#running = pass.catch(() => {});
    return pass;
  }

  async #pass(): Promise<void> {
    const { drawing } = this;
    if (this.#isOver) return;
    this.#news = null;
    if (drawing.name !== this.#files.drawing) {
      this.stop();
      showToast(`You no longer work together on ${this.#files.drawing}: your drawing is another file now.`);
      return;
    }
    const writer = await this.#writer();
    const reading = await this.#files.readAll(writer);
    const hiddenKey = this.#hiddenKey(writer);
    if (this.#hiddenCopies?.key !== hiddenKey) this.#hiddenCopies = await readHiddenCopies(hiddenKey).catch(() => null); // the next pass tries again
    if (!reading) throw new Error(`${drawing.name} can't be found in the folder.`);
    await this.#countPages(reading);
    await this.#places.look(drawing);
    if (this.#isOver) return;
    const { ownBeside } = reading;
    this.#places.settle([ownBeside, ...reading.othersSheets], this.#pageWays().toDrawing, this.#pages!.ids.length);
    this.#tellRefused(reading);
    this.#unreadOwn = reading.unreadOwn;
    const isInFront = frontDrawing() === drawing;
    if (drawing.ownMarkups === "unread" || (isInFront && engineFor(drawing).markupDragging())) {
      if (isInFront) this.#passSoon(BUSY_MS);
      return;
    }
    const sheets = this.#sheets(writer.person, this.#unshared(reading));
    const { copies, deleted, rewritten } = this.#markups.pass(reading, sheets);
    this.#keepHidden(reading, writer.person, sheets);
    if (isInFront) this.#tellUnsure();
    if (isInFront && copies.length > 0) this.#tellCopies(copies);
    if (deleted.length > 0) this.#tellDeleted(deleted, writer.person);
    if (rewritten.length > 0 && hasTab(drawing)) this.#tellRewritten(rewritten, writer.person);
    if (reading.unreadOwn !== null) return;
    const shared = isInFront
      ? { columns: this.#columns(ownBeside.columns), measures: this.#shareMeasures(reading) }
      : ownBeside;
    const { pages, places, issues } = this.#hasNames ? { pages: this.#pages!.names, ...this.#places.told } : ownBeside;
    const beside = { ...shared, pages, places, issues };
    const { entries, large } = this.#shareable(writer.person);
    const isNeeded = this.#isOrderUntold(reading) || this.#places.isUntold(reading.othersSheets);
    const refusal = await this.#files.write(entries, writer, beside, isNeeded);
    if (refusal !== null) this.#tellOnce(`Your markups were not shared: ${refusal}`);
    else if (large === 0) this.#told = "";
  }

  async #writer(): Promise<Writer> {
    const { name } = this.drawing;
    const own = await windowNumber(name);
    const open = (await numbersTaken(name)).filter((number) => number !== own);
    // One that has closed since may have left something.
    const others = new Set([...this.#otherWindows, ...open]);
    this.#otherWindows = open;
    return { ...writerIn(own), otherWindows: new Set([...others].map((number) => writerIn(number).id)) };
  }

  /** The first pass brings back those that the drawing's file never got. Later the person may delete them. */
  #columns(shared: string | null): string | null {
    if (!this.#hasColumns) addColumnDefs(shared);
    this.#hasColumns = true;
    return exportColumnDefs();
  }

  /** The drawing in front takes over the scales and viewports that others have set. Gives what the person has set. */
  #shareMeasures({ ownBeside, othersMeasures }: FolderReading): readonly MeasuresNews[] {
    const { toFile, toDrawing } = this.#pageWays();
    const viewports = engineFor(this.drawing).currentTakeoff()?.viewports;
    if (!viewports) return ownBeside.measures;
    const present = () =>
      measuresByPage(
        this.#places.scalesToFolder(appStore.get().scales),
        this.#places.viewportsToFolder(viewports.toJSON()),
        toFile,
      );
    const before = present();
    const news = this.#measures.pass(before, toDrawing, ownBeside.measures, othersMeasures, this.#inFile());
    for (const measures of news) this.#measurePage(measures.page, measures);
    this.#measures.end(present(), toDrawing);
    const told = news.filter(({ by }) => by !== undefined);
    if (told.length > 0) {
      // No step to undo: whoever undoes means what they did themselves.
      const run = () => {
        if (frontDrawing() === this.drawing) for (const { page } of told) this.#measurePage(page, before.get(page));
      };
      const offer = { label: "Undo", run, lasts: true } as const;
      const asHere = told.map((news) => ({
        ...news,
        scale: this.#places.scaleToDrawing(news.scale, toDrawing(news.page)),
      }));
      this.tell(measuresNewsText(asHere, toDrawing), "info", offer);
      endOfferOnceSeen(offer);
    }
    return this.#measures.own;
  }

  /** How the drawing's file is measured. Whoever has set its scale before they began to share it means that for everybody. */
  #inFile(): ReturnType<typeof measuresInElements> | undefined {
    const inFile = elementsAsRead(this.drawing);
    if (!inFile) return undefined;
    const isInOrder = isSameList(inFile.pageIds, this.drawing.pageIds);
    const elements = isInOrder ? this.#places.besideToFolder(inFile.elements) : inFile.elements;
    return measuresInElements(elements, pageWay(inFile.pageIds, this.#pages!.ids));
  }

  /** For a page as the folder counts them. */
  #measurePage(place: PageIndex, { scale, viewports: saved }: PageMeasures = UNMEASURED): void {
    const page = this.#pageWays().toDrawing(place);
    const engine = engineFor(this.drawing);
    const viewports = engine.currentTakeoff()?.viewports;
    if (page < 0 || !viewports) return;
    engine.setPageScale(page + 1, this.#places.scaleToDrawing(scale, page), { onlyPages: true });
    for (const { id } of viewports.onPage(page)) viewports.remove(id);
    for (const entry of saved) {
      const viewport = parseViewport({ ...this.#places.viewportToDrawing(entry, page), page }, page + 1);
      if (viewport) viewports.put(viewport);
    }
  }

  /** A save in the desktop's window changes the file in the folder, and with it the pages that the others have. */
  async #countPages({ ownBeside, othersPages }: FolderReading): Promise<void> {
    const { pageIds, token, drafts, bytes, file } = this.drawing;
    const filePages = (token && drafts[0]?.pageIds) || this.#pageIds;
    if (this.#pages && isSameList(filePages, this.#counted)) return;
    const names = await sheetNames(bytes ?? file!).catch(() => null);
    const isNamed = names?.length === pageIds.length;
    const nameOf = (id: string, place: number) => (isNamed && names[pageIds.indexOf(id)]) || `page-${place + 1}`;
    const pages = new Map(filePages.map((id, place) => [id, nameOf(id, place)]));
    this.#hasNames = isNamed;
    this.#pages =
      this.#pages?.with(pages, othersPages) ??
      CommonPages.of(pages, orderTold([...pages.values()], ownBeside.pages, othersPages));
    this.#counted = filePages;
  }

  /** Whoever opens the file now would count its pages as they stand there, and find markups on other sheets. */
  #isOrderUntold({ othersPages }: FolderReading): boolean {
    const isOther = this.#hasNames && !isSameList(this.#pages!.ids, this.#counted);
    return isOther && othersPages.every((order) => order.length === 0);
  }

  /** Between the drawing's pages and those that the folder counts. */
  #pageWays(): { readonly toFile: PageWay; readonly toDrawing: PageWay } {
    const { pageIds } = this.drawing;
    const { ids } = this.#pages!;
    return { toFile: pageWay(pageIds, ids), toDrawing: pageWay(ids, pageIds) };
  }

  /** Hidden markups stay with the person until they are shown. Those that the folder has already are everybody's. */
  #unshared({ own, others }: FolderReading): ReadonlySet<string> {
    const { drawing } = this;
    const markups = drawing.store.all();
    // The drawing that was left last may have changed in the moment before.
    const layers = frontDrawing() === drawing ? appStore.get().layers : (toldLayers(drawing.beside) ?? []);
    const hidden = leftOutIds(markups, false, idsOnHiddenLayers(layers, markups));
    if (hidden.size === 0) return hidden;
    // Whoever answers a markup has it, if only from the drawing's file.
    const shared = new Set(
      [...own, ...others].flatMap(({ id, payload }) => [rootOf(id), attributeIn(payload, "inreplyto")]),
    );
    return untoldIds(markups, hidden, (id) => shared.has(rootOf(id)) || this.#markups.knows(id));
  }

  #hiddenKey({ id }: Writer): string {
    const { token, name } = this.drawing;
    return `${token ?? name} ${id}`;
  }

  /** See `hiddenCopies.ts`. */
  #keepHidden(reading: FolderReading, person: string, sheets: ReviewedSheets): void {
    const { drawing } = this;
    if (!this.#hiddenCopies) return; // what is kept can't be read now, and must not be replaced
    if (frontDrawing() === drawing) this.#layLostHidden(reading, sheets);
    const unshared = this.#unshared(reading);
    const own = drawing.store.all().filter(({ id, author }) => unshared.has(id) && author === person);
    const write = this.#places.writer(this.#pageWays().toFile);
    const written = own.flatMap((markup) => write(markup) ?? []);
    const payloads = [...this.#lostHidden(reading), ...written];
    if (isSameList(payloads, this.#hiddenCopies.payloads)) return;
    this.#hiddenCopies = { ...this.#hiddenCopies, payloads };
    keepHiddenCopies(this.#hiddenCopies).catch((error) => {
      console.warn("What is hidden could not be kept in this browser:", error);
    });
  }

  /** What the person had hidden, and neither the drawing nor the folder has. */
  #lostHidden({ own, others }: FolderReading): readonly string[] {
    const copies = this.#hiddenCopies?.payloads ?? [];
    if (copies.length === 0) return copies;
    const there = new Set([...this.drawing.heldIds, ...[...own, ...others].map(({ id }) => id)]);
    return copies.filter((payload) => !there.has(attributeIn(payload, "name") ?? ""));
  }

  /** It is there again as it was: hidden. What has no page here waits for one. */
  #layLostHidden(reading: FolderReading, { store, markupOf }: ReviewedSheets): void {
    const lost = this.#lostHidden(reading).flatMap((payload) => markupOf(payload) ?? []);
    if (lost.length === 0) return;
    store.put(stayHidden(this.drawing, lost, new Set(lost.map(({ id }) => id))), FROM_FOLDER);
    noteChange(this.drawing); // its file lacks them
  }

  #sheets(person: string, unshared: ReadonlySet<string>): ReviewedSheets {
    const { drawing } = this;
    const { store, heldIds, pageIds } = drawing;
    this.#savedMarks ??= readSavedMarks(drawing.beside);
    const savedMarks = this.#savedMarks;
    const { toFile, toDrawing } = this.#pageWays();
    const places = this.#places;
    const write = places.writer(toFile);
    return {
      ...{ store, heldIds, person, now: Date.now() },
      asRead: (id) => markupAsRead(drawing, id),
      isAsRead: (markup) => isAsRead(drawing, markup),
      asDrafted: (id) => drawing.drafted.get(id),
      savedMarks: (id) => savedMarks.get(id) ?? [],
      payloadOf: (markup) => (unshared.has(markup.id) ? null : write(markup)),
      markupOf(payload) {
        const markup = markupIn(payload);
        if (!markup || toDrawing(markup.page) >= pageIds.length) return null;
        const onPage = markupOnMovedPages(markup, toDrawing);
        const placed = onPage && places.placed(onPage, payload);
        return placed && (frontDrawing() === drawing ? engineFor(drawing).prepareIncomingMarkup(placed) : placed);
      },
    };
  }

  /** One large picture doesn't keep all the rest from the others. Of many deletions the oldest are forgotten. */
  #shareable(person: string): { readonly entries: readonly SharedVersion[]; readonly large: number } {
    const byFit = groupBy(this.#markups.entries(), (entry) => fitsIntoSideFile(person, entry));
    const fitting = byFit.get(true) ?? [];
    // What somebody else drew came with the drawing's file, where everybody finds it as long as nobody changes it.
    const isMissed = ({ payload, replaced, isFromFile }: SharedVersion) =>
      attributeIn(payload, "title") === person || (replaced.length > 0 && !isFromFile);
    const large = (byFit.get(false) ?? []).filter(isMissed).length;
    if (large > 0) {
      const what = large === 1 ? "1 markup is" : `${large} markups are`;
      this.#tellOnce(`${what} too large to share, as pictures can be. The others see all the rest.`);
    }
    const excess = fitting.length - MAX_SIDE_ENTRIES;
    if (excess <= 0) return { entries: fitting, large };
    const deletions = fitting.filter(({ deleted }) => deleted).sort((a, b) => a.modified - b.modified);
    const forgotten = new Set(deletions.slice(0, excess));
    return { entries: fitting.filter((entry) => !forgotten.has(entry)), large };
  }

  /** A file that is just being written or synchronised can be read a moment later: only then the person hears of it. */
  #tellRefused({ refused, unreadOwn }: FolderReading): void {
    const before = this.#refused;
    const isNews = ({ name }: RefusedFile) => before.get(name)?.isTold === false;
    const news = refused.filter(isNews);
    this.#refused = new Map(refused.map(({ name }) => [name, { isTold: before.has(name) }]));
    if (refused.some(({ name }) => !before.has(name))) this.#passSoon(POLL_MS);
    if (news.length === 0) return;
    const named = news.slice(0, MOST_NAMED).map(({ name, reason }) => `${name} (${reason})`);
    const more = news.length > MOST_NAMED ? ` and ${news.length - MOST_NAMED} more` : "";
    const own = unreadOwn === null ? "" : " Your markups are not shared until your own file can be read.";
    this.tell(`Not read: ${named.join(", ")}${more}.${own}`, "error");
  }

  #tellUnsure(): void {
    const { pageIds, store } = this.drawing;
    const marked = new Set(store.all().map(({ page }) => page));
    const news = this.#places.unsure.filter((page) => marked.has(page) && !this.#toldUnsure.has(pageIds[page]!));
    if (news.length === 0) return;
    for (const page of news) this.#toldUnsure.add(pageIds[page]!);
    const where = news.length === 1 ? `page ${news[0]! + 1}` : countText(news.length, "page");
    this.tell(`Check where the markups lie on ${where}: the others have another size of it.`);
  }

  /** A markup can jump to where somebody else has it, with the person's own version beside it. */
  #tellCopies(copies: readonly string[]): void {
    const both = copies.flatMap((id) => [copiedId(id), id]);
    const run = () => frontDrawing() === this.drawing && engineFor(this.drawing).select(both, true);
    const what = copies.length === 1 ? "A markup was" : `${copies.length} markups were`;
    this.tell(`${what} changed elsewhere at the same time. Both versions are kept.`, "info", { label: "Show", run });
  }

  /** Nobody is kept from deleting in the folder what isn't theirs, also under another name. */
  #tellDeleted(deleted: readonly LostMarkup[], person: string): void {
    const by = nameOfOthers(deleted, person);
    const { store } = this.drawing;
    const passOn = () => {
      noteChange(this.drawing);
      this.#passSoon(0);
    };
    const bringBack = () => {
      store.put(
        deleted.flatMap(({ markup }) => (store.has(markup.id) ? [] : markup)),
        FROM_FOLDER,
      );
      passOn();
    };
    const deleteAgain = () => {
      store.remove(
        deleted.map(({ markup }) => markup.id),
        FROM_FOLDER,
      );
      passOn();
    };
    tellDeletion(this.drawing, { by, count: deleted.length, bringBack, deleteAgain }, (text, action) =>
      this.tell(text, "info", action),
    );
  }

  #tellRewritten(rewritten: readonly LostMarkup[], person: string): void {
    const what = rewritten.length === 1 ? "a markup" : `${rewritten.length} markups`;
    const { store } = this.drawing;
    const run = () => store.put(rewritten.map(({ markup }) => markup).filter(({ id }) => store.has(id)));
    const offer = { label: "Change back", run, lasts: true } as const;
    this.tell(`${nameOfOthers(rewritten, person)} changed ${what} of yours.`, "info", offer);
    endOfferOnceSeen(offer);
  }

  #tellOnce(text: string): void {
    if (text !== this.#told) this.tell(text, "error");
    this.#told = text;
  }
}

/** Anybody can type the person's name. */
function nameOfOthers(lost: readonly LostMarkup[], person: string): string {
  return nameOfAll(lost.map(({ by }) => (by === person ? null : by)));
}

/** Tells when a scale, a viewport or a layer of the drawing in front has changed: others get what the layers hid. */
function onScalesOrLayersSet(listener: () => void): () => void {
  const told = () => [appStore.get().scales, appStore.get().layers, measureStore.get().viewports] as const;
  let last = told();
  const look = () => {
    const now = told();
    if (now.every((part, index) => part === last[index])) return;
    last = now;
    listener();
  };
  const offs = [appStore.subscribe(look), measureStore.subscribe(look)];
  return () => {
    for (const off of offs) off();
  };
}

const windowNumbers = new Map<string, Promise<number>>();

/**
 * A person's windows are like several people: each writes a file of its own, and knows what it has seen. This page keeps its
 * number until it ends. Then another window takes that, and the file with it.
 */
function windowNumber(drawing: string): Promise<number> {
  const taken = windowNumbers.get(drawing) ?? freeNumber(drawing);
  windowNumbers.set(drawing, taken);
  return taken;
}

async function freeNumber(drawing: string): Promise<number> {
  let number = 1;
  while (!(await takeLock(`${COMPUTER_KEY} ${drawing} ${number}`))) number++;
  return number;
}

/** Of the windows that are open now. */
async function numbersTaken(drawing: string): Promise<number[]> {
  const start = `${COMPUTER_KEY} ${drawing} `;
  return (await namesOfLocks()).flatMap((name) => {
    const number = name.startsWith(start) ? Number(name.slice(start.length)) : 0;
    return number > 0 ? number : [];
  });
}

function writerIn(window: number): Writer {
  const person = appStore.get().author.trim() || DEFAULT_AUTHOR;
  return { person, id: shortHash([computerId(), person, ...(window > 1 ? [window] : [])].join(" ")) };
}

const keptId = keptText(COMPUTER_KEY, (text) => text ?? "");
let unstoredId: string | null = null;

function computerId(): string {
  const stored = keptId.get();
  if (stored) return stored;
  unstoredId ??= newId();
  keptId.set(unstoredId);
  return unstoredId;
}

import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import { type Drawing, makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { frontDrawing, setFrontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurn, type Turn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { draftHooks, historyHooks } from "@app/state/engine-access/hooks/adapterHooks";
import type { MarkupAdapter } from "@app/state/engine-access/markupAdapter";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import { pageWay } from "./drafts/pageWays";
import { unlessGivenUp } from "./opening/openFiles";
import { openInTurn } from "./opening/openInTurn";
import { draftKeyForOpening } from "./save-state/draftPlaces";
import { runSave, type SaveWriter } from "./save-state/runSave";
import { activate } from "./tabs/drawingTabs";
import {
  contentOf,
  decode,
  encode,
  isSigned,
  lineOf,
  lock,
  type Mark,
  mended,
  nextNumber,
  plainOf,
  type TestDisk,
  type World,
} from "./testDisk";
import { type DrawingMoment, stateWithContents } from "./undo-timeline/drawingMoment";
import { showChanged } from "./undo-timeline/showChanged";
import { clearTimeline, recordPageChange } from "./undo-timeline/timeline";

const SILENT = { origin: "import", keepDates: true } as const;

export interface PageWorld extends World {
  pause(what: string, drawing?: Drawing): Promise<void>;
  /** What the person answers when another file lies in the drawing's place. */
  agrees(drawing: Drawing): Promise<boolean>;
}

export const markupOf = ([id, page, contents]: Mark): Annotation =>
  createAnnotation(
    "square",
    { page, box: { x1: 0, y1: 0, x2: 9, y2: 9 }, rotation: 0, contents },
    { idGenerator: () => id, clock: () => 0 },
  );
export const marksOf = (store: AnnotationStore) =>
  store.all().map(({ id, page, contents }): Mark => [id, page, contents]);
/** No reader understands some annotations. They stay as they are. */
export const isKnown = ([id]: Mark) => !id.startsWith("strange");
export const nameOf = (path: string) => path.split("/").at(-1)!;
export const drawings = () => viewerStore.get().tabs.tabs.map(({ drawing }) => drawing);

/**
 * A page of the application over a disk of lines: the real stores, turns, saves and drafts, with an engine that only knows
 * lines. Page edits that show at once are the shortest ones that keep the rules. The real ones can take their place here.
 */
export class TestPage {
  /** The reading of the file's own markups, and page edits whose bytes are still being made. */
  #reading: Promise<void> = Promise.resolve();
  #bytesToCome: Promise<void> | null = null;
  #unlisten = () => {};
  #typed: string | null = null;
  readonly #adapter: MarkupAdapter;

  constructor(
    readonly disk: TestDisk,
    readonly world: PageWorld,
  ) {
    this.#adapter = fakeAdapter({
      showDrawing: async (drawing, turn) => {
        await world.pause("render");
        this.#show(drawing, turn);
      },
      openAhead: () => world.pause("render"),
      prepareDrawing: async () => {
        await world.pause("render");
        return () => {};
      },
      leaveDrawing: (turn) => this.#leave(turn),
      settleBackgroundWork: async () => void (await Promise.all([this.#bytesToCome, this.#reading])),
      takeSavePicture: () => this.#takePicture(),
    });
    setCurrentAdapter(this.#adapter);
    viewerStore.set({ tabs: { tabs: [], active: null } });
  }

  /** The page is gone: nothing of it writes any more. */
  async stop(turn: Turn): Promise<void> {
    await this.#adapter.leaveDrawing(turn);
    for (const drawing of drawings()) drawing.drafts = [];
    viewerStore.set({ tabs: { tabs: [], active: null } });
  }

  // ---- The engine

  #show(drawing: Drawing, turn: Turn): void {
    drawing.history ??= new MarkupHistory(drawing.store, { windowMs: 0 });
    const offs = [
      drawing.store.events.on("change", ({ origin }) => {
        if (origin !== "import") noteChange(drawing);
      }),
      drawing.history.events.on("history-changed", (state) => historyHooks.changed?.(drawing, state)),
    ];
    this.#unlisten = () => {
      for (const off of offs) off();
    };
    this.#typed = drawing.forms as string | null;
    setFrontDrawing(drawing, turn);
    this.#reading = this.#readOwn(drawing);
  }

  async #leave(turn: Turn): Promise<void> {
    const drawing = frontDrawing();
    if (!drawing) return;
    await this.#bytesToCome;
    await draftHooks.flush?.(drawing);
    if (frontDrawing() !== drawing || turn.isOver) return;
    drawing.forms = this.#typed;
    this.#unlisten();
    setFrontDrawing(null, turn);
  }

  async #readOwn(drawing: Drawing): Promise<void> {
    if (drawing.ownMarkups !== "unread") return;
    const text = await this.#textOf(drawing);
    await this.world.pause("own markups");
    if (frontDrawing() !== drawing || drawing.ownMarkups !== "unread") return;
    if (this.world.fails("own markups")) drawing.ownMarkups = "failed";
    else {
      const own = contentOf(text).markups.filter((mark) => isKnown(mark) && !drawing.heldIds.has(mark[0]));
      drawing.store.put(own.map(markupOf), SILENT);
      drawing.ownMarkups = "read";
    }
    await draftHooks.layOver?.(drawing);
  }

  async #textOf({ bytes, file }: Pick<Drawing, "bytes" | "file">): Promise<string> {
    return decode(bytes ?? new Uint8Array(await file!.slice(0, file!.size).arrayBuffer()));
  }

  async #takePicture(): Promise<SavePicture> {
    const drawing = frontDrawing()!;
    const { token, store, bytes, file } = drawing;
    const content = contentOf(await this.#textOf(drawing));
    const isTyped = this.#typed !== null && this.#typed !== content.typed;
    const typed = isTyped ? encode(lineOf({ ...content, typed: this.#typed! })) : null;
    const options = { heldIds: new Set(drawing.heldIds) };
    return { drawing, token, bytes: typed ?? bytes ?? file!, markups: store.all(), options, changes: drawing.changes };
  }

  // ---- Opening

  /** As the shell hands files over. */
  open(path: string, isRanged = false): Promise<Drawing | null> {
    return openInTurn(nameOf(path), {}, async (turn, signal) => {
      const seen = await unlessGivenUp(this.disk.read(path), signal);
      const stored = mended(seen);
      const plain = plainOf(stored);
      const pageIds = newPageIds(contentOf(plain).pages.length);
      const known = { name: nameOf(path), token: path, seen: { size: seen.length, digest: seen }, pageIds };
      const [bytes, from] = [encode(stored), encode(plain)];
      const drawing = isRanged
        ? makeDrawing({ ...known, file: bytesAsBlob(from) })
        : makeDrawing({
            ...{ ...known, bytes: from, disk: { bytes, plain: from, from } },
            ...(plain !== stored && { lock: {} as never }),
            drafts: [{ key: await draftKeyForOpening(known.name, [encode(seen)], { home: path }), pageIds }],
          });
      await this.#adapter.leaveDrawing(turn);
      await this.#adapter.showDrawing(drawing, turn);
      return drawing;
    });
  }

  // ---- Saving

  async save(id = viewerStore.get().tabs.active, within?: Turn, to?: string): Promise<boolean> {
    const drawing = drawings().find((candidate) => candidate.id === id);
    return drawing ? runSave(drawing, this.#writer(to), within) : false;
  }

  saveAll(): Promise<boolean> {
    return inTurn(async (turn) => {
      for (const drawing of drawings().filter(isUnsaved)) {
        if (!(await activate(drawing.id, turn)) || !(await this.save(drawing.id, turn))) return false;
      }
      return !drawings().some(isUnsaved);
    });
  }

  #writer(to?: string): SaveWriter {
    return async (picture, announce) => {
      const { drawing } = picture;
      const path = to ?? drawing.token!;
      await this.world.pause("build", drawing);
      const file = await this.#fileOf(picture);
      await announce([encode(file)], to ? null : (path as never));
      const seen = drawing.seen!.digest;
      let answer = await this.disk.write(path, to ? (this.disk.files.get(to) ?? "") : seen, file);
      while (!answer.ok && answer.there !== seen) {
        if (!drawing.bytes || !(await this.world.agrees(drawing))) break;
        answer = await this.disk.write(path, answer.there, file);
      }
      await this.world.pause("answer", drawing);
      if (!answer.ok) return { ok: false, error: "The file could not be written." };
      const told = { token: path, name: nameOf(path), seen: { size: file.length, digest: file } };
      return { ok: true, ...told, ...(!drawing.bytes && { file: bytesAsBlob(encode(file)) }) };
    };
  }

  /** It adds to the file on the disk where it can, and always where that is signed or big. */
  async #fileOf({ drawing, bytes, markups, options }: SavePicture): Promise<string> {
    const { disk } = drawing;
    const marks = markups.map(({ id, page, contents }): Mark => [id, page, contents]);
    const withMarkups = (plain: string) => {
      const content = contentOf(plain);
      const others = content.markups.filter(([id]) => !options.heldIds!.has(id));
      return lineOf({ ...content, at: nextNumber(), markups: [...others, ...marks] });
    };
    const encrypted = drawing.lock ? lock : (plain: string) => plain;
    const text = bytes instanceof Uint8Array ? decode(bytes) : await this.#textOf({ bytes: null, file: bytes });
    if (!(bytes instanceof Uint8Array)) return text + withMarkups(text);
    if (disk && isSigned(decode(disk.plain))) return decode(disk.bytes) + encrypted(withMarkups(text));
    if (!drawing.lock && disk?.from === bytes) return decode(disk.bytes) + withMarkups(decode(disk.plain));
    return encrypted(withMarkups(text));
  }

  // ---- Page edits: pages and markups change in one go

  /** `kept` gives the pages that stay, in their new order. In place, it shows at once and the bytes follow. */
  editPages(kept: readonly number[], inPlace: boolean): Promise<boolean> {
    const meant = frontDrawing()?.pageIds;
    return this.#onPages(async (drawing, turn) => {
      const { pageIds, bytes, file } = drawing;
      if (pageIds !== meant) return false;
      const text = await this.#textOf(drawing);
      if (!inPlace) await this.world.pause("edit");
      const content = contentOf(text);
      const moved = content.markups.flatMap(([id, page, value]): Mark[] => {
        const place = kept.indexOf(page);
        return place >= 0 ? [[id, place, value]] : [];
      });
      const edited = lineOf({ ...content, pages: kept.map((page) => content.pages[page]), markups: moved });
      const changed = bytes ? { bytes: encode(edited), file } : { bytes, file: bytesAsBlob(encode(text + edited)) };
      const to = { ...changed, pageIds: kept.map((page) => pageIds[page]), page: 1, contents: null };
      if (!inPlace) {
        const before = await showChanged(drawing, { to }, turn);
        recordPageChange(drawing, { what: "Edit", before });
        return true;
      }
      const before = stateWithContents(drawing);
      recordPageChange(drawing, { what: "Edit", before });
      this.#putPages(drawing, to.pageIds);
      this.#bytesToCome = this.world.pause("bytes").then(() => {
        this.#bytesToCome = null;
        if (this.world.fails("bytes")) this.#takeBack(drawing, before);
        else Object.assign(drawing, changed);
      });
      return true;
    });
  }

  /** Nothing of the file of before may stay in the next one, nor in the undo steps. */
  redact(): Promise<boolean> {
    return this.#onPages(async (drawing) => {
      const content = contentOf(await this.#textOf(drawing));
      await this.world.pause("redact");
      const redacted = { ...content, markups: content.markups.filter(isKnown), signed: undefined };
      Object.assign(drawing, { bytes: encode(lineOf(redacted)), file: null, disk: null });
      clearTimeline(drawing);
      noteChange(drawing);
      return true;
    });
  }

  #onPages(work: (drawing: Drawing, turn: Turn) => Promise<boolean>): Promise<boolean> {
    const drawing = frontDrawing();
    return inTurn(async (turn) => {
      if (!drawing || frontDrawing() !== drawing) return false;
      await Promise.all([this.#bytesToCome, this.#reading, drawing.writing]);
      return work(drawing, turn);
    });
  }

  /** The bytes of an edit that shows already could not be made. */
  #takeBack(drawing: Drawing, { bytes, file, pageIds, contents }: DrawingMoment): void {
    const there = new Set(drawing.pageIds);
    Object.assign(drawing, { bytes, file });
    this.#putPages(
      drawing,
      pageIds,
      contents?.markups.filter(({ page }) => !there.has(pageIds[page])),
    );
    clearTimeline(drawing);
  }

  #putPages(drawing: Drawing, pageIds: readonly string[], back: readonly Annotation[] = []): void {
    const { store } = drawing;
    const way = pageWay(drawing.pageIds, pageIds);
    const before = store.all();
    const stay = before.map((markup) => ({ ...markup, page: way(markup.page) })).filter(({ page }) => page >= 0);
    drawing.pageIds = pageIds;
    store.transaction(() => {
      store.clear();
      store.put([...stay, ...back]);
    }, SILENT);
    // What goes with its page isn't deleted: it is there again wherever the page is.
    for (const { id } of before) if (!store.has(id)) drawing.heldIds.delete(id);
    noteChange(drawing);
  }

  type(value: string): void {
    const drawing = frontDrawing();
    if (!drawing) return;
    this.#typed = value;
    noteChange(drawing);
  }
}

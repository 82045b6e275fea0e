import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type {
  AppendResult,
  FailedWrite,
  FileState,
  FileToken,
  OpenedFile,
  ReturningDrawing,
  SavedAs,
  SaveKind,
  SaveResult,
} from "@quorvel/core/bridge/files";
import { Emitter } from "@quorvel/core/events/emitter";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { PageLink } from "../bridge/pageLink";
import type { DesktopHost } from "../platform/desktopHost";
import { PRODUCT } from "../product";
import type { DevelopmentSwitches } from "../startup/developmentSwitches";
import type { MainWindow } from "../window/mainWindow";
import { atomicWriteReleasing, clearAbandoned, type MayReplace, SaveError } from "./access/atomicWrite";
import { DISK_IS_GONE, diskReason } from "./access/diskReason";
import { FileRegistry } from "./access/fileRegistry";
import { FileTurns } from "./access/fileTurns";
import { asOnlyWriter } from "./access/onlyWriter";
import { displayName, isPdfPath } from "./access/paths";
import { isWrittenOver } from "./access/putInPlace";
import { readPdf, statPdf } from "./access/readPdf";
import { suggestedFileName, withExtension } from "./access/saveNames";
import { appendUpdate } from "./appendUpdate";
import { isUnchanged, KnownFiles, parseFileState, stateOnDisk } from "./fileState";
import { FirstAnswers } from "./firstAnswers";
import { KeptSheets } from "./keptSheets";
import { LastingTokens } from "./lastingTokens";
import { RangeReader, shouldOpenRanged } from "./rangeRead";
import { RecentDrawingList } from "./recentDrawings";

export interface OpenTab {
  readonly path: string;
  readonly page: PageNumber;
  readonly isInFront: boolean;
}

/** The one that opens first when all come back. */
export function frontOf<Tab extends OpenTab>(tabs: readonly Tab[]): Tab | undefined {
  return tabs.find(({ isInFront }) => isInFront) ?? tabs.at(-1);
}

const NO_FILE = { ok: false, error: "This drawing has no file to save to. Use Save As." } as const;
/** A share that hangs never answers. */
const PATIENCE_MS = 2000;

/** What a Save dialog is for. */
export interface SaveDialogOptions {
  title: string;
  suggestedName: string;
  kind: SaveKind;
  /** The token of a file in whose folder the dialog opens. */
  near: unknown;
  /** The drawing of that file is saved, and may take its place. */
  isOpen?: boolean;
  /** That file has hidden markups, and what is saved was made of it without them. */
  lacksHidden?: boolean;
}

const FILTERS = new Map<SaveKind, string>([
  ["pdf", "PDF drawing"],
  ["xfdf", "XFDF markups"],
  ["zip", "Zip archive"],
  ["csv", "CSV table"],
]);
const SAVE_TITLES = new Map<SaveKind, string>([
  ["pdf", "Save drawing as"],
  ["xfdf", "Export markups"],
  ["zip", "Save files as"],
]);
const SAVE_KIND = /^[a-z0-9]{1,5}$/;

/** Opens drawings in the page and writes them back. The page knows their files by tokens alone. */
export class DrawingFiles {
  /** Tells the paths of drawings that couldn't be opened. The person knows of them. */
  readonly events = new Emitter<{ "open-failed": string }>();
  readonly registry: FileRegistry;
  /** Whatever writes a file of the page takes its turn here. */
  readonly turns = new FileTurns();
  readonly ranges: RangeReader;
  readonly recent: RecentDrawingList;
  readonly keptSheets: KeptSheets;
  readonly #firstAnswers: FirstAnswers;
  readonly #known = new KnownFiles();
  readonly #tokens: LastingTokens;
  readonly #host: DesktopHost;
  readonly #page: PageLink;
  readonly #window: MainWindow;
  readonly #switches: DevelopmentSwitches;
  /** Those with changes that weren't saved when the application ended. The page has them when it opens the drawing. */
  lost: readonly string[] = [];
  /** Paths that wait for a page that can open them. */
  #pending: string[] = [];
  /** By their paths. */
  readonly #comingBack = new Map<string, ReturningDrawing>();
  /** The file that the person picked, opened or saved last. */
  #latest: string | null = null;

  constructor(host: DesktopHost, page: PageLink, window: MainWindow, switches: DevelopmentSwitches) {
    this.#host = host;
    this.#page = page;
    this.#window = window;
    this.#switches = switches;
    this.#tokens = new LastingTokens(join(host.userData, "file-tokens.json"));
    this.registry = new FileRegistry(host.platform, this.#tokens.tokenFor);
    this.ranges = new RangeReader({
      delay: switches.readDelay,
      platform: host.platform,
      isShown: (path, state) => !this.#mustLetGo && this.#statesInTabs(path).includes(state),
    });
    this.recent = new RecentDrawingList(host);
    this.keptSheets = new KeptSheets(host.userData, this.recent);
    this.#firstAnswers = new FirstAnswers(host.resources);
    page.events.on("ready", () => {
      void this.#openAll(this.#pending.splice(0));
    });
  }

  /** Those that open as soon as there is a page for them. */
  get waiting(): readonly string[] {
    return this.#pending;
  }

  /** Has what the page shows first of a drawing ready when it opens it. */
  async prepare(path: string): Promise<void> {
    const isKept = await this.keptSheets.find(path);
    if (!isKept) await this.#firstAnswers.prepare(path).catch(() => {}); // opening it tells why it can't be read
  }

  /** Opens drawings in their order, once there is a page for them. The person is told when one can't be opened. */
  open(...paths: readonly string[]): Promise<void> {
    for (const path of paths) this.#comingBack.delete(path); // it is wanted in front
    return this.#openAll(paths);
  }

  /** Opens the drawings of these tabs again: first the one that was in front, and the others behind it, where they were. */
  bringBack(tabs: readonly OpenTab[]): Promise<void> {
    return this.#openAll(this.#inOrderOfReturn(tabs));
  }

  #inOrderOfReturn(tabs: readonly OpenTab[]): string[] {
    const front = frontOf(tabs);
    if (!front) return [];
    const token = this.registry.register(front.path);
    for (const [place, tab] of tabs.entries()) {
      const behind = { before: place < tabs.indexOf(front) ? token : null };
      this.#comingBack.set(tab.path, { page: tab.page, behind: tab === front ? null : behind });
    }
    // After a Save As over an open drawing two tabs have the same file.
    return [...new Set([front, ...tabs].map(({ path }) => path))];
  }

  async #openAll(paths: readonly string[]): Promise<void> {
    for (const [index, path] of paths.entries()) {
      if (!this.#page.isReady) {
        const later = paths.slice(index);
        // Each comes once, and what was asked for last stays in front.
        const all = [...this.#pending.filter((pending) => !later.includes(pending)), ...later];
        // There may be no room for what comes back and all that the person asks for.
        const comesBack = (path: string) => this.#comingBack.has(path);
        this.#pending = [...all.filter((path) => !comesBack(path)), ...all.filter(comesBack)];
        return;
      }
      // One on a share that hangs keeps no other waiting.
      await Promise.race([this.#open(path), wait(PATIENCE_MS, undefined, { ref: false })]);
    }
  }

  /** Opens a drawing that the page asked for: it listens. */
  openForPage(path: string): Promise<void> {
    if (this.#page.contents) this.#page.noteListening();
    return this.open(path);
  }

  pathsOf(tokens: readonly FileToken[] = []): string[] {
    return tokens.flatMap((token) => this.registry.resolve(token) ?? []);
  }

  /** In their order, those with a file. */
  get openNow(): readonly OpenTab[] {
    const { open = [] } = this.#window.state.files ?? {};
    return open.flatMap(({ token, page }) =>
      this.pathsOf([token]).map((path) => ({ path, page, isInFront: this.shown.includes(path) })),
    );
  }

  /** The file of the drawing in front; none for one that has no file. */
  get shown(): readonly string[] {
    return this.pathsOf(this.#window.state.files?.active);
  }

  /** Lets the person choose drawings to open. */
  async chooseAndOpen(): Promise<void> {
    if (!this.#window.current) return;
    await this.#window.bringToFront();
    const filters = [{ name: "PDF drawings", extensions: ["pdf"] }];
    const [latest] = this.recent.paths;
    // The next drawing mostly lies beside the last one. Not every dialog opens for a folder that is gone.
    const folder = latest && (await this.#reachedFolder(latest));
    const paths = await this.#host.dialogs.openFiles({ title: "Open drawing", folder, filters, multiple: true });
    for (const path of paths) await this.openForPage(path);
  }

  /** A part of a file, as long as it holds what the page saw. */
  async readRange(token: unknown, start: unknown, length: unknown, seen: unknown): Promise<Uint8Array | null> {
    const path = this.registry.resolve(token);
    const state = parseFileState(seen);
    if (!path || !state) return null;
    return this.turns.read(path, async () =>
      // Parts of two files would make no drawing. One that was replaced can still be read, and saved elsewhere.
      (await this.#known.holds(path, state).catch(() => false))
        ? this.ranges.read(path, start, length, state.digest)
        : this.ranges.readHeld(path, start, length, state.digest),
    );
  }

  async save(token: unknown, bytes: unknown, seen: unknown): Promise<SaveResult> {
    const path = this.registry.resolve(token);
    if (!path) return NO_FILE;
    if (!(bytes instanceof Uint8Array)) return { ok: false, error: "Nothing to save." };
    const started = performance.now();
    try {
      return await this.turns.take(path, async () => {
        let refusal: SaveResult | null = null;
        const state = await this.#write(path, bytes, async () => {
          refusal = await this.#refusalToReplace(path, parseFileState(seen));
          return refusal === null;
        });
        if (!state) return refusal ?? changed(path);
        this.noteUse(path);
        return { ok: true, ms: Math.round(performance.now() - started), state };
      });
    } catch (error) {
      return { ok: false, error: (error as Error).message };
    }
  }

  async append(token: unknown, expectedSize: unknown, update: unknown, seen: unknown): Promise<AppendResult> {
    const path = this.registry.resolve(token);
    if (!path) return NO_FILE;
    if (this.#switches.appendIsOff) return { ok: false, error: "append is off", mismatch: "switched-off" };
    const before = parseFileState(seen);
    const write = async (): Promise<AppendResult> => {
      if (!before || !(await this.#known.holds(path, before))) return this.#mismatch(path);
      if (update instanceof Uint8Array && update.length === 0)
        return { ok: true, size: before.size, ms: 0, state: before };
      const result = await appendUpdate(path, expectedSize, update, before.size);
      await this.keptSheets.forget(path);
      if (!result.ok) return result.mismatch && (await isLonger(path, before)) ? this.#mismatch(path) : result;
      this.noteUse(path);
      const isWhole = expectedSize === before.size;
      const state = isWhole
        ? await this.#known.noteAppended(path, before, update as Uint8Array)
        : await this.#known.noteOnDisk(path, result.size);
      await this.ranges.renew(path, state.digest);
      return { ...result, state };
    };
    return this.turns.take(path, () => asOnlyWriter(path, write));
  }

  async saveAs(
    bytes: unknown,
    suggestedName: unknown,
    asked: unknown,
    near: unknown,
    lacksHidden: unknown,
  ): Promise<SavedAs | null> {
    if (!(bytes instanceof Uint8Array)) return null;
    const kind = typeof asked === "string" && SAVE_KIND.test(asked) ? asked : "pdf";
    const path = await this.chooseTarget({
      title: SAVE_TITLES.get(kind) ?? "Save file as",
      suggestedName: typeof suggestedName === "string" ? suggestedName : "drawing",
      kind,
      near,
      lacksHidden: lacksHidden === true,
    });
    if (!path) return null;
    try {
      const state = await this.turns.take(path, () => this.#write(path, bytes));
      if (kind === "pdf") this.noteUse(path);
      return this.savedAs(path, state ?? undefined);
    } catch (error) {
      this.#window.showError((error as Error).message);
      return null;
    }
  }

  /** Asks where to save. Nothing is ever replaced that the person wasn't asked about. */
  async chooseTarget(options: SaveDialogOptions): Promise<string | null> {
    const { title, suggestedName, kind, near, isOpen, lacksHidden } = options;
    if (!this.#window.current) return null;
    const chosen = await this.#host.dialogs.saveFile({
      title,
      path: join(await this.folderNear(near), suggestedFileName(suggestedName, kind)),
      filters: [{ name: FILTERS.get(kind) ?? `${kind.toUpperCase()} file`, extensions: [kind] }],
    });
    if (!chosen) return null;
    const path = withExtension(chosen, kind);
    const isNear = near === this.registry.register(path);
    if (isNear && lacksHidden) {
      const message = `${displayName(path)} has hidden markups that this copy lacks, so it can't be replaced.`;
      const buttons = ["Choose another name", "Cancel"];
      const button = await this.#host.dialogs.showMessage({ kind: "warning", title: PRODUCT, message, buttons });
      return button === 0 ? this.chooseTarget(options) : null;
    }
    if (this.#mustLetGo && !(isOpen && isNear) && this.#statesInTabs(path).length > 0) {
      const reason = `${displayName(path)} is open in a tab, so it can't be replaced.`;
      this.#window.showError(reason, "Close it there first, or choose another name.");
      return null;
    }
    if (path === chosen || !existsSync(path)) return path;
    // The dialog has asked about a file of another name.
    const message = `${displayName(path)} is there already. Replace it?`;
    const buttons = ["Replace", "Cancel"];
    const button = await this.#host.dialogs.showMessage({ kind: "warning", title: PRODUCT, message, buttons });
    return button === 0 ? path : null;
  }

  /**
   * To be called before another file takes the place of this one. A tab that reads it by parts goes on doing so: it may
   * have work that isn't saved.
   */
  async makeWay(path: string): Promise<void> {
    const needed = this.#mustLetGo ? [] : this.#statesInTabs(path);
    await this.ranges.close(path, needed);
    if (needed.length === 0) return;
    const isOver = await isWrittenOver(path).catch((error) => {
      throw new SaveError(path, error);
    });
    if (!isOver) return;
    await this.ranges.keepCopies(path, this.#host.userData).catch(() => {
      throw new Error(
        `${displayName(path)} is open in a tab, and there is no room to keep it for that tab while it is replaced. ` +
          "Choose another name, or close it there first.",
      );
    });
  }

  /** Where an open file can't be replaced. */
  get #mustLetGo(): boolean {
    return this.#host.platform === "win32";
  }

  /** The digests of the file, or of what it took the place of, as tabs read it by parts. */
  #statesInTabs(path: string): string[] {
    const { readByParts = [] } = this.#window.state;
    const token = this.registry.register(path);
    return readByParts.filter((file) => file.token === token).map(({ digest }) => digest);
  }

  /** Whether the file that has this token, perhaps since an earlier run, lies where it did. */
  async hasFile(token: unknown): Promise<boolean> {
    const path = this.#tokens.pathOf(token);
    if (path === null) return false;
    const isThere = stat(path).then(
      () => true,
      ({ code }) => code !== "ENOENT",
    );
    return Promise.race([isThere, wait(PATIENCE_MS, true)]);
  }

  /** Whether somebody else has written the file since the page saw it so. One that can't be read has no news. */
  async hasChanged(token: unknown, seen: unknown): Promise<boolean> {
    const path = this.registry.resolve(token);
    const state = parseFileState(seen);
    if (!path || !state) return false;
    const isOther = this.turns.read(path, async () => (await stateOnDisk(path)).digest !== state.digest);
    return Promise.race([isOther.catch(() => false), wait(PATIENCE_MS, false)]);
  }

  /** The page's name for a file that the person picked there. */
  notePicked(path: string): FileToken {
    this.#latest = path;
    return this.registry.register(path);
  }

  /**
   * Where a dialog opens: in the folder of a file that the page knows. What was made of several files has none, and
   * belongs beside the one that was used last.
   */
  async folderNear(token: unknown = null): Promise<string> {
    const path = this.registry.resolve(token) ?? this.#latest;
    return (path && (await this.#reachedFolder(path))) || this.#host.documents;
  }

  /** Where a dialog opens that has to do with the drawing in front. */
  folderOfShown(): Promise<string> {
    const [shown] = this.shown;
    return this.folderNear(shown && this.registry.register(shown));
  }

  /** The folder of a file, if it is there and answers. */
  async #reachedFolder(path: string): Promise<string | undefined> {
    const folder = dirname(path);
    const isReached = stat(folder).then(
      async () => !(await this.#known.isDiskGone(path)),
      () => false,
    );
    return (await Promise.race([isReached, wait(PATIENCE_MS, false)])) ? folder : undefined;
  }

  /** The page has a drawing of this file. */
  noteUse(path: string): void {
    this.#latest = path;
    this.recent.remember(path);
  }

  /** What the page is told of a file that was written for it. */
  async savedAs(path: string, state?: FileState): Promise<SavedAs> {
    return { token: this.registry.register(path), name: displayName(path), state: state ?? (await stateOnDisk(path)) };
  }

  async #open(path: string): Promise<void> {
    if (!isPdfPath(path)) return this.#window.showError("Only PDF drawings can be opened.", path);
    try {
      const file = await this.turns.read(path, () => this.#read(path));
      if (!this.#page.isReady) {
        if (!this.#pending.includes(path)) this.#pending.push(path); // it was loaded again meanwhile
        return;
      }
      this.noteUse(path);
      const comesBack = this.#comingBack.get(path);
      this.#comingBack.delete(path);
      this.#page.send("desktop:open", { ...file, ...(comesBack && { comesBack }) });
    } catch (error) {
      this.events.emit("open-failed", path);
      if (this.#page.isReady) this.#page.send("desktop:open-failed", this.registry.register(path));
      this.#tellOpenFailed(path, error as NodeJS.ErrnoException);
    }
  }

  async #read(path: string): Promise<OpenedFile> {
    const { ranged, readDelay } = this.#switches;
    const name = displayName(path);
    const size = await statPdf(path);
    const token = this.registry.register(path);
    void clearAbandoned(path);
    if (shouldOpenRanged(size, ranged)) {
      const state = await this.#known.noteOnDisk(path, size);
      await this.#tokens.stored;
      return { token, name, bytes: new Uint8Array(), ranged: { size }, state };
    }
    if (readDelay) await wait(readDelay(size));
    const bytes = await readPdf(path);
    const state = await this.#known.noteWhole(path, bytes);
    const firstAnswers = this.#firstAnswers.take(path, bytes);
    await this.#tokens.stored; // drafts are kept under it from the first stroke on
    return { token, name, bytes, state, firstAnswers };
  }

  /** Null when the file that is there may not be replaced. */
  async #write(path: string, bytes: Uint8Array, mayReplace?: MayReplace): Promise<FileState | null> {
    const isWritten = await atomicWriteReleasing(path, bytes, (target) => this.makeWay(target), { mayReplace });
    if (!isWritten) return null;
    await this.keptSheets.forget(path);
    return this.#known.noteWhole(path, bytes);
  }

  /** Null when the file that the page saw lies there, or when there is none and it saw none. */
  async #refusalToReplace(path: string, seen: FileState | null): Promise<SaveResult | null> {
    try {
      return seen && (await isUnchanged(path, seen)) ? null : changed(path, await stateOnDisk(path));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      if (await this.#known.isDiskGone(path)) throw new Error(DISK_IS_GONE);
      return seen && { ...changed(path), goneFrom: displayName(dirname(path)) };
    }
  }

  async #mismatch(path: string): Promise<AppendResult> {
    if (await this.#known.isDiskGone(path)) {
      return { ok: false, error: new SaveError(path, new Error(DISK_IS_GONE)).message };
    }
    const found = await stateOnDisk(path).catch(() => undefined); // it is gone: the whole file is written anew
    return { ...changed(path, found), mismatch: found ? "changed" : "gone" };
  }

  #tellOpenFailed(path: string, error: NodeJS.ErrnoException): void {
    const name = displayName(path);
    if (error.code === "ENOENT") {
      this.recent.forget(path);
      const advice = this.lost.includes(path) ? " Open it under this name to get back what you hadn't saved." : "";
      this.#window.showError(`${name} could not be found. It may have been moved or deleted.${advice}`, path);
      return;
    }
    // What the system says begins in small letters. Our own sentences begin with the file's name.
    const reason = error.code ? asSentence(diskReason(error)) : error.message;
    this.#window.showError(`${name} could not be opened.`, reason || path);
  }
}

const asSentence = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

async function isLonger(path: string, { size }: FileState): Promise<boolean> {
  return statPdf(path).then(
    (now) => now !== size,
    () => true,
  );
}

function changed(path: string, found?: FileState): FailedWrite {
  const what = found ? "changed on disk" : "was moved or deleted";
  const error = `${displayName(path)} ${what} since it was opened, so it was not saved into.`;
  return { ok: false, error, found };
}

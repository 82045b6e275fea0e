import { setTimeout as wait } from "node:timers/promises";
import type { ShellState } from "@quorvel/core/bridge/shell";
import { Emitter } from "@quorvel/core/events/emitter";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { isPlainObject } from "@quorvel/core/plainObject";
import { effectiveTheme, type ThemePrefs } from "@quorvel/core/theme/prefs";
import type { PageLink } from "../bridge/pageLink";
import { APP_INDEX } from "../origin/appOrigin";
import type { DesktopHost, DesktopWindow, MessageBox } from "../platform/desktopHost";
import { PRODUCT } from "../product";
import { writeJsonSync } from "./preferences/jsonFiles";
import { APP_BAR_HEIGHT, barColours, loadingColour, usesOverlayFrame } from "./preferences/windowLook";
import { MIN_SIZE, type WindowPlace, windowStateFile } from "./preferences/windowPlace";

const MAX_NAME = 260;
const MAX_UNSAVED = 50;
const MOST_DISCARDING_MS = 2000;
const MOST_REPORTING_MS = 1000;
const NOTHING_OPEN: ShellState = { active: "", dirty: false, unsaved: [] };

export function pageOf(value: unknown): PageNumber {
  return typeof value === "number" && Number.isInteger(value) && value > 0 ? value : 1;
}

/** The page's report of its drawings. */
export function parseState(value: unknown): ShellState {
  const { active, dirty, unsaved, unfinished, readByParts, files } = isPlainObject(value) ? value : {};
  const nameOf = (name: unknown) => (typeof name === "string" ? name.slice(0, MAX_NAME) : "");
  const namesOf = (names: unknown) =>
    Array.isArray(names)
      ? names
          .filter((name) => typeof name === "string")
          .slice(0, MAX_UNSAVED)
          .map(nameOf)
      : [];
  const entriesOf = (files: unknown) => (Array.isArray(files) ? files.filter(isPlainObject).slice(0, MAX_UNSAVED) : []);
  const filesOf = (files: unknown) =>
    entriesOf(files).map(({ token, digest }) => ({ token: nameOf(token), digest: nameOf(digest) }));
  return {
    active: nameOf(active),
    dirty: dirty === true,
    unsaved: namesOf(unsaved),
    ...(unfinished !== undefined && { unfinished: namesOf(unfinished) }),
    ...(isPlainObject(files) && {
      files: {
        open: entriesOf(files.open).map(({ token, page }) => ({ token: nameOf(token), page: pageOf(page) })),
        active: namesOf(files.active),
        unsaved: namesOf(files.unsaved),
        unread: namesOf(files.unread),
      },
    }),
    ...(readByParts !== undefined && { readByParts: filesOf(readByParts) }),
  };
}

interface MainWindowEvents {
  /** The page has reported. */
  reported: ShellState;
  /** From no unsaved drawing to some, or back. */
  "unsaved-changed": undefined;
  /** The window closes because the person wants it to. */
  closing: undefined;
  /** It was to close, and stays: the person goes on, or not everything could be saved. */
  "kept-open": undefined;
  /** The page is gone that made the last report: the next one gets its drawings back. */
  "page-lost": undefined;
}

/** The one window of the application. It shows what is unsaved, and doesn't close over it without a question. */
export class MainWindow {
  readonly events = new Emitter<MainWindowEvents>();
  readonly #host: DesktopHost;
  readonly #page: PageLink;
  readonly #stateFile: string;
  #window: DesktopWindow | null = null;
  #state = NOTHING_OPEN;
  #isClosing = false;
  /** The person has decided to close it when all is saved, and hasn't started the application again since. */
  #closesOnceSaved = false;
  #lastRequest = 0;
  readonly #requests = new Map<unknown, (isSaved: boolean) => void>();
  /** Whether the page has reported since it was last asked to save everything. */
  #hasReported = false;

  constructor(host: DesktopHost, page: PageLink) {
    this.#host = host;
    this.#page = page;
    this.#stateFile = windowStateFile(host.userData);
    // The page may hold a half-drawn shape that it hasn't reported.
    host.beforeSystemEnds(async () => page.isReady && this.#request("desktop:keep-all"));
    host.events.on("second-instance", () => {
      this.#closesOnceSaved = false;
    });
    page.events.on("ready", () => {
      this.#isClosing = false;
    });
    page.on("desktop:state", (state) => this.#takeState(parseState(state)));
    page.on("desktop:save-all-done", (id, isSaved) => {
      this.#requests.get(id)?.(isSaved === true);
      this.#requests.delete(id);
    });
  }

  /** The host's window; null before it is made and after it has closed. */
  get current(): DesktopWindow | null {
    return this.#window;
  }

  /** The person has decided to close, and there is no other page yet: what this one still reports isn't what they had open. */
  get isClosing(): boolean {
    return this.#isClosing;
  }

  /** What the page last reported. */
  get state(): ShellState {
    return this.#state;
  }

  async create(theme: ThemePrefs, bridgeScript: string, place: WindowPlace): Promise<void> {
    const { platform, colourScheme } = this.#host;
    const shown = effectiveTheme(theme.mode, await colourScheme.isSystemDark());
    const window = await this.#host.createWindow({
      bounds: place.bounds,
      minimumSize: MIN_SIZE,
      title: PRODUCT,
      backgroundColour: loadingColour(shown),
      bridgeScript,
      titleBar: usesOverlayFrame(platform) ? { ...barColours(shown, theme), height: APP_BAR_HEIGHT } : undefined,
    });
    this.#window = window;
    this.#page.follow(window.contents);
    window.onCloseRequest(async () => {
      this.#isClosing = await this.#mayClose(window);
      if (this.#isClosing) this.events.emit("closing");
      return this.#isClosing;
    });
    window.events.once("ready-to-show", () => this.bringToFront());
    window.events.once("closed", () => {
      this.#window = null;
      this.#page.follow(null);
      if (!this.#isClosing) this.#forgetDrawings(); // the next start brings them back
    });
    window.contents.events.on("new-document", () => this.#forgetDrawings());
    window.contents.events.on("crashed", () => this.#offerReload(window));
    if (place.maximized) await window.setState("maximized");
  }

  async load(): Promise<void> {
    await this.#window?.contents.load(APP_INDEX);
  }

  async bringToFront(): Promise<void> {
    const window = this.#window;
    if (!window || this.#host.dialogs.isOpen) return;
    if ((await window.state()) === "minimized") await window.setState("normal");
    await window.focus();
  }

  /** Has the page save every drawing; false when it couldn't, or when there is no page. */
  requestSaveAll(): Promise<boolean> {
    return this.#request("desktop:save-all");
  }

  #request(channel: "desktop:save-all" | "desktop:discard-all" | "desktop:keep-all"): Promise<boolean> {
    if (!this.#window) return Promise.resolve(false);
    const id = ++this.#lastRequest;
    this.#hasReported = false;
    return new Promise((resolve) => {
      this.#requests.set(id, resolve);
      this.#page.send(channel, id);
    });
  }

  showError(message: string, detail?: string): void {
    this.#tell({ kind: "error", message, detail });
  }

  showInfo(message: string, detail?: string): void {
    this.#tell({ kind: "info", message, detail });
  }

  showAbout(): void {
    this.showInfo(PRODUCT, `Version ${this.#host.version}`);
  }

  /** Nobody waits for the answer. */
  #tell(box: Pick<MessageBox, "kind" | "message" | "detail">): void {
    void this.#host.dialogs.showMessage({ ...box, title: PRODUCT, buttons: ["OK"] });
  }

  #takeState(state: ShellState): void {
    const hadUnsaved = this.#state.unsaved.length > 0;
    this.#state = state;
    this.#hasReported = true;
    const hasUnsaved = state.unsaved.length > 0;
    this.#window?.setTitle(state.active ? `${state.active}${state.dirty ? " *" : ""} - ${PRODUCT}` : PRODUCT);
    this.#window?.setEdited(hasUnsaved);
    if (hasUnsaved !== hadUnsaved) this.events.emit("unsaved-changed");
    this.events.emit("reported", state);
  }

  #forgetDrawings(): void {
    if (this.#state !== NOTHING_OPEN) this.events.emit("page-lost");
    this.#takeState(NOTHING_OPEN);
  }

  async #mayClose(window: DesktopWindow): Promise<boolean> {
    await this.#keepPlace(window);
    if (this.#state.unsaved.length === 0) await this.#awaitReport();
    if (this.#isClosing) return true;
    const isUnsaved = this.#state.unsaved.length > 0;
    const button = isUnsaved ? await this.#askAboutUnsaved(this.#state.unsaved) : 1;
    if (button === 0) {
      void this.#saveAndClose(window); // which closes it once more
      return false;
    }
    if (button !== 1 || !(await this.#mayLoseWork())) {
      this.events.emit("kept-open");
      return false;
    }
    // A page that doesn't answer keeps no window open: its drafts are back at the next start.
    if (isUnsaved) await Promise.race([this.#request("desktop:discard-all"), wait(MOST_DISCARDING_MS)]);
    return true;
  }

  async #mayLoseWork(): Promise<boolean> {
    const { unfinished = [] } = this.#state;
    if (unfinished.length === 0) return true;
    const button = await this.#host.dialogs.showMessage({
      kind: "warning",
      title: PRODUCT,
      message: `${unfinished[0]} Close all the same?`,
      detail: "What was saved so far is kept. The rest is lost.",
      buttons: ["Keep open", "Close"],
      defaultButton: 0,
      cancelButton: 0,
    });
    return button === 1;
  }

  /** Somebody may be typing what only the page knows of. One that doesn't answer is taken at its last word. */
  async #awaitReport(): Promise<void> {
    if (!this.#page.isReady || this.#isClosing) return;
    const reported = new Promise((resolve) => this.events.once("reported", resolve));
    this.#page.send("desktop:report");
    await Promise.race([reported, wait(MOST_REPORTING_MS)]);
  }

  #askAboutUnsaved(names: readonly string[]): Promise<number> {
    const isOne = names.length === 1;
    const warning = "Markups you have not saved are lost if you close without saving.";
    return this.#host.dialogs.showMessage({
      kind: "warning",
      title: PRODUCT,
      message: `Save the markups on ${isOne ? names[0] : `${names.length} drawings`}?`,
      detail: isOne ? warning : `${names.join("\n")}\n\n${warning}`,
      buttons: ["Save", "Don't save", "Cancel"],
      defaultButton: 0,
      cancelButton: 2,
    });
  }

  async #saveAndClose(window: DesktopWindow): Promise<void> {
    this.#closesOnceSaved = true;
    const isSaved = await this.requestSaveAll();
    if (!window.isOpen) return;
    if (!isSaved || !this.#closesOnceSaved) return this.events.emit("kept-open");
    // A page that has reported is taken at its word once more: what was drawn while it saved is asked about again.
    this.#isClosing = !this.#hasReported;
    window.close();
  }

  async #keepPlace(window: DesktopWindow): Promise<void> {
    try {
      const [bounds, state] = await Promise.all([window.normalBounds(), window.state()]);
      writeJsonSync(this.#stateFile, { bounds, maximized: state === "maximized" });
    } catch {
      // The window opens at the usual place next time.
    }
  }

  /** Without its page the window can do nothing. The page brings back what is in its drafts. */
  async #offerReload(window: DesktopWindow): Promise<void> {
    // The browser's own error page has a button that loads the page again, too.
    const loaded = new AbortController();
    window.contents.events.once("new-document", () => loaded.abort());
    const button = await this.#host.dialogs.showMessage({
      kind: "error",
      title: PRODUCT,
      message: "The drawings can't be shown any more.",
      detail:
        "Something went wrong in the window. Load it again to have your drawings back, with the markups you had not saved.",
      buttons: ["Load again", "Close"],
      defaultButton: 0,
      cancelButton: 1,
      until: loaded.signal,
    });
    if (!window.isOpen || loaded.signal.aborted) return;
    if (button === 0) return window.contents.reload();
    this.#isClosing = true; // nobody is there to save anything
    window.close();
  }
}

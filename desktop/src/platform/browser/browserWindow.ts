import { setTimeout as wait } from "node:timers/promises";
import { Emitter } from "@quorvel/core/events/emitter";
import type { Bounds, DesktopWindow, WindowEvents, WindowOptions, WindowState } from "../desktopHost";
import { SERVED_ORIGIN } from "../pages/addresses";
import { centred, readDisplays } from "../system/displays";
import type { BrowserContents } from "./browserContents";
import type { BrowserEvent, BrowserProcess } from "./browserProcess";
import type { BrowserPage } from "./firstPage";

/** A page that hangs can still be closed. */
const LAST_WORD_MS = 1000;

interface WindowPlace {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: WindowState;
}

export interface WindowParts {
  browser: BrowserProcess;
  page: BrowserPage;
  contents: BrowserContents;
  options: WindowOptions;
  /** Lets the bridge script talk to the host. */
  messageKey: string;
  /** Where the browser opened it, before all was known that decides its place. */
  openedAt: WindowOptions["bounds"];
  /** Told when the window is asked to close, and with false when it stays. */
  mayEnd: (isPossible: boolean) => void;
}

/** The application's window: a browser's window that shows one page, steered over the browser's pipe. */
export class BrowserWindow implements DesktopWindow {
  readonly events = new Emitter<WindowEvents>();
  readonly contents: BrowserContents;
  readonly #parts: WindowParts;
  #isOpen = true;
  #isFocused = true;
  #title: string;
  // Told the same colours again, the page would be painted anew for nothing.
  #background = "";
  #scheme = "system";
  #normalBounds: Bounds | null = null;
  #mayClose: () => boolean | Promise<boolean> = () => true;
  #isAsking = false;
  #isClosing = false;

  constructor(parts: WindowParts) {
    this.#parts = parts;
    this.contents = parts.contents;
    this.#title = parts.options.title;
    parts.browser.listen((event) => this.#follow(event));
    parts.browser.ended.then(() => this.#closed());
  }

  /** Readies the empty window for its first page. */
  async prepare(): Promise<void> {
    const { options, messageKey } = this.#parts;
    this.setBackgroundColour(options.backgroundColour);
    const source = guardBridgeScript(options.bridgeScript, messageKey);
    await Promise.all([
      this.contents.command("Page.enable"),
      this.contents.command("Inspector.enable"),
      this.contents.command("Page.addScriptToEvaluateOnNewDocument", { source }),
      this.#goToPlace().then(() => this.#sampleBounds()),
    ]);
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  get isFocused(): boolean {
    return this.#isOpen && this.#isFocused;
  }

  async normalBounds(): Promise<Bounds> {
    await this.#sampleBounds();
    return this.#normalBounds ?? { x: 0, y: 0, ...this.#parts.options.bounds };
  }

  async state(): Promise<WindowState> {
    return (await this.#place()).windowState;
  }

  async setState(windowState: WindowState): Promise<void> {
    // The browser goes from one special state to another only by way of the normal one.
    if (windowState !== "normal" && (await this.state()) !== "normal") await this.#reach("normal");
    await this.#reach(windowState);
  }

  async focus(): Promise<void> {
    await this.contents.command("Page.bringToFront");
  }

  setTitle(title: string): void {
    if (title === this.#title) return; // each new page is told by itself
    this.#title = title;
    this.#showTitle();
  }

  /** Windows of this browser have no mark for unsaved changes: the title shows them. */
  setEdited(): void {}

  setBackgroundColour(colour: string): void {
    if (colour === this.#background) return;
    this.#background = colour;
    const [r, g, b] = [1, 3, 5].map((start) => Number.parseInt(colour.slice(start, start + 2), 16));
    this.#try(this.contents.command("Emulation.setDefaultBackgroundColorOverride", { color: { r, g, b, a: 1 } }));
  }

  /** The desktop's window manager draws the title bar and its buttons in colours of its own. */
  setTitleBar(): void {}

  /** Shows the page in a light or dark system, whatever the system is. */
  emulateColourScheme(scheme: string): void {
    if (scheme === this.#scheme) return;
    this.#scheme = scheme;
    const features = scheme === "system" ? [] : [{ name: "prefers-color-scheme", value: scheme }];
    this.#try(this.contents.command("Emulation.setEmulatedMedia", { features }));
  }

  onCloseRequest(mayClose: () => boolean | Promise<boolean>): void {
    this.#mayClose = mayClose;
  }

  close(): void {
    this.#askToClose().catch((error) => console.error("The window could not be closed:", error));
  }

  /** Closes the window whatever anybody says to it. */
  async closeAnyway(): Promise<void> {
    this.#isClosing = true;
    const { browser, page } = this.#parts;
    await browser.send("Target.closeTarget", { targetId: page.targetId });
  }

  /** The page told of a new size, or that the keyboard came or went. */
  async changed(focused: boolean): Promise<void> {
    this.#isFocused = focused;
    await this.#sampleBounds();
    const { minimumSize } = this.#parts.options;
    const { width, height, windowState } = await this.#place();
    if (windowState !== "normal" || (width >= minimumSize.width && height >= minimumSize.height)) return;
    await this.#setPlace({ width: Math.max(width, minimumSize.width), height: Math.max(height, minimumSize.height) });
  }

  #follow({ method, params, sessionId }: BrowserEvent): void {
    const { page } = this.#parts;
    if (method === "Target.detachedFromTarget" && params.sessionId === page.sessionId) this.#closed();
    if (sessionId !== page.sessionId) return;
    if (method === "Page.domContentEventFired" && this.contents.url !== "") this.#pageIsThere();
    if (method === "Page.javascriptDialogOpening" && params.type === "beforeunload") void this.#holdAndAsk();
  }

  #pageIsThere(): void {
    this.#showTitle();
    // Before the first click the browser would close the window without a word.
    this.#try(this.contents.command("Runtime.evaluate", { expression: "0", userGesture: true }));
    this.events.emit("ready-to-show");
  }

  #showTitle(): void {
    this.#try(this.contents.callTool("setTitle", this.#title));
  }

  /**
   * The browser waits for an answer and the page stands still meanwhile: say no at once, then ask in peace. What the page has
   * just stored may be all that is unsaved, so its word of that comes first.
   */
  async #holdAndAsk(): Promise<void> {
    this.#try(this.contents.command("Page.handleJavaScriptDialog", { accept: this.#isClosing }));
    if (this.#isClosing) return;
    await Promise.race([this.contents.callTool("allSent").catch(() => {}), wait(LAST_WORD_MS)]);
    this.close();
  }

  async #askToClose(): Promise<void> {
    if (!this.#isOpen || this.#isAsking) return;
    this.#isAsking = true;
    this.#parts.mayEnd(true);
    let mayClose = false;
    try {
      mayClose = await this.#mayClose();
    } finally {
      this.#isAsking = false;
      if (!mayClose) this.#parts.mayEnd(false);
    }
    if (mayClose) await this.closeAnyway();
  }

  #closed(): void {
    if (!this.#isOpen) return;
    this.#isOpen = false;
    this.events.emit("closed");
  }

  async #place(): Promise<WindowPlace> {
    const { browser, page } = this.#parts;
    const { bounds } = await browser.send<{ bounds: WindowPlace }>("Browser.getWindowForTarget", {
      targetId: page.targetId,
    });
    return bounds;
  }

  async #setPlace(bounds: Partial<WindowPlace>): Promise<void> {
    const { browser, page } = this.#parts;
    const { windowId } = await browser.send<{ windowId: number }>("Browser.getWindowForTarget", {
      targetId: page.targetId,
    });
    await browser.send("Browser.setWindowBounds", { windowId, bounds });
  }

  /** Its display may be gone since the last run, or be a smaller one. */
  async #goToPlace(): Promise<void> {
    const { openedAt, options } = this.#parts;
    const { x, y, width, height } = options.bounds;
    if (x === openedAt.x && y === openedAt.y && width === openedAt.width && height === openedAt.height) return;
    const { x: left, y: top } = x === undefined ? centred(options.bounds, await readDisplays()) : { x, y };
    await this.#setPlace({ left, top, width, height });
  }

  /** The window manager follows in its own time, if it knows the state at all. */
  async #reach(windowState: WindowState): Promise<void> {
    await this.#setPlace({ windowState });
    for (let waits = 0; waits < 20 && (await this.state()) !== windowState; waits++) await wait(25);
  }

  /** The browser doesn't tell a maximised window's normal place, so it is noted while the window has it. */
  async #sampleBounds(): Promise<void> {
    const { left, top, width, height, windowState } = await this.#place();
    if (windowState === "normal") this.#normalBounds = { x: left, y: top, width, height };
  }

  /** For what only changes the window's looks: a page that is just going away can't be dressed. */
  #try(change: Promise<unknown>): void {
    change.catch(() => {});
  }
}

/** Runs the bridge script in the application's own page alone: not in frames inside it, not in the empty window. */
function guardBridgeScript(script: string, key: string): string {
  return `((QUORVEL_MESSAGE_KEY) => {
    "use strict";
    if (window !== window.top || location.origin !== ${JSON.stringify(SERVED_ORIGIN)}) return;
    ${script}
  })(${JSON.stringify(key)})`;
}

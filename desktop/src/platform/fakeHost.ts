// Stands in for the desktop host in tests of the shell: nothing is shown, every dialog has its answer ready, and what
// the shell does is written down.
import { Emitter } from "@quorvel/core/events/emitter";
import type {
  Bounds,
  ContentsEvents,
  DesktopHost,
  DesktopWindow,
  Dialogs,
  HostDialogs,
  HostEvents,
  MessageBox,
  MessageSender,
  NativeMenuItem,
  NavigationRequest,
  PageContents,
  PageResponse,
  PermissionRequest,
  UpdateService,
  WindowEvents,
  WindowOptions,
  WindowState,
} from "./desktopHost";
import { MessageRouter } from "./pages/pageMessages";

/**
 * Holds its state in public fields, which a test sets beforehand or reads afterwards; most methods
 * only store what they are given. Messages still go through the MessageRouter itself. One window
 * is held at a time: a second createWindow() replaces the first in `window`.
 */
export class FakeHost implements DesktopHost {
  platform: NodeJS.Platform = "linux";
  packaged = true;
  version = "1.2.3";
  documents = "/home/user/Documents";
  resources = "/opt/quorvel";
  userData: string;
  readonly events = new Emitter<HostEvents>();
  readonly messages = new MessageRouter();
  readonly dialogs = new FakeDialogs();
  scheme = "system";
  isSystemDark = false;
  readonly colourScheme = {
    set: (scheme: string) => {
      this.scheme = scheme;
    },
    isSystemDark: async () => this.isSystemDark,
  };
  hasKeyring = true;
  /** Reverses the text: enough to tell it from the plain one. */
  readonly secrets = {
    isAvailable: async () => this.hasKeyring,
    // The bytes are reversed, not the characters: "ab" is 97, 98 and is sealed as 98, 97.
    // Characters of several bytes survive, since open() turns the bytes back before it decodes
    // them, and does so on a copy.
    seal: async (text: string) => new TextEncoder().encode(text).reverse(),
    open: async (sealed: Uint8Array) => new TextDecoder().decode(sealed.toReversed()),
  };
  /** Newest first. */
  systemDocuments: string[] = [];
  readonly recentDocuments = {
    add: (path: string) => void this.systemDocuments.unshift(path),
    clear: () => {
      this.systemDocuments = [];
    },
  };
  displays: Bounds[] = [{ x: 0, y: 0, width: 1920, height: 1080 }];
  openedLinks: string[] = [];
  /** The paths of the files that the user picked, by their numbers. */
  readonly pickedPaths = new Map<unknown, string>();
  menu: NativeMenuItem[] | null = null;
  updateService: UpdateService | null = null;
  /** Stands for a page that can't be opened. */
  openHiddenPage: DesktopHost["openHiddenPage"] = () => Promise.reject(new Error("There is no browser."));
  hasQuit = false;
  window: FakeWindow | null = null;
  /**
   * This field and those below it hold callbacks that the shell hands over through the methods
   * further down, for a test to call. Until then the defaults refuse: status 404, no permission,
   * no place for a download.
   */
  answerPage: (url: string) => Promise<PageResponse> = async () => ({ status: 404, headers: {}, body: "" });
  allowPermission: (request: PermissionRequest) => boolean = () => false;
  placeDownload: (suggestedName: string) => Promise<string | null> = async () => null;
  folderToPickIn: () => Promise<string | undefined> = async () => undefined;
  partingWork: () => Promise<unknown> = async () => {};
  /**
   * quit() doesn't run this work; a test that needs it calls it.
   */
  lastWork: () => Promise<unknown> = async () => {};

  constructor(userData: string) {
    this.userData = userData;
  }

  workAreas = async () => this.displays;
  /**
   * A file that has no entry in the map gives null, as one that the page made itself would.
   */
  pickedPath = async (file: unknown) => this.pickedPaths.get(file) ?? null;
  isInDesktop = false;

  async enterDesktop(): Promise<void> {
    this.isInDesktop = true;
  }

  openExternal = async (url: string) => void this.openedLinks.push(url);

  makeUpdateService = () => this.updateService;

  servePage(answer: (url: string) => Promise<PageResponse>): void {
    this.answerPage = answer;
  }

  allowPermissions(decide: (request: PermissionRequest) => boolean): void {
    this.allowPermission = decide;
  }

  placeDownloads(choose: (suggestedName: string) => Promise<string | null>): void {
    this.placeDownload = choose;
  }

  pickFilesIn(folder: () => Promise<string>): void {
    this.folderToPickIn = folder;
  }

  beforeSystemEnds(work: () => Promise<unknown>): void {
    this.partingWork = work;
  }

  finishFirst(work: () => Promise<unknown>): void {
    this.lastWork = work;
  }

  setMenu(menu: NativeMenuItem[] | null): void {
    this.menu = menu;
  }

  async createWindow(options: WindowOptions): Promise<FakeWindow> {
    this.window = new FakeWindow(options);
    // With one window held, its closing counts as that of the last one.
    this.window.events.on("closed", () => this.events.emit("all-windows-closed"));
    // `window` is set by now, so a listener can already reach the new window through the host.
    this.events.emit("contents-created", this.window.contents);
    return this.window;
  }

  /** Ends at once when no window is open, and otherwise once it has closed. */
  quit(): void {
    // A listener of "all-windows-closed" may call quit() again while the window's "closed" is
    // still being told. `end` can then run twice, and the flag keeps "will-quit" to one.
    const end = () => {
      if (this.hasQuit) return;
      this.hasQuit = true;
      this.events.emit("will-quit");
    };
    if (!this.window?.isOpen) end();
    else {
      // The window may refuse to close; hasQuit then stays false and "will-quit" isn't sent.
      this.window.events.once("closed", end);
      this.window.close();
    }
  }

  /** Sends a message as the page would; with `from` as someone else. */
  send(channel: string, args: unknown[], from: Partial<MessageSender> = {}): void {
    this.messages.deliver(this.#sender(from), { channel, args });
  }

  /** Makes a request as the page would. */
  ask(channel: string, args: unknown[], from: Partial<MessageSender> = {}): Promise<unknown> {
    return this.messages.answer(this.#sender(from), { channel, args });
  }

  askSync(channel: string, args: unknown[], from: Partial<MessageSender> = {}): unknown {
    return this.messages.answerSync(this.#sender(from), { channel, args });
  }

  #sender(from: Partial<MessageSender>): MessageSender {
    // Without a window, new contents with an empty url take its place, so messages can be sent
    // before createWindow().
    const contents = this.window?.contents ?? new FakeContents();
    // `from` comes last, so what it names wins: { mainFrame: false } keeps the window's contents
    // and url but speaks from an inner frame. Other contents given alone still come with the url
    // of the window's page.
    return { contents, mainFrame: true, url: contents.url, ...from };
  }
}

export class FakeDialogs implements HostDialogs {
  isOpen = false;
  /** Every dialog shown, with what it asked for. */
  readonly shown: ({ dialog: keyof Dialogs } & Record<string, unknown>)[] = [];
  /** Answers of the dialogs to come, in order; without one a dialog is cancelled. */
  readonly answers: unknown[] = [];

  async showMessage(box: MessageBox): Promise<number> {
    // A cancelButton of 0 is kept by `??`. Without one the last button cancels, so three buttons
    // give 2.
    return this.#show("showMessage", box, box.cancelButton ?? box.buttons.length - 1);
  }

  async openFiles(options: Parameters<Dialogs["openFiles"]>[0]): Promise<string[]> {
    return this.#show("openFiles", options, []);
  }

  async saveFile(options: Parameters<Dialogs["saveFile"]>[0]): Promise<string | null> {
    return this.#show("saveFile", options, null);
  }

  async chooseFolder(options: Parameters<Dialogs["chooseFolder"]>[0]): Promise<string | null> {
    return this.#show("chooseFolder", options, null);
  }

  /**
   * The four kinds of dialog share one queue and the cast checks nothing: answers must be queued
   * in the order in which the dialogs appear, each of the type that its dialog returns.
   */
  #show<Answer>(dialog: keyof Dialogs, options: object, cancelled: Answer): Answer {
    this.shown.push({ dialog, ...options });
    // The length is tested and not the value, so a queued null is itself an answer. With answers
    // [1], the first message box returns 1 and the next its cancel button.
    return this.answers.length > 0 ? (this.answers.shift() as Answer) : cancelled;
  }
}

export class FakeWindow implements DesktopWindow {
  readonly contents = new FakeContents();
  readonly events = new Emitter<WindowEvents>();
  readonly options: WindowOptions;
  isOpen = true;
  isFocused = true;
  title: string;
  edited = false;
  backgroundColour: string;
  titleBar: WindowOptions["titleBar"];
  bounds: Bounds;
  windowState: WindowState = "normal";
  #mayClose: () => boolean | Promise<boolean> = () => true;

  constructor(options: WindowOptions) {
    this.options = options;
    this.title = options.title;
    this.backgroundColour = options.backgroundColour;
    this.titleBar = options.titleBar;
    // Bounds without a position start at the corner: a width of 800 and a height of 600 alone give
    // x 0 and y 0.
    this.bounds = { x: 0, y: 0, ...options.bounds };
  }

  normalBounds = async () => this.bounds;
  state = async () => this.windowState;

  async setState(state: WindowState): Promise<void> {
    this.windowState = state;
  }

  async focus(): Promise<void> {
    this.isFocused = true;
  }

  setTitle(title: string): void {
    this.title = title;
  }

  setEdited(edited: boolean): void {
    this.edited = edited;
  }

  setBackgroundColour(colour: string): void {
    this.backgroundColour = colour;
  }

  setTitleBar(bar: NonNullable<WindowOptions["titleBar"]>): void {
    this.titleBar = bar;
  }

  onCloseRequest(mayClose: () => boolean | Promise<boolean>): void {
    this.#mayClose = mayClose;
  }

  async close(): Promise<void> {
    // A closed window isn't asked again and sends no second event. Even a plain true is awaited,
    // so the window is still open when close() hands back its promise: await that before looking
    // at isOpen.
    if (!this.isOpen || !(await this.#mayClose())) return;
    // Comes before the event, so that a listener which calls the host's quit() finds the window
    // closed.
    this.isOpen = false;
    this.events.emit("closed");
  }
}

export class FakeContents implements PageContents {
  readonly events = new Emitter<ContentsEvents>();
  url = "";
  /** Every message to the page: its channel, then its arguments. */
  readonly received: unknown[][] = [];
  reloads = 0;
  /**
   * load() and reload() don't consult this; a test calls it to learn what the guard decides.
   */
  allowNavigation: (request: NavigationRequest) => boolean = () => false;

  async load(url: string): Promise<void> {
    // Set before the event, whose listeners may read the new url. Nothing is fetched through the
    // host's answerPage.
    this.url = url;
    this.events.emit("new-document");
  }

  async reload(): Promise<void> {
    this.reloads++;
    this.events.emit("new-document");
  }

  send(channel: string, ...args: unknown[]): void {
    this.received.push([channel, ...args]);
  }

  guardNavigation(allow: (request: NavigationRequest) => boolean): void {
    this.allowNavigation = allow;
  }

  evaluate = async () => undefined;
  toggleDeveloperTools = async () => {};
}

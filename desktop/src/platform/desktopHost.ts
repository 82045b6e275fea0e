// What the rest of the shell asks of the operating system's window, dialogs and browser. `createDesktopHost` is the
// implementation, `FakeHost` stands in for it in tests. Addresses of the page are always given as app://quorvel/…,
// whatever address the implementation serves them on.
import type { Emitter } from "@quorvel/core/events/emitter";
import type { Size } from "@quorvel/core/geometry/geometry";
import type { OtherStart } from "./system/singleInstance";

/** In the screen's pixels, from its top left corner. */
export interface Bounds extends Size {
  x: number;
  y: number;
}

export interface DesktopHost {
  readonly platform: NodeJS.Platform;
  /** False while the application runs from its source. */
  readonly packaged: boolean;
  readonly version: string;
  /** The folder of everything that the application keeps for this user. */
  readonly userData: string;
  /** The user's documents folder. */
  readonly documents: string;
  /** The folder of what an installed application brings along beside its program. */
  readonly resources: string;
  readonly events: Emitter<HostEvents>;
  readonly messages: Messages;
  readonly dialogs: HostDialogs;
  readonly colourScheme: ColourScheme;
  readonly secrets: SecretStorage;
  readonly recentDocuments: RecentDocuments;

  /** Answers the page's requests for its own files. */
  servePage(answer: (url: string) => Promise<PageResponse>): void;
  /** Decides what the page may use; without a rule it may use nothing. */
  allowPermissions(decide: (request: PermissionRequest) => boolean): void;
  /** Says where a download of the page goes; null drops it. */
  placeDownloads(choose: (suggestedName: string) => Promise<string | null>): void;
  /** Says where the page's fields for files begin to look, if the browser doesn't remember that itself. */
  pickFilesIn(folder: () => Promise<string>): void;
  createWindow(options: WindowOptions): Promise<DesktopWindow>;
  /** Asks the browser for the path of a file that the user picked or dropped; null for anything else. */
  pickedPath(file: unknown): Promise<string | null>;
  /** The parts of the attached displays that windows may cover, the main one first. */
  workAreas(): Promise<Bounds[]>;
  /** Hands an address to the system's default program for it. */
  openExternal(url: string): Promise<void>;
  /** Makes the application known to a desktop that no installer told of it. Only Linux has an entry to write. */
  enterDesktop(): Promise<void>;
  /** The application menu as data; null for none. Only macOS has a place for it. */
  setMenu(menu: NativeMenuItem[] | null): void;
  /** What updates this kind of install; null when nothing does. */
  makeUpdateService(kind: string, options: UpdateServiceOptions): UpdateService | null;
  /** Opens a page of the web where nobody sees it. It has nothing of the application's: no messages, no stored data. */
  openHiddenPage(options: HiddenPageOptions): Promise<HiddenPage>;
  /** When the system ends the application, this work is done before the window goes, if it doesn't take long. */
  beforeSystemEnds(work: () => Promise<unknown>): void;
  /** Waits for this work before the process ends, however the window went. */
  finishFirst(work: () => Promise<unknown>): void;
  /** Closes the window, which may refuse, and then ends the application. */
  quit(): void;
}

export interface HiddenPageOptions {
  /** In CSS pixels. */
  size: Size;
  /** The port of a proxy on this computer. All that the page sends goes there, whatever the address. */
  proxyPort: number;
  /** Asked before each request to the web, redirects too. */
  allowRequest(url: string): boolean | Promise<boolean>;
}

/** A page that can't download anything, open windows, or be given a permission. */
export interface HiddenPage {
  /** Resolves once the page has loaded. */
  load(url: string): Promise<void>;
  describe(): Promise<{ title: string; url: string }>;
  /** Null when the PDF is larger than `maxBytes`. */
  print(options: PaperPrintOptions, maxBytes: number): Promise<Uint8Array | null>;
  /** Ends the page, whatever it is doing, and forgets all that it stored. */
  close(): Promise<void>;
}

/** Lengths in inches. */
export interface PaperPrintOptions {
  paper: Size;
  landscape: boolean;
  /** On all four sides. */
  margin: number;
  /** Whether background colours and pictures are printed. */
  backgrounds: boolean;
}

export interface UpdateServiceOptions {
  /** Where releases are found. */
  feed: Readonly<Record<string, string | boolean>>;
  log: (line: string) => void;
}

/** Finds and downloads updates, and installs them when the application ends. */
export interface UpdateService {
  readonly events: Emitter<UpdateEvents>;
  check(): Promise<void>;
  /** Ends the application and installs the update that was downloaded. */
  install(options: { silent: boolean; startAgain: boolean }): void;
  /** The person kept the application open after all: it doesn't start again when it ends later. */
  keepOpen(): void;
}

export interface UpdateEvents {
  checking: undefined;
  /** There is nothing newer. */
  none: undefined;
  /** The version that is being downloaded. */
  available: string;
  /** In percent. */
  progress: number;
  /** The version that can be installed. */
  downloaded: string;
  error: Error;
}

export interface HostEvents {
  /**
   * Another start was refused the lock. It ends once it is told that its drawings are taken. When the window closes before,
   * it opens them in one of its own.
   */
  "second-instance": OtherStart;
  /** The system asks to open a file (macOS). */
  "open-file": { path: string };
  /** Page contents were made; a listener can still guard them before they load anything. */
  "contents-created": PageContents;
  "all-windows-closed": undefined;
  /** The last moment before the process ends. */
  "will-quit": undefined;
}

export interface PageResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array | string;
}

export interface PermissionRequest {
  /** Such as "clipboard-read" or "fullscreen". */
  permission: string;
  contents: PageContents | null;
  mainFrame: boolean;
  origin: string;
  embeddingOrigin?: string;
}

export interface WindowOptions {
  /** Without a position the system places the window. */
  bounds: Size & Partial<Bounds>;
  minimumSize: Size;
  title: string;
  /** Shown until the page has painted. */
  backgroundColour: string;
  /** Runs in every page of the window before the page's own scripts. */
  bridgeScript: string;
  /** Colours of the bar that the window buttons stand on, where the page draws the title bar. */
  titleBar?: TitleBar;
}

export interface TitleBar {
  color: string;
  symbolColor: string;
  height: number;
}

export type WindowState = "normal" | "maximized" | "minimized" | "fullscreen";

export interface DesktopWindow {
  readonly contents: PageContents;
  readonly events: Emitter<WindowEvents>;
  readonly isOpen: boolean;
  readonly isFocused: boolean;
  /** The window's place while it is neither maximised nor full screen. */
  normalBounds(): Promise<Bounds>;
  state(): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  /** Brings the window in front of the others and gives it the keyboard. */
  focus(): Promise<void>;
  setTitle(title: string): void;
  /** The mark for unsaved changes, where the system's windows have one (macOS). */
  setEdited(edited: boolean): void;
  setBackgroundColour(colour: string): void;
  /** Without effect where the window manager draws its own buttons. */
  setTitleBar(bar: TitleBar): void;
  /** Asked whenever the window is about to close, whoever closes it; false keeps it open. */
  onCloseRequest(mayClose: () => boolean | Promise<boolean>): void;
  close(): void;
}

export interface WindowEvents {
  "ready-to-show": undefined;
  closed: undefined;
}

export interface PageContents {
  /** The address of the document in the main frame. */
  readonly url: string;
  readonly events: Emitter<ContentsEvents>;
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  send(channel: string, ...args: unknown[]): void;
  /**
   * Decides where a page may go. Pages never open windows: for those the answer doesn't count, and the call only tells
   * of the link.
   */
  guardNavigation(allow: (request: NavigationRequest) => boolean): void;
  /** Runs an expression in the page and gives its value. Only for drivers of a development run. */
  evaluate(expression: string): Promise<unknown>;
  toggleDeveloperTools(): Promise<void>;
}

export interface ContentsEvents {
  /** The main frame starts a new document; moves within a document don't count. */
  "new-document": undefined;
  /** The page's process ended; `reload` starts it anew. */
  crashed: undefined;
}

export interface NavigationRequest {
  kind: "navigation" | "window";
  url: string;
}

/** Who sent a message. */
export interface MessageSender {
  contents: PageContents;
  mainFrame: boolean;
  /** The address of the sending frame. */
  url: string;
}

export type MessageHandler<Reply> = (sender: MessageSender, ...args: unknown[]) => Reply;

/** Messages from the page. Their arguments are whatever the page sent: check them. */
export interface Messages {
  /** Listens to messages without a reply. They arrive in the order sent. */
  on(channel: string, handler: MessageHandler<void>): () => void;
  /** Answers requests; what the handler throws rejects the page's promise with the same message. */
  handle(channel: string, handler: MessageHandler<unknown>): void;
  /** Answers a request that the page waits for without doing anything else. The answer can't hold bytes. */
  handleSync(channel: string, handler: MessageHandler<unknown>): void;
}

export interface FileFilter {
  name: string;
  /** Without the dot; "*" stands for every file, also one without an extension. */
  extensions: string[];
}

export interface MessageBox {
  kind: "info" | "warning" | "error";
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  /** Indexes into `buttons`; closing the box gives `cancelButton`. */
  defaultButton?: number;
  cancelButton?: number;
  /** Takes the box away once there is nothing left to answer, which counts as closing it. */
  until?: AbortSignal;
}

/** Native dialogs. */
export interface Dialogs {
  /** The index of the button that was pressed. */
  showMessage(box: MessageBox): Promise<number>;
  /** Empty when cancelled. */
  openFiles(options: { title: string; folder?: string; filters: FileFilter[]; multiple?: boolean }): Promise<string[]>;
  saveFile(options: { title: string; path: string; filters: FileFilter[] }): Promise<string | null>;
  chooseFolder(options: { title: string; folder?: string; mayCreate?: boolean }): Promise<string | null>;
}

export interface HostDialogs extends Dialogs {
  /** Whether one is on the screen, where the window would cover it. */
  readonly isOpen: boolean;
}

export interface ColourScheme {
  /** What the page sees as the system's light or dark setting. */
  set(scheme: "light" | "dark" | "system"): void;
  isSystemDark(): Promise<boolean>;
}

/** Seals texts with a key that the operating system keeps for this user. */
export interface SecretStorage {
  isAvailable(): Promise<boolean>;
  seal(text: string): Promise<Uint8Array>;
  open(sealed: Uint8Array): Promise<string>;
}

/** The system's own list of recent documents. */
export interface RecentDocuments {
  add(path: string): void;
  clear(): void;
}

export type NativeMenuItem =
  | { kind: "separator" }
  | { kind: "role"; role: string; label?: string; accelerator?: string; registersKey?: boolean }
  | { kind: "submenu"; label: string; items: NativeMenuItem[] }
  | {
      kind: "command";
      label: string;
      sublabel?: string;
      toolTip?: string;
      accelerator?: string;
      /** False when the key is only shown and the page handles it. */
      registersKey?: boolean;
      enabled?: boolean;
      choose(): void;
    };

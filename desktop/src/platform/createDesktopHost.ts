import { basename, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { Emitter } from "@quorvel/core/events/emitter";
import { BrowserContents } from "./browser/browserContents";
import type { BrowserProcess } from "./browser/browserProcess";
import { BrowserWindow } from "./browser/browserWindow";
import { catchDownloads } from "./browser/catchDownloads";
import { chooseFiles } from "./browser/fileChoices";
import { findBrowser } from "./browser/findBrowser";
import { openHiddenPage } from "./browser/hiddenPage";
import { forgetHistory } from "./browser/launchOptions";
import type {
  DesktopHost,
  DesktopWindow,
  HiddenPage,
  HiddenPageOptions,
  HostDialogs,
  HostEvents,
  MessageSender,
  NavigationRequest,
  PageResponse,
  PermissionRequest,
  UpdateService,
  UpdateServiceOptions,
  WindowOptions,
} from "./desktopHost";
import { fewDialogs } from "./dialogs/fewDialogs";
import { findDialogs } from "./dialogs/findDialogs";
import type { Launch, OpenedBrowser } from "./launch";
import { APP_ORIGIN, HOST_CHANNELS, SERVED_HOST, SERVED_ORIGIN } from "./pages/addresses";
import { MessageRouter } from "./pages/pageMessages";
import { PageServer } from "./pages/pageServer";
import { isDesktopDark } from "./system/colourScheme";
import { writeDesktopEntry } from "./system/desktopEntry";
import { readDisplays } from "./system/displays";
import { findProgram, runTool, stopHelpers } from "./system/helperPrograms";
import { findKeyKeeper } from "./system/keyKeepers";
import { SealedSecrets } from "./system/sealedSecrets";
import { ownStart, startApart } from "./system/startAgain";
import { documentsFolder } from "./system/userFolders";
import { replaceAppImage, runInstaller } from "./updates/installRelease";
import { ReleaseUpdates } from "./updates/releaseUpdates";

/** The browser's names for what a page may be given. Other permissions need no grant, or can't be had. */
const BROWSER_PERMISSIONS: Record<string, string> = {
  "clipboard-read": "clipboardReadWrite",
  "clipboard-sanitized-write": "clipboardSanitizedWrite",
};

/** How long a closed window's browser may take to end. */
const BROWSER_END_MS = 5000;

/** How a system ends programs: when the person logs out, when a terminal closes, and by Ctrl+C there. */
const END_SIGNALS = ["SIGTERM", "SIGHUP", "SIGINT"] as const;
/** How long the page may take then to write down what is unsaved. Systems that shut down don't wait for long. */
const PARTING_MS = 3000;

export interface HostOptions {
  productName: string;
  version: string;
  packaged: boolean;
  launch: Launch;
  opening: Promise<OpenedBrowser>;
}

/** A desktop host made of this process and a Chromium that shows the application's window. */
export function createDesktopHost(options: HostOptions): DesktopHost {
  return new ChromiumHost(options);
}

class ChromiumHost implements DesktopHost {
  readonly platform = process.platform;
  readonly packaged: boolean;
  readonly version: string;
  readonly documents = documentsFolder();
  readonly resources = import.meta.dirname;
  readonly userData: string;
  readonly events = new Emitter<HostEvents>();
  readonly messages = new MessageRouter();
  readonly dialogs: HostDialogs;
  readonly secrets = new SealedSecrets(findKeyKeeper(() => this.userData));
  /** Linux desktops keep no list of recent documents for a single application. */
  readonly recentDocuments = { add: () => {}, clear: () => {} };
  readonly colourScheme = {
    set: (scheme: string) => {
      this.#scheme = scheme;
      void this.#showScheme();
    },
    isSystemDark: () => isDesktopDark(),
  };

  readonly #productName: string;
  readonly #launch: Launch;
  readonly #opening: Promise<OpenedBrowser>;
  readonly #server: PageServer;
  #window: BrowserWindow | null = null;
  #browserGone: Promise<unknown> = Promise.resolve();
  #scheme = "system";
  #startedDark = false;
  #allowPermission: (request: PermissionRequest) => boolean = () => false;
  #placeDownload: (suggestedName: string) => Promise<string | null> = async () => null;
  #folderToPickIn: () => Promise<string | undefined> = async () => undefined;
  #partingWork: () => Promise<unknown> = async () => {};
  #lastWork: () => Promise<unknown> = async () => {};
  #updates: ReleaseUpdates | null = null;
  /** Whether another process goes on where this one ends. */
  #startsAgain = false;
  #isAskingToStart = false;
  #isEnding = false;
  #isEndedBySystem = false;

  constructor({ productName, version, packaged, launch, opening }: HostOptions) {
    this.#productName = productName;
    this.version = version;
    this.packaged = packaged;
    this.userData = launch.userData;
    this.#launch = launch;
    this.#opening = opening;
    this.#server = new PageServer({
      server: launch.server,
      router: this.messages,
      sender: () => this.#sender(),
      onNewDocument: () => this.#window?.contents.events.emit("new-document"),
    });
    this.dialogs = fewDialogs(findDialogs());
    this.#answerHostMessages();
    process.on("uncaughtException", (error) => this.#surviveFault(error));
    process.on("unhandledRejection", (reason) => this.#surviveFault(reason));
    for (const signal of END_SIGNALS) process.on(signal, () => void this.#endWithSystem());
  }

  servePage(answer: (url: string) => Promise<PageResponse>): void {
    this.#server.servePage(answer);
  }

  allowPermissions(decide: (request: PermissionRequest) => boolean): void {
    this.#allowPermission = decide;
  }

  placeDownloads(choose: (suggestedName: string) => Promise<string | null>): void {
    this.#placeDownload = choose;
  }

  pickFilesIn(folder: () => Promise<string>): void {
    this.#folderToPickIn = folder;
  }

  beforeSystemEnds(work: () => Promise<unknown>): void {
    this.#partingWork = work;
  }

  finishFirst(work: () => Promise<unknown>): void {
    this.#lastWork = work;
  }

  async createWindow(options: WindowOptions): Promise<DesktopWindow> {
    if (this.#window) throw new Error("The application has one window.");
    const { browser, page, bounds, isDark } = await this.#opening;
    this.#startedDark = isDark;
    this.#browserGone = browser.ended;
    browser.ended.then((reason) => this.#browserEnded(reason));
    const { link, messageKey, cookie } = this.#server;
    const contents = new BrowserContents({
      browser,
      page,
      send: (channel, args) => link.send({ channel, args }),
      beforeLoad: () => this.#grantPermissions(browser),
      showFirst: (url) => this.#server.showFirstPage(url),
    });
    const mayEnd = (isPossible: boolean) => this.#takeStarts(!isPossible);
    const window = new BrowserWindow({ browser, page, contents, options, messageKey, openedAt: bounds, mayEnd });
    this.#window = window;
    window.events.on("closed", () => {
      this.#takeStarts(false);
      browser.send("Browser.close").catch(() => {}); // with its developer tools; it may have ended already
    });
    this.events.emit("contents-created", contents);
    void this.#showScheme();
    await Promise.all([
      window.prepare(),
      browser.send("Storage.setCookies", {
        cookies: [{ ...cookie, domain: SERVED_HOST, path: "/", httpOnly: true, sameSite: "Strict" }],
      }),
      catchDownloads(browser, {
        folder: join(this.userData, "downloads"),
        choose: (suggestedName) => this.#placeDownload(suggestedName),
        failed: (target, error) => this.#showFailure(`${basename(target)} could not be saved.`, error.message),
      }),
      process.platform === "linux" &&
        findProgram("zenity") &&
        chooseFiles(browser, page, {
          openFiles: this.dialogs.openFiles,
          chooseFolder: this.dialogs.chooseFolder,
          firstFolder: () => this.#folderToPickIn(),
          failed: (error) => this.#showFailure("The file could not be chosen.", error.message),
        }),
    ]);
    this.#takeStarts(true);
    return window;
  }

  async pickedPath(file: unknown): Promise<string | null> {
    return this.#window?.contents.pickedPath(file) ?? null;
  }

  workAreas() {
    return readDisplays();
  }

  async openExternal(url: string): Promise<void> {
    const [opener, ...args] = linkOpener();
    if (!opener) throw new Error("No program for links was found.");
    await runTool(opener, [...args, new URL(url).href]);
  }

  async enterDesktop(): Promise<void> {
    if (process.platform === "linux") await writeDesktopEntry(this.#productName);
  }

  /** A window of this host has no menu bar: the page draws the menus. */
  setMenu(): void {}

  makeUpdateService(kind: string, options: UpdateServiceOptions): UpdateService | null {
    if (kind !== "nsis" && kind !== "appimage") return null;
    const { APPIMAGE = "" } = process.env;
    this.#updates = new ReleaseUpdates({
      ...options,
      kind,
      version: this.version,
      folder: join(this.userData, "updates"),
      fetch,
      install: kind === "nsis" ? runInstaller : (installation) => replaceAppImage(installation, APPIMAGE),
      end: (startsAgain) => {
        this.#startsAgain = startsAgain;
        this.quit();
      },
      keepOpen: () => {
        this.#startsAgain = false;
      },
    });
    return this.#updates;
  }

  openHiddenPage(options: HiddenPageOptions): Promise<HiddenPage> {
    return openHiddenPage(findBrowser(), join(this.userData, "web-page"), options);
  }

  quit(): void {
    if (this.#window?.isOpen) {
      this.#window.events.once("closed", () => this.#end(0));
      this.#window.close();
    } else this.#end(0);
  }

  #answerHostMessages(): void {
    this.messages.on(HOST_CHANNELS.leave, (_, request) => this.#window?.contents.leave(request as NavigationRequest));
    this.messages.on(HOST_CHANNELS.windowChanged, (_, focused) => {
      this.#window?.changed(focused === true).catch(() => {}); // the window is just closing
    });
    this.messages.on(HOST_CHANNELS.clearCaches, () => {
      const level = "critical";
      this.#window?.contents.command("Memory.simulatePressureNotification", { level }).catch(() => {});
    });
  }

  /** A window that is just closing would take the drawings of another start with it: that start waits how it ends. */
  #takeStarts(areTaken: boolean): void {
    this.#launch.takeStarts(areTaken ? (start) => this.events.emit("second-instance", start) : null);
  }

  /** A browser that started dark no longer knows what the desktop is set to. */
  async #showScheme(): Promise<void> {
    const isLight = this.#scheme === "system" && this.#startedDark && !(await isDesktopDark());
    this.#window?.emulateColourScheme(isLight && this.#scheme === "system" ? "light" : this.#scheme);
  }

  #sender(): MessageSender | null {
    const window = this.#window;
    return window?.isOpen ? { contents: window.contents, mainFrame: true, url: window.contents.url } : null;
  }

  /** Asks the rule for each permission there is; whatever it doesn't allow is refused from then on. */
  async #grantPermissions(browser: BrowserProcess): Promise<void> {
    const asked = { contents: this.#window?.contents ?? null, mainFrame: true, origin: APP_ORIGIN };
    const allowed = Object.keys(BROWSER_PERMISSIONS).filter((permission) =>
      this.#allowPermission({ ...asked, permission }),
    );
    const permissions = allowed.map((permission) => BROWSER_PERMISSIONS[permission]);
    await browser.send("Browser.grantPermissions", { origin: SERVED_ORIGIN, permissions });
  }

  #showFailure(message: string, detail: string): void {
    this.dialogs.showMessage({ kind: "error", title: this.#productName, message, detail, buttons: ["OK"] });
  }

  /** A fault of the shell must not take the window with it, and the unsaved drawings there. */
  #surviveFault(fault: unknown): void {
    console.error("Something went wrong in the application:", fault);
    if (!this.#window?.isOpen && !this.#isAskingToStart) this.#end(1);
  }

  async #browserEnded(reason: string): Promise<void> {
    forgetHistory(this.#launch.profile);
    this.#launch.unlock(); // only now can another browser have the profile
    if (reason === "code 0" || this.#isEndedBySystem) {
      this.#window = null;
      this.events.emit("all-windows-closed");
      return;
    }
    console.error(`The application's window is gone: Chromium ended unexpectedly (${reason}).`);
    this.#isAskingToStart = true; // what still waited for the window fails now, and must not end the question
    this.#startsAgain = await this.#askToStartAgain().catch(() => false);
    this.#end(this.#startsAgain ? 0 : 1);
  }

  async #askToStartAgain(): Promise<boolean> {
    const button = await this.dialogs.showMessage({
      kind: "error",
      title: this.#productName,
      message: `${this.#productName} has ended unexpectedly.`,
      detail: "Start it again to have your drawings back, with the markups you had not saved.",
      buttons: ["Start again", "Close"],
      defaultButton: 0,
      cancelButton: 1,
    });
    return button === 0;
  }

  /** Killed with this process, the browser would forget what the page stored in the last seconds. */
  async #endWithSystem(): Promise<void> {
    if (this.#isEndedBySystem) return;
    this.#isEndedBySystem = true;
    this.#takeStarts(false);
    const window = this.#window;
    if (window?.isOpen) {
      await Promise.race([this.#partingWork().catch(() => {}), this.#browserGone, wait(PARTING_MS)]);
      window.closeAnyway().catch(() => {}); // the system may have ended the browser, too
    }
    await this.#end(0);
  }

  async #end(code: number): Promise<void> {
    if (this.#isEnding) return;
    this.#isEnding = true;
    await this.#lastWork().catch((error) => console.error("The application's last work failed:", error));
    this.events.emit("will-quit");
    await Promise.race([this.#browserGone, wait(BROWSER_END_MS)]);
    forgetHistory(this.#launch.profile); // the browser writes it once more while it ends
    stopHelpers();
    this.#server.close();
    const next = this.#startsAgain ? ownStart() : null;
    const isInstalling = this.#updates?.finish(next) ?? false;
    if (next && !isInstalling) startApart(next);
    process.exit(code);
  }
}

/** The program that opens a link in the person's browser or mail program, and what comes before the link. */
function linkOpener(): string[] {
  if (process.platform === "darwin") return ["/usr/bin/open"];
  const system = join(process.env.SystemRoot ?? "", "System32");
  return process.platform === "win32"
    ? [join(system, "rundll32.exe"), "url.dll,FileProtocolHandler"]
    : [findProgram("xdg-open") ?? ""];
}

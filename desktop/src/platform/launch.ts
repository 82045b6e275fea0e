import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { BrowserProcess } from "./browser/browserProcess";
import { CommandLineSwitches } from "./browser/engineSwitches";
import { findBrowser } from "./browser/findBrowser";
import { attachFirstPage, type BrowserPage } from "./browser/firstPage";
import { profileLetGo } from "./browser/heldProfile";
import { windowSwitches } from "./browser/launchOptions";
import type { WindowOptions } from "./desktopHost";
import { type InstanceLock, type OtherStart, takeInstanceLock } from "./system/singleInstance";

/** A browser that was killed a moment ago still holds its profile, and turns a new one away. */
const LAUNCH_ATTEMPTS = 10;
const LAUNCH_PAUSE_MS = 300;

export interface FirstWindow {
  readonly bounds: WindowOptions["bounds"];
  /** The browser then takes the whole desktop for dark. */
  readonly isDark: boolean;
}

/** A browser that shows an empty window. */
export interface OpenedBrowser extends FirstWindow {
  readonly browser: BrowserProcess;
  readonly page: BrowserPage;
}

export interface LaunchOptions {
  /** The folder of everything that the application keeps for this user. */
  readonly userData: string;
  /** The file of this program, which is another one after each build. */
  readonly program: string;
}

/**
 * The first steps of a start: make sure that no other instance runs, and start the browser. That takes the browser far
 * longer than this process needs to read the rest of the program, so nothing of the rest is needed here.
 */
export class Launch {
  /** Switches of the browser engine. Those set after the browser has started don't reach it. */
  readonly switches = new CommandLineSwitches(process.argv.slice(1));
  /** Where the window will ask for its page. */
  readonly server = createServer();
  readonly userData: string;
  readonly #program: string;
  #lock: InstanceLock | null = null;

  constructor({ userData, program }: LaunchOptions) {
    this.userData = userData;
    this.#program = program;
  }

  /**
   * Makes this the one instance for the user-data folder. False when another one runs: it has then taken this start's
   * command line, and this process should quit.
   */
  async lock(): Promise<boolean> {
    const start = { argv: process.argv, workingFolder: process.cwd() };
    const listening = new Promise<void>((resolve, reject) => {
      this.server.once("error", reject).listen(0, "127.0.0.1", resolve);
    });
    [this.#lock] = await Promise.all([takeInstanceLock(this.userData, start), listening]);
    return this.#lock !== null;
  }

  /** Further starts open a window of their own, also those that weren't taken yet. */
  unlock(): void {
    this.#lock?.release();
  }

  /** Until somebody takes them, further starts wait; with null they do so again. */
  takeStarts(take: ((start: OtherStart) => void) | null): void {
    this.#lock?.takeStarts(take);
  }

  get profile(): string {
    return join(this.userData, "browser");
  }

  /** Starts the browser right away, which opens its window in its own time. */
  openBrowser(window: FirstWindow): Promise<OpenedBrowser> {
    const opened = this.#open(window);
    opened.catch(() => {}); // told when the window is needed
    return opened;
  }

  async #open({ bounds, isDark }: FirstWindow): Promise<OpenedBrowser> {
    const program = findBrowser();
    const { port } = this.server.address() as AddressInfo;
    await profileLetGo(this.profile);
    const switches = windowSwitches({ profile: this.profile, program: this.#program, port, bounds });
    for (let attempt = 1; ; attempt++) {
      const browser = new BrowserProcess(program, [...this.switches.list(), ...switches], isDark);
      const page = await attachFirstPage(browser).catch(() => null);
      if (page) return { browser, page, bounds, isDark };
      const reason = await browser.ended;
      const wasTurnedAway = reason === "code 0";
      if (!wasTurnedAway || attempt === LAUNCH_ATTEMPTS) {
        throw new Error(
          `The application's window could not be opened: Chromium ended (${reason}).\n${browser.lastWords}`,
        );
      }
      await wait(LAUNCH_PAUSE_MS);
    }
  }
}

import { rmSync } from "node:fs";
import { join } from "node:path";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { Shell } from "../startup/shell";
import { pageOf } from "../window/mainWindow";
import { readJsonSync, writeJsonSync } from "../window/preferences/jsonFiles";
import { isPdfPath } from "./access/paths";
import { frontOf, type OpenTab } from "./openAndSave";

/** A drawing that ends the application is opened again once, and not at each start: after this time all are taken for sound. */
const STEADY_MS = 10_000;

interface OpenDrawing extends OpenTab {
  readonly isUnsaved: boolean;
}

/**
 * Notes which drawings are open until the person closes the window. When the application ended in another way, the next
 * start opens them again, and the page lays the drafts of the unsaved ones over them.
 */
export function openLostDrawings(shell: Shell): void {
  const { host, drawings } = shell;
  const file = join(host.userData, "open-drawings.json");
  /** Of former versions: the paths of the unsaved drawings, or of the one that was shown before an update. */
  const formerFile = join(host.userData, "unsaved.json");
  const lost = readDrawings(readJsonSync(file) ?? readJsonSync(formerFile));
  new OpenDrawingsNote(shell, file, lost);
  rmSync(formerFile, { force: true });
  drawings.lost = lost.filter(({ isUnsaved }) => isUnsaved).map(({ path }) => path);
  void drawings.bringBack(lost);
}

class OpenDrawingsNote {
  /** What was open when the application or its page ended. */
  #lost: readonly OpenDrawing[];
  /** Those of them that the page hasn't opened yet. */
  #waiting: readonly OpenDrawing[];
  #written = "";
  #isSteady: boolean;

  constructor(
    private readonly shell: Shell,
    private readonly file: string,
    lost: readonly OpenDrawing[],
  ) {
    this.#lost = this.#waiting = lost;
    this.#isSteady = lost.length === 0;
    const { window, drawings } = shell;
    window.events.on("reported", () => this.#noteOpen());
    window.events.on("page-lost", () => {
      this.#lost = this.#waiting = this.#openOrWaiting();
      void drawings.bringBack(this.#lost); // once there is another page
    });
    drawings.events.on("open-failed", (path) => {
      this.#waiting = this.#waiting.filter((one) => one.path !== path);
    });
    window.events.on("closing", () => {
      this.#isSteady = true;
      // After an update the person goes on where they were.
      this.#write(shell.updates.isRestarting ? this.#openOrWaiting() : [...this.#unseen(), ...this.#unopened()]);
    });
    if (this.#isSteady) return;
    this.#write(lost);
    const beSteady = () => {
      this.#isSteady = true;
      this.#noteOpen();
    };
    setTimeout(beSteady, STEADY_MS).unref();
  }

  #noteOpen(): void {
    if (!this.shell.window.isClosing) this.#write(this.#openOrWaiting());
  }

  #write(drawings: readonly OpenDrawing[]): void {
    const sound = this.#isSteady ? drawings : this.#untouched();
    const open = drawings.filter((one) => one.isUnsaved || sound.includes(one));
    const text = JSON.stringify(open);
    if (text === this.#written) return;
    try {
      writeJsonSync(this.file, open);
      this.#written = text;
    } catch (error) {
      console.error("The open drawings could not be noted:", error); // their drafts are there all the same
    }
  }

  /** Those whose turn to be opened hasn't come in this run. */
  #untouched(): readonly OpenDrawing[] {
    const front = frontOf(this.#lost);
    const next = this.#waiting.find((one) => one === front) ?? this.#waiting[0];
    return this.#waiting.filter((one) => one !== next);
  }

  #openOrWaiting(): readonly OpenDrawing[] {
    const { drawings, window } = this.shell;
    const unsaved = [...drawings.pathsOf(window.state.files?.unsaved), ...this.#unseen().map(({ path }) => path)];
    const open = drawings.openNow.map((tab) => ({ ...tab, isUnsaved: unsaved.includes(tab.path) }));
    this.#waiting = this.#waiting.filter(({ path }) => !open.some((one) => one.path === path));
    return [...open, ...this.#waiting];
  }

  /** Those whose draft nobody has looked at since are as unsaved as they were. */
  #unseen(): readonly OpenDrawing[] {
    const { drawings, window } = this.shell;
    const unread = drawings.pathsOf(window.state.files?.unread);
    return this.#lost.filter(({ path, isUnsaved }) => isUnsaved && unread.includes(path));
  }

  /** The unsaved ones that haven't come back yet, but for those that may have ended the page. */
  #unopened(): readonly OpenDrawing[] {
    const { drawings, page } = this.shell;
    const mayOpen = (path: string) => page.isReady || drawings.waiting.includes(path);
    return this.#waiting.filter(({ path, isUnsaved }) => isUnsaved && mayOpen(path));
  }
}

function readDrawings(stored: unknown): readonly OpenDrawing[] {
  if (!Array.isArray(stored)) return [];
  return stored.flatMap((one) => {
    const entry: Readonly<Record<string, unknown>> = isPlainObject(one) ? one : { path: one, isUnsaved: true };
    const { path, page, isInFront, isUnsaved } = entry;
    const isPath = typeof path === "string" && isPdfPath(path);
    return isPath ? [{ path, page: pageOf(page), isInFront: isInFront === true, isUnsaved: isUnsaved === true }] : [];
  });
}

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
export function openLostDrawings({ host, page, window, drawings, updates }: Shell): void {
  const file = join(host.userData, "open-drawings.json");
  /** Of former versions: the paths of the unsaved drawings, or of the one that was shown before an update. */
  const formerFile = join(host.userData, "unsaved.json");
  let lost = readDrawings(readJsonSync(file) ?? readJsonSync(formerFile));
  /** What the page hasn't opened yet is still lost. */
  let waiting = lost;
  let noted = "";
  let isClosing = false;
  let isSteady = lost.length === 0;
  /** Those whose turn to be opened hasn't come in this run. */
  const untouched = () => {
    const front = frontOf(lost);
    const next = waiting.find((one) => one === front) ?? waiting[0];
    return waiting.filter((one) => one !== next);
  };
  const note = (drawings: readonly OpenDrawing[]) => {
    const sound = isSteady ? drawings : untouched();
    const open = drawings.filter((one) => one.isUnsaved || sound.includes(one));
    const text = JSON.stringify(open);
    if (text === noted) return;
    noted = text;
    try {
      writeJsonSync(file, open);
    } catch (error) {
      console.error("The open drawings could not be noted:", error); // their drafts are there all the same
    }
  };
  /** Those whose draft nobody has looked at since are as unsaved as they were. */
  const unseen = () => {
    const unread = drawings.pathsOf(window.state.files?.unread);
    return lost.filter(({ path, isUnsaved }) => isUnsaved && unread.includes(path));
  };
  /** The unsaved ones that haven't come back yet, but for those that may have ended the page. */
  const unopened = () =>
    waiting.filter(({ path, isUnsaved }) => isUnsaved && (page.isReady || drawings.waiting.includes(path)));
  const openNow = () => {
    const unsaved = [...drawings.pathsOf(window.state.files?.unsaved), ...unseen().map(({ path }) => path)];
    return drawings.openNow.map((tab) => ({ ...tab, isUnsaved: unsaved.includes(tab.path) }));
  };
  const withWaiting = (open: readonly OpenDrawing[]) => {
    waiting = waiting.filter(({ path }) => !open.some((one) => one.path === path));
    return [...open, ...waiting];
  };
  window.events.on("reported", () => {
    if (!isClosing) note(withWaiting(openNow()));
  });
  window.events.on("page-lost", () => {
    lost = waiting = withWaiting(openNow());
    void drawings.bringBack(lost); // once there is another page
  });
  drawings.events.on("open-failed", (path) => {
    waiting = waiting.filter((one) => one.path !== path);
  });
  window.events.on("closing", () => {
    isClosing = isSteady = true;
    // After an update the person goes on where they were.
    note(updates.isRestarting ? withWaiting(openNow()) : [...unseen(), ...unopened()]);
  });
  page.events.on("ready", () => {
    isClosing = false;
  });
  if (!isSteady) {
    note(lost);
    const beSteady = () => {
      isSteady = true;
      if (!isClosing) note(withWaiting(openNow()));
    };
    setTimeout(beSteady, STEADY_MS).unref();
  }
  rmSync(formerFile, { force: true });
  drawings.lost = lost.filter(({ isUnsaved }) => isUnsaved).map(({ path }) => path);
  void drawings.bringBack(lost);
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

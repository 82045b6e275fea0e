import { join } from "node:path";
import type { Shell } from "../startup/shell";
import { readJsonSync, writeJsonSync } from "../window/preferences/jsonFiles";
import { isPdfPath } from "./access/paths";

/**
 * Notes which drawings are unsaved until the person closes the window. When the application ended in another way, the next
 * start opens them again, and the page lays their drafts over them.
 */
export function openLostDrawings({ host, window, drawings, updates }: Shell): void {
  const file = join(host.userData, "unsaved.json");
  const lost = pathsIn(readJsonSync(file));
  /** What the page hasn't opened yet is still lost. */
  let waiting = lost;
  /** So is what it left again before the draft was back. */
  let left: readonly string[] = [];
  let noted = lost;
  const note = (paths: readonly string[]) => {
    if (paths.length === noted.length && paths.every((path, index) => path === noted[index])) return;
    noted = paths;
    try {
      writeJsonSync(file, paths);
    } catch (error) {
      console.error("The unsaved drawings could not be noted:", error); // their drafts are there all the same
    }
  };
  window.events.on("reported", ({ active, unsaved, unread = [], files }) => {
    const opened = drawings.pathsOf([active, ...unsaved, ...unread]);
    waiting = waiting.filter((path) => !opened.includes(path));
    left = drawings.pathsOf(unread, files?.unread).filter((path) => lost.includes(path));
    note([...new Set([...waiting, ...left, ...drawings.pathsOf(unsaved, files?.unsaved)])]);
  });
  window.events.on("page-lost", (names) => {
    waiting = [...new Set([...waiting, ...drawings.pathsOf(names)])];
    note(waiting);
  });
  // After an update the person goes on where the drawing was.
  window.events.on("closing", () => {
    const shown = updates.isRestarting ? drawings.shown : [];
    note([...new Set([...left, ...shown])]);
  });
  drawings.lost = lost;
  void drawings.open(...lost);
}

function pathsIn(stored: unknown): readonly string[] {
  return Array.isArray(stored) ? stored.filter((path) => typeof path === "string" && isPdfPath(path)) : [];
}

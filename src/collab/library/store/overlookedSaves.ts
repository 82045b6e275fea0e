import { isUnsaved, noteChange } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { hasTab } from "@app/state/viewer-store/viewerStore";
import { forgetSaved, libraryFileOf } from "./libraryFiles";
import { library } from "./opened";
import { newestBefore } from "./savesBefore";

/** Whoever was saving at the same moment is done by then, unless their line is very slow. */
const LOOK_AFTER_MS = 5000;

const looks = new WeakMap<Drawing, ReturnType<typeof setTimeout>>();

/**
 * To be called after each save into a shared space. A slower save of somebody else may be on its way that doesn't know of
 * this one, and takes its place. So the file is looked at once more: what it lacks is unsaved again, and is saved with
 * theirs.
 */
export function lookAfterSave(drawing: Drawing): void {
  clearTimeout(looks.get(drawing));
  const look = async () => {
    if (!hasTab(drawing) || isUnsaved(drawing) || !(await isOverlooked(drawing))) return;
    forgetSaved(drawing);
    noteChange(drawing);
  };
  const later = () => look().catch((error) => console.warn("A saved file could not be looked at again:", error));
  looks.set(drawing, setTimeout(later, LOOK_AFTER_MS));
}

async function isOverlooked(drawing: Drawing): Promise<boolean> {
  const file = libraryFileOf(drawing);
  const text = file && (await library().readMarkups(file.id));
  // A save that went on meanwhile is followed by a look of its own.
  if (!text || libraryFileOf(drawing) !== file) return false;
  return newestBefore(text, file.known) !== file.known.at(-1);
}

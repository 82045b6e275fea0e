import { keptFileId } from "@app/drawings/drafts/draftKeys";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { hasTab } from "@app/state/viewer-store/viewerStore";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { mayHaveSharedProjects, refreshSharedProjects } from "../shared-spaces/sharedProjects";
import { findFile } from "./findFile";
import { recordLibraryFile } from "./libraryFiles";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";
import { originOf } from "./origins";
import { untilNextTry } from "./waitingSaves";

/**
 * Without a network, a file of a shared project with unsaved markups opens from the copy that this browser keeps of it. That
 * drawing stands in for the file, by its id here, until the project's server answers.
 */
const standIns = new WeakMap<Drawing, string>();

export function fileBehind(drawing: Drawing): string | null {
  return originOf(drawing) ? null : (standIns.get(drawing) ?? null);
}

/** Makes the drawing the project's file as soon as that can be reached: then it is saved there, with what others have saved. */
export async function standInFor(drawing: Drawing, id: string): Promise<void> {
  if (!mayHaveSharedProjects()) return; // the file is gone
  const opened = { bytes: drawing.bytes, pageIds: drawing.pageIds };
  standIns.set(drawing, id);
  const isDue = () => hasTab(drawing) && !originOf(drawing) && !drawing.token;
  while (isDue() && !(frontDrawing() === drawing && (await hasJoined(drawing, id, opened)))) await untilNextTry();
  standIns.delete(drawing);
}

/** True as well for a file that is gone: the drawing is the person's own then. */
async function hasJoined(drawing: Drawing, id: string, opened: Pick<Drawing, "bytes" | "pageIds">): Promise<boolean> {
  try {
    if (!(await refreshSharedProjects())) return false;
    const item = await findFile(id);
    if (!item) return true;
    const bytes = await library().read(id);
    const theirs = await library().readMarkups(id, bytes);
    await engineFor(drawing).settleBackgroundWork("reading"); // its drafts may still be on their way
    if (frontDrawing() !== drawing) return false;
    const isSameFile = drawing.disk !== null && keptFileId(drawing.disk.bytes) === keptFileId(bytes);
    const hasItsPages = isSameFile && drawing.pageIds === opened.pageIds;
    // Nobody knows the file's times from when the copy was made. Over other pages the next save makes a file beside it.
    const known: LibraryItem = { ...item, saved: "", replaced: hasItsPages ? item.replaced : "" };
    const markups = theirs && commonMarkups(drawing, theirs);
    recordLibraryFile(drawing, known, { markups, from: hasItsPages ? opened.bytes : null });
    return true;
  } catch (error) {
    console.warn(`${drawing.name} is not in its project yet:`, error);
    return false;
  }
}

/**
 * What the copy and the file had in common is told by no one. So that both sides keep their changes, it is taken to be: of the
 * markups that both have, the older ones; and those that were deleted here.
 */
function commonMarkups(drawing: Drawing, theirs: string): string {
  const { annotations, other } = engineFor(drawing).readXfdfForDocument(theirs);
  const common = annotations.flatMap((markup) => {
    const own = drawing.store.get(markup.id);
    if (!own) return drawing.heldIds.has(markup.id) ? markup : [];
    return (own.modifiedAt ?? 0) < (markup.modifiedAt ?? 0) ? own : markup;
  });
  return writeXfdf(common, { other });
}

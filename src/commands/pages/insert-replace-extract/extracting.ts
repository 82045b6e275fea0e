/*
 * Makes a new PDF of some pages, has it kept as a copy and, if wanted, deletes those pages from
 * the drawing afterwards. The question about hidden markups comes before the command; within it
 * the pages are read by range where that works, or else cut out of a saved PDF of the whole
 * drawing. Both ways lead through the same locking and keeping. Deletion is the last change to the
 * drawing, so a copy that isn't kept leaves the pages in place.
 */
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { allMarkupsHidden, hideModeOfView } from "@app/drawings/exporting/hiddenMarkups";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { notInCopyText, partNoteText, withShownLayers } from "@app/drawings/exporting/pdfCopies";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { askInDialog } from "@app/state/dialogQuestion";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { planDelete } from "@quorvel/editing/pages/sequence/pagePlan";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { assertPagesUnlocked } from "../command-frame/drawingBytes";
import { op, pageCount } from "../command-frame/op";
import { toIndexes } from "../command-frame/reopening";
import { changeOrder } from "../pageOrder";
import { partOfDrawing, partReadByRange } from "./partOfDrawing";

/** The longest list of pages that a file's name can hold. */
const MAX_RANGE = 80;

/**
 * Gives the person these pages as a new PDF, which is protected as the drawing is. With `removes` they go from the drawing,
 * but only once the new file is kept.
 */
export async function extractPages(
  pages: readonly PageNumber[],
  withMarkups: boolean,
  removes: boolean,
): Promise<boolean> {
  // The command can return early without an error, so its own success doesn't tell whether there
  // is a file.
  let isKept = false;
  const drawing = frontDrawing();
  const indexes = toIndexes(pages);
  // Held to be compared by identity once the command runs. If another list has taken its place
  // while the question was open or the command waited, the indexes could mean other sheets.
  const pageIds = drawing?.pageIds;
  if (drawing && withMarkups && removes && !(await mayLoseHidden(drawing, indexes))) return false;
  const extract = async () => {
    if (!drawing) throw new Error("no drawing is open");
    if (drawing.pageIds !== pageIds) throw new Error("the pages have changed meanwhile");
    const engine = engineFor(drawing);
    // Planned before the file is made, so that locked pages stop the command before the person is
    // given a copy.
    const removal = removes ? planDelete(pageCount(), indexes) : null;
    if (removal) assertPagesUnlocked();
    if (sessionRefuses("saveCopy", drawing)) return;

    // A function, since saving the whole drawing is needed only when the pages can't be read by
    // range. Without markups, all of them are left out here.
    const takeOut = async () => {
      const whole = await engine.savePlainPdf({ hideMarkups: withMarkups ? hideModeOfView() : "leave-out-all" });
      return partOfDrawing(await withShownLayers(whole), indexes, withMarkups);
    };
    // Counted on these pages only, for the note to the person; the next count takes in the whole
    // drawing.
    const hidden = withMarkups ? engine.hiddenMarkupCount(allMarkupsHidden(), indexes) : 0;
    const leavesSomeOut = withMarkups && engine.hiddenMarkupCount(allMarkupsHidden()) > 0;
    // One hidden markup anywhere in the drawing, even on other pages, rules out reading by range.
    const readByRange = leavesSomeOut ? null : await partReadByRange(indexes, withMarkups);
    const part = await engine.lockBytes(readByRange ?? (await takeOut()));
    const name = `${drawingBaseName(drawing.name)} (${pagesText(indexes)}).pdf`;
    // Null means that the copy wasn't kept; the pages then stay, and the result is false.
    isKept = (await keepCopy(drawing, part, name, "pdf", leavesSomeOut)) !== null;
    if (!isKept) return;
    const note = readByRange ? notInCopyText(hidden) : partNoteText(hidden);
    if (note) showToast(note);
    if (!removal) return;
    await changeOrder(`Extract and delete ${countText(pages.length, "page")}`, removal);
    // The selected numbers would stand for other pages after the deletion.
    pagePanelStore.set({ selected: [], anchor: null });
  };
  const isDone = await op("Extract pages", extract, { of: drawing });
  return isDone && isKept;
}

/** Markups that nobody sees stay out of the new file, and would go with their pages. */
async function mayLoseHidden(drawing: Drawing, pages: readonly PageIndex[]): Promise<boolean> {
  // An error counts as a no: it is reported, and nothing is extracted or deleted.
  try {
    const engine = engineFor(drawing);
    await engine.settleBackgroundWork("reading"); // the file's own markups can be hidden, too
    const hidden = engine.hiddenMarkupCount(allMarkupsHidden(), pages);
    if (hidden === 0) return true;
    const [markups, are, go] = hidden === 1 ? ["markup", "is", "goes"] : ["markups", "are", "go"];
    return await askInDialog({
      title: "Delete hidden markups, too?",
      text: `${hidden} hidden ${markups} on these pages ${are} not in the new file, and ${go} with the pages.`,
      action: "Extract and delete",
      danger: true,
    });
  } catch (error) {
    reportEngineFailure("Extract pages", error);
    return false;
  }
}

/**
 * A label such as A/1 becomes A_1 in the name. A range of more than 80 characters gives way to the
 * mere number of pages.
 */
function pagesText(pages: readonly PageIndex[]): string {
  const range = formatPageRange(pages, pageLabelsOrNumbers(pagePanelStore.get().facts, pageCount()));
  if (range.length > MAX_RANGE) return countText(pages.length, "page");
  return `pages ${range.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")}`; // labels can have what file names can't
}

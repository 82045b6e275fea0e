import { keepCopy } from "@app/commands/document-tools/keepCopy";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { allMarkupsHidden, hideModeOfView } from "@app/drawings/exporting/hiddenMarkups";
import { notInCopyText, withShownLayers } from "@app/drawings/exporting/pdfCopies";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { pageLabelsOrNumbers, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { planDelete } from "@quorvel/editing/pages/sequence/pagePlan";
import { formatPageRange } from "@quorvel/editing/pages/sequence/pageRanges";
import { assertPagesUnlocked, sess } from "../command-frame/drawingBytes";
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
  let isKept = false;
  const isDone = await op("Extract pages", async () => {
    const drawing = frontDrawing();
    if (!drawing) throw new Error("no drawing is open");
    const indexes = toIndexes(pages);
    const removal = removes ? planDelete(pageCount(), indexes) : null;
    if (removal) assertPagesUnlocked();
    if (sessionRefuses("saveCopy", drawing)) return;

    const takeOut = async () => {
      const whole = await sess().savePlainPdf({ hideMarkups: withMarkups ? hideModeOfView() : "leave-out-all" });
      return partOfDrawing(await withShownLayers(whole), indexes);
    };
    const hidden = withMarkups ? sess().hiddenMarkupCount(allMarkupsHidden(), indexes) : 0;
    const leavesSomeOut = withMarkups && sess().hiddenMarkupCount(allMarkupsHidden()) > 0;
    const extracted = (!leavesSomeOut && (await partReadByRange(indexes, withMarkups))) || (await takeOut());
    const part = await sess().lockBytes(extracted);
    isKept = (await keepCopy(drawing, part, `${drawingBaseName(drawing.name)} (${pagesText(indexes)}).pdf`)) !== null;
    if (!isKept) return;
    const note = notInCopyText(hidden);
    if (note) showToast(note);
    if (!removal) return;
    await changeOrder(`Extract and delete ${countText(pages.length, "page")}`, removal);
    pagePanelStore.set({ selected: [], anchor: null });
  });
  return isDone && isKept;
}

function pagesText(pages: readonly PageIndex[]): string {
  const range = formatPageRange(pages, pageLabelsOrNumbers(pagePanelStore.get().facts, pageCount()));
  if (range.length > MAX_RANGE) return countText(pages.length, "page");
  return `pages ${range.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_")}`; // labels can have what file names can't
}

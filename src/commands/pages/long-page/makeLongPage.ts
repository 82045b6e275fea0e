/*
 * Runs the command that stacks pages, either into a new file or in place. Both ways start from
 * stackInFront, which works on a document loaded from the drawing's bytes and gives the stacked
 * document, the markups at their new places and the elements that go beside them. For a new file
 * the other pages are then dropped, the markups written in and the bytes locked and opened. In
 * place, the drawing is reopened with the new bytes, after which its map measures are set, the
 * page selection is emptied and the view goes to the long page.
 */
import { keepGeoMeasures } from "@app/adapter/documents/lifecycle/geoMeasures";
import { unannotated } from "@app/adapter/documents/saving/written";
import { movedBeside } from "@app/drawings/drafts/pageWays";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { openNewFile } from "@app/drawings/opening/openBytes";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { goTo } from "@app/state/engine-access/engineCommands";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { markupOnMovedPages } from "@quorvel/annotations/model/markupPages";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import { assertPagesUnlocked, bytesForEdit } from "../command-frame/drawingBytes";
import { op } from "../command-frame/op";
import { reopenWith, toIndexes } from "../command-frame/reopening";

/** Whether the long page is a new drawing, or takes the place of the stacked pages. */
export type LongPageMode = "new" | "replace";

const LABEL = "One long page";

/** Puts pages under each other on a single one, with all that lies on them. */
export async function makeLongPage(pages: readonly PageNumber[], mode: LongPageMode): Promise<boolean> {
  if (mode === "replace") return op(LABEL, () => replaceByLongPage(toIndexes(pages)));
  // A new file is a copy of the drawing's content, so the session has to allow copies before any
  // work is done.
  if (sessionRefuses("saveCopy")) return false;
  // Carries the file out of the callback, as op gives back a boolean. After a failed run the list
  // isn't read.
  const made: NewFile[] = [];
  const isDone = await op(LABEL, async () => {
    made.push(await longPageFile(toIndexes(pages)));
  });
  if (!isDone) return false;
  const [{ bytes, name }] = made;
  return (await openNewFile(bytes, name)) !== null;
}

interface NewFile {
  readonly bytes: Uint8Array;
  readonly name: string;
}

async function longPageFile(chosen: readonly PageIndex[]): Promise<NewFile> {
  const [{ keepLongPage }, { pdfWithMarkups }, { savePdf }] = await Promise.all([
    import("./longPageFile"),
    import("@quorvel/annotations/pdf/writing/pdfWithMarkups"),
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
  ]);
  const { drawing, document, stacked, markups, measures, beside } = await stackInFront(chosen);
  const lost = await keepLongPage(document, stacked.at);
  // All pages but the long one are gone from the new file, so they get -1, and the long one moves
  // from stacked.at to 0.
  const newPlace = (page: PageIndex) => (page === stacked.at ? 0 : -1);
  // Markups that have no place in the new file come back as nullish and drop out here.
  const kept = markups.flatMap((markup) => markupOnMovedPages(markup, newPlace) ?? []);
  // The page is saved first and the markups are written into those bytes, with the ids that the
  // drawing already holds passed along.
  const bytes = await pdfWithMarkups(await savePdf(document), kept, {
    heldIds: drawing.heldIds,
    other: [...movedBeside([...beside, ...measures], newPlace), ...unannotated(kept)],
  });
  // Told only once the file has been made, so a failure on the way leaves no message about lost
  // links.
  tell(lost);
  // The engine is looked up for the drawing the pages came from, not for whichever is in front by
  // now.
  return { bytes: await engineFor(drawing).lockBytes(bytes), name: `${drawingBaseName(drawing.name)} (long page).pdf` };
}

async function replaceByLongPage(chosen: readonly PageIndex[]): Promise<void> {
  // Checked before anything is loaded, since this way changes the pages of the open drawing.
  assertPagesUnlocked();
  const [{ savePdf }, { readGeoMeasures }] = await Promise.all([
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
    import("@quorvel/annotations/pdf/page-measures/geoMeasures"),
  ]);
  const { drawing, document, stacked, markups, measures } = await stackInFront(chosen);
  await reopenWith(LABEL, await savePdf(document), stacked.map, { markups, beside: measures });
  // The measures are read from the stacked document, so their page indexes fit the drawing as it
  // has just been reopened.
  keepGeoMeasures(drawing, readGeoMeasures(document));
  // The selection was made among the old pages and no longer fits the new ones.
  pagePanelStore.set({ selected: [], anchor: null });
  // An index from 0 becomes a page number from 1.
  goTo(stacked.at + 1);
}

/** The drawing in front as it is with the long page in the place of the others. */
async function stackInFront(chosen: readonly PageIndex[]) {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("no drawing is open");
  const [{ loadPdf }, { stackPages }, { markupAfterStacking }, { stackedElements }] = await Promise.all([
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
    import("./stackPages"),
    import("./markupOnLongPage"),
    import("./stackedElements"),
  ]);
  const bytes = await bytesForEdit();
  // Markups are taken from the store, so any that are still unread would be missing from the
  // result.
  if (drawing.ownMarkups !== "read") throw new Error("the markups of the drawing have not been read");
  const document = await loadPdf(bytes);
  const stacked = await stackPages(document, chosen);
  const markups = drawing.store.all().map((markup) => markupAfterStacking(markup, stacked));
  return { drawing, document, stacked, markups, ...stackedElements(stacked) };
}

function tell(notes: readonly string[]): void {
  const text = notes.join("; ");
  // An empty list gives an empty text, which has no first letter and shows no toast.
  if (text) showToast(text[0].toUpperCase() + text.slice(1));
}

/*
 * Stacks chosen pages of the front drawing into one long page, and either opens the result as a
 * new drawing or reopens the drawing with that page in it. Both ways go through stackInFront,
 * which loads the bytes, stacks the pages and works out where markups and scales land. The new
 * file then loses its other pages before the markups are written into it, while the replacing way
 * hands the markups over as XFDF. Page numbers come in counted from 1 and are turned into indexes
 * from 0 at the start.
 */
import { movedBeside } from "@app/drawings/drafts";
import { drawingBaseName } from "@app/drawings/exporting";
import { openBytes } from "@app/drawings/opening";
import { appStore, showToast } from "@app/state/app-store";
import { frontDrawing, noteChange } from "@app/state/drawing";
import { goTo, sessionRefuses } from "@app/state/engine-access";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { XmlElement } from "@quorvel/core/xml/guardedXml";
import { assertPagesUnlocked, bytesForEdit, op, reopenWith, sess, toIndexes } from "../command-frame";
import type { StackedPages } from "./stackPages";

/** Whether the long page is a new drawing, or takes the place of the stacked pages. */
export type LongPageMode = "new" | "replace";

const LABEL = "One long page";
const SCALES = "quorvel-page-scales";
/** Drafts hold this; the file has it in its fields. */
const TYPED_VALUES = "quorvel-typed-values";

/** Puts pages under each other on a single one, with all that lies on them. */
export async function makeLongPage(pages: readonly PageNumber[], mode: LongPageMode): Promise<boolean> {
  if (mode === "replace") return op(LABEL, () => replaceByLongPage(toIndexes(pages)));
  if (sessionRefuses("saveCopy")) return false;
  // The callback hands its file out through this list, because op answers with a boolean. The list
  // is read only after that answer is true, so it has its one entry by then.
  const made: NewFile[] = [];
  const isDone = await op(LABEL, async () => {
    made.push(await longPageFile(toIndexes(pages)));
  });
  if (!isDone) return false;
  const [{ bytes, name }] = made;
  const drawing = await openBytes(bytes, name);
  if (!drawing) return false; // the page shows why
  drawing.disk = null; // nobody has this file yet
  noteChange(drawing);
  return true;
}

interface NewFile {
  readonly bytes: Uint8Array;
  readonly name: string;
}

async function longPageFile(chosen: readonly PageIndex[]): Promise<NewFile> {
  const [{ keepLongPage }, { pdfWithMarkups }, { savePdf }] = await Promise.all([
    import("./longPageFile"),
    import("@quorvel/annotations/pdf/writing"),
    import("@quorvel/editing/pages/frame"),
  ]);
  const { drawing, document, stacked, markups, elements, notes } = await stackInFront(chosen);
  const lost = await keepLongPage(document, stacked.at);
  // Once keepLongPage is done the long page is page 0. A markup on it is therefore rewritten from
  // stacked.at to 0, and markups on other pages are left out, as their pages are gone.
  const bytes = await pdfWithMarkups(
    await savePdf(document),
    markups.flatMap((markup) => (markup.page === stacked.at ? [{ ...markup, page: 0 }] : [])),
    {
      heldIds: drawing.heldIds,
      other: movedBeside(elements, (page) => (page === stacked.at ? 0 : -1)),
    },
  );
  tell([...lost, ...notes]);
  // Locking comes last, on the bytes that already hold the markups.
  return { bytes: await sess().lockBytes(bytes), name: `${drawingBaseName(drawing.name)} (long page).pdf` };
}

async function replaceByLongPage(chosen: readonly PageIndex[]): Promise<void> {
  assertPagesUnlocked();
  const [{ savePdf }, { writeXfdf }] = await Promise.all([
    import("@quorvel/editing/pages/frame"),
    import("@quorvel/annotations/xfdf/documents"),
  ]);
  const { document, stacked, markups, elements, notes } = await stackInFront(chosen);
  // Of the elements beside the markups, only the scales go along when the pages are replaced.
  const other = elements.filter(({ name }) => name === SCALES);
  await reopenWith(LABEL, await savePdf(document), stacked.map, writeXfdf(markups, { other }));
  pagePanelStore.set({ selected: [], anchor: null });
  // goTo counts pages from 1, whereas stacked.at is an index from 0.
  goTo(stacked.at + 1);
  tell(notes);
}

/** The drawing in front as it is with the long page in the place of the others. */
async function stackInFront(chosen: readonly PageIndex[]) {
  const [{ loadPdf }, { stackPages }, { markupOnLongPage }] = await Promise.all([
    import("@quorvel/editing/pages/frame"),
    import("./stackPages"),
    import("./markupOnLongPage"),
  ]);
  const bytes = await bytesForEdit();
  const drawing = frontDrawing();
  if (!drawing) throw new Error("no drawing is open");
  // The markups below are taken from the store alone, so stacking has to wait until the file's own
  // ones have been read into it.
  if (drawing.ownMarkups !== "read") throw new Error("the markups of the drawing have not been read");
  const document = await loadPdf(bytes);
  const stacked = await stackPages(document, chosen);
  const markups = drawing.store.all().map((markup): Annotation => {
    const way = stacked.ways.get(markup.page);
    if (way) return markupOnLongPage(markup, way, stacked.at);
    // Pages that aren't stacked can still get another index, because the long page takes up fewer
    // places than its parts did.
    return { ...markup, page: stacked.map.oldToNew[markup.page] ?? markup.page };
  });
  return { drawing, document, stacked, markups, ...besideOf(chosen, stacked) };
}

/** Scales go with their pages. The long page has one if all of its parts have the same. */
function besideOf(
  chosen: readonly PageIndex[],
  { at, map, userUnit }: StackedPages,
): { readonly elements: readonly XmlElement[]; readonly notes: readonly string[] } {
  const { scales } = appStore.get();
  // Scales are compared as JSON text and looked up by page number, hence the + 1. A page without a
  // scale gives undefined, so pages that all lack one count as equal.
  const [first, ...others] = chosen.map((page) => JSON.stringify(scales[page + 1]));
  const isShared = userUnit === 1 && others.every((scale) => scale === first);
  const hasScales = chosen.some((page) => scales[page + 1]);
  const { other } = sess().readXfdfForDocument(sess().exportXfdf([]));
  const stays = (page: PageIndex) => map.oldToNew[page] ?? -1;
  const elements = other.flatMap((element) => {
    if (element.name === TYPED_VALUES) return [];
    // With a shared scale, only the first chosen page leads to the long page, so the scale arrives
    // there once and not once for each part. Elements that aren't scales follow the plain page
    // map.
    const way = (page: PageIndex) => (isShared && page === chosen[0] ? at : stays(page));
    return movedBeside([element], element.name === SCALES ? way : stays);
  });
  // Pages that never had a scale lose nothing, so no note is made for them.
  const isLost = hasScales && !isShared;
  return { elements, notes: isLost ? ["the pages have different scales, so the long page has none"] : [] };
}

function tell(notes: readonly string[]): void {
  const text = notes.join("; ");
  // Without notes the text is empty and has no first letter to raise, so no toast is shown.
  if (text) showToast(text[0].toUpperCase() + text.slice(1));
}

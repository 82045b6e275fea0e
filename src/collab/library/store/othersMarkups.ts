import { markupAsRead } from "@app/adapter/documents/saving/asRead";
import { SCALES, VIEWPORTS } from "@app/adapter/markups/exchange/drawingElements";
import { followPerson, putBack } from "@app/adapter/markups/exchange/touchedMarkups";
import { isSameBeside, movedBeside } from "@app/drawings/drafts/pageWays";
import { besideOf, putBeside } from "@app/drawings/save-state/layingOver";
import { close } from "@app/drawings/tabs/drawingTabs";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { showToastOf } from "@app/state/drawing/drawingToast";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { differingMarkups } from "@quorvel/annotations/xfdf/differingMarkups";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import type { XmlElement } from "@quorvel/core/guardedXml";
import { isSameList } from "@quorvel/core/isSameList";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { withReviewsOf } from "../../shared-folder/review/joinReviews";
import { type LibraryFile, libraryFileOf, recordLibraryFile } from "./libraryFiles";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";
import { openFromLibrary } from "./openingDrawings";
import { newestBefore } from "./savesBefore";

/** What others did to the markups of a file since both sides had the same. */
interface OthersChanges {
  readonly put: readonly Annotation[];
  readonly removed: readonly string[];
  /** All of theirs from back to front. Empty where the person here has stacked the markups anew. */
  readonly order: readonly string[];
  /** Their scales, layers and whatever else lies beside markups; null where they changed none. */
  readonly beside: readonly XmlElement[] | null;
}

const FROM_OTHERS = { origin: "import", source: "import" } as const;

/** What is under way, so that nobody takes over the same markups twice. */
const taking = new WeakMap<Drawing, Promise<boolean>>();

/**
 * Several people can have the same file of the library open. Before one of them saves it, their drawing takes over the
 * markups that others have saved. Where both have changed the same markup, or somebody the pages, nothing is taken over:
 * then the save finds the file changed, and makes a new one. Gives whether the drawing has all that others have saved.
 */
export function takeOthersMarkups(drawing: Drawing): Promise<boolean> {
  const known = taking.get(drawing);
  if (known) return known;
  const work = takeOver(drawing).finally(() => taking.delete(drawing));
  taking.set(drawing, work);
  return work;
}

/**
 * To be called when another window has changed the library, and for a drawing that comes back to the front: a person who
 * has it in two windows sees the same in both. One with unsaved changes gets the others' with its next save.
 */
export async function followOthersMarkups(drawing: Drawing | null): Promise<void> {
  if (!drawing || !libraryFileOf(drawing)) return;
  await engineFor(drawing).settleBackgroundWork("reading");
  if (frontDrawing() !== drawing || isUnsaved(drawing)) return;
  if (!(await takeOthersMarkups(drawing))) await offerNewPages(drawing);
}

/** Null where that can't be told: a save says what is wrong. */
export function newestItem({ id }: LibraryFile): Promise<LibraryItem | null> {
  return library()
    .newest(id)
    .catch(() => null);
}

/** What the file of a drawing became, as people were told last. */
const offered = new WeakMap<Drawing, string>();

/** What is drawn over pages that are others by now can only become a copy: people hear of them before that. */
async function offerNewPages(drawing: Drawing): Promise<void> {
  const file = libraryFileOf(drawing);
  const item = file && (await newestItem(file));
  if (!file || !item?.replaced || libraryFileOf(drawing) !== file || frontDrawing() !== drawing) return;
  if ([file.replaced, offered.get(drawing)].includes(item.replaced)) return;
  offered.set(drawing, item.replaced);
  const showNew = async () => {
    const isOpen = await openFromLibrary(item);
    if (isOpen && !isUnsaved(drawing)) await close(drawing.id);
  };
  const text = `${drawing.name} was changed elsewhere, and is shown here as it was. What you draw on it now goes into a copy.`;
  const run = () => void showNew().catch((error) => reportEngineFailure("Opening the drawing", error));
  showToastOf(drawing, text, "info", { label: "Show the new one", run, lasts: true }); // this window may be behind another
}

async function takeOver(drawing: Drawing): Promise<boolean> {
  const file = libraryFileOf(drawing);
  if (!file || file.pageIds !== drawing.pageIds) return false;
  const item = await newestItem(file);
  if (!item || item.saved === file.saved) return true;
  if (item.replaced !== file.replaced) return false;
  const markups = await library().readMarkups(file.id);
  if (markups === null || frontDrawing() !== drawing) return false;
  const before = newestBefore(markups, file.known);
  const changes = before === undefined ? null : othersChanges(drawing, before, markups);
  if (!changes) return false;
  const { put, removed, order, beside } = changes;
  const ownBeside = besideOf(drawing);
  // None are put when the drawing is left meanwhile.
  if (put.length > 0 && !(await putTheirs(drawing, put, removed))) return false;
  if (beside && !isSameBeside(besideOf(drawing), ownBeside)) return false;
  drawing.store.remove(removed, FROM_OTHERS);
  drawing.store.restack(order, FROM_OTHERS); // what was drawn here since stays on top
  if (beside) await putBeside(drawing, beside);
  recordLibraryFile(drawing, item, { markups, from: file.from });
  if (beside) tellOnce(drawing, "What others have saved is in your drawing now.");
  else if (put.length + removed.length > 0)
    tellOnce(drawing, "The markups that others have saved are in your drawing now.");
  return true;
}

/** Who works on a drawing with others, or in two windows, gets their changes every few seconds, and is told of the first. */
const SAME_WORK_MS = 10 * 60_000;
const lastNews = new WeakMap<Drawing, number>();

function tellOnce(drawing: Drawing, text: string): void {
  const now = performance.now();
  const before = lastNews.get(drawing) ?? Number.NEGATIVE_INFINITY;
  lastNews.set(drawing, now);
  if (now - before > SAME_WORK_MS) showToast(text);
}

/** False when the person has just changed one of these markups: theirs stays, and the next save finds both. */
async function putTheirs(drawing: Drawing, put: readonly Annotation[], removed: readonly string[]): Promise<boolean> {
  const touched = new Map<string, Annotation | null>();
  const unfollow = followPerson(drawing, touched);
  const count = await engineFor(drawing).importXfdf(writeXfdf(put)).finally(unfollow);
  const theirs = new Set([...put.map(({ id }) => id), ...removed]);
  const both = [...touched].filter(([id]) => theirs.has(id));
  if (both.length > 0) putBack(drawing.store, new Map(both));
  return count > 0 && both.length === 0;
}

/**
 * Null when theirs and those of the drawing in front don't go together. `before` is null where no markups lay beside the
 * file: then both sides began with those in it.
 */
function othersChanges(drawing: Drawing, before: string | null, theirs: string): OthersChanges | null {
  const common = before ?? writeXfdf([...drawing.heldIds].flatMap((id) => markupAsRead(drawing, id) ?? []));
  const { texts, ids } = differingMarkups(common, theirs);
  const [then, there] = texts.map(readMarkups) as [ReadMarkups, ReadMarkups];
  const changedIds = new Set([...then.texts.keys(), ...there.texts.keys()]);
  const here = readMarkups(engineFor(drawing).exportXfdf(null, changedIds));
  const isNewBeside = !isSameBeside(there.other, then.other) && !isSameBeside(there.other, here.other);
  if (isNewBeside && !isSameBeside(here.other, then.other)) return null;
  const hasOld = isNewBeside
    ? hasOldFigures(readMarkups(engineFor(drawing).exportXfdf()), { former: readMarkups(common), scales: there })
    : hasOldFigures(there, { former: then, scales: here });
  if (hasOld) return null;
  const put: Annotation[] = [];
  const removed: string[] = [];
  for (const id of changedIds) {
    const [old, changed, mine] = [then, there, here].map((side) => side.texts.get(id));
    if (changed === old || changed === mine) continue;
    const [own, theirs] = [here, there].map((side) => side.markups.get(id));
    // Two people may review the same markup: neither changed the markup itself.
    const markup = mine === old ? theirs : own && theirs && withReviewsOf(own, theirs);
    if (mine !== old && !markup) return null;
    if (markup) put.push(markup);
    else removed.push(id);
  }
  const [idsThen, idsThere] = ids;
  const known = new Set(idsThen);
  const orderHere = drawing.store.all().flatMap(({ id }) => (known.has(id) ? [id] : []));
  const orderThen = idsThen.filter((id) => drawing.store.has(id));
  return {
    put,
    removed,
    order: isSameList(orderThen, orderHere) ? idsThere : [],
    beside: isNewBeside ? there.other : null,
  };
}

/**
 * Whoever sets the scale of a page writes the figures on it anew. Those that the other side has measured since would stay as
 * they were.
 */
function hasOldFigures(
  side: ReadMarkups,
  { former, scales }: Readonly<Record<"former" | "scales", ReadMarkups>>,
): boolean {
  return [...side.markups.values()].some((markup) => {
    const isNews = markup.measure !== null && side.texts.get(markup.id) !== former.texts.get(markup.id);
    return isNews && !isSameBeside(scalesOn(markup.page, side), scalesOn(markup.page, scales));
  });
}

function scalesOn(page: PageIndex, { other }: ReadMarkups): readonly XmlElement[] {
  const told = other.filter(({ name }) => name === SCALES || name === VIEWPORTS);
  return movedBeside(told, (candidate) => (candidate === page ? page : -1));
}

type ReadMarkups = ReturnType<typeof readMarkups>;

/** By their ids, as records and as what is written of them. */
function readMarkups(xfdf: string) {
  const { annotations, other } = engineInFront().readXfdfForDocument(xfdf);
  const markups = new Map(annotations.map((markup) => [markup.id, markup]));
  const texts = new Map(annotations.map((markup) => [markup.id, writeXfdf([markup])]));
  return { markups, texts, other };
}

/*
 * Fills in the numbers and names of sheets for the set's drawing that is in front. Store changes
 * run look, which first lets followPages move the known sheets to their present pages and then
 * starts readSheets, which merges page labels, bookmarks and title blocks into the set's entry.
 * After waiting, the steps ask isInFront again, since the person may have gone elsewhere. What
 * carries over between visits stands on the set member: pages ties sheets to page names, and
 * titles tells how far the title blocks were read.
 */
import { readSheetTitleBlock } from "@app/adapter/documents/readers/sheetTitleBlock";
import type { SetEntry, SetFile, SheetInfo } from "@app/model/drawing-set/set-file/setFile";
import { mergeSheetInfo } from "@app/model/drawing-set/set-file/sheetEditing";
import { sheetNumberInText, sheetsFromPageLabels } from "@app/model/drawing-set/set-file/sheetGuesses";
import { titleBlockCorner } from "@app/model/sheets/sheetNumbers";
import { sheetKey } from "@app/model/sheets/title-blocks/sheetReferences";
import type { Drawing } from "@app/state/drawing/drawing";
import { type FrontChange, frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { drawingSetState, drawingSetStore, type SetMember, showDrawingSet } from "./openSet";
import { readBookmarks } from "./readBookmarks";
import { correctPageCount } from "./visiting";

/** Finds out what the sheets of a set are called, from the drawing that is in front. What people typed stays. */

/** Of one drawing. */
const MAX_TITLE_BLOCKS = 50;

/** The page labels that were looked at last, and for which drawing: the same one can come into another set. */
let seen: { readonly labels: readonly string[]; readonly member: SetMember } | null = null;

/** Gives the function that ends it. */
export function followSheetNumbers(): () => void {
  const offs = [pagePanelStore.subscribe(look), drawingSetStore.subscribe(look), onFrontChange(noteSavedPages)];
  return () => {
    for (const off of offs) off();
  };
}

/**
 * Runs for changes of either store, in whatever order they come, and goes on once the facts are
 * those of the drawing in front and have one label for each of its pages.
 */
function look(): void {
  const { facts, factsOf } = pagePanelStore.get();
  const drawing = frontDrawing();
  const labels = facts && factsOf === drawing?.id ? facts.labels : null;
  const member = drawingSetState().members.find(({ tabId }) => tabId !== null && tabId === drawing?.id);
  if (!drawing || !member || labels?.length !== drawing.pageIds.length) return;
  if (seen?.labels === labels && seen.member === member) return;
  // Noted before the set is changed below, so that a call of look from such a change returns at
  // the check above.
  seen = { labels, member };
  followPages(member, drawing);
  readSheets(member, drawing, labels).catch((error) => {
    // Nobody asked for it, and the sheets have names without it.
    console.warn(`The sheet numbers of ${drawing.name} could not be read:`, error);
  });
}

function noteSavedPages({ before }: FrontChange): void {
  const pages = drawingSetState().members.find((member) => member.pages?.drawingId === before?.id)?.pages;
  // A draft's page order goes before the drawing's own; followPages uses it when the drawing comes
  // back under another id.
  if (pages && before) pages.savedPageIds = before.drafts[0]?.pageIds ?? before.pageIds;
}

/** Numbers and names go along when pages of the drawing are moved, added or removed, and when it is opened again. */
function followPages(member: SetMember, drawing: Drawing): void {
  const { id: drawingId, pageIds } = drawing;
  const { pages } = member;
  const isReopened = pages?.drawingId !== drawingId;
  const sheets = pages ? sheetsByPage(member, pages) : new Map<string, SheetInfo>();
  // The sheets of a reopened drawing take the order noted at leaving; its new page names aren't
  // compared with the old ones.
  const now = isReopened ? pages?.savedPageIds : pageIds;
  if (now && now !== pages?.pageIds) {
    // With pages a, b, c and b removed, c goes from page 3 to 2. The sheet of b leaves the entry
    // but stays in the map, so it returns if b does.
    setSheets(
      member,
      now.flatMap((name, index) => (sheets.has(name) ? [{ ...sheets.get(name)!, page: index + 1 }] : [])),
    );
  }
  member.pages = { drawingId, pageIds, savedPageIds: pageIds, sheets: isReopened ? new Map() : sheets };
  correctPageCount(member, drawing);
}

function sheetsByPage(member: SetMember, { pageIds, sheets }: NonNullable<SetMember["pages"]>): Map<string, SheetInfo> {
  const known = new Map(sheets);
  // For pages that are there the entry decides, so a sheet taken out of it doesn't come back from
  // the map; names of removed pages stay.
  for (const name of pageIds) known.delete(name);
  for (const sheet of entryOf(member)?.sheets ?? []) {
    const name = pageIds[sheet.page - 1];
    if (name !== undefined) known.set(name, sheet);
  }
  return known;
}

function entryOf(member: SetMember): SetEntry | undefined {
  const { set, members } = drawingSetState();
  return set?.entries[members.indexOf(member)];
}

function setSheets(member: SetMember, sheets: readonly SheetInfo[]): void {
  const { set, members } = drawingSetState();
  // For a member that left the set indexOf gives -1, and entries[-1] is undefined; without this
  // check with(-1) would replace the last entry.
  const entry = entryOf(member);
  if (set && entry)
    showDrawingSet({ ...set, entries: set.entries.with(members.indexOf(member), { ...entry, sheets }) });
}

async function readSheets(member: SetMember, drawing: Drawing, labels: readonly string[]): Promise<void> {
  const { pageIds } = drawing;
  // Compares the array of page ids itself, so replacing it ends a reading too: the page numbers
  // may no longer fit.
  const isInFront = () =>
    frontDrawing() === drawing && drawing.pageIds === pageIds && drawingSetState().members.includes(member);
  const backend = engineFor(drawing).engineHandles()?.backend;
  const bookmarks = backend && member.titles === "unread" ? await readBookmarks(backend) : [];
  if (!isInFront()) return;
  const labelled = sheetsFromPageLabels(pageIds.length, labels, bookmarks);
  // Other programs label pages "Layout1": what the title block says is better.
  addSheets(member, member.titles === "read" ? labelled : labelled.map(withProperNumber));
  // Asked again after the wait for bookmarks: another call may have begun the title blocks by
  // then.
  if (member.titles !== "unread") return;
  member.titles = "being read";
  let found: readonly SheetInfo[] | null = null;
  try {
    found = await readTitleBlocks(member, pageIds.length, isInFront);
  } finally {
    member.titles = found ? "read" : "unread"; // the next visit starts again
  }
  // A reading cut short adds nothing. The labels follow the title blocks, now with the numbers
  // that withProperNumber held back.
  for (const sheets of found ? [found, labelled] : []) addSheets(member, sheets);
}

function withProperNumber({ number, ...sheet }: SheetInfo): SheetInfo {
  return number !== undefined && sheetKey(number) !== null ? { ...sheet, number } : sheet;
}

function addSheets(member: SetMember, found: readonly SheetInfo[]): void {
  const { set, members } = drawingSetState();
  const changed: SetFile | null = set && mergeSheetInfo(set, members.indexOf(member), found);
  if (changed && changed !== set) showDrawingSet(changed);
}

/** Null when the drawing was left meanwhile. */
async function readTitleBlocks(
  member: SetMember,
  pageCount: number,
  isInFront: () => boolean,
): Promise<readonly SheetInfo[] | null> {
  const found: SheetInfo[] = [];
  const isOnlySheet = pageCount === 1; // it is called as its file, which people have named
  for (let page = 1; page <= Math.min(pageCount, MAX_TITLE_BLOCKS); page++) {
    if (!isInFront()) return null;
    const { number: hasNumber, name: hasName } = sheetOf(member, page) ?? {};
    // In a drawing of one page a number is enough to skip it; with two pages, a sheet without a
    // name is still read.
    if (hasNumber && (hasName || isOnlySheet)) continue;
    const sheet = await readTitleBlock(page, isInFront);
    if (sheet) found.push(isOnlySheet ? { ...sheet, name: "" } : sheet);
  }
  return isInFront() ? found : null;
}

/** Null, too, when the drawing was left meanwhile. */
async function readTitleBlock(page: PageNumber, isInFront: () => boolean): Promise<SheetInfo | null> {
  const engine = engineInFront();
  const document = engine.engineHandles()?.backend;
  // The reader counts pages from 0. If it fails, the error ends the whole reading and titles goes
  // back to unread, whereas a failed textInRect below counts as a page without text.
  const placed = document && (await readSheetTitleBlock(document, page - 1));
  if (!isInFront()) return null;
  if (placed) return { page, number: placed.number ?? "", name: placed.title ?? "" };
  const boxes = engine.pageBoxes(page);
  const corner = boxes && titleBlockCorner(boxes.crop, boxes.rotation);
  const number = corner && sheetNumberInText(await engine.textInRect(page, corner).catch(() => ""));
  return number ? { page, number } : null;
}

function sheetOf(member: SetMember, page: PageNumber): SheetInfo | undefined {
  return entryOf(member)?.sheets?.find((sheet) => sheet.page === page);
}

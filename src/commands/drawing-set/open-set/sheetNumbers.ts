import { pageWay } from "@app/drawings/drafts/pageWays";
import type { SetFile, SheetInfo } from "@app/model/drawing-set/set-file/setFile";
import { mergeSheetInfo } from "@app/model/drawing-set/set-file/sheetEditing";
import { sheetNumberInText, sheetsFromPageLabels } from "@app/model/drawing-set/set-file/sheetGuesses";
import { titleBlockCorner } from "@app/model/sheets/sheetNumbers";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { readPlacedBlock } from "../batch-links/readSheet";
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
  const offs = [pagePanelStore.subscribe(look), drawingSetStore.subscribe(look)];
  return () => {
    for (const off of offs) off();
  };
}

function look(): void {
  const labels = pagePanelStore.get().facts?.labels ?? null;
  const drawing = frontDrawing();
  const member = drawingSetState().members.find(({ tabId }) => tabId !== null && tabId === drawing?.id);
  if (!drawing || !member || labels?.length !== drawing.pageIds.length) return;
  if (seen?.labels === labels && seen.member === member) return;
  seen = { labels, member };
  followPages(member, drawing);
  readSheets(member, drawing, labels).catch((error) => {
    // Nobody asked for it, and the sheets have names without it.
    console.warn(`The sheet numbers of ${drawing.name} could not be read:`, error);
  });
}

/** Numbers and names go along when pages of the drawing are moved, added or removed. */
function followPages(member: SetMember, drawing: Drawing): void {
  const before = member.pageIds;
  member.pageIds = drawing.pageIds;
  if (before && before !== drawing.pageIds) {
    const way = pageWay(before, drawing.pageIds);
    changeSheets(member, (sheets) =>
      sheets.map((sheet) => ({ ...sheet, page: way(sheet.page - 1) + 1 })).filter(({ page }) => page > 0),
    );
  }
  correctPageCount(member, drawing);
}

function changeSheets(member: SetMember, change: (sheets: readonly SheetInfo[]) => readonly SheetInfo[]): void {
  const { set, members } = drawingSetState();
  const index = members.indexOf(member);
  const entry = set?.entries[index];
  if (!set || !entry?.sheets) return;
  const sheets = change(entry.sheets).toSorted((a, b) => a.page - b.page);
  showDrawingSet({ ...set, entries: set.entries.with(index, { ...entry, sheets }) });
}

async function readSheets(member: SetMember, drawing: Drawing, labels: readonly string[]): Promise<void> {
  const { pageIds } = drawing;
  const isInFront = () =>
    frontDrawing() === drawing && drawing.pageIds === pageIds && drawingSetState().members.includes(member);
  const backend = currentAdapter().engineHandles()?.backend;
  const bookmarks = backend && !member.areSheetsRead ? await readBookmarks(backend) : [];
  if (!isInFront()) return;
  addSheets(member, sheetsFromPageLabels(pageIds.length, labels, bookmarks));
  if (member.areSheetsRead) return;
  member.areSheetsRead = true;
  const found = await readTitleBlocks(member, pageIds.length, isInFront);
  if (found) addSheets(member, found);
  else member.areSheetsRead = false; // the next visit starts again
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
  for (let page = 1; page <= Math.min(pageCount, MAX_TITLE_BLOCKS); page++) {
    if (!isInFront()) return null;
    if (hasNumber(member, page)) continue;
    const number = await readNumber(page);
    if (number) found.push({ page, number });
  }
  return isInFront() ? found : null;
}

async function readNumber(page: PageNumber): Promise<string | null> {
  const adapter = currentAdapter();
  const placed = await readPlacedBlock(adapter.engineHandles(), page - 1);
  if (placed) return placed.number;
  const boxes = adapter.pageBoxes(page);
  const corner = boxes && titleBlockCorner(boxes.crop, boxes.rotation);
  return corner && sheetNumberInText(await adapter.textInRect(page, corner).catch(() => ""));
}

function hasNumber(member: SetMember, page: PageNumber): boolean {
  const { set, members } = drawingSetState();
  const sheets = set?.entries[members.indexOf(member)]?.sheets ?? [];
  return sheets.some((sheet) => sheet.page === page && sheet.number);
}

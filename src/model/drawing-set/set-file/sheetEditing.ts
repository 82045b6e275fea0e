import type { PageNumber } from "@quorvel/core/pageCounting";
import type { SetEntry, SetFile, SheetInfo } from "./setFile";
import { intInRange, SET_MAX_PAGES } from "./setFileLimits";
import { cleanSetText } from "./setText";

/** New texts for a sheet; an empty one takes the sheet's away, an absent one leaves it. */
export interface SheetChange {
  readonly number?: string;
  readonly name?: string;
}

export function setSheetInfo(set: SetFile, entryIndex: number, page: PageNumber, change: SheetChange): SetFile {
  const entry = set.entries[entryIndex];
  if (!entry || intInRange(page, SET_MAX_PAGES) === undefined) return set;
  const sheets = sheetsByPage(entry);
  sheets.set(page, changedSheet(sheets.get(page) ?? { page }, change));
  return withSheets(set, entryIndex, sheets);
}

/** Fills in what is found for sheets that have none yet. The same set comes back when that changes nothing. */
export function mergeSheetInfo(set: SetFile, entryIndex: number, found: readonly SheetInfo[]): SetFile {
  const entry = set.entries[entryIndex];
  if (!entry) return set;
  const sheets = sheetsByPage(entry);
  let changed = false;
  for (const { page, number, name } of found) {
    if (intInRange(page, SET_MAX_PAGES) === undefined) continue;
    const sheet = sheets.get(page) ?? { page };
    const merged = changedSheet(sheet, {
      number: sheet.number ? undefined : number,
      name: sheet.name ? undefined : name,
    });
    if (merged.number === sheet.number && merged.name === sheet.name) continue;
    sheets.set(page, merged);
    changed = true;
  }
  return changed ? withSheets(set, entryIndex, sheets) : set;
}

function sheetsByPage(entry: SetEntry): Map<number, SheetInfo> {
  return new Map(entry.sheets?.map((sheet) => [sheet.page, sheet]));
}

/** A text that comes later stands last, in the saved file too. */
function changedSheet(sheet: SheetInfo, change: SheetChange): SheetInfo {
  const { page, ...texts } = { ...sheet, ...cleanedChange(change) };
  return { page, ...Object.fromEntries(Object.entries(texts).filter(([, text]) => text)) };
}

function cleanedChange({ number, name }: SheetChange): SheetChange {
  return {
    ...(number !== undefined && { number: cleanSetText(number) }),
    ...(name !== undefined && { name: cleanSetText(name) }),
  };
}

function withSheets(set: SetFile, entryIndex: number, byPage: ReadonlyMap<number, SheetInfo>): SetFile {
  const sheets = [...byPage.values()].filter((sheet) => sheet.number || sheet.name).sort((a, b) => a.page - b.page);
  const { sheets: _previous, ...entry } = set.entries[entryIndex];
  return { ...set, entries: set.entries.with(entryIndex, sheets.length > 0 ? { ...entry, sheets } : entry) };
}

/*
 * Gathers what is measured in the drawing in front and writes it as CSV, by totals or by item. The
 * engine supplies items and counts, the markups in the app store tell which items belong to one
 * run, and the totals are worked out from both. An export first waits for the records to be read,
 * then adds up once without the hidden markups and once with them to learn how many were left out.
 * Quantities read from imported notes are appended last, as lines fitted to the headings of the
 * finished CSV.
 */
import { keepCsv } from "@app/drawings/exporting/downloads";
import { hiddenLeftOutText, hiddenMarkupIdSet, recordsOnceRead } from "@app/drawings/exporting/hiddenMarkups";
import { quantitiesCsvName } from "@app/model/measuring/csvExport";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { hasPageLabels } from "@app/state/app-store/pageLabels";
import { showToast } from "@app/state/app-store/toasts";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { callEngine, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { TakeoffQuantities } from "@app/state/engine-access/operations/takeoff";
import { csvLine, paddedTo } from "@quorvel/annotations/measuring/takeoff/csv";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { parseCsvText } from "../csvText";
import {
  itemsCsv,
  type QuantityTotal,
  type RunTotal,
  runTotals,
  totalsCsv,
  totalsWithRuns,
} from "../matchlines/runQuantities";
import {
  type ImportedQuantity,
  readImportedQuantities,
  takeoffDimensions,
  takeoffQuantityText,
  takeoffSources,
} from "../takeoff-import/report/importedQuantities";

/**
 * The engine's `rows` are left out because `totals` is worked out here, with each run counted
 * once.
 */
export interface DrawingQuantities extends Omit<TakeoffQuantities, "rows"> {
  readonly totals: readonly QuantityTotal[];
  readonly runs: readonly RunTotal[];
}

const NOTHING: DrawingQuantities = { items: [], counts: [], totals: [], runs: [] };
const MAX_SHEET_NAME = 60;

/** All that is measured in the drawing in front. */
export function drawingQuantities(leftOutIds?: ReadonlySet<string>): DrawingQuantities {
  const found = takeoffInFront(leftOutIds);
  if (!found) return NOTHING;
  const { items, counts } = found;
  // Parts grouped with a note are reached through `withMeasuredMembers`; a map of the plain
  // markups would miss them and split their run.
  const runRefs = new Map(withMeasuredMembers(appStore.get().markups).map(({ id, run }) => [id, run]));
  const runs = runTotals(items, (id) => runRefs.get(id));
  return { items, counts, runs, totals: totalsWithRuns(items, runs) };
}

/**
 * Gives undefined where there is no take-off, which the callers turn into an empty result.
 */
function takeoffInFront(leftOutIds?: ReadonlySet<string>) {
  return callEngine("Adding up the quantities", (adapter) => adapter.currentTakeoff()?.quantities(leftOutIds));
}

/** The ids of the markups that are measured, each marker of a count among them. */
export function measuredIds(): string[] {
  return takeoffInFront()?.items.map(({ id }) => id) ?? [];
}

/** Saves the totals, or every item. Hidden markups stay out, and people are told so. */
export function exportQuantitiesCsv(byItem: boolean): Promise<void> {
  // A failure ends in a report, so callers needn't handle a rejection themselves.
  return saveQuantities(byItem).catch((error) => reportEngineFailure("Exporting the quantities", error));
}

async function saveQuantities(byItem: boolean): Promise<void> {
  // The drawing is noted before the wait and checked after it, since another may have come to the
  // front meanwhile. The store is read after that check, so that `doc`, the quantities and the
  // records belong to the same drawing.
  const drawing = frontDrawing();
  const { records } = await recordsOnceRead();
  assertInFront(drawing);
  const { doc } = appStore.get();
  const { items, runs, totals } = drawingQuantities(hiddenMarkupIdSet());
  const imported = readImportedQuantities(records);
  // The second reading leaves nothing out, so the difference is what is hidden: 10 items in all
  // and 7 without the hidden ones give 3.
  const hidden = drawingQuantities().items.length - items.length;
  // Imported quantities alone are enough for a file. When all that was measured is hidden, the
  // message says that instead of "Nothing measured yet."
  if (items.length + imported.length === 0) {
    showToast(`Nothing to export. ${hidden > 0 ? hiddenLeftOutText(hidden) : "Nothing measured yet."}`, "error");
    return;
  }
  // Sheets count from one and `pages` from zero. A label is trimmed and cut to 60 characters; if
  // nothing remains, sheet 3 is simply called "3".
  const sheetName = (sheet: PageNumber) => {
    const label = hasPageLabels(doc) ? doc.pages[sheet - 1]?.label.trim().slice(0, MAX_SHEET_NAME) : "";
    return label || String(sheet);
  };
  const csv = byItem ? itemsCsv(items, runs) : totalsCsv(totals, sheetName);
  const isSaved = await keepCsv(withImported(csv, imported, byItem), quantitiesCsvName(doc.name, byItem), drawing);
  // The file itself doesn't show that something is missing, so people are told, but not if saving
  // didn't go through.
  if (isSaved && hidden > 0) showToast(`Quantities saved as CSV. ${hiddenLeftOutText(hidden)}`);
}

/** Adds a line for each quantity that came from a take-off program, under the same headings. */
export function withImported(csv: string, imported: readonly ImportedQuantity[], byItem: boolean): string {
  // The first line holds the headings, and its number of cells is the width to which each added
  // line is padded.
  const width = parseCsvText(csv)[0]?.length ?? 0;
  // Each imported quantity gets its own line, also among the totals, where it counts as 1 item.
  // The totals give its page only if it was placed, whereas the list of items gives the page
  // either way.
  const lines = imported.map(({ id, page, label, type, quantity, unit, source, original, placed }) => {
    const amount = takeoffQuantityText(type, quantity);
    const origin = `Imported (${takeoffSources[source]})`;
    const cells = byItem
      ? [
          id,
          page,
          label,
          takeoffDimensions[type],
          amount,
          unit,
          original ? `${origin}: ${original}` : origin,
          "imported",
        ]
      : [label, takeoffDimensions[type], origin, "imported", 1, amount, unit, "", placed ? page : ""];
    return `${csvLine(paddedTo(width, cells))}\r\n`;
  });
  // The lines are joined on directly, so `csv` has to end with a line break already.
  return csv + lines.join("");
}

import { countText } from "@app/model/wording";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { CsvNote } from "@app/state/engine-access/operations/pagePictures";
import { takeoffSources } from "../report/importedQuantities";
import { type TakeoffPlan, takeoffNoteText } from "../report/importTakeoff";

/** What the adapter adds in one go. */
const NOTES_AT_ONCE = 5000;

/** Keeps the rows of a plan as notes, in one step of undo; false when that failed, and then nothing has changed. */
export function addQuantities(plan: TakeoffPlan): boolean {
  if (plan.rows.length === 0) return false;
  const notes = notesOf(plan);
  const count = callEngine("Importing takeoff quantities", (adapter) =>
    adapter.asOneHistoryStep(() => addNotes(adapter, notes)),
  );
  if (count === undefined) return false;
  const source = takeoffSources[plan.source];
  showToast(
    `Imported ${countText(count, "row")} from ${source}. They are listed under Quantities as imported numbers.`,
  );
  return true;
}

function addNotes(adapter: DrawingEngine, notes: readonly CsvNote[]): number {
  const store = adapter.annotationStore();
  if (!store) throw new Error("no drawing is open");
  const add = () => {
    let count = 0;
    for (let start = 0; start < notes.length; start += NOTES_AT_ONCE) {
      count += adapter.addCsvNotes58(notes.slice(start, start + NOTES_AT_ONCE)).length;
    }
    return count;
  };
  return store.transaction(add, { origin: "user", source: "takeoff-import" });
}

/** They stand after the markups that their page has already. */
function notesOf({ source, rows }: TakeoffPlan): CsvNote[] {
  const slots = new Map<number, number>();
  const nextSlot = (page: number) => {
    const slot = slots.get(page) ?? 0;
    slots.set(page, slot + 1);
    return slot;
  };
  for (const { page } of appStore.get().markups) nextSlot(page);
  return rows.map((row) => {
    const page = row.page ?? 1;
    const contents = takeoffNoteText(source, row);
    return { id: null, page, slot: nextSlot(page), subject: row.label, contents, status: "open" };
  });
}

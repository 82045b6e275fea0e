import { storeCustomValue } from "@app/markuplist/table-model/customColumns";
import { decodeCsv } from "@app/measure/csvText";
import { importMarkupCsvById, type MarkupCsvPlan, markupCsvMessage } from "@app/measure/markupCsvImport";
import { withMeasuredMembers } from "@app/model/measuring/rules/totals";
import type { Refusal } from "@app/model/refusal";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { callEngine, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";

const LABEL = "Importing the CSV";
const MAX_FILE_BYTES = 20 * 1024 * 1024;
/** What the adapter adds in one go. */
const NOTES_AT_ONCE = 5000;

/** Rows of a CSV that no markup answers to: whether they become notes is the user's choice. */
export interface CsvQuestion {
  readonly name: string;
  readonly text: string;
  readonly plan: MarkupCsvPlan;
  readonly drawing: Drawing | null;
}

/** Changes markups as an edited CSV of the list says. Asks first when it has rows that are not in the drawing. */
export async function importCsvFile(
  file: File,
  ask?: (question: CsvQuestion) => void,
  drawing = frontDrawing(),
): Promise<void> {
  if (file.size > MAX_FILE_BYTES) {
    showToast("That file is too large to be a markups CSV.", "error");
    return;
  }
  let text: string;
  try {
    text = decodeCsv(new Uint8Array(await file.arrayBuffer()));
    // A markup that isn't listed yet would be taken for a new one, and added once more.
    await engineFor(drawing).settleBackgroundWork("reading");
    assertInFront(drawing);
  } catch (error) {
    reportEngineFailure(LABEL, error);
    return;
  }
  const plan = planOf(text, false);
  if (!plan.ok) showToast(plan.reason, "error");
  else if (plan.newRows.length > 0 && ask) ask({ name: file.name, text, plan, drawing });
  else applyCsvImport(text, false);
}

/** All of it is one step of undo. When something fails, nothing has changed. */
export function applyCsvImport(text: string, addNew: boolean): void {
  const plan = planOf(text, addNew);
  if (!plan.ok) {
    showToast(plan.reason, "error");
    return;
  }
  const addedNotes = callEngine(LABEL, (adapter) => adapter.asOneHistoryStep(() => carryOut(adapter, plan)));
  if (addedNotes !== undefined) showToast(markupCsvMessage(plan, addNew, addedNotes));
}

function planOf(text: string, addNew: boolean): MarkupCsvPlan | Refusal {
  const { markups, doc } = appStore.get();
  const { columns } = currentColumnDefs();
  return importMarkupCsvById(withMeasuredMembers(markups), text, columns, { addNew, pageCount: doc.pages.length });
}

/** Gives how many notes were added. */
function carryOut(adapter: DrawingEngine, { added, patches, cells }: MarkupCsvPlan): number {
  const store = adapter.annotationStore();
  if (!store) throw new Error("no drawing is open");
  const change = () => {
    let notes = 0;
    for (let start = 0; start < added.length; start += NOTES_AT_ONCE) {
      notes += adapter.addCsvNotes58(added.slice(start, start + NOTES_AT_ONCE)).length;
    }
    for (const { id, patch } of patches) adapter.updateMarkups([id], patch);
    for (const { id, columnId, value } of cells) storeCustomValue(store, id, columnId, value);
    return notes;
  };
  return store.transaction(change, { origin: "user", source: "csv-import" });
}

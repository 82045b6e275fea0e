/*
 * Adds up the measurements by subject, writes them as report pages behind the drawing's own and
 * reopens the drawing with the result. A session that refuses copies ends it with false before any
 * work starts. The message comes last, so it appears only once reopening has succeeded.
 */
import { assertPagesUnlocked, bytesForEdit } from "@app/commands/pages/command-frame/drawingBytes";
import { op } from "@app/commands/pages/command-frame/op";
import { reopenWith } from "@app/commands/pages/command-frame/reopening";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { hiddenLeftOutText, recordsForExport } from "@app/drawings/exporting/hiddenMarkups";
import { measurementTotalsBySubject } from "@app/model/measuring/rules/totals";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { MAX_SUMMARY_ROWS } from "./summaryLayout";

/** Adds the measured totals as pages at the end of the drawing, which can be undone. */
export async function appendSummaryPages(): Promise<boolean> {
  if (sessionRefuses("saveCopy")) return false;
  const label = "Append summary";
  return op(label, async () => {
    const { records, left } = recordsForExport();
    const leftOut = left > 0 ? ` ${hiddenLeftOutText(left)}` : "";
    const totals = measurementTotalsBySubject(records);
    if (totals.length === 0) {
      showToast(`No measurements to add.${leftOut}`);
      // Ending early is no failure: the drawing isn't reopened, and the caller still gets true.
      return;
    }
    // Locks matter only when there is something to add, and are checked before any bytes are made.
    assertPagesUnlocked();
    const { summaryReportPages } = await import("./summaryPages");
    const { bytes, pages, map } = await summaryReportPages(await bytesForEdit(), totals, drawingBaseName());
    await reopenWith(label, bytes, map);
    const limit = totals.length > MAX_SUMMARY_ROWS ? ` (the first ${MAX_SUMMARY_ROWS} rows)` : "";
    showToast(`Summary added as ${countText(pages, "page")} at the end${limit}.${leftOut}`);
  });
}

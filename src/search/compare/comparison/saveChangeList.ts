/*
 * Saves the change list of the running comparison as a CSV or a PDF. Both kinds come from one
 * report object built from the comparison's state, but only the PDF also needs pages of the
 * drawings. For those, each side is read to bytes, the open drawing with its present markups, and
 * a listed sheet takes its page from either side. Failures give way in steps: a failed copy falls
 * back to the bytes as read, an unreadable side to null, and unreadable sheets to a report without
 * them.
 */
import { keepCsv, keepFile, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { countHiddenMarkups } from "@app/drawings/exporting/hiddenMarkups";
import { copyOfOpenPdf, hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import { readFileBytes } from "@app/state/app-store/fileReading";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import { frontDrawing } from "@app/state/drawing/front";
import { currentAdapter, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { buildReportPdf } from "../report/buildReport";
import { type ChangeReport, changedSheets, changesCsv, reportFileName } from "../report/changeLines";
import type { ReportSheet, ReportSide } from "../report/changeReportPdf";
import { shortDate } from "../report/parsePdfDate";
import { drawingChangeAsSeen } from "./changeList";
import type { ComparedSide } from "./comparedSide";
import type { Comparison, SideName } from "./comparison";
import { runningComparison } from "./runningComparison";

/** A larger drawing comes into the report as it was last saved. */
const MAX_COPIED_BYTES = 134_217_728;

/** Saves the list of changes. A failure is shown. */
export async function saveChangeList(kind: "csv" | "pdf"): Promise<void> {
  const comparison = runningComparison();
  const state = comparison?.state;
  if (!comparison || !state) return;
  const { oldName, newName, changes, heldChanges, outsideChanges, failedSheets, sheetInfo } = state;
  const { sides } = comparison.parts;
  const { backend } = sides.new;
  // One refusing side is enough. A side without a drawing has no session to ask and so can't
  // refuse.
  const isForbidden = () =>
    [sides.old, sides.new].some(({ drawing }) => drawing && sessionRefuses("saveCopy", drawing));
  if (kind === "pdf" && isForbidden()) return; // it shows whole sheets of both
  // Sheet numbers count from 1 while sheetInfo counts from 0: failed sheet 3 takes sheetInfo[2]. A
  // failed sheet without info drops out of the list.
  const report: ChangeReport = {
    ...{ oldName, newName, madeOn: shortDate(new Date()) },
    changes: changes.map((change) => drawingChangeAsSeen(change, (page) => backend.geometry(page))),
    ...{ held: heldChanges, outside: outsideChanges },
    failed: failedSheets.flatMap((sheet) => sheetInfo[sheet - 1] ?? []),
    sheetLabels: new Map(comparison.sheets.map(({ sheet, label }) => [sheet, label])),
  };
  const fileName = reportFileName(oldName, newName, kind);
  // Fetched before the first await, so another drawing that comes to the front meanwhile doesn't
  // replace the one passed on.
  const drawing = frontDrawing();
  try {
    if (kind === "csv") {
      await keepCsv(changesCsv(report), fileName, drawing);
      return;
    }
    // Caught here and not by the outer catch: the list itself needs no page, so the PDF is still
    // built, with an empty array of sheets.
    const sheets = await reportSheets(comparison, report).catch((error) => {
      console.error("The sheets of the report could not be read:", error);
      showToast("The report has no sheet pages: the drawings could not be read.", "error");
      return [];
    });
    const bytes = await buildReportPdf({ report, sheets });
    // It holds whole sheets: where one of the drawings needs a password, the report needs it, too.
    const lock = sides.new.lock ?? sides.old.lock;
    // When both sides have a lock, the new side's is used. Locking comes last, on the finished
    // bytes.
    await keepFile(lock ? await currentAdapter().lockBytes(bytes, lock) : bytes, fileName, PDF_TYPE, drawing);
  } catch (error) {
    reportEngineFailure("Saving the report", error);
  }
}

async function reportSheets(comparison: Comparison, report: ChangeReport): Promise<ReportSheet[]> {
  const { sides, markedOnly } = comparison.parts;
  const files = { old: await sourceOf(sides.old), new: await sourceOf(sides.new) };
  return changedSheets([...report.changes, ...report.held, ...report.outside], report.sheetLabels).map(
    ({ sheet, number, name }) => {
      // The sheet number counts from 1 here, too. Without a pair, both sides of the sheet become
      // null.
      const pair = comparison.sheets[sheet - 1]?.pair;
      const sideOf = (side: SideName): ReportSide | null => {
        // The page is compared with null because a page numbered 0 is falsy but still a page.
        const [page, file] = [pair?.[side] ?? null, files[side]];
        if (page === null || !file) return null;
        const { name: fileName, current } = sides[side];
        // With markedOnly, the open drawing's side is flagged noMarkups, and unsaved then stays
        // false even for a page in unsavedPages.
        const noMarkups = markedOnly && current;
        return {
          ...{ bytes: file.bytes, page, name: fileName },
          ...{ unsaved: !noMarkups && file.unsavedPages.includes(page), noMarkups },
        };
      };
      return { number, name, old: sideOf("old"), new: sideOf("new") };
    },
  );
}

interface SourceFile {
  readonly bytes: Uint8Array;
  /** Pages with markups that the saved file lacks. */
  readonly unsavedPages: readonly number[];
}

/** Null for a file that can't be read. */
async function sourceOf({ content, current, name }: ComparedSide): Promise<SourceFile | null> {
  try {
    // The await matters: without it a rejection would pass by this catch and cost the report both
    // sides.
    if (current) return await openDrawingAsShown();
    return { bytes: content instanceof Uint8Array ? content : await readFileBytes(content), unsavedPages: [] };
  } catch (error) {
    console.error(`${name} could not be read for the report:`, error);
    return null;
  }
}

/** With the markups as they are now. */
async function openDrawingAsShown(): Promise<SourceFile | null> {
  const drawing = frontDrawing();
  const bytes = await engineFor(drawing).readDocumentBytes();
  if (!drawing || !bytes) return null;
  // A copy is needed only if something differs from the opened file: a change, a hidden markup or
  // a hidden layer.
  const isAsOpened = drawing.changes === 0 && countHiddenMarkups() === 0 && hiddenPdfLayers().size === 0;
  if (isAsOpened || bytes.length >= MAX_COPIED_BYTES) return { bytes, unsavedPages: [] };
  try {
    const copy = (await copyOfOpenPdf({ drawing })).bytes;
    const { markupDifferences } = await import("../report/markupDifferences");
    // Hidden markups or layers alone lead to a copy, but pages are compared only when the drawing
    // counts as unsaved.
    const unsavedPages = isUnsaved(drawing) ? await markupDifferences(drawing.disk?.plain ?? bytes, copy) : [];
    return { bytes: copy, unsavedPages };
  } catch (error) {
    console.warn("The report shows the drawing as it was opened:", error);
    return { bytes, unsavedPages: [] };
  }
}

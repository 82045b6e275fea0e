/*
 * Turns a discipline plan into files: one PDF per group, a CSV list of the sheets and, if wanted,
 * that list as a PDF page. The checks come first and end in a refusal before anything is built.
 * The parts are then cut from a copy of the drawing and written out together, and the drawing
 * itself is touched last, when the index page is to go into it. Errors thrown on the way become
 * refusals, so callers have one kind of failure to handle.
 */
import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { insertSheetIndex } from "@app/commands/pages/cropLabelsSelection";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { copyOfOpenPdf, partNoteText } from "@app/drawings/exporting/pdfCopies";
import { disciplineFileNames } from "@app/model/drawing-set/sheet-index/disciplineFileNames";
import { groupByDiscipline, type Sheet } from "@app/model/drawing-set/sheet-index/disciplines";
import { sheetIndexCsv, sheetIndexRows } from "@app/model/drawing-set/sheet-index/sheetIndex";
import { sheetIndexInFront, sheetIndexPdf } from "@app/model/drawing-set/sheet-index/sheetIndexPdf";
import { type Refusal, refuse } from "@app/model/refusal";
import type { DisciplinePrefix } from "@app/model/sheets/sheetNumbers";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { writeFilesOut } from "../split/filesOut";
import { finishedPart } from "../split/splitCopies";

/** How the sheets of a drawing become files. */
export interface DisciplinePlan {
  /**
   * Grouping takes sheets, rows and moves together, so they must come from the same reading of the
   * same pages.
   */
  readonly sheets: readonly Sheet[];
  readonly rows: readonly DisciplinePrefix[];
  /** The groups that the person has put single pages in. */
  readonly moves: ReadonlyMap<PageNumber, string>;
  /** The file names that the person has typed, by group. */
  readonly renames: ReadonlyMap<string, string>;
  /** Whether the list of sheets is saved as a page, too. */
  readonly indexPage: boolean;
  /**
   * Separate from indexPage: this one changes the open drawing, the other adds a file.
   */
  readonly insertInSet: boolean;
}

export interface SavedDisciplines {
  readonly ok: true;
  readonly files: number;
  readonly where: string;
  /** Links that lead to another of the files now, and links to pages that none of them has. */
  readonly links: { readonly remote: number; readonly dropped: number };
}

/** Saves one file for each discipline, with a list of all sheets. The drawing itself stays as it is, but for the index. */
export async function saveSplitByDiscipline(
  plan: DisciplinePlan,
  allowSigned: boolean,
  signal?: AbortSignal,
): Promise<SavedDisciplines | Refusal> {
  const drawing = frontDrawing();
  if (!drawing) return refuse("Open a drawing first.");
  if (!sessionAllows("saveCopy", drawing)) return refuse("A copy cannot be saved in this session.");
  // With allowSigned the question isn't asked at all, as the caller already has the person's
  // consent.
  if (!allowSigned && (await openDocumentIsSigned())) return refuse("This drawing is signed.");
  // Grouped again from the plan with the same function as in the panel, so the files match what
  // was shown there.
  const groups = groupByDiscipline(plan.sheets, plan.rows, plan.moves);
  if (groups.length === 0) return refuse("There are no sheets to split.");
  try {
    const base = drawingBaseName(drawing.name);
    const { bytes, left } = await copyOfOpenPdf({ drawing });
    const { splitPdf } = await import("@quorvel/editing/pages/files/splitFiles");
    // Lines up with the groups by index. The ending is cut off below because splitPdf is given
    // bare names, and the pages are turned into indices from 0, so page 1 becomes 0.
    const names = disciplineFileNames(base, groups, plan.renames);
    const parts = await splitPdf(
      bytes,
      {
        kind: "groups",
        groups: groups.map(({ pages }, index) => ({
          name: names[index].replace(/\.pdf$/, ""),
          pages: pages.map((page) => page - 1),
        })),
        remoteLinks: true,
      },
      base,
      { signal, finish: (part) => finishedPart(part, drawing) },
    );
    const files = parts.map((part) => ({ name: part.name, bytes: part.bytes }));
    // The index uses the names that the finished parts really have, not those that were asked for.
    // Their order has to stay that of the groups, as both are passed on side by side.
    const partNames = parts.map(({ name }) => name);
    const rows = sheetIndexRows(plan.sheets, groups, partNames);
    // The byte order mark at the start lets spreadsheet programs recognise the text as UTF-8;
    // without it, letters with accents may come out wrong.
    files.push({ name: "Sheet index.csv", bytes: new TextEncoder().encode(`\uFEFF${sheetIndexCsv(rows)}`) });
    if (plan.indexPage) {
      const index = await sheetIndexPdf(rows, base);
      files.push({ name: "Sheet index.pdf", bytes: await engineFor(drawing).lockBytes(index) });
    }
    // Built before the files are written but inserted after them. If the writing is refused or
    // given up, the function returns first and the drawing keeps its pages.
    const inFront = plan.insertInSet ? await sheetIndexInFront(rows, base) : null;
    const saved = await writeFilesOut(drawing, files, `${base} (by discipline)`);
    if (!saved.ok) return saved;
    const note = partNoteText(left);
    if (note) showToast(note);
    if (inFront) await insertSheetIndex(inFront, drawing);
    // A part may come without link counts and then adds 0. Parts with 2, none and 3 remote links
    // give 5.
    const sum = (key: "remote" | "dropped") => parts.reduce((total, { links }) => total + (links?.[key] ?? 0), 0);
    return {
      ok: true,
      files: files.length,
      where: saved.where,
      links: { remote: sum("remote"), dropped: sum("dropped") },
    };
  } catch (error) {
    return refuse((error as Error | null)?.message || "The drawing could not be split.");
  }
}

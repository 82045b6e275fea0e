import type { ColumnKind } from "@app/model/custom-columns/columnTypes";
import { columnCellText } from "@app/model/custom-columns/formula/cellText";
import type { MarkupRow } from "@app/model/markupRow";
import { markupListCsv, ownHeading, quantityTotalsCsv } from "@app/model/measuring/csvExport";
import {
  type MeasurementTotalRow,
  measurementTotalsBySubject,
  withMeasuredMembers,
} from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { revisionOfName } from "@app/state/app-store/drawingNames";
import { hasPageLabels } from "@app/state/app-store/pageLabels";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { currentColumnDefs } from "@app/state/panel-stores/columnDefs";
import { MARKUP_TYPE_NAMES } from "@quorvel/annotations/model/markupRecord";
import { drawingBaseName, keepCsv, keepFile, PDF_TYPE } from "./downloads";
import { hiddenLeftOutText, recordsOnceRead } from "./hiddenMarkups";

/** Filled by the spaces, which stand above this module. */
export const summaryHooks: {
  /** One row for each quantity of a space, in the scale of its page. */
  spaceTotals?: (markups: readonly MarkupRow[]) => Promise<readonly MeasurementTotalRow[]>;
  /** What lies in each zone, as CSV; empty without zones. */
  zonesCsv?: (markups: readonly MarkupRow[]) => Promise<string>;
  /** How many of the markups the lists don't show, as a filter leaves them out. */
  filteredOut?: (markups: readonly MarkupRow[]) => number;
} = {};

/** What people may not expect of a file with these markups: it also has those that a filter hides, but no hidden ones. */
export function contentsText(written: readonly MarkupRow[], left: number): string {
  const filtered = summaryHooks.filteredOut?.(written) ?? 0;
  const others = filtered === 1 ? "the one" : `the ${filtered}`;
  const unfiltered = filtered > 0 ? ` It has all ${written.length} markups, also ${others} that a filter hides.` : "";
  return `${unfiltered}${left > 0 ? ` ${hiddenLeftOutText(left)}` : ""}`;
}

/** The measured quantities by subject, then the spaces, then the zones. */
export function downloadMeasurementSummary(): Promise<void> {
  return saveMeasurementSummary().catch((error) => reportEngineFailure("Exporting the measurement summary", error));
}

async function saveMeasurementSummary(): Promise<void> {
  const drawing = frontDrawing();
  const name = drawingBaseName();
  const { records, left } = await recordsOnceRead();
  const missing: string[] = [];
  const readOr = async <Rows>(what: string, none: Rows, read?: (markups: readonly MarkupRow[]) => Promise<Rows>) => {
    try {
      return (await read?.(records)) ?? none;
    } catch (error) {
      console.error(`The ${what} could not be read:`, error);
      missing.push(what);
      return none;
    }
  };
  const spaces = await readOr<readonly MeasurementTotalRow[]>("spaces", [], summaryHooks.spaceTotals);
  const zones = await readOr("zones", "", summaryHooks.zonesCsv);
  const totals = quantityTotalsCsv([...measurementTotalsBySubject(records), ...spaces]);
  const csv = zones ? `${totals}\r\n${zones}` : totals;
  if (!(await keepCsv(csv, `${name} measurement summary.csv`, drawing))) return;
  const leftOut = contentsText(withMeasuredMembers(records), left);
  if (missing.length > 0) {
    showToast(
      `Measurement summary saved as CSV without the ${missing.join(" and ")}, which failed.${leftOut}`,
      "error",
    );
  } else if (leftOut) showToast(`Measurement summary saved as CSV.${leftOut}`);
}

export function downloadMarkupsCsv(): Promise<void> {
  return saveMarkupsCsv().catch((error) => reportEngineFailure("Exporting markups", error));
}

async function saveMarkupsCsv(): Promise<void> {
  const drawing = frontDrawing();
  const { records, left } = await recordsOnceRead();
  const rows = withMeasuredMembers(records);
  const { columns, constants } = currentColumnDefs();
  const { doc } = appStore.get();
  const labels = doc.pages.map(({ label }, index) => (hasPageLabels(doc) ? label : String(index + 1)));
  const csv = markupListCsv(rows, columns, constants, labels, revisionOfName(doc.name) ?? "");
  const isKept = await keepCsv(csv, `${drawingBaseName()} markups.csv`, drawing);
  const contents = contentsText(rows, left);
  if (isKept && contents) showToast(`Markups saved as CSV.${contents}`);
}

/** What stands in cells that nobody has filled in. */
const SAYS_NOTHING: { readonly [kind in ColumnKind]?: string } = { checkmark: "No", formula: "0" };

/** Markups as reports list them, which have no columns of people's own: what was filled in there follows the comment. */
export function reportRows(rows: readonly MarkupRow[]): MarkupRow[] {
  const { columns, constants } = currentColumnDefs();
  const headings = columns.map((column) => ownHeading(column, withMeasuredMembers(rows)));
  const filledIn = (row: MarkupRow) =>
    columns.flatMap((column, place) => {
      // Days as in the report's own dates: whoever reads it elsewhere may take 08/01 for August.
      const text = row.columns || row.measurement ? columnCellText(row, column, columns, { constants, csv: true }) : "";
      return SAYS_NOTHING[column.type] === text || !text ? [] : `${headings[place]}: ${text}`;
    });
  return rows.map(withGroupTexts).map((row) => {
    const texts = withMeasuredMembers([row]).flatMap(filledIn);
    return texts.length > 0 ? { ...row, contents: [row.contents, ...texts].filter(Boolean).join("; ") } : row;
  });
}

/** A group has one row: the number in a tag, or a text beside what it is about, is part of what that says. */
function withGroupTexts(row: MarkupRow): MarkupRow {
  const texts = new Set([row.contents, ...(row.props?.members ?? []).map(({ contents }) => contents)]);
  return texts.size > 1 ? { ...row, contents: [...texts].filter(Boolean).join("; ") } : row;
}

/** The markups summary has no columns for names and measured values either: they stand before the comment. */
export function summaryRows(rows: readonly MarkupRow[]): MarkupRow[] {
  return reportRows(rows).map((row) => {
    const { subject, kind, measurement, contents } = row;
    const name = subject === MARKUP_TYPE_NAMES[kind] ? "" : subject;
    return { ...row, contents: [name, measurement?.display, contents].filter(Boolean).join("; ") };
  });
}

/** A report that lists the markups. */
export async function downloadMarkupsSummary(): Promise<void> {
  const drawing = frontDrawing();
  try {
    const { records, left } = await recordsOnceRead();
    const name = drawingBaseName();
    const { buildSummaryPdf } = await import("@quorvel/convert/summary/markupsSummary");
    const bytes = await engineFor(drawing).lockBytes(await buildSummaryPdf(summaryRows(records), name));
    if (!(await keepFile(bytes, `${name} markups summary.pdf`, PDF_TYPE, drawing))) return;
    showToast(`Markups summary saved as a PDF.${contentsText(records, left)}`);
  } catch (error) {
    reportEngineFailure("Making the markups summary", error);
  }
}

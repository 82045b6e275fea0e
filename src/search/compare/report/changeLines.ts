/*
 * Turns the changes between two drawings into words, once as lines of a report and once as a CSV
 * table. Both group the changes by sheet through `changedSheets` and name them through
 * `titleOfChange`, so they agree on numbers, names and wording. Changes that were held back or lie
 * outside the shared area are kept apart from the listed ones throughout, and sheets that failed
 * are named without any change. Nothing here keeps state or alters the report it is given.
 */
import { countText } from "@app/model/wording";
import type { CompareChange, ComparedSheet } from "@app/state/viewer-store/compareState";
import { type CsvColumn, csvTable } from "@quorvel/annotations/measuring/takeoff/csv";
import { groupBy } from "@quorvel/core/groupBy";

/** What a report says of two drawings. */
export interface ChangeReport {
  readonly oldName: string;
  readonly newName: string;
  /** As people write it. */
  readonly madeOn: string;
  readonly changes: readonly CompareChange[];
  /** Texts of lined-up sheets that are other drawings. */
  readonly held: readonly CompareChange[];
  /** Texts beyond the area that lined-up sheets share. */
  readonly outside: readonly CompareChange[];
  /**
   * By the number that `changedSheets` groups by. Used only for a sheet none of whose changes has
   * a label.
   */
  readonly sheetLabels?: ReadonlyMap<number, string>;
  /** Sheets that could not be compared. */
  readonly failed?: readonly Pick<ComparedSheet, "number" | "label">[];
}

export interface ReportLine {
  readonly kind: "title" | "meta" | "blank" | "head" | "item" | "detail";
  readonly text: string;
}

/**
 * In UTF-16 units, with the ellipsis included.
 */
const MAX_QUOTED = 48;
const MAX_NAME = 60;

export function titleOfChange({ kind, before, after, newPage, removed = 0, added = 0 }: CompareChange): string {
  switch (kind) {
    case "inserted":
      return `Added "${quoted(after)}"`;
    case "deleted":
      return `Removed "${quoted(before)}"`;
    case "replaced":
      return `"${quoted(before)}" to "${quoted(after)}"`;
    case "sheet":
      // A sheet without a page in the revision is one that was taken out.
      return newPage === null ? "Sheet removed" : "New sheet";
    case "drawing":
      if (removed > 0 && added > 0) return "Line work changed";
      return added > 0 ? "Line work added" : "Line work removed";
  }
}

function quoted(text: string): string {
  // A text of 48 stays whole; one of 49 is cut to 47 and gets the ellipsis, which makes 48 again.
  return text.length > MAX_QUOTED ? `${text.slice(0, MAX_QUOTED - 1)}…` : text;
}

/**
 * Gives the texts in full, since the title may have shortened them.
 */
function detailsOfChange({ kind, before, after, area, removed, added }: CompareChange): string[] {
  const details: string[] = [];
  if (kind === "replaced" || kind === "deleted") details.push(`Before: ${before}`);
  if (kind === "replaced" || kind === "inserted") details.push(`After: ${after}`);
  // Only line work has a place and pixel counts to tell. Without an area the counts are left out
  // too.
  if (kind !== "drawing" || !area) return details;
  const [x1, y1, x2, y2] = [area.x1, area.y1, area.x2, area.y2].map(oneDecimal);
  details.push(`Where: ${x1} to ${x2} across, ${y1} to ${y2} up (PDF units on the revised sheet)`);
  // One known count is enough; the other is then written as 0.
  if (removed !== undefined || added !== undefined) {
    details.push(`Pixels: ${removed ?? 0} removed, ${added ?? 0} added`);
  }
  return details;
}

function oneDecimal(value: number): number {
  // Halves go up, also below zero: 12.25 becomes 12.3 and -12.25 becomes -12.2.
  return Math.round(value * 10) / 10;
}

export interface ChangedSheet {
  /** Its place among the compared pairs. */
  readonly sheet: number;
  /** By which people know it: its page in the revision, or in the original where it was removed. */
  readonly number: number;
  readonly name: string;
  readonly changes: readonly CompareChange[];
}

/** In the order of the sheets. */
export function changedSheets(
  changes: readonly CompareChange[],
  labels?: ReadonlyMap<number, string>,
): readonly ChangedSheet[] {
  // A change with sheet 0 is grouped by its page in the revision, then by that in the original.
  // One with none of these goes under 0 and so comes first.
  return [...groupBy(changes, ({ sheet, newPage, oldPage }) => sheet || newPage || oldPage || 0)]
    .sort(([a], [b]) => a - b)
    .map(([sheet, own]) => {
      // The first label that isn't empty wins, then the one from `labels`. The name may stay
      // empty, and `sheetHeading` then gives the number alone.
      const name = own.find(({ label }) => label !== "")?.label ?? labels?.get(sheet) ?? "";
      // The first change speaks for the group. For a removed sheet at place 5 with no new page and
      // old page 7, the number is 7, while sorting still goes by 5.
      return { sheet, number: own[0].newPage || own[0].oldPage || sheet, name, changes: own };
    });
}

export function sheetHeading({ number, name }: Pick<ChangedSheet, "number" | "name">): string {
  return name ? `Sheet ${number} - ${name}` : `Sheet ${number}`;
}

export function reportLines(report: ChangeReport): ReportLine[] {
  const { oldName, newName, madeOn, changes, held, outside, sheetLabels, failed = [] } = report;
  const meta = [`Original: ${oldName}`, `Revised: ${newName}`, `Made on: ${madeOn}`, summaryOf(report)];
  for (const { number, label } of failed) meta.push(`Could not be compared: ${sheetHeading({ number, name: label })}`);
  const left = "not in the list above";
  if (held.length > 0) {
    const texts = countText(held.length, "text change");
    meta.push(`Held back, ${left}: ${texts} on lined-up sheets of different drawings`);
  }
  if (outside.length > 0) {
    meta.push(`Outside the area both sheets share, ${left}: ${countText(outside.length, "text change")}`);
  }
  // An empty list yields no lines at all, not even a heading. `before` goes in front of each
  // sheet's heading, so that a group can be recognised without a title of its own.
  const listed = (list: readonly CompareChange[], before: string) =>
    changedSheets(list, sheetLabels).flatMap((sheet): ReportLine[] => [
      { kind: "blank", text: "" },
      { kind: "head", text: `${before}${sheetHeading(sheet)} (${sheet.changes.length})` },
      ...sheet.changes.flatMap((change): ReportLine[] => [
        { kind: "item", text: titleOfChange(change) },
        ...detailsOfChange(change).map((text): ReportLine => ({ kind: "detail", text })),
      ]),
    ]);
  return [
    { kind: "title", text: "Drawing comparison report" },
    ...meta.map((text): ReportLine => ({ kind: "meta", text })),
    ...listed(changes, ""),
    ...listed(held, "Held back, different drawings: "),
    ...listed(outside, "Outside the area both sheets share: "),
  ];
}

function summaryOf({ changes, held, outside }: ChangeReport): string {
  const left = held.length + outside.length;
  // "No differences" may be said only when nothing was held back or left outside either.
  if (changes.length === 0) {
    return left === 0
      ? "No differences found."
      : `No changes in the list; ${countText(left, "text change")} held back.`;
  }
  const drawn = changes.filter(({ kind }) => kind === "drawing").length;
  // Added and removed sheets count in the total but in neither part: 3 texts, 1 piece of line work
  // and 1 sheet give a total of 5 with 3 and 1.
  const texts = changes.filter(({ kind }) => kind !== "drawing" && kind !== "sheet").length;
  return `${countText(changes.length, "change")}: ${texts} text, ${drawn} line work`;
}

interface CsvRow extends CompareChange {
  readonly status: string;
  readonly number: number;
  readonly name: string;
}

/**
 * Both the text in the status column and the mark by which the "Change" column knows a failed
 * sheet, so no other status may read the same.
 */
const FAILED = "Could not be compared";
/**
 * Fills the fields of a row for a sheet that has no change to show. Its kind and missing page
 * would read as "Sheet removed", which is why the "Change" column is left empty for such rows.
 */
const NOTHING_LISTED: CompareChange = {
  ...{ id: "", sheet: 0, label: "", before: "", after: "" },
  ...{ kind: "sheet", oldPage: null, newPage: null, area: null },
};

/**
 * The order here is the order of the columns. A pixel count of 0 is written as 0, and only a
 * missing one leaves the cell empty.
 */
const CSV_COLUMNS: readonly CsvColumn<CsvRow>[] = [
  ["Sheet", ({ number }) => number],
  ["Sheet name", ({ name }) => name],
  ["Kind", ({ kind }) => kind],
  ["Change", (row) => (row.status === FAILED ? "" : titleOfChange(row))],
  ["Before", ({ before }) => before],
  ["After", ({ after }) => after],
  ["Status", ({ status }) => status],
  [
    "Area",
    ({ kind, area }) =>
      kind === "drawing" && area ? [area.x1, area.y1, area.x2, area.y2].map(oneDecimal).join(" ") : "",
  ],
  ["Pixels removed", ({ removed }) => removed ?? ""],
  ["Pixels added", ({ added }) => added ?? ""],
];

export function changesCsv({ changes, held, outside, sheetLabels, failed = [] }: ChangeReport): string {
  // The sheet's number and name are written into each of its rows, so a row still makes sense
  // after sorting or filtering.
  const rowsOf = (list: readonly CompareChange[], status: string): CsvRow[] =>
    changedSheets(list, sheetLabels).flatMap(({ number, name, changes: own }) =>
      own.map((change) => ({ ...change, number, name, status })),
    );
  return csvTable(CSV_COLUMNS, [
    ...rowsOf(changes, "Listed"),
    ...rowsOf(held, "Held back (different drawings)"),
    ...rowsOf(outside, "Outside the shared area"),
    ...failed.map(({ number, label }) => ({ ...NOTHING_LISTED, number, label, name: label, status: FAILED })),
  ]);
}

export function reportFileName(oldName: string, newName: string, extension: "csv" | "pdf"): string {
  // The ending goes first, in capitals or not, as a cut could otherwise leave part of it. Each run
  // of other characters becomes one underscore, so "a/b: c" turns into "a_b_ c". Letters and
  // digits of any script stay. Each name is cut on its own, so a long one can't push out the
  // other.
  const [before, after] = [oldName, newName].map((name) =>
    name
      .replace(/\.pdf$/i, "")
      .replace(/[^\p{L}\p{N}_ .()-]+/gu, "_")
      .slice(0, MAX_NAME),
  );
  return `Changes ${before} to ${after}.${extension}`;
}

/*
 * Turns markups and their totals into CSV text. Both lists are built alike: an array of pairs, a
 * heading and a function that gets the cell from a row, goes with the rows to `csvTable`. Columns
 * for what only some rows have are added after a look at all rows, and widths, depths and volumes
 * are brought to one unit per column, because the unit stands in the heading. The markup list ends
 * with a column of checksums, by which an edited list can be compared with what was written.
 */
import { type CsvColumn, csvCell, csvTable, trimmedText } from "@quorvel/annotations/measuring/takeoff/csv";
import { MARKUP_TYPE_NAMES, statusText } from "@quorvel/annotations/model/markupRecord";
import { crc32 } from "@quorvel/core/zip/crc32";
import { type AreaUnit, convertLength, unitLabel } from "@quorvel/measure/units/units";
import type { CustomColumn, FormulaConstant } from "../custom-columns/columnTypes";
import { columnCellText } from "../custom-columns/formula/cellText";
import { unitApart } from "../custom-columns/formula/formulaSources";
import type { MarkupMeasurement, MarkupRow } from "../markupRow";
import { twoPlaces } from "./quantity-units/quantityTexts";
import { convertVolume, type Thickness, type VolumeUnit, volumeUnitOf } from "./quantity-units/volumes";
import type { MeasurementTotalRow, TotalPart } from "./rules/totals";

/**
 * `ListColumn` takes its type from this list, so a column under a heading that is missing here
 * doesn't compile. That holds for composed headings too, which is why width, depth and volume
 * stand here once for each unit. The order of the columns in the file is decided in
 * `markupListCsv`, not here.
 */
const headings = [
  "Id",
  "Type",
  "Subject",
  "Page",
  "Sheet",
  "Revision",
  "Author",
  "Date",
  "Status",
  "Layer",
  "Colour",
  "Measured value",
  "Unit",
  "Measured label",
  "Scale",
  "Comment",
  "Replies",
  "Group texts",
  "Level run",
  "Net rise",
  "Rise per segment",
  "Width (m)",
  "Width (ft)",
  "Depth (m)",
  "Depth (ft)",
  "Volume (cu m)",
  "Volume (cu ft)",
  "Volume (cu yd)",
  "Length each",
  "Length total",
  "Length unit",
  "Area each",
  "Area total",
  "Area unit",
  "Radius",
  "Sweep (deg)",
  "Import check",
] as const;

/** Those that are compared with the markups when an edited list is read back. */
const COMPARED = [
  ...(["Subject", "Comment", "Status"] as const),
  ...(["Layer", "Colour", "Author", "Group texts", "Measured value"] as const),
] as const satisfies readonly (typeof headings)[number][];
export type ComparedHeading = (typeof COMPARED)[number];

/** Every heading that the markup list writes of itself. A custom column of such a name is written, but never read back. */
export const MARKUP_CSV_HEADINGS: ReadonlySet<string> = new Set(headings);

type ListedMarkup = Pick<
  MarkupRow,
  | "id"
  | "kind"
  | "subject"
  | "page"
  | "author"
  | "created"
  | "status"
  | "customStatus"
  | "layer"
  | "color"
  | "contents"
  | "columns"
  | "props"
  | "measuredMembers"
> & {
  readonly replies: readonly { readonly author: string; readonly text: string }[];
  /**
   * Null and undefined both mean that nothing is measured; the columns then give empty cells.
   */
  readonly measurement?: Omit<MarkupMeasurement, "kind"> | null;
};

/**
 * Numbers stay numbers until the table is written: a net rise of -1 goes out bare, while the text
 * "-0.5; -0.5" gets an apostrophe.
 */
type Cell = number | string;
/** Its heading must stand in the list above. */
type ListColumn = readonly [heading: (typeof headings)[number], cell: (row: ListedMarkup) => Cell];

/** `sheetLabels` begins with page 1's. */
export function markupListCsv(
  rows: readonly ListedMarkup[],
  customColumns: readonly CustomColumn[],
  constants: readonly FormulaConstant[],
  sheetLabels: readonly string[],
  revision: string,
): string {
  // The order here is the order in the file. Parts that don't apply are spread as empty arrays and
  // leave no empty column behind.
  const listColumns: ListColumn[] = [
    ["Id", ({ id }) => id],
    ["Type", ({ kind }) => MARKUP_TYPE_NAMES[kind]],
    ["Subject", ({ subject }) => subject],
    ["Page", ({ page }) => page],
    ...sheetColumns(sheetLabels),
    ...revisionColumns(revision.trim()),
    ["Author", ({ author }) => author],
    ["Date", ({ created }) => created],
    ["Status", statusText],
    ["Layer", ({ layer }) => layer],
    ["Colour", ({ color }) => color],
    ["Measured value", ({ measurement }) => measurement?.value ?? ""],
    ["Unit", ({ measurement }) => measurement?.unit ?? ""],
    ["Measured label", ({ measurement }) => measurement?.display ?? ""],
    ["Scale", ({ measurement }) => measurement?.scale ?? ""],
    ["Comment", ({ contents }) => contents],
    ["Replies", ({ replies }) => replies.map(({ author, text }) => `${author}: ${text}`).join(" | ")],
    ...(rows.some(groupTextsOf) ? [["Group texts", groupTextsOf] as const] : []),
    ...detailColumns(rows),
  ];
  const ownColumns = customColumns.map((column): CsvColumn<ListedMarkup> => {
    return [ownHeading(column, rows), (row) => columnCellText(row, column, customColumns, { constants, csv: true })];
  });
  // Formulas are left out, as their cells are worked out and not typed. `place` fits both arrays
  // because `ownColumns` has exactly one entry for each custom column, in the same order.
  const compared: readonly CsvColumn<ListedMarkup>[] = [
    ...listColumns.filter(([heading]) => COMPARED.some((other) => other === heading)),
    ...ownColumns.filter((_, place) => customColumns[place]!.type !== "formula"),
  ];
  // One mark for each compared column, without anything between them: a list with no group texts
  // and no custom columns has seven, which makes 56 letters.
  const check: ListColumn = [
    "Import check",
    (row) => compared.map(([heading, cell]) => cellMark(heading, cell(row))).join(""),
  ];
  return csvTable([...listColumns, ...ownColumns, check], rows);
}

/** A formula that counts in another unit than its rows are told in says so. */
export function ownHeading(column: CustomColumn, rows: Parameters<typeof unitApart>[1]): string {
  // With "ft" as the unit apart, "Cost" becomes "Cost ({Measured} in ft)"; without one the name
  // stands alone.
  const unit = unitApart(column, rows);
  return unit ? `${column.name} ({Measured} in ${unit})` : column.name;
}

/**
 * A CRC-32 has 32 bits, which are eight hexadecimal digits.
 */
const MARK_LENGTH = 8;

/**
 * Tells what stood in a cell when the list was written. Whoever reads the list back knows by it what somebody typed there
 * since, and what was changed in the drawing meanwhile. Letters only: spreadsheets leave them as they are.
 */
export function cellMark(heading: string, cell: Cell): string {
  // A number is marked as the file shows it, 1.234568 for 1.23456789, since the digits cut off
  // can't be found again in the list. A text is marked as it is, before any apostrophe or quotes
  // are added.
  const text = typeof cell === "number" ? csvCell(cell) : cell;
  // The heading goes into the sum, so that the same word under Subject and under Comment is marked
  // differently.
  const sum = crc32(new TextEncoder().encode(`${trimmedText(heading)}\n${trimmedText(text)}`));
  // The digits 0 to 9 become g to p, while a to f stay. A sum of 0x1a is padded to "0000001a" and
  // ends as "ggggggha". The padding matters: `cellMarksIn` cuts by length alone.
  return sum
    .toString(16)
    .padStart(MARK_LENGTH, "0")
    .replace(/\d/g, (digit) => "ghijklmnop"[Number(digit)]!);
}

/** The marks in a cell of the last column. */
export function cellMarksIn(check: string): ReadonlySet<string> {
  // Cuts the joined marks every eight letters from the start of each unbroken run. A cell without
  // marks gives an empty set, as `match` then answers null.
  return new Set(check.match(new RegExp(`[a-p]{${MARK_LENGTH}}`, "g")));
}

/** What the others of its group say, as the text in a numbered tag does: only those that are measured have rows of their own. */
export function groupTextsOf({ props, measuredMembers }: Pick<MarkupRow, "props" | "measuredMembers">): string {
  // A markup without measured members gives an empty set here, and then every text that isn't
  // blank is told. The result is "" where nothing is left, which `markupListCsv` takes as a no
  // when it decides on the column.
  const listed = new Set(measuredMembers?.map(({ id }) => id));
  const members = props?.members?.filter(({ id, contents }) => contents.trim() && !listed.has(id)) ?? [];
  return members.map(({ contents }) => contents).join(LIST_SEPARATOR);
}

/** Only where the sheets are named otherwise than by their page numbers. */
function sheetColumns(labels: readonly string[]): ListColumn[] {
  const named = labels.map((label) => label.trim());
  // A single label that differs is enough for the column. No labels at all count as nothing named,
  // since `every` holds for an empty list.
  if (named.every((label, index) => label === "" || label === String(index + 1))) return [];
  // Pages count from 1 and the labels from 0. A page beyond the labels gets an empty cell.
  return [["Sheet", ({ page }) => named[page - 1] ?? ""]];
}

function revisionColumns(revision: string): ListColumn[] {
  // The same text in each row; the caller has trimmed it, so blanks alone bring no column.
  return revision ? [["Revision", () => revision]] : [];
}

/** The parts of a measurement that only some markups have. */
function detailColumns(rows: readonly ListedMarkup[]): ListColumn[] {
  // Asks for the part as a whole, not for its numbers, so an arc with a sweep of 0 still counts.
  const has = (part: "rise" | "length" | "area" | "arc") => rows.some(({ measurement }) => measurement?.[part]);
  const columns: ListColumn[] = [];
  if (has("rise")) {
    columns.push(
      ["Level run", ({ measurement }) => measurement?.rise?.run ?? ""],
      ["Net rise", ({ measurement }) => measurement?.rise?.total ?? ""],
      ["Rise per segment", ({ measurement }) => (measurement?.rise?.segments ?? []).map(twoPlaces).join("; ")],
    );
  }
  columns.push(...thicknessColumns(rows.flatMap(({ measurement }) => measurement?.thickness ?? [])));
  if (has("length")) {
    columns.push(
      ["Length each", ({ measurement }) => measurement?.length?.each ?? ""],
      ["Length total", ({ measurement }) => measurement?.length?.total ?? ""],
      ["Length unit", ({ measurement }) => measurement?.length?.unit ?? ""],
    );
  }
  if (has("area")) {
    columns.push(
      ["Area each", ({ measurement }) => measurement?.area?.each ?? ""],
      ["Area total", ({ measurement }) => measurement?.area?.total ?? ""],
      ["Area unit", ({ measurement }) => squareUnit(measurement?.area?.unit)],
    );
  }
  if (has("arc")) {
    columns.push(
      ["Radius", ({ measurement }) => measurement?.arc?.radius ?? ""],
      ["Sweep (deg)", ({ measurement }) => measurement?.arc?.sweep ?? ""],
    );
  }
  return columns;
}

/** One unit for all rows: feet only where every row is in feet. */
function thicknessColumns(all: readonly Thickness[]): ListColumn[] {
  // Needed before the units are chosen: `every` holds for an empty list and would bring columns in
  // feet that nobody fills.
  if (all.length === 0) return [];
  const unit = all.every((thickness) => thickness.unit === "ft") ? "ft" : "m";
  // Only rows with a volume have a say in cubic yards; otherwise the volume follows the unit of
  // the sides.
  const volumeUnit = commonVolumeUnit(all.filter(({ volume }) => volume !== undefined)) ?? volumeUnitOf({ unit });
  const side = (thickness: Thickness | undefined, name: "width" | "depth") => {
    const value = thickness?.[name];
    // Compared with undefined, so that a width of 0 is written as 0 and not left empty.
    return thickness && value !== undefined ? convertLength(value, thickness.unit, unit) : "";
  };
  return [
    [`Width (${unit})`, ({ measurement }) => side(measurement?.thickness, "width")],
    [`Depth (${unit})`, ({ measurement }) => side(measurement?.thickness, "depth")],
    [`Volume (${volumeUnit})`, ({ measurement }) => volumeIn(volumeUnit, measurement?.thickness)],
  ];
}

type Volume = Pick<Thickness, "unit" | "volume" | "volumeUnit">;

/** "m" beside an area would be a length. */
function squareUnit(unit: AreaUnit | undefined): string {
  return unit ? unitLabel(unit, "area") : "";
}

function volumeIn(unit: VolumeUnit, thickness: Volume | undefined): Cell {
  // Each volume is converted from its own unit, which `volumeUnit` tells, or else the unit of its
  // sides.
  return thickness?.volume === undefined ? "" : convertVolume(thickness.volume, volumeUnitOf(thickness), unit);
}

/** Cubic yards are kept only where nothing else stands beside them. */
function commonVolumeUnit(volumes: readonly Volume[]): "cu yd" | null {
  // Without the check of the length, rows that have sides but no volume would get a heading in
  // cubic yards.
  return volumes.length > 0 && volumes.every(({ volumeUnit }) => volumeUnit === "cu yd") ? "cu yd" : null;
}

/**
 * Functions further up use this too, which works because they run only after the whole module has
 * loaded.
 */
const LIST_SEPARATOR = " | ";

type Total = Pick<MeasurementTotalRow, "subject" | "measureLabel" | "scale" | "count" | "total" | "unit">;

/** What each list of totals tells. */
export const TOTAL_COLUMNS: readonly CsvColumn<Total>[] = [
  ["Subject", ({ subject }) => subject],
  ["Measurement", ({ measureLabel }) => measureLabel],
  ["Scale", ({ scale }) => scale],
  ["Items", ({ count }) => count],
  ["Total", ({ total }) => total],
  ["Unit", ({ unit }) => unit],
];

/** One line for each total of `measurementTotalsBySubject`. */
export function quantityTotalsCsv(rows: readonly MeasurementTotalRow[]): string {
  // A copy, as the pushes below would otherwise add their columns to the shared `TOTAL_COLUMNS`
  // for good.
  const columns: CsvColumn<MeasurementTotalRow>[] = [...TOTAL_COLUMNS];
  // Unlike the test in `detailColumns`, this one looks at plain numbers and texts too, so a volume
  // of 0 still brings its column.
  const has = (part: keyof MeasurementTotalRow) => rows.some((row) => row[part] !== undefined);
  if (has("segments")) {
    columns.push(
      ["Level run", ({ run }) => run ?? ""],
      ["Net rise", ({ rise }) => rise ?? ""],
      ["Rise per segment", ({ segments = [] }) => segments.join(LIST_SEPARATOR)],
    );
  }
  // Totals without a volume are left out first, so that they don't decide the unit.
  if (has("volume")) columns.push(totalVolumeColumn(rows.filter(({ volume }) => volume !== undefined).map(volumeOf)));
  if (has("length")) {
    columns.push(["Length total", ({ length }) => length ?? ""], ["Length unit", ({ lengthUnit }) => lengthUnit ?? ""]);
  }
  if (has("area")) {
    columns.push(["Area total", ({ area }) => area ?? ""], ["Area unit", ({ areaUnit }) => squareUnit(areaUnit)]);
  }
  if (has("parts")) columns.push(["From groups", ({ parts = [] }) => parts.map(partText).join(LIST_SEPARATOR)]);
  if (has("reason")) columns.push(["Why separate", ({ reason }) => reason ?? ""]);
  if (has("runParts")) columns.push(["Run parts", ({ runParts = [] }) => runParts.join(LIST_SEPARATOR)]);
  return csvTable(columns, rows);
}

function volumeOf({ unit, volume, volumeUnit }: MeasurementTotalRow): Volume {
  // Each unit other than "ft" counts as metres here. It matters only where the total names no
  // `volumeUnit`.
  return { unit: unit === "ft" ? "ft" : "m", volume, volumeUnit };
}

function totalVolumeColumn(volumes: readonly Volume[]): CsvColumn<MeasurementTotalRow> {
  // A single total that isn't in feet makes the column metric: beside it, 27 cu ft are written as
  // 0.764555 cu m.
  const unit = volumes.every((volume) => volume.unit === "ft") ? "ft" : "m";
  const volumeUnit = commonVolumeUnit(volumes) ?? volumeUnitOf({ unit });
  return [`Volume (${volumeUnit})`, (row) => volumeIn(volumeUnit, volumeOf(row))];
}

/** "3 x 1:100 12.5 m (40%)" */
function partText({ count, scale, total, unit, share }: TotalPart): string {
  const text = `${count} x ${scale || "no scale"} ${csvCell(total)} ${unit}`;
  // The share is a fraction of 1 and is rounded to whole percents; one that is NaN or infinite is
  // left out.
  return Number.isFinite(share) ? `${text} (${Math.round(share * 100)}%)` : text;
}

/** The name of the quantities file of a drawing. */
export function quantitiesCsvName(drawingName: string, everyItem: boolean): string {
  // The ending goes first, then each run of characters that Windows forbids in file names becomes
  // one space: "a<>b.pdf" gives "a b". If only blanks are left, the trimmed name is empty and
  // "drawing" takes its place.
  const name = drawingName
    .replace(/\.pdf$/i, "")
    .replace(/[\\/:*?"<>|]+/g, " ")
    .trim();
  return `${name || "drawing"} ${everyItem ? "quantities by item" : "quantities"}.csv`;
}

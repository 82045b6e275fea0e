import type { MarkupRow } from "@app/model/markupRow";
import { roundTo } from "@quorvel/core/geometry/numbers";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageNumber } from "@quorvel/core/pageCounting";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { formatNumber } from "@quorvel/measure/units/format";

/** Quantities that came from take-off programs. Each is kept in the text of a note, behind a sentence for people. */

export const takeoffSources = { planswift: "PlanSwift", ost: "On-Screen Takeoff" } as const;
export type TakeoffSource = keyof typeof takeoffSources;

/** In the order of lists. */
export const takeoffDimensions = { length: "Length", area: "Area", volume: "Volume", count: "Count" } as const;
export type ImportedDimension = keyof typeof takeoffDimensions;

export const IMPORT_MARKER = "[takeoff-import]";
const MAX_UNIT = 40;

export interface ImportedQuantity {
  /** That of the note. */
  readonly id: string;
  readonly label: string;
  readonly page: PageNumber;
  readonly source: TakeoffSource;
  readonly type: ImportedDimension;
  readonly quantity: number;
  readonly unit: string;
  readonly group: string;
  /** The report named its page. */
  readonly placed: boolean;
  /** As the report had it. */
  readonly original: string;
}

type NoteRow = Pick<MarkupRow, "id" | "subject" | "page" | "contents" | "notMine">;

/** What can't be read is an ordinary note. */
export function readImportedQuantities(rows: readonly NoteRow[]): ImportedQuantity[] {
  return rows.flatMap(({ id, subject, page, contents, notMine }) => {
    const at = notMine ? -1 : contents.indexOf(IMPORT_MARKER);
    const record = at < 0 ? null : recordIn(contents.slice(at + IMPORT_MARKER.length));
    return record ? { id, label: subject, page, ...record } : [];
  });
}

function recordIn(text: string): Omit<ImportedQuantity, "id" | "label" | "page"> | null {
  const record = parseJson(text);
  if (!isPlainObject(record) || record.v !== 1) return null;
  const { src, type, qty, unit, group, placed, was } = record;
  const isKnown = isKeyOf(takeoffSources, src) && isKeyOf(takeoffDimensions, type);
  if (!isKnown || typeof qty !== "number" || !Number.isFinite(qty) || typeof unit !== "string") return null;
  return {
    ...{ source: src, type, quantity: qty, unit: unit.slice(0, MAX_UNIT), placed: placed === true },
    group: typeof group === "string" ? group : "",
    original: typeof was === "string" ? was : "",
  };
}

function isKeyOf<Record extends object>(record: Record, key: unknown): key is keyof Record {
  return typeof key === "string" && Object.hasOwn(record, key);
}

export interface ImportedTotal {
  readonly type: ImportedDimension;
  readonly unit: string;
  readonly total: number;
  readonly rows: number;
}

export function importedTotals(list: readonly Pick<ImportedQuantity, "type" | "unit" | "quantity">[]): ImportedTotal[] {
  const order = Object.keys(takeoffDimensions);
  const groups = groupBy(list, ({ type, unit }) => `${type} ${unit}`);
  return Array.from(groups.values(), (rows) => {
    const [{ type, unit }] = rows;
    return { type, unit, total: rows.reduce((sum, { quantity }) => roundTo(sum + quantity, 4), 0), rows: rows.length };
  }).sort((a, b) => order.indexOf(a.type) - order.indexOf(b.type));
}

export function takeoffQuantityText(type: ImportedDimension, quantity: number): string {
  return type === "count" && Number.isInteger(quantity) ? String(quantity) : formatNumber(quantity, 2);
}

import type { ColumnStore, ColumnValue, CustomColumn } from "@app/model/custom-columns/columnTypes";
import { cleanColumnValues, recordByKey } from "@app/model/custom-columns/columnValues";
import { builtInConstants, formulaFields, formulaFunctionNames } from "@app/model/custom-columns/formula/language";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { clamp } from "@quorvel/core/geometry/numbers";

/** An id that no column or filter has: "c" or "f" stands before it. */
export function newListId(prefix: "c" | "f"): string {
  return `${prefix}${Date.now().toString(36)}${Math.floor(Math.random() * 10_000).toString(36)}`;
}

/** The columns with one of them moved by so many places, as far as there are any. */
export function moveColumnBy(columns: readonly CustomColumn[], id: string, step: number): readonly CustomColumn[] {
  const from = columns.findIndex((column) => column.id === id);
  const to = clamp(from + step, 0, columns.length - 1);
  if (from < 0 || from === to) return columns;
  const others = columns.toSpliced(from, 1);
  return others.toSpliced(to, 0, columns[from]!);
}

/** The moved column takes the place of the other. */
export function moveColumnTo(
  columns: readonly CustomColumn[],
  movedId: string,
  targetId: string,
): readonly CustomColumn[] {
  const ids = columns.map(({ id }) => id);
  const [from, to] = [ids.indexOf(movedId), ids.indexOf(targetId)];
  return from < 0 || to < 0 ? columns : moveColumnBy(columns, movedId, to - from);
}

/** Writes a markup's value in a custom column; null clears it. */
export function setCustomValue(markupId: string, columnId: string, value: ColumnValue | null): void {
  callEngine("Changing the column", (adapter) => {
    const store = adapter.annotationStore();
    if (store) storeCustomValue(store, markupId, columnId, value);
  });
}

/** As `setCustomValue`, for those who change other things with it. */
export function storeCustomValue(
  store: AnnotationStore,
  markupId: string,
  columnId: string,
  value: ColumnValue | null,
): void {
  const markup = store.get(markupId);
  if (!markup) return;
  const { data } = withCustomValue(markup, columnId, value);
  store.update(markupId, { data }, { origin: "user", source: "columns" });
}

/** Takes what all markups say in a column out of them, so that no file has it any more. */
export function clearColumn(store: AnnotationStore, columnId: string): void {
  store.transaction(() => {
    for (const { id, data } of store.all()) {
      const values = cleanColumnValues(data[columnValuesKey]);
      if (values && Object.hasOwn(values, columnId)) storeCustomValue(store, id, columnId, null);
    }
  });
}

export function withCustomValue(markup: Annotation, columnId: string, value: ColumnValue | null): Annotation {
  const { data } = markup;
  const others = Object.entries(cleanColumnValues(data[columnValuesKey]) ?? {}).filter(([id]) => id !== columnId);
  const values = recordByKey(value === null ? others : [...others, [columnId, value]]);
  return { ...markup, data: { ...data, [columnValuesKey]: values } };
}

export interface FormulaVariable {
  readonly label: string;
  /** What it puts into the formula. */
  readonly insert: string;
  readonly group: "Fields" | "Columns" | "Constants" | "Functions";
}

/** What a formula can be made of. */
export function formulaVariables({ columns, constants }: ColumnStore): readonly FormulaVariable[] {
  const inBraces = (group: "Fields" | "Columns") => (label: string) => ({ label, insert: `{${label}}`, group });
  const fields = formulaFields.filter((field) => field !== "Measurement");
  const numeric = columns.filter(({ type }) => type !== "text" && type !== "date");
  const constantNames = [...Object.keys(builtInConstants), ...constants.map(({ name }) => name)];
  return [
    ...fields.map(inBraces("Fields")),
    ...numeric.map(({ name }) => name).map(inBraces("Columns")),
    ...constantNames.map((label) => ({ label, insert: label, group: "Constants" as const })),
    ...formulaFunctionNames.map((label) => ({ label, insert: `${label}(`, group: "Functions" as const })),
  ];
}

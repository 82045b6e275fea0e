/** The markup list's own columns, formula constants and saved filters, as they are stored. */
export interface ColumnStore {
  readonly columns: readonly CustomColumn[];
  readonly constants: readonly FormulaConstant[];
  readonly filters: readonly SavedFilter[];
}

/** The kinds of columns in the order in which they are offered, with their labels. */
export const columnKinds = {
  text: "Text",
  number: "Number",
  checkmark: "Checkmark",
  choice: "Choice",
  date: "Date",
  formula: "Formula",
} as const;

export type ColumnKind = keyof typeof columnKinds;

export interface CustomColumn {
  readonly id: string;
  /** Unique, ignoring case. */
  readonly name: string;
  readonly type: ColumnKind;
  /** Choice columns only. */
  readonly options?: readonly string[];
  /** Formula columns only. */
  readonly formula?: string;
  /**
   * Formula columns only: the units in which {Measured} is told, such as "m", "sq m" and "cu m". Lists change their units
   * with the labels on the sheet, and a rate for a metre must not become one for a foot.
   */
  readonly measuredIn?: readonly string[];
}

export interface FormulaConstant {
  readonly name: string;
  readonly value: number;
}

export interface SavedFilter {
  readonly id: string;
  readonly name: string;
  readonly query: string;
  /** By the name of a built-in field. */
  readonly builtin: { readonly [field: string]: string };
  /** By column id. */
  readonly custom: { readonly [columnId: string]: ColumnCondition };
}

export interface ColumnCondition {
  readonly text?: string;
  readonly from?: string;
  readonly to?: string;
}

export type ColumnValue = string | number | boolean;

/** What a markup holds in the custom columns, by column id. */
export type ColumnValues = { readonly [columnId: string]: ColumnValue };

export const COLUMN_LIMITS = {
  /** Columns, constants and filters: each. */
  entries: 50,
  id: 40,
  name: 80,
  options: 50,
  option: 80,
  formula: 1000,
  constantName: 40,
  /** Characters of a text in a cell or a filter. */
  text: 200,
  values: 100,
  builtinConditions: 20,
  customConditions: 50,
  storeText: 400_000,
} as const;

import { validateColumn } from "@app/model/custom-columns/columnChecks";
import { EMPTY_COLUMN_STORE, isEmptyColumnStore } from "@app/model/custom-columns/columnCleaning";
import {
  loadColumnStore,
  readColumnStoreText,
  saveColumnStore,
  writeColumnStoreText,
} from "@app/model/custom-columns/columnStore";
import {
  COLUMN_LIMITS,
  type ColumnStore,
  type ColumnValue,
  type ColumnValues,
  type CustomColumn,
} from "@app/model/custom-columns/columnTypes";
import { coerceColumnValue, recordByKey } from "@app/model/custom-columns/columnValues";
import { joinColumnStores } from "@app/model/custom-columns/joinColumns";
import type { PresetColumn } from "@app/model/saved-tools/savedTool";
import { columnValuesKey } from "@quorvel/annotations/model/dataKeys";
import { Emitter } from "@quorvel/core/events/emitter";
import { isPlainObject } from "@quorvel/core/plainObject";
import { noteChange } from "../drawing/changes";
import { frontDrawing } from "../drawing/front";
import { Store } from "../store";

interface ColumnDefs {
  readonly defs: ColumnStore;
  /** Those that the user set, or that came with the drawing, are its own: a profile's don't take their place. */
  readonly from: "drawing" | "profile" | "last drawing";
}

/** The markup list's own columns. */
export const columnDefsStore = new Store<ColumnDefs>({ defs: EMPTY_COLUMN_STORE, from: "last drawing" });

const events = new Emitter<{ set: ColumnStore }>();
let profileDefs: () => ColumnStore | null = () => null;

export function currentColumnDefs(): ColumnStore {
  return columnDefsStore.get().defs;
}

/** For changes by the user: the drawing in front keeps them. */
export function setColumnDefs(defs: ColumnStore): void {
  saveColumnStore(defs);
  columnDefsStore.set({ defs, from: "drawing" });
  events.emit("set", defs);
  const drawing = frontDrawing();
  if (drawing) noteChange(drawing);
}

export function onColumnDefsSet(listener: (defs: ColumnStore) => void): () => void {
  return events.on("set", listener);
}

/** Tells where the columns of the current profile come from. It gives null for one that keeps none. */
export function setColumnDefsSource(source: () => ColumnStore | null): void {
  profileDefs = source;
}

/** The columns of a profile: they give way to the user's own, and to those that the drawing in front has values for. */
export function offerColumnDefs(defs: ColumnStore | null | undefined): void {
  if (!defs || isEmptyColumnStore(defs) || columnDefsStore.get().from === "drawing" || areColumnsFilledIn()) return;
  columnDefsStore.set({ defs, from: "profile" });
}

/**
 * Those that belong to the drawing in front, for all who get it. The last drawing's do so once this one has values for them:
 * nobody else is to find the rates of another job in it.
 */
export function columnDefsOfDrawing(): ColumnStore {
  const { defs, from } = columnDefsStore.get();
  return from !== "last drawing" || areColumnsFilledIn() ? defs : EMPTY_COLUMN_STORE;
}

/** As they travel with the drawing; null when there are none, or too many. */
export function exportColumnDefs(): string | null {
  return writeColumnStoreText(columnDefsOfDrawing());
}

/** Whether the drawing in front has values for one of the columns. Those for columns that nobody knows don't count. */
function areColumnsFilledIn(): boolean {
  const ids = currentColumnDefs().columns.map(({ id }) => id);
  const markups = frontDrawing()?.store.all() ?? [];
  return markups.some(({ data }) => {
    const values = data[columnValuesKey];
    return isPlainObject(values) && ids.some((id) => Object.hasOwn(values, id));
  });
}

/** The columns that a drawing brought along, else those of the profile, else those that the user had last. */
export function loadColumnDefs(text?: string | null): void {
  const own = text ? readColumnStoreText(text) : null;
  const ofProfile = own ? null : profileDefs();
  if (own) columnDefsStore.set({ defs: own, from: "drawing" });
  else if (ofProfile) columnDefsStore.set({ defs: ofProfile, from: "profile" });
  else columnDefsStore.set({ defs: loadColumnStore(), from: "last drawing" });
}

/** Puts columns, as `exportColumnDefs` wrote them, after those that the drawing in front has. */
export function addColumnDefs(text: string | null): void {
  const before = columnDefsOfDrawing();
  const { store } = joinColumnStores(before, (text && readColumnStoreText(text)) || EMPTY_COLUMN_STORE);
  if (writeColumnStoreText(store) !== writeColumnStoreText(before)) setColumnDefs(store);
}

let presetColumns: readonly PresetColumn[] = [];
let columnsMade = 0;

/** Adds the columns that a saved tool brings along, and keeps its values for the markups that it makes. */
export function applyToolColumns(toolColumns: readonly PresetColumn[] | null | undefined): void {
  presetColumns = toolColumns ?? [];
  addPresetColumns();
}

/**
 * What new markups get in their columns, as the saved tool in use says. A tool stays in hand from one drawing to the next,
 * where its columns have other ids, or are missing until now.
 */
export function pendingToolColumnValues(): ColumnValues {
  const columns = addPresetColumns();
  const values = presetColumns.flatMap(({ name, value }): [string, ColumnValue][] => {
    const column = value === undefined ? undefined : columnNamed(columns, name);
    // A saved tool keeps every value as text.
    const stored = column && coerceColumnValue(column, column.type === "checkmark" ? value === "true" : value);
    return column && stored != null ? [[column.id, stored]] : [];
  });
  return recordByKey(values);
}

/** Gives all columns. */
function addPresetColumns(): readonly CustomColumn[] {
  const before = currentColumnDefs();
  const columns = withToolColumns(before, presetColumns);
  if (columns.length > before.columns.length) {
    // They aren't stored as the user's own: the tool brings them along again, and the others may be somebody else's.
    const defs = { ...before, columns };
    columnDefsStore.set({ defs });
    events.emit("set", defs);
  }
  return columns;
}

function withToolColumns({ columns, constants }: ColumnStore, toolColumns: readonly PresetColumn[]): CustomColumn[] {
  const all = [...columns];
  for (const { name, type = "text" } of toolColumns) {
    if (all.length >= COLUMN_LIMITS.entries) break;
    if (columnNamed(all, name)) continue;
    const made = validateColumn(all, name, type, "", newColumnId(), constants);
    if (made.ok) all.push(made.column);
  }
  return all;
}

function columnNamed(columns: readonly CustomColumn[], name: string): CustomColumn | undefined {
  return columns.find((column) => column.name.toLowerCase() === name.trim().toLowerCase());
}

function newColumnId(): string {
  const random = Math.floor(Math.random() * 36 ** 4);
  return `tc${Date.now().toString(36)}${(++columnsMade).toString(36)}${random.toString(36).padStart(4, "0")}`;
}

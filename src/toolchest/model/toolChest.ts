import {
  readToolSetList,
  savedToolMode,
  type ToolChestLists,
  type ToolSet,
  toolSetList,
  toolSetScaleFields,
  writeToolSetList,
} from "@app/adapter/tools/toolSets";
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import type { NumberingCounter, NumberingSettings } from "@app/model/count-numbering/numbering";
import { type Refusal, refuse } from "@app/model/refusal";
import { newSavedToolId, readSavedTool, type SavedTool } from "@app/model/saved-tools/savedTool";
import { MAX_SAVED_TOOLS } from "@app/model/saved-tools/toolSetFile";
import { appStore } from "@app/state/app-store/appStore";
import { Store } from "@app/state/store";
import { isPlainObject } from "@quorvel/core/plainObject";

export const MAX_SETS = 100;
const MAX_SET_NAME = 60;
const MAX_SET_ID = 80;

/** Markups that are to be saved, or tools to be moved, into a set that has no name yet. */
export interface NewSetRequest {
  readonly kind: "save" | "move";
  readonly ids: readonly string[];
}

/** A file whose tool set has the name of one that is here. */
export interface ImportConflict {
  /** Of the set that is here. */
  readonly name: string;
  readonly file: ChestFile;
}

export interface ChestFile {
  readonly bytes: Uint8Array;
  /** Smaller forms of its large pictures, by the places of the tool and of the picture in it: "3:0". */
  readonly pictures: ReadonlyMap<string, Uint8Array>;
}

/** What the tool chest keeps beside the saved tools, which stand in `appStore`. */
export interface ChestState {
  /** As last written. `chestLists` adds the sets that only tools name. */
  readonly sets: readonly ToolSet[];
  /** New default sets, by name, that the panel leaves out until it is known whether the person wants them. */
  readonly unsettled: readonly string[];
  /** The tool that goes on placing until it is clicked again. */
  readonly placing: string | null;
  readonly newSet: NewSetRequest | null;
  /** Waits for the person's choice. */
  readonly conflict: ImportConflict | null;
}

export const chestStore = new Store<ChestState>({
  sets: readToolSetList(),
  unsettled: [],
  placing: null,
  newSet: null,
  conflict: null,
});

/** All sets in their order, and all tools. */
export function chestLists(): ToolChestLists {
  const { savedTools: tools } = appStore.get();
  return { sets: toolSetList(chestStore.get().sets, tools), tools };
}

export function chestSets(): readonly ToolSet[] {
  return chestLists().sets;
}

export function setChestSets(sets: readonly ToolSet[]): void {
  writeToolSetList(sets);
  chestStore.set({ sets });
}

/** Keeps those of the two lists that changed. False when the tools could not be stored, which the person is told. */
export function setChestLists({ sets, tools }: ToolChestLists): boolean {
  if (sets !== chestStore.get().sets) setChestSets(sets);
  return tools === appStore.get().savedTools || setSavedTools(tools);
}

export function isSameSetName(a: string, b: string): boolean {
  return a.trim().toLowerCase() === b.trim().toLowerCase();
}

/** The name, or its beginning with the first number behind it that is free, whatever the case of the others. */
export function freeToolName(name: string, taken: Iterable<string>, baseLength: number): string {
  const names = new Set(Array.from(taken, (other) => other.toLowerCase()));
  let free = name;
  for (let number = 2; names.has(free.toLowerCase()); number++)
    free = `${name.slice(0, baseLength).trimEnd()} (${number})`;
  return free;
}

/** Files name sets in their own way: has every tool name its set as the set is written. */
export function matchSetNames({ sets, tools }: ToolChestLists): ToolChestLists {
  const names = new Map(sets.map(({ name }) => [name.trim().toLowerCase(), name]));
  const matched = tools.map((tool) => {
    const set = names.get(tool.set.trim().toLowerCase()) ?? tool.set;
    return set === tool.set ? tool : { ...tool, set };
  });
  return matched.some((tool, index) => tool !== tools[index]) ? { sets, tools: matched } : { sets, tools };
}

/** The tool chest as one record, from which other programs' files are made. */
export interface ToolChestDocument {
  readonly schema: 2;
  readonly sets: readonly ChestDocumentSet[];
}

export interface ChestDocumentSet {
  readonly id: string;
  readonly title: string;
  readonly version: number;
  readonly baselineScale?: string;
  readonly doScale?: boolean;
  readonly collapsed: boolean;
  readonly items: readonly ChestDocumentItem[];
}

export interface ChestDocumentItem extends Pick<SavedTool, "id" | "name" | "scale" | "sizeScale" | "link"> {
  readonly type: SavedTool["tool"];
  /** The tool's shape. */
  readonly markup?: string;
  readonly mode: "drawing" | "properties";
  readonly sequence?: NumberingSettings;
  readonly counter?: NumberingCounter;
  readonly properties: Pick<SavedTool, "style" | "subject" | "layer" | "measure">;
}

export function toChestDocument({ sets, tools }: ToolChestLists): ToolChestDocument {
  return {
    schema: 2,
    sets: sets.map((set) => ({
      id: set.id ?? `set:${set.name}`,
      title: set.name,
      version: 1,
      ...toolSetScaleFields(set),
      collapsed: set.collapsed,
      items: tools.filter((tool) => tool.set === set.name).map(documentItem),
    })),
  };
}

function documentItem(tool: SavedTool): ChestDocumentItem {
  const { id, name, tool: type, shape, scale, sizeScale, sequence, counter, link } = tool;
  const { style, subject, layer, measure } = tool;
  return {
    ...{ id, name, type, mode: savedToolMode(tool) },
    ...(shape && { markup: shape }),
    ...(scale && { scale }),
    ...(sizeScale && { sizeScale }),
    ...(sequence && { sequence }),
    ...(counter && { counter }),
    ...(link && { link }),
    properties: { style, subject, layer, ...(measure && { measure }) },
  };
}

/** Cleans a document. Sets without a title are left out with their tools; one bad tool refuses it all. */
export function fromChestDocument(document: unknown): ({ readonly ok: true } & ToolChestLists) | Refusal {
  const given = isPlainObject(document) && Array.isArray(document.sets) ? document.sets.slice(0, MAX_SETS) : [];
  const entries = given.filter(isPlainObject);
  const itemsOf = ({ items }: { readonly [name: string]: unknown }): unknown[] => (Array.isArray(items) ? items : []);
  const count = entries.reduce((sum, entry) => sum + itemsOf(entry).length, 0);
  if (count > MAX_SAVED_TOOLS) {
    return refuse(`The tool chest has ${count} tools; at most ${MAX_SAVED_TOOLS} are kept.`);
  }
  const sets: ToolSet[] = [];
  const tools: SavedTool[] = [];
  for (const entry of entries) {
    const set = readDocumentSet(entry);
    if (!set) continue;
    sets.push(set);
    for (const item of itemsOf(entry)) {
      const read = readSavedTool(isPlainObject(item) ? toolRecord(item, set.name) : item, tools.length);
      if (!read.ok) return read;
      tools.push(read.tool);
    }
  }
  return { ok: true, sets, tools };
}

function readDocumentSet(entry: { readonly [name: string]: unknown }): ToolSet | null {
  const { title, collapsed, id } = entry;
  const name = typeof title === "string" ? title.trim().slice(0, MAX_SET_NAME).trimEnd() : "";
  if (name === "") return null;
  return {
    name,
    collapsed: collapsed === true,
    ...(typeof id === "string" && id !== "" && id.length <= MAX_SET_ID && { id }),
    ...toolSetScaleFields(entry),
  };
}

function toolRecord(item: { readonly [name: string]: unknown }, set: string): object {
  const { id, name, type, markup, mode, scale, sizeScale, sequence, counter, link } = item;
  const { style, subject, layer, measure } = isPlainObject(item.properties) ? item.properties : {};
  return {
    ...{ id: id || newSavedToolId(), name, set, tool: type, subject, layer, style, measure },
    ...{ mode, shape: markup, scale, sizeScale, sequence, counter, link },
  };
}

import { keptSetting } from "@app/model/keptSetting";
import type { MarkupRow } from "@app/model/markupRow";
import { parseToolScaleText } from "@app/model/measuring/toolScaleText";
import { type Refusal, refuse } from "@app/model/refusal";
import { newSavedToolId, type SavedTool } from "@app/model/saved-tools/savedTool";
import { type BaselineScale, cleanScaleText, parseScaleRatio } from "@app/model/saved-tools/toolScales";
import { lineEndings } from "@app/model/tool-registry/styleChoices";
import type { MarkupKind } from "@quorvel/annotations/model/markupRecord";
import { isSameName } from "@quorvel/core/isSameName";
import { isPlainObject } from "@quorvel/core/plainObject";
import { customScale, type DrawingScale } from "@quorvel/measure/scales/drawingScale";

/** A named group of saved tools. It stands in people's storage as it is. */
export interface ToolSet extends BaselineScale {
  readonly name: string;
  readonly id?: string;
  readonly collapsed: boolean;
  readonly hidden?: true;
}

export interface ToolChestLists {
  readonly sets: readonly ToolSet[];
  readonly tools: readonly SavedTool[];
}

export const TOOL_SETS_KEY = "quorvel-markup.toolsets.sets.v1";
const MAX_SETS = 100;
const MAX_SET_NAME = 60;
const MAX_SET_ID = 80;
const MAX_TOOL_NAME = 80;
const ONLY_SET: ToolSet = Object.freeze({ name: "My tools", collapsed: false });

// The stored list

export const { get: readToolSetList, set: writeToolSetList } = keptSetting(TOOL_SETS_KEY, readToolSets);

function readToolSets(stored: unknown): readonly ToolSet[] {
  return Array.isArray(stored) ? stored.slice(0, MAX_SETS).flatMap((entry) => readToolSet(entry) ?? []) : [];
}

function readToolSet(entry: unknown): ToolSet | null {
  if (!isPlainObject(entry) || typeof entry.name !== "string") return null;
  const { name, id, collapsed, hidden } = entry;
  return {
    name: name.slice(0, MAX_SET_NAME),
    ...(typeof id === "string" && id.length <= MAX_SET_ID && { id }),
    collapsed: collapsed === true,
    ...(hidden === true && { hidden }),
    ...toolSetScaleFields(entry),
  };
}

/** The scale of a set as it is stored. */
export function toolSetScaleFields(set: {
  readonly baselineScale?: unknown;
  readonly doScale?: unknown;
}): BaselineScale {
  const baselineScale = cleanScaleText(set.baselineScale);
  const { doScale } = set;
  return { ...(baselineScale && { baselineScale }), ...(typeof doScale === "boolean" && { doScale }) };
}

/** The stored sets, and behind them those that only tools name. There is always one. */
export function toolSetList(stored: readonly ToolSet[], tools: readonly SavedTool[]): ToolSet[] {
  const sets = new Map<string, ToolSet>();
  for (const set of [...stored, ...tools.map((tool): ToolSet => ({ name: tool.set, collapsed: false }))]) {
    const key = set.name.trim().toLowerCase();
    if (key !== "" && !sets.has(key)) sets.set(key, set);
  }
  return sets.size > 0 ? [...sets.values()] : [ONLY_SET];
}

// Sets

/** The name as it is kept. `current` is the present name of a set that is being renamed. */
export function checkSetName(
  sets: readonly ToolSet[],
  typed: string,
  current?: string | null,
): { readonly ok: true; readonly name: string } | Refusal {
  const name = typed.trim();
  if (name === "") return refuse("Type a name");
  if (name.length > MAX_SET_NAME) return refuse(`At most ${MAX_SET_NAME} characters`);
  const isTaken = sets.some((set) => set.name !== current && isSameName(set.name, name));
  return isTaken ? refuse("That name is taken") : { ok: true, name };
}

export function addToolSet(
  sets: readonly ToolSet[],
  typed: string,
): { readonly ok: true; readonly sets: readonly ToolSet[] } | Refusal {
  const checked = checkSetName(sets, typed);
  if (!checked.ok) return checked;
  if (sets.length >= MAX_SETS) return refuse(`At most ${MAX_SETS} tool sets`);
  return { ok: true, sets: [...sets, { name: checked.name, id: newSavedToolId(), collapsed: false }] };
}

/** Its tools come along. */
export function renameToolSet(
  { sets, tools }: ToolChestLists,
  current: string,
  typed: string,
): ({ readonly ok: true } & ToolChestLists) | Refusal {
  const checked = checkSetName(sets, typed, current);
  if (!checked.ok) return checked;
  const { name } = checked;
  return {
    ok: true,
    sets: sets.map((set) => (set.name === current ? { ...set, name } : set)),
    tools: tools.map((tool) => (tool.set === current ? { ...tool, set: name } : tool)),
  };
}

/** Its tools go, too. */
export function deleteToolSet({ sets, tools }: ToolChestLists, name: string): ToolChestLists {
  const left = sets.filter((set) => set.name !== name);
  return { sets: left.length > 0 ? left : [ONLY_SET], tools: tools.filter((tool) => tool.set !== name) };
}

export function toggleToolSet(sets: readonly ToolSet[], name: string): ToolSet[] {
  return sets.map((set) => (set.name === name ? { ...set, collapsed: !set.collapsed } : set));
}

/** Swaps the set with the one so many places away. */
export function moveToolSet(sets: readonly ToolSet[], name: string, offset: number): ToolSet[] {
  const from = sets.findIndex((set) => set.name === name);
  const to = from + offset;
  if (from < 0 || !(to in sets)) return [...sets];
  return sets.with(from, sets[to]).with(to, sets[from]);
}

/** Without a set to go before, or with an unknown one, it goes to the end. */
export function moveToolSetBefore(sets: readonly ToolSet[], name: string, before: string | null): ToolSet[] {
  const moved = sets.find((set) => set.name === name);
  if (!moved || name === before) return [...sets];
  const others = sets.filter((set) => set !== moved);
  const place = others.findIndex((set) => set.name === before);
  return others.toSpliced(place < 0 ? others.length : place, 0, moved);
}

// Tools in their sets

export function moveToolToSet(tools: readonly SavedTool[], id: string, set: string): SavedTool[] {
  return tools.map((tool) => (tool.id === id ? movedToSet(tools, tool, set) : tool));
}

function movedToSet(tools: readonly SavedTool[], tool: SavedTool, set: string): SavedTool {
  if (tool.set === set) return tool;
  const taken = new Set(tools.filter((other) => other.set === set).map(({ name }) => name.toLowerCase()));
  let { name } = tool;
  for (let number = 2; taken.has(name.toLowerCase()); number++) {
    const suffix = ` (${number})`;
    name = tool.name.slice(0, MAX_TOOL_NAME - suffix.length) + suffix;
  }
  return { ...tool, set, name };
}

/** Without a tool of the set to go before it goes behind the last one there. */
export function moveToolBefore(
  tools: readonly SavedTool[],
  id: string,
  set: string,
  before: string | null,
): SavedTool[] {
  const tool = tools.find((candidate) => candidate.id === id);
  if (!tool || id === before) return [...tools];
  const moved = movedToSet(tools, tool, set);
  const others = tools.filter((other) => other !== tool);
  const target = others.findIndex((other) => other.id === before && other.set === set);
  const last = others.findLastIndex((other) => other.set === set);
  const place = target >= 0 ? target : last + 1 || others.length;
  return others.toSpliced(place, 0, moved);
}

export function renameSavedTool(
  tools: readonly SavedTool[],
  id: string,
  typed: string,
): { readonly ok: true; readonly tools: readonly SavedTool[] } | Refusal {
  const name = typed.trim().slice(0, MAX_TOOL_NAME).trimEnd();
  if (name === "") return refuse("Type a name");
  if (!tools.some((tool) => tool.id === id)) return refuse("That tool is gone");
  return { ok: true, tools: tools.map((tool) => (tool.id === id ? { ...tool, name } : tool)) };
}

// What a tool does

function hasSavedShape({ shape }: Pick<SavedTool, "shape">): boolean {
  return Boolean(shape);
}

/** "drawing" places the tool's own shape, "properties" only draws with its style and settings. */
export function savedToolMode(tool: Pick<SavedTool, "mode" | "shape" | "tool">): "drawing" | "properties" {
  if (tool.mode) return tool.mode;
  return hasSavedShape(tool) && tool.tool !== "count" ? "drawing" : "properties";
}

export function toggleSavedToolMode(tools: readonly SavedTool[], id: string): SavedTool[] {
  return tools.map((tool) => {
    if (tool.id !== id || !hasSavedShape(tool)) return tool;
    return { ...tool, mode: savedToolMode(tool) === "drawing" ? "properties" : "drawing" };
  });
}

/** The tool that a markup of the list stands for. */
export function savedToolKind({ kind, props }: Pick<MarkupRow, "kind" | "props">): MarkupKind | "cloudPlus" {
  return kind === "cloud" && props?.cloudPlus ? "cloudPlus" : kind;
}

/** The field of a style that a line ending sets; "None" only takes a former ending away. */
export function endingField<Field extends "startEnding" | "endEnding">(
  field: Field,
  ending: unknown,
  previous: unknown,
): { readonly [name in Field]?: (typeof lineEndings)[number] } {
  const real = realEnding(ending);
  const value = real ?? (realEnding(previous) ? "None" : null);
  return (value ? { [field]: value } : {}) as { readonly [name in Field]?: (typeof lineEndings)[number] };
}

function realEnding(ending: unknown): (typeof lineEndings)[number] | null {
  return lineEndings.find((known) => known === ending && known !== "None") ?? null;
}

// Scales of tools

export interface ToolScale {
  readonly scale: DrawingScale;
  /** Whose it is: the tool's own, or that of its set. */
  readonly from: "item" | "set";
}

export function toolScaleOf(own: string | null | undefined, baseline: string | null | undefined): ToolScale | null {
  const scale = parseToolScaleText(own);
  if (scale) return { scale, from: "item" };
  const ratio = baseline ? parseScaleRatio(baseline) : null;
  return ratio === null ? null : { scale: customScale(1, "mm", ratio, "mm"), from: "set" };
}

/** The scale of the tool that the person took from the chest last. */
let remembered: { readonly id: string; readonly scale: DrawingScale } | null = null;

export function rememberToolScale(id: string | null, scale: DrawingScale | null): void {
  remembered = id && scale ? { id, scale } : null;
}

export function rememberedToolScale(id: string | null): DrawingScale | null {
  return remembered?.id === id ? (remembered?.scale ?? null) : null;
}

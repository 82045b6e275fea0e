import { isPlainObject } from "@quorvel/core/plainObject";
import { type Refusal, refuse } from "../refusal";
import { MAX_TOOL_NAME, newSavedToolId, readSavedTool, type SavedTool } from "./savedTool";

const FORMAT = "quorvel-markup-toolset";
const VERSION = 2;
const MAX_SHOWN_VERSION = 20;

export const MAX_SAVED_TOOLS = 500;

export function writeToolSetFile(tools: readonly SavedTool[]): string {
  return JSON.stringify({ format: FORMAT, version: VERSION, tools }, null, 2);
}

export type ReadToolSet = { readonly ok: true; readonly tools: SavedTool[] } | Refusal;

/** Reads a whole tool set file, or refuses it for a single tool that can't be used. */
export function readToolSetFile(text: string): ReadToolSet {
  let file: unknown;
  try {
    file = JSON.parse(text);
  } catch {
    return refuse("The file is not valid JSON.");
  }
  if (!isPlainObject(file) || file.format !== FORMAT) return refuse("This is not a Quorvel tool set file.");
  const { version, tools } = file;
  if (version !== 1 && version !== VERSION) {
    const shown = JSON.stringify(version)?.slice(0, MAX_SHOWN_VERSION);
    return refuse(`Tool set version ${shown} is not supported. Expected version 1 or 2.`);
  }
  if (!Array.isArray(tools)) return refuse("The tool set has no tools list.");
  if (tools.length > MAX_SAVED_TOOLS) {
    return refuse(`The tool set has ${tools.length} tools; at most ${MAX_SAVED_TOOLS} are kept.`);
  }
  const read: SavedTool[] = [];
  for (const [index, record] of tools.entries()) {
    const saved = readSavedTool(record, index);
    if (!saved.ok) return saved;
    read.push(saved.tool);
  }
  return { ok: true, tools: read };
}

/**
 * Adds tools to a list. A tool whose id is taken replaces the one that has it, if asked for, and comes in under a new
 * id otherwise.
 */
export function mergeSavedTools(
  existing: readonly SavedTool[],
  incoming: readonly SavedTool[],
  replaceSameId = false,
): SavedTool[] {
  const merged = [...existing];
  // Only what was there before is replaced: two incoming tools of one id both stay.
  const replaceable = new Set(replaceSameId ? existing.map(({ id }) => id) : []);
  for (const tool of incoming) {
    const place = merged.findIndex(({ id }) => id === tool.id);
    if (place >= 0 && replaceable.delete(tool.id)) {
      merged[place] = tool;
      continue;
    }
    const name = freeName(tool, merged);
    merged.push({ ...tool, id: place >= 0 ? newSavedToolId() : tool.id, name });
  }
  return merged;
}

function freeName({ name, set }: SavedTool, tools: readonly SavedTool[]): string {
  const taken = new Set(tools.filter((tool) => tool.set === set).map((tool) => tool.name));
  let free = name;
  for (let number = 2; taken.has(free); number++) {
    const suffix = ` (${number})`;
    free = name.slice(0, MAX_TOOL_NAME - suffix.length).trimEnd() + suffix;
  }
  return free;
}

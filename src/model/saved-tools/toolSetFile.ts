import { isPlainObject } from "@quorvel/core/plainObject";
import { MAX_TOOL_NAME, newSavedToolId, readSavedTool, type SavedTool, ToolSetError } from "./savedTool";

const FORMAT = "quorvel-markup-toolset";
const VERSION = 2;
const MAX_SHOWN_VERSION = 20;

export const MAX_SAVED_TOOLS = 500;

export function writeToolSetFile(tools: readonly SavedTool[]): string {
  return JSON.stringify({ format: FORMAT, version: VERSION, tools }, null, 2);
}

/** Reads a whole tool set file or refuses it with a `ToolSetError`, whose message is for people. */
export function readToolSetFile(text: string): SavedTool[] {
  const file = parseJson(text);
  if (!isPlainObject(file) || file.format !== FORMAT) throw new ToolSetError("This is not a Quorvel tool set file.");
  const { version, tools } = file;
  if (version !== 1 && version !== VERSION) {
    const shown = JSON.stringify(version)?.slice(0, MAX_SHOWN_VERSION);
    throw new ToolSetError(`Tool set version ${shown} is not supported. Expected version 1 or 2.`);
  }
  if (!Array.isArray(tools)) throw new ToolSetError("The tool set has no tools list.");
  if (tools.length > MAX_SAVED_TOOLS) {
    throw new ToolSetError(`The tool set has ${tools.length} tools; at most ${MAX_SAVED_TOOLS} are kept.`);
  }
  return tools.map(readSavedTool);
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new ToolSetError("The file is not valid JSON.");
  }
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

import { isToolKind, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import { parseAccelerator } from "../menu-bar/menuEntry";
import type { Command } from "./command";
import { documentCommands } from "./documentCommands";
import { editCommands } from "./editCommands";
import { fileCommands } from "./fileCommands";
import { sheetCommands } from "./sheetCommands";
import { viewCommands } from "./viewCommands";

const table = { ...fileCommands, ...documentCommands, ...editCommands, ...viewCommands, ...sheetCommands };

export type CommandId = keyof typeof table;

/** What works on the application or the drawing in front. What is done to pages stands in `pageCommands.ts`. */
export const commands: { readonly [id in CommandId]: Command } = table;

/** What it is called where nothing else is said: without the marks of its menu. */
export function commandLabel({ menu, tool, shortcut, sheet }: Command): string {
  return menu === undefined ? (shortcut ?? tool ?? sheet)!.label : parseAccelerator(menu).text.replace(/\.\.\.$/, "");
}

export function isCommandId(id: string): id is CommandId {
  return Object.hasOwn(commands, id);
}

/** Each tool is chosen by a command, too: "tool:" and its id. */
export function toolOfCommand(id: string): ToolKind | null {
  const tool = id.startsWith("tool:") ? id.slice("tool:".length) : "";
  return isToolKind(tool) ? tool : null;
}

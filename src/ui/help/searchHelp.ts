import { tabOfTool } from "@app/commands/tool-choice/ribbonTabs";
import {
  firstToolOf,
  isToolKind,
  measureToolGroups,
  type ToolKind,
  toolRegistry,
} from "@app/model/tool-registry/toolRegistry";
import { shortcutCommands } from "@app/ui/menus/commands/shortcuts";
import { HELP_TOPICS, type HelpTarget, type HelpTopic, type KeyLookup, menuEntry, toolHelpTarget } from "./topics";

export const MAX_QUERY_CHARS = 80;
const MAX_COMMANDS = 8;
const SHORTEST_FIELD_WORD = 4;

/** A command as help lists it. */
export interface HelpCommand {
  readonly id: string;
  readonly label: string;
  readonly group: string;
}

export type HelpResult =
  | { readonly kind: "topic"; readonly topic: HelpTopic }
  | {
      readonly kind: "command";
      readonly id: string;
      readonly label: string;
      readonly key: string | undefined;
      readonly target: HelpTarget | null;
    };

/** Every command that help can tell of, the tools last. */
export function helpCommands(): readonly HelpCommand[] {
  const commands = shortcutCommands().filter(({ id }) => id !== "help" && !id.startsWith("tool:"));
  const tools = toolRegistry.map(({ id, label }) => ({ id: `tool:${id}`, label, group: "Tools" }));
  return [...commands, ...tools];
}

function normaliseHelpText(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();
}

/** Everything in which each word of the query begins a word. An empty query lists the topics. */
export function searchHelp(query: string, commands: readonly HelpCommand[], key: KeyLookup): readonly HelpResult[] {
  const words = normaliseHelpText(query.slice(0, MAX_QUERY_CHARS)).split(" ").filter(Boolean);
  const matches = (text: string) => {
    const found = normaliseHelpText(text).split(" ");
    return words.every((word) => found.some((other) => other.startsWith(word)));
  };
  const topics = HELP_TOPICS.filter(({ title, words: others, steps }) => {
    return matches([title, ...others, ...steps(key)].join(" "));
  });
  const found = words.length === 0 ? [] : commands.filter(({ label }) => matches(label)).slice(0, MAX_COMMANDS);
  return [
    ...topics.map((topic): HelpResult => ({ kind: "topic", topic })),
    ...found.map((command): HelpResult => {
      const { id, label } = command;
      return { kind: "command", id, label, key: key(id), target: commandHelpTarget(command) };
    }),
  ];
}

/** What commands stand in that aren't entries of the menu that their group is named after. */
const OTHER_PLACES: { readonly [command: string]: Omit<HelpTarget, "label"> | null } = {
  rotateCw: menuEntry("View", "rotateView"),
  rotateCcw: menuEntry("View", "rotateView"),
  marquee: { selector: ".zoom-box" },
  zoomSelection: { selector: ".zoom-box" },
  commandSearch: menuEntry("Help", "commandSearch"),
  shortcuts: menuEntry("Help", "shortcuts"),
  escape: null,
};

/** The control that runs a command, or what it is found in; null when there is none to point at. */
function commandHelpTarget({ id, label, group }: HelpCommand): HelpTarget | null {
  const tool = id.startsWith("tool:") ? id.slice("tool:".length) : null;
  if (tool !== null) return isToolKind(tool) ? toolTarget(tool, label) : null;
  if (Object.hasOwn(OTHER_PLACES, id)) return OTHER_PLACES[id] && { ...OTHER_PLACES[id], label };
  return group === "File" || group === "Edit" || group === "View" ? { ...menuEntry(group, id), label } : null;
}

/** Some measuring tools only stand in the list beside the first one of their kind. */
function toolTarget(tool: ToolKind, label: string): HelpTarget | null {
  const tab = tabOfTool(tool);
  const group = measureToolGroups.find(({ tools }) => tools.includes(tool));
  const first = group ? firstToolOf(group) : tool;
  const target = tab && toolHelpTarget(first, label, tab);
  return target && first !== tool ? { ...target, selector: `.tool-group:has(${target.selector})` } : target;
}

/** What to look for when help is asked for in a field: its label, or else the longest word of it that finds anything. */
export function helpQueryForField(label: string, commands: readonly HelpCommand[], key: KeyLookup): string {
  const whole = normaliseHelpText(label.slice(0, MAX_QUERY_CHARS));
  if (!whole) return "";
  const words = whole
    .split(" ")
    .filter(({ length }) => length >= SHORTEST_FIELD_WORD)
    .map((word) => word.replace(/s$/, ""));
  const byLength = [...new Set(words)].sort((a, b) => b.length - a.length);
  return [whole, ...byLength].find((query) => searchHelp(query, commands, key).length > 0) ?? "";
}

import { tabOfTool } from "@app/commands/tool-choice";
import { isToolKind, toolRegistry } from "@app/model/tool-registry";
import { shortcutCommands } from "@app/ui/menus/commands";
import { HELP_TOPICS, type HelpTarget, type HelpTopic, type KeyLookup, menuHelpTarget, toolHelpTarget } from "./topics";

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

/** The control that runs a command; null when there is none to point at. */
function commandHelpTarget({ id, label, group }: HelpCommand): HelpTarget | null {
  const tool = id.startsWith("tool:") ? id.slice("tool:".length) : null;
  if (tool !== null) {
    const tab = isToolKind(tool) ? tabOfTool(tool) : null;
    return tab && toolHelpTarget(tool, label, tab);
  }
  return group === "File" || group === "Edit" || group === "View" ? menuHelpTarget(group, id, label) : null;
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

/*
 * Puts default tool sets into the chest and brings unchanged tools of older defaults up to
 * today's. seedDefaultToolSets reads the record and the chest, lets withUpgrades swap tools and
 * then withDefaults add sets, both on plain lists, and writes the result in one go. The record is
 * stored after the chest, so a failed chest write leaves the record as it was.
 */
import type { ToolChestLists } from "@app/adapter/tools/toolSets";
import { browserStorage } from "@app/model/keptSetting";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { MAX_SAVED_TOOLS, mergeSavedTools } from "@app/model/saved-tools/toolSetFile";
import { appStore } from "@app/state/app-store/appStore";
import { startsWithoutToolSets } from "@app/state/panel-stores/toolSetsHint";
import { chestLists, chestStore, freeToolName, isSameSetName, MAX_SETS, setChestLists } from "../model/toolChest";
import {
  CONTROLS_SET,
  DEFAULTS_VERSION,
  type DefaultToolSet,
  defaultToolSets,
  firstTags,
  isAsMade,
  TAKEOFF_SET,
  type ToolTemplate,
} from "./defaultToolSets";
import { type DefaultsRecord, lastIds, storeDefaults, storedDefaults } from "./record";

const NAME_BASE = 54;

/** Whether the chest may be given tools: what couldn't be read or written must not be mixed with them. */
function maySeed(): boolean {
  return browserStorage() !== null && appStore.get().savedToolsError === null && !startsWithoutToolSets();
}

/** Gives the default sets that the person has not had yet, and the names of those. Null when it may not. */
export function seedDefaultToolSets(): readonly string[] | null {
  if (!maySeed()) return null;
  const record = storedDefaults();
  const before = chestLists();
  const upgraded = { ...before, tools: withUpgrades(before, record) };
  const { lists, seeded, added } = withDefaults(upgraded, record);
  // Lists are compared by identity. withUpgrades maps to a new array even when no tool matched, so
  // that counts as a change, too.
  const isChanged = added.length > 0 || lists.sets !== before.sets || lists.tools !== before.tools;
  // What could not be stored is offered again at the next start.
  if (isChanged && !setChestLists(lists)) return null;
  // Stored even when no set was added: the raised version keeps the same upgrade from running
  // again. Math.max leaves a higher version in the record alone.
  storeDefaults({
    version: Math.max(record.version, DEFAULTS_VERSION),
    seeded: lastIds([...record.seeded, ...seeded]),
    deleted: record.deleted,
  });
  if (record.version === 0 && added.length > 0) chestStore.set({ unsettled: added });
  // An empty list still counts as success for the caller, which tells it from null by truthiness.
  return added;
}

/** Tools of earlier versions that nobody changed become those of today. */
function withUpgrades({ sets, tools }: ToolChestLists, { version, deleted }: DefaultsRecord): readonly SavedTool[] {
  const upgrade = (setId: string, newer: (tool: SavedTool) => ToolTemplate | undefined) => {
    // The set is found by id but its tools by its current name, so a renamed default set is still
    // upgraded.
    const set = deleted.includes(setId) ? undefined : sets.find(({ id }) => id === setId);
    if (!set) return tools;
    return tools.map((tool) => {
      const template = tool.set === set.name ? newer(tool) : undefined;
      return template ? { id: tool.id, set: tool.set, ...template } : tool;
    });
  };
  if (version === 1) {
    const { tools: today } = defaultToolSets.find(({ id }) => id === CONTROLS_SET)!;
    // firstTags and today's tools are paired by position. A tool that matches none gives index -1,
    // and today[-1] is undefined, so it stays as it is.
    return upgrade(CONTROLS_SET, (tool) => today[firstTags.findIndex((first) => isAsMade(tool, first))]);
  }
  if (version === 3) {
    const { tools: today } = defaultToolSets.find(({ id }) => id === TAKEOFF_SET)!;
    // Tools are compared with today's templates less their two count fields, and a match takes the
    // whole template with them.
    return upgrade(TAKEOFF_SET, (tool) => today.find((template) => isAsMade(tool, withoutMarker(template))));
  }
  return tools;
}

function withoutMarker({ countShape: _shape, countCode: _code, ...template }: ToolTemplate): ToolTemplate {
  return template;
}

interface Seeded {
  readonly lists: ToolChestLists;
  readonly seeded: readonly string[];
  readonly added: readonly string[];
}

function withDefaults(before: ToolChestLists, { seeded: had, deleted }: DefaultsRecord): Seeded {
  let { sets, tools } = before;
  const seeded: string[] = [];
  const added: string[] = [];
  for (const fresh of defaultToolSets) {
    if (had.includes(fresh.id) || deleted.includes(fresh.id)) continue;
    // Only a default set without tools takes over a set of the same name that has no id; one with
    // tools is added beside it.
    const own = fresh.tools.length === 0 ? sets.find((set) => !set.id && isSameSetName(set.name, fresh.name)) : null;
    if (own) sets = sets.map((set) => (set === own ? { ...set, id: fresh.id } : set));
    else if (!sets.some(({ id }) => id === fresh.id)) {
      // Stops at the first set that doesn't fit. It and the later ones stay out of `seeded`, so a
      // later start can offer them.
      if (sets.length >= MAX_SETS || tools.length + fresh.tools.length > MAX_SAVED_TOOLS) break;
      const name = freeToolName(
        fresh.name,
        sets.map((set) => set.name),
        NAME_BASE,
      );
      sets = [...sets, { name, id: fresh.id, collapsed: false }];
      tools = mergeSavedTools(tools, toolsOf(fresh, name));
      added.push(name);
    }
    seeded.push(fresh.id);
  }
  return { lists: { sets, tools }, seeded, added };
}

/** Windows that open together each make the same tools, so that there is one of each in the end. */
function toolsOf({ id, tools }: DefaultToolSet, set: string): SavedTool[] {
  // Ids follow the place in the template list, counted from 1: the third tool of set "x" is "x.3".
  return tools.map((template, place) => ({ id: `${id}.${place + 1}`, set, ...template }));
}

import type { ToolSet } from "@app/adapter/tools/toolSets";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { type ChestServer, chestHooks } from "../chestHooks";
import { chestLists, setChestLists } from "../model/toolChest";
import { defaultToolSets, isAsMade } from "./defaultToolSets";
import { type DefaultsRecord, lastIds, readDefaultsRecord, storeDefaults, storedDefaults } from "./record";

const PATH = "/api/settings/toolsets.defaults";
const TIMEOUT_MS = 5000;
const MAX_ANSWER = 16_384;

/** Null while nobody is signed in at a server that can be reached. */
function settingOnServer(): ChestServer | null {
  const server = chestHooks.server?.() ?? null;
  const address = server?.address.replace(/\/+$/, "") ?? "";
  return server && /^https?:\/\/[^/]/i.test(address) ? { ...server, address: address + PATH } : null;
}

/** Brings this machine and the server in line. A server that doesn't answer changes nothing. */
export async function syncDefaultsRecord(): Promise<void> {
  const setting = settingOnServer();
  if (!setting) return;
  const { address, headers } = setting;
  let theirs: DefaultsRecord;
  try {
    const answer = await fetch(address, { headers, signal: AbortSignal.timeout(TIMEOUT_MS) });
    const text = answer.ok ? await answer.text() : "";
    if (text === "" || text.length > MAX_ANSWER) return;
    theirs = readDefaultsRecord((JSON.parse(text) as { readonly value?: unknown } | null)?.value);
  } catch {
    return;
  }
  const merged = mergeDefaultsRecord(theirs);
  if (!isSameRecord(merged, theirs)) await pushDefaultsRecord(merged);
}

async function pushDefaultsRecord(record: DefaultsRecord): Promise<void> {
  const setting = settingOnServer();
  if (!setting) return;
  const { address, headers } = setting;
  try {
    await fetch(address, {
      method: "PUT",
      headers: { ...headers, "Content-Type": "application/json" },
      body: JSON.stringify(record),
      signal: AbortSignal.timeout(TIMEOUT_MS),
    });
  } catch {
    // It goes along with the next one.
  }
}

function isSameRecord(a: DefaultsRecord, b: DefaultsRecord): boolean {
  const haveSame = (one: readonly string[], other: readonly string[]) =>
    one.length === other.length && one.every((id) => other.includes(id));
  return a.version === b.version && haveSame(a.seeded, b.seeded) && haveSame(a.deleted, b.deleted);
}

/** Joins the server's record with the one here, and takes away the sets that were deleted elsewhere. */
export function mergeDefaultsRecord(theirs: DefaultsRecord): DefaultsRecord {
  const ours = storedDefaults();
  const merged = {
    version: Math.max(ours.version, theirs.version),
    seeded: lastIds([...ours.seeded, ...theirs.seeded]),
    deleted: lastIds([...ours.deleted, ...theirs.deleted]),
  };
  // A set that is here although it was deleted here came back by undo: it stays.
  dropSets(merged.deleted.filter((id) => !ours.deleted.includes(id)));
  storeDefaults(merged);
  return merged;
}

/** A set that someone put work into becomes an ordinary one instead, so that nothing is lost. */
function dropSets(deleted: readonly string[]): void {
  const { sets, tools } = chestLists();
  const found = sets.filter(({ id }) => id !== undefined && deleted.includes(id));
  if (found.length === 0) return;
  const toolsIn = ({ name }: ToolSet) => tools.filter(({ set }) => set === name);
  const dropped = new Set(found.filter((set) => isUntouched(set, toolsIn(set))));
  const left = sets.filter((set) => !dropped.has(set));
  const names = new Set(Array.from(dropped, ({ name }) => name));
  setChestLists({
    sets: left.map((set) => (found.includes(set) ? withoutId(set) : set)),
    tools: names.size > 0 ? tools.filter(({ set }) => !names.has(set)) : tools,
  });
}

function withoutId({ id: _, ...set }: ToolSet): ToolSet {
  return set;
}

function isUntouched({ id }: ToolSet, tools: readonly SavedTool[]): boolean {
  const templates = defaultToolSets.find((set) => set.id === id)?.tools ?? [];
  return tools.every((tool) => templates.some((template) => isAsMade(tool, template)));
}

/** For a set that the person deletes: it isn't given to them again, here or elsewhere. */
export function forgetDeletedDefault(id: string | undefined): void {
  if (!defaultToolSets.some((set) => set.id === id)) return;
  const record = storedDefaults();
  if (id === undefined || record.deleted.includes(id)) return;
  const changed = { ...record, deleted: lastIds([...record.deleted, id]) };
  storeDefaults(changed);
  if (record.version > 0) void pushDefaultsRecord(changed);
}

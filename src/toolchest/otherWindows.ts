import { readToolSetList, type ToolChestLists } from "@app/adapter/tools/toolSets";
import { setSavedTools } from "@app/commands/tool-choice/savedTools";
import { browserStorage, keptText } from "@app/model/keptSetting";
import { loadSavedTools, SAVED_TOOLS_KEY } from "@app/model/saved-tools/savedToolStorage";
import { writeToolSetFile } from "@app/model/saved-tools/toolSetFile";
import { appStore } from "@app/state/app-store/appStore";
import { crossStep } from "./model/chestHistory";
import { chestStore, setChestSets } from "./model/toolChest";

export const WINDOWS_CHANNEL = "quorvel-markup.toolsets";
const QUIET_MS = 200;
const keptTools = keptText(SAVED_TOOLS_KEY, (text) => text);

/** What a window did to its tools, as it tells the others. */
export interface ChestChange {
  readonly from: ToolChestLists;
  readonly to: ToolChestLists;
}

/**
 * All windows of the application keep their tools in one place, and each writes the whole list. So they tell each other
 * what they change, and each makes the others' changes, too: of two that save at once, neither loses a tool.
 */
export function followOtherWindows(): () => void {
  takeStoredTools();
  const channel = new BroadcastChannel(WINDOWS_CHANNEL);
  let told = heldLists();
  let check: ReturnType<typeof setTimeout> | undefined;

  const tell = () => {
    const lists = heldLists();
    // Tools that found no room in the storage live here alone.
    if (isSame(lists, told) || appStore.get().savedToolsError) return;
    channel.postMessage({ from: told, to: lists } satisfies ChestChange);
    told = lists;
  };
  // An edit may change the sets first and then their tools: it is told as one.
  const follow = () => {
    if (!isSame(heldLists(), told)) queueMicrotask(tell);
  };
  channel.onmessage = ({ data: { from, to } }: MessageEvent<ChestChange>) => {
    const held = heldLists();
    const lists = crossStep(held, from, to, true);
    told = isSame(held, told) ? lists : crossStep(told, from, to, true);
    chestStore.set({ sets: lists.sets });
    appStore.set({ savedTools: lists.tools });
    clearTimeout(check);
    check = setTimeout(storeWhatIsMissing, QUIET_MS);
  };

  const offs = [appStore.subscribe(follow), chestStore.subscribe(follow)];
  return () => {
    for (const off of offs) off();
    clearTimeout(check);
    channel.close();
  };
}

function heldLists(): ToolChestLists {
  return { sets: chestStore.get().sets, tools: appStore.get().savedTools };
}

function isSame(a: ToolChestLists, b: ToolChestLists): boolean {
  return a.sets === b.sets && a.tools === b.tools;
}

/** Another window may have changed them while this one started. */
function takeStoredTools(): void {
  const read = loadSavedTools(browserStorage());
  if (!read.ok || appStore.get().savedToolsError) return;
  chestStore.set({ sets: readToolSetList() });
  appStore.set({ savedTools: read.tools });
}

/** Where two wrote at once, the storage has what the last one knew. */
function storeWhatIsMissing(): void {
  const { savedTools, savedToolsError } = appStore.get();
  if (savedToolsError || keptTools.get() === writeToolSetFile(savedTools)) return;
  setSavedTools(savedTools);
  setChestSets(chestStore.get().sets);
}

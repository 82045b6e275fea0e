import { keptFlag, keptText } from "@app/model/keptSetting";
import { Store } from "../store";

const kept = keptText("quorvel-markup.hint.toolsets.v1", (text) => text);
const showsInTests = keptFlag("quorvel-markup.toolsets.seed-under-test");

/** Whether the hint was marked as seen since the page was loaded. */
export const toolSetsHintStore = new Store({ isDone: false });

/**
 * Browsers that a test drives start without the default tool sets and their hint, which would be in its way, unless the
 * storage says "1". The desktop window is driven too, but by its own host.
 */
export function startsWithoutToolSets(): boolean {
  const isDriven = globalThis.navigator?.webdriver === true && !globalThis.window?.quorvelDesktop;
  return isDriven && !showsInTests.get();
}

export function showsToolSetsHint(): boolean {
  if (toolSetsHintStore.get().isDone) return false;
  return !startsWithoutToolSets() && kept.get() !== "done";
}

export function markToolSetsHintDone(): void {
  if (toolSetsHintStore.get().isDone) return;
  kept.set("done");
  toolSetsHintStore.set({ isDone: true });
}

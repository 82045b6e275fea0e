import { browserStorage, storeText } from "../browserStorage";
import { Store } from "../store";

const HINT_KEY = "quorvel-markup.hint.toolsets.v1";
/** Shows the hint under browser automation too, where it would be in the way of other tests. */
const SHOWN_IN_TESTS_KEY = "quorvel-markup.toolsets.seed-under-test";

/** Whether the hint was marked as seen since the page was loaded. */
export const toolSetsHintStore = new Store({ isDone: false });

export function showsToolSetsHint(): boolean {
  if (toolSetsHintStore.get().isDone) return false;
  const storage = browserStorage();
  try {
    if (globalThis.navigator?.webdriver && storage?.getItem(SHOWN_IN_TESTS_KEY) !== "1") return false;
    return storage?.getItem(HINT_KEY) !== "done";
  } catch {
    return true;
  }
}

export function markToolSetsHintDone(): void {
  if (toolSetsHintStore.get().isDone) return;
  storeText(HINT_KEY, "done");
  toolSetsHintStore.set({ isDone: true });
}

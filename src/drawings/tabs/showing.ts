import { appStore, EMPTY_DOC } from "@app/state/app-store";
import { type Drawing, frontDrawing, type Turn } from "@app/state/drawing";
import { currentAdapter } from "@app/state/engine-access";
import { viewerStore } from "@app/state/viewer-store";

let changes = 0;

/** The drawing in front is being changed for another one that is open already. */
export function switchingTabs(): boolean {
  return changes > 0;
}

export async function whileSwitching<Result>(work: () => Promise<Result>): Promise<Result> {
  changes++;
  try {
    return await work();
  } finally {
    changes--;
  }
}

export function activeDrawing(): Drawing | null {
  const { tabs, active } = viewerStore.get().tabs;
  return tabs.find(({ id }) => id === active)?.drawing ?? null;
}

/** Brings the drawing of the active tab to the front, unless it is there; without tabs the page is empty. */
export async function showActive(turn: Turn): Promise<boolean> {
  const drawing = activeDrawing();
  const adapter = currentAdapter();
  if (!drawing) {
    await adapter.close(turn);
    appStore.set({ doc: EMPTY_DOC });
    return false;
  }
  if (frontDrawing() === drawing) return true;
  return whileSwitching(async () => {
    await adapter.leaveDrawing(turn);
    return adapter.showDrawing(drawing, turn).then(
      () => true,
      () => false, // the page shows why, and a click on the tab tries again
    );
  });
}

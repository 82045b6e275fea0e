import { EMPTY_DOC } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, whileVisiting } from "@app/state/drawing/front";
import { inTurnOf, type Turn } from "@app/state/drawing/turns";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import { viewHooks } from "@app/state/engine-access/hooks/interfaceHooks";
import { hasTab, viewerStore } from "@app/state/viewer-store/viewerStore";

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
  if (frontDrawing()) {
    const giveUp = await adapter.prepareDrawing(drawing, turn);
    if (activeDrawing() !== drawing) {
      giveUp(); // the person went on
      return showActive(turn);
    }
  }
  await adapter.leaveDrawing(turn);
  return adapter.showDrawing(drawing, turn).then(
    () => true,
    () => false, // the page shows why, and a click on the tab tries again
  );
}

/**
 * Does what needs a drawing in front. The person may have gone on to another by now, which returns afterwards: all that they
 * do meanwhile is for that one. Null when the drawing is closed.
 */
export async function whileInFront<Result>(
  drawing: Drawing,
  turn: Turn,
  work: () => Promise<Result>,
): Promise<Result | null> {
  if (frontDrawing() === drawing) return work();
  if (!hasTab(drawing)) return null;
  const adapter = currentAdapter();
  if (frontDrawing()) await adapter.prepareDrawing(drawing, turn);
  const giveBackInput = await viewHooks.holdInput?.();
  return whileVisiting(async () => {
    try {
      await adapter.leaveDrawing(turn);
      await adapter.showDrawing(drawing, turn);
      return await work();
    } finally {
      await showActive(turn);
    }
  }).finally(giveBackInput);
}

/**
 * As `whileInFront`, in a turn of its own: for work in several steps that must not end half-way. Its steps hand the
 * turn on.
 */
export function workOn<Result>(drawing: Drawing, work: (turn: Turn) => Promise<Result>): Promise<Result | null> {
  return inTurnOf(drawing, (turn) => whileInFront(drawing, turn, () => work(turn)));
}

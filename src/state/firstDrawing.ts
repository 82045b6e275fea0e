import { appStore } from "./app-store/appStore";
import { Store } from "./store";

/** Whether the page is about to open a drawing by itself. Until then nobody is asked to open one. */
export const firstDrawing = new Store({ isAwaited: false });

/** Ends when a drawing begins to open, or when none will. */
export function awaitFirstDrawing(whenGivenUp: Promise<unknown>): void {
  const end = () => {
    stop();
    if (firstDrawing.get().isAwaited) firstDrawing.set({ isAwaited: false });
  };
  const stop = appStore.subscribe(() => {
    if (appStore.get().doc.phase !== "empty") end();
  });
  firstDrawing.set({ isAwaited: true });
  whenGivenUp.then(end, end);
}

import type { Drawing } from "@app/state/drawing/drawing";
import { type LiveSaving, liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { useStore } from "@app/state/useStore";
import { currentLiveClient, liveSavingOf, liveStore } from "./liveStore";

/** What panels outside the session ask of it. Without a session nothing is new. */

const NONE: readonly string[] = [];

/** The markups and answers that are new to this person. */
export function useUnreadIds(): readonly string[] {
  return useStore(liveStore, (view) => view?.unread ?? NONE);
}

export function markRead(ids: readonly string[]): void {
  currentLiveClient()?.markRead(ids);
}

export function markAllRead(): void {
  currentLiveClient()?.markAllRead();
}

/** Tells the others of a status that the person gave. */
export function shareStatus(markupId: string, setId: string, value: string): void {
  const docId = liveStore.get()?.docId;
  if (docId) currentLiveClient()?.statusOp(docId, markupId, setId, value);
}

/** How the session keeps the drawing in front; null when it doesn't. */
export function useLiveSaving(): LiveSaving | null {
  const status = useStore(liveStore, (view) => (view?.docId ? view.status : null));
  const pending = useStore(liveStore, (view) => view?.pending ?? 0);
  const unshared = useStore(liveStore, (view) => view?.unshared ?? 0);
  const asking = useStore(liveStore, (view) => view?.asking ?? 0);
  return status && liveSavingOf({ status, pending, unshared, asking });
}

/** Tells which of the open drawings are the session's. */
export function useSessionDrawings(): (drawing: Drawing) => boolean {
  useStore(liveStore, (view) => view?.docId); // it has changed once another of them is open
  return (drawing) => (liveSessionHooks.savingOf?.(drawing) ?? null) !== null;
}

/** Whether the person takes part in a live session, or did until it ended. */
export function useIsInSession(): boolean {
  return useStore(liveStore, (view) => view !== null);
}

import type { LiveSaving } from "@app/state/engine-access/hooks/commandHooks";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { Attendee } from "../protocol/sessionRecords";
import type { SessionFacts } from "../shared-markups/sessionFacts";
import type { LiveSessionClient } from "./LiveSessionClient";

/** What the page shows of the live session that the person is in. */
export interface LiveView {
  readonly sessionId: string;
  /** "offline" while the connection is lost; "waiting" until the owner lets the person in. */
  readonly status: "connecting" | "open" | "waiting" | "offline" | "ended";
  /** As the server gave it, once the session has ended. */
  readonly endedReason: string | null;
  readonly snapshot: SessionFacts | null;
  readonly you: Attendee | null;
  /** The session's document in front. */
  readonly docId: string | null;
  /** How many of the person's changes the server doesn't have. */
  readonly pending: number;
  /** How many of them it has refused. */
  readonly unshared: number;
  /** How many of them wait for the session's owner. */
  readonly asking: number;
  /** New markups and answers of others in that document, by id. */
  readonly unread: readonly string[];
  readonly unreadByDoc: Readonly<Record<string, number>>;
}

export function liveSavingOf({
  status,
  pending,
  unshared,
  asking,
}: Pick<LiveView, "status" | "pending" | "unshared" | "asking">): LiveSaving {
  const isWaiting = status === "open" && asking > 0 && asking === pending - unshared;
  return { status: isWaiting ? "waiting" : status === "connecting" ? "offline" : status, pending, unshared };
}

const store = new Store<{ readonly view: LiveView | null }>({ view: null });

/** Null outside a live session. */
export const liveStore = {
  get: () => store.get().view,
  set: (view: LiveView | null) => store.set({ view }),
  /** Changes the view if there is one. */
  patch(fields: Partial<LiveView>): void {
    const { view } = store.get();
    if (view) store.set({ view: { ...view, ...fields } });
  },
  subscribe: store.subscribe,
};

export function useLiveView(): LiveView | null {
  return useStore(liveStore, (view) => view);
}

let current: LiveSessionClient | null = null;

/** That of the session that the person is in; null outside one. */
export function currentLiveClient(): LiveSessionClient | null {
  return current;
}

export function setCurrentLiveClient(client: LiveSessionClient | null): void {
  current = client;
}

/*
 * Fills `lastRead` before the home area needs it and keeps it fresh. The first call subscribes to
 * both stores; every call also reads both lists, but waits for them only for a limited time. A
 * read that fails leaves in place what was read before.
 */
import { hubStore } from "@app/adapter/models/hubStore";
import { listKeptFiles } from "@app/drawings/drafts";
import { viewerStore } from "@app/state/viewer-store";
import { library } from "../../library/store";
import { readFolder } from "../library-screen/readFolder";
import { lastRead, TOP_FOLDER } from "./lastRead";

const MOST_RECENT = 15;
/** Nobody waits longer for them. */
const MOST_MS = 300;

let isFollowing = false;

/** Reads the lists, and from then on each again when it may have changed. */
export async function readListsAhead(): Promise<void> {
  if (!isFollowing) {
    isFollowing = true;
    // A string, because the values are compared with `===`: a new object would differ at each
    // change of the store.
    followMembers(hubStore, ({ ready, version }) => `${ready} ${version}`, readLibrary);
    followMembers(viewerStore, ({ tabs }) => tabs.tabs, readKept);
  }
  const tooLate = new Promise((resolve) => setTimeout(resolve, MOST_MS));
  // The race ends only the waiting. Reads that take longer go on and still fill `lastRead`.
  await Promise.race([Promise.all([readLibrary(), readKept()]), tooLate]);
}

function followMembers<State>(
  store: { get(): State; subscribe(listener: () => void): unknown },
  select: (state: State) => unknown,
  read: () => Promise<void>,
): void {
  let before = select(store.get());
  store.subscribe(() => {
    const now = select(store.get());
    if (now === before) return;
    before = now;
    void read();
  });
}

// Whoever shows a list that can't be read tells so.

async function readLibrary(): Promise<void> {
  const { ready, profile } = hubStore.get();
  // Nothing is lost by leaving here: once `ready` changes, the subscription reads again.
  if (!ready) return;
  const reading = Promise.all([library().recent(MOST_RECENT), readFolder(TOP_FOLDER, profile.email)]);
  // After a failure both are undefined, which the next line takes as a sign to keep the old lists.
  const [recent, documents] = await reading.catch(() => []);
  if (recent) Object.assign(lastRead, { recent, documents });
}

async function readKept(): Promise<void> {
  lastRead.kept = await listKeptFiles().catch(() => lastRead.kept);
}

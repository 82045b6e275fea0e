import type { KeptFileMeta } from "@app/drawings/drafts/draftRecords";
import { listKeptFiles } from "@app/drawings/drafts/keptFiles";
import { hubStore } from "@app/state/hubStore";
import type { LibraryItem } from "../../library/store/libraryItems";
import { library } from "../../library/store/opened";
import { openLibrary } from "../../library/store/openLibrary";
import { type FolderContents, type FolderQuery, readFolder } from "../library-screen/readFolder";

/** My documents, as they open. */
export const TOP_FOLDER: FolderQuery = { project: null, folder: null, search: "", sort: "name", descending: false };
export const MOST_RECENT = 15;

interface HomeLists {
  readonly recent: readonly LibraryItem[];
  readonly documents: FolderContents;
}

let lists: HomeLists | null = null;
let readVersion = -1;
let kept: readonly KeptFileMeta[] = [];

/** The library's lists as they were read when the home area opened. Null when it has changed since. */
export function listsAtOpening(): HomeLists | null {
  return readVersion === hubStore.get().version ? lists : null;
}

export function keptAtOpening(): readonly KeptFileMeta[] {
  return kept;
}

export async function readKept(): Promise<readonly KeptFileMeta[]> {
  kept = await listKeptFiles();
  return kept;
}

async function readLibrary(): Promise<void> {
  await openLibrary();
  const { version, profile } = hubStore.get();
  const [recent, documents] = await Promise.all([library().recent(MOST_RECENT), readFolder(TOP_FOLDER, profile.email)]);
  lists = { recent, documents };
  readVersion = version;
}

/** Has the home area open with its lists. They are read at each opening, and again by whoever shows one and follows it. */
export const homeReading = {
  isReady: () => false,
  // What fails is told by whoever shows it.
  prepare: () => Promise.allSettled([readLibrary(), readKept()]),
};

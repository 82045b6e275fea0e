import type { KeptFileMeta } from "@app/drawings/drafts";
import type { LibraryItem } from "../../library/store";
import type { FolderContents, FolderQuery } from "../library-screen/readFolder";

/** My documents, as they open. */
export const TOP_FOLDER: FolderQuery = { project: null, folder: null, search: "", sort: "name", descending: false };

/** The home area's lists as they were read last, so that it has them when it opens. Whoever shows one reads it anew. */
export const lastRead: {
  recent?: readonly LibraryItem[];
  documents?: FolderContents;
  kept: readonly KeptFileMeta[];
} = { kept: [] };

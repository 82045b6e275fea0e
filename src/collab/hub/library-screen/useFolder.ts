import { useHubStore } from "@app/adapter/models/hubStore";
import type { Project } from "@app/model/hub/project";
import { messageOf } from "@quorvel/core/messageOf";
import { useEffect, useRef, useState } from "react";
import { type LibraryItem, library, PERSONAL, type SortKey } from "../../library/store";
import { type FolderRights, folderRights, isFolderHidden } from "./folderRights";

/** An item with what the person may do with it, which depends on its folder. */
export interface LibraryRow {
  readonly item: LibraryItem;
  readonly rights: FolderRights;
}

export interface FolderContents {
  /** The folders from the top down to this one. */
  readonly path: readonly LibraryItem[];
  readonly rows: readonly LibraryRow[];
  readonly rights: FolderRights;
}

export interface FolderQuery {
  readonly project: Project | null;
  readonly folder: string | null;
  /** Finds items by name in the whole space. */
  readonly search: string;
  readonly sort: SortKey;
  readonly descending: boolean;
}

/** What a folder holds, or what was found, as far as the person may see it. */
export async function readFolder(query: FolderQuery, email: string): Promise<FolderContents> {
  const { project, folder, search, sort, descending } = query;
  const space = project?.id ?? PERSONAL;
  const path = folder === null ? [] : await folderPath(space, folder);
  const chain = path.map(({ id }) => id);
  if (isFolderHidden(project, email, chain)) throw new Error("You cannot see that folder.");
  const items = search ? await library().search(search, space) : await library().list(space, folder, sort, descending);
  const rows: LibraryRow[] = [];
  for (const item of items) {
    const above = search ? (await library().path(item.id)).slice(0, -1).map(({ id }) => id) : chain;
    const isHidden = isFolderHidden(project, email, item.kind === "folder" ? [...above, item.id] : above);
    if (!isHidden) rows.push({ item, rights: folderRights(project, email, above) });
  }
  return { path, rows, rights: folderRights(project, email, chain) };
}

async function folderPath(space: string, folder: string): Promise<readonly LibraryItem[]> {
  // A server's items are known once they were listed.
  if (!(await library().find(folder))) await library().siblings(space, null);
  const path = await library().path(folder);
  const last = path.at(-1);
  if (last?.space !== space || last.kind !== "folder") throw new Error("That folder no longer exists.");
  return path;
}

/** Rows that say what they said before stay the same records, so that they aren't drawn again. */
function withSameRows(contents: FolderContents, before: FolderContents | null): FolderContents {
  const known = new Map(before?.rows.map((row) => [JSON.stringify(row), row]));
  return { ...contents, rows: contents.rows.map((row) => known.get(JSON.stringify(row)) ?? row) };
}

interface FolderState {
  /** Null until it was read for the first time. */
  readonly contents: FolderContents | null;
  readonly error: string | null;
}

/** Follows the library. What was there stays in view until the new contents are. */
export function useFolder({ project, folder, search, sort, descending }: FolderQuery): FolderState {
  const [state, setState] = useState<FolderState>({ contents: null, error: null });
  const version = useHubStore((hub) => hub.version);
  const email = useHubStore(({ profile }) => profile.email);
  const reading = useRef<Promise<void>>(Promise.resolve());
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version tells that the library has changed
  useEffect(() => {
    let isCurrent = true;
    const read = async () => {
      if (!isCurrent) return; // many changes in a row are read once
      try {
        const contents = await readFolder({ project, folder, search, sort, descending }, email);
        if (isCurrent) setState((before) => ({ contents: withSameRows(contents, before.contents), error: null }));
      } catch (error) {
        if (isCurrent) setState({ contents: null, error: messageOf(error) });
      }
    };
    reading.current = reading.current.then(read);
    return () => {
      isCurrent = false;
    };
  }, [project, folder, search, sort, descending, email, version]);
  return state;
}

import type { Project } from "@app/model/hub/project";
import { type LibraryItem, PERSONAL } from "../../library/store/libraryItems";
import type { SortKey } from "../../library/store/librarySorting";
import { library } from "../../library/store/opened";
import { type FolderRights, folderRights, isFolderHidden } from "../../projects/folderRights";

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

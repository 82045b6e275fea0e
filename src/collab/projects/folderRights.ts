import type { Project } from "@app/model/hub/project";
import { can, folderAccess, satisfies } from "./projectModel";

/** What somebody may do with the items of one folder. */
export interface FolderRights {
  /** Save files that are there already. */
  readonly edit: boolean;
  readonly add: boolean;
  readonly rename: boolean;
  /** Move and delete. */
  readonly remove: boolean;
}

const ALL: FolderRights = { edit: true, add: true, rename: true, remove: true };

/** Without a project it is the person's own space. `chain` are the ids of the folders from the top down to this one. */
export function folderRights(project: Project | null, email: string, chain: readonly string[]): FolderRights {
  if (!project) return ALL;
  const level = folderAccess(project, email, chain);
  const edit = satisfies(level, "write");
  return {
    edit,
    add: edit && can(project, email, "addItems"),
    rename: edit && can(project, email, "renameItems"),
    remove: satisfies(level, "full") && can(project, email, "deleteItems"),
  };
}

export function isFolderHidden(project: Project | null, email: string, chain: readonly string[]): boolean {
  return project !== null && folderAccess(project, email, chain) === "hidden";
}

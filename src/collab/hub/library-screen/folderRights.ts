import type { Project } from "@app/model/hub/project";
import { can, folderAccess, satisfies } from "../../projects/projectModel";

/** What somebody may do with the items of one folder. */
export interface FolderRights {
  readonly add: boolean;
  readonly rename: boolean;
  /** Move and delete. */
  readonly remove: boolean;
}

const ALL: FolderRights = { add: true, rename: true, remove: true };

/** Without a project it is the person's own space. `chain` are the ids of the folders from the top down to this one. */
export function folderRights(project: Project | null, email: string, chain: readonly string[]): FolderRights {
  if (!project) return ALL;
  const level = folderAccess(project, email, chain);
  const mayWrite = satisfies(level, "write");
  return {
    add: mayWrite && can(project, email, "addItems"),
    rename: mayWrite && can(project, email, "renameItems"),
    remove: satisfies(level, "full") && can(project, email, "deleteItems"),
  };
}

export function isFolderHidden(project: Project | null, email: string, chain: readonly string[]): boolean {
  return project !== null && folderAccess(project, email, chain) === "hidden";
}

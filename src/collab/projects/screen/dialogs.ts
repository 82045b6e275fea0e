/*
 * Ties dialog names to their components. ProjectsScreen passes "new-project" and "join-project" to
 * openHubDialog, so renaming a key here means changing such calls too.
 */
import { FolderAccessDialog } from "./FolderAccessDialog";
import { MembersDialog } from "./MembersDialog";
import { DeleteProjectDialog, JoinProjectDialog, NewProjectDialog, RenameProjectDialog } from "./projectDialogs";
import { SenderKeyDialog } from "./SenderKeyDialog";

export const projectDialogs = {
  "new-project": NewProjectDialog,
  "join-project": JoinProjectDialog,
  "rename-project": RenameProjectDialog,
  "delete-project": DeleteProjectDialog,
  members: MembersDialog,
  "folder-access": FolderAccessDialog,
  "sender-key": SenderKeyDialog,
} as const;

/*
 * Ties each dialog name of the library screen to the component that draws it, and gives the
 * function that opens them by name, as the item menu does with "rename-item".
 */
import { dialogOpener } from "../../shared/dialogViews";
import { CopyToAccountDialog, VoidEnvelopeDialog } from "./accountDialogs";
import { DeleteDialog, MoveDialog, NewFolderDialog, RenameDialog } from "./itemDialogs";
import { CheckInDialog, RevisionsDialog } from "./revisionDialogs";

export const libraryDialogs = {
  "new-folder": NewFolderDialog,
  "rename-item": RenameDialog,
  "delete-items": DeleteDialog,
  "move-items": MoveDialog,
  "copy-to-account": CopyToAccountDialog,
  "void-envelope": VoidEnvelopeDialog,
  "check-in": CheckInDialog,
  revisions: RevisionsDialog,
} as const;

/**
 * Only the type of the map goes in, so the names are checked when compiling.
 */
export const openLibraryDialog = dialogOpener<typeof libraryDialogs>();

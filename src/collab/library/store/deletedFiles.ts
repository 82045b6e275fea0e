import { showToast } from "@app/state/app-store/toasts";
import { noteChange } from "@app/state/drawing/changes";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { findFile } from "./findFile";
import { libraryFileOf } from "./libraryFiles";
import { PERSONAL } from "./libraryItems";
import { originOf, recordOrigin } from "./origins";

/**
 * A drawing stays open when its file is deleted from My documents, here or in another window. Then nothing has its markups any
 * more: it is unsaved, belongs nowhere, and can be saved as a new file.
 */
export async function letGoOfDeletedFiles(): Promise<void> {
  for (const { drawing } of viewerStore.get().tabs.tabs) {
    const file = libraryFileOf(drawing);
    const origin = originOf(drawing);
    if (!file || origin?.kind !== "library" || origin.space !== PERSONAL) continue;
    const item = await findFile(file.id);
    if (libraryFileOf(drawing)?.id !== file.id) continue;
    if (item) {
      if (item.space !== PERSONAL) recordOrigin(drawing, { ...origin, space: item.space });
      continue;
    }
    recordOrigin(drawing, null);
    noteChange(drawing);
    showToast(`${drawing.name} is still open, but no longer in My documents. Save it to keep it.`);
  }
}

import { wantDrafts } from "@app/drawings/drafts/wantedDrafts";
import { showToast } from "@app/state/app-store/toasts";
import { messageOf } from "@quorvel/core/messageOf";

/** For start-up. From then on drawings can be saved to the library, whether or not the person has looked at it. */
export function offerLibrary(): Promise<void> {
  return import("./store/openLibrary")
    .then(({ openLibrary }) => openLibrary())
    .catch((error) => showToast(`The library could not open: ${messageOf(error)}`, "error"));
}

/**
 * Opens a file that this window left unsaved, with its drafts. They are found by the drawing's name, which can be another
 * than its file has. False when it can't be opened.
 */
export async function openLeftFile(id: string, name: string): Promise<boolean> {
  const { findFile, openFromLibrary, openLibrary } = await import("./store");
  try {
    await openLibrary();
    const item = await findFile(id);
    if (!item) return false;
    wantDrafts(id);
    await openFromLibrary(item, name);
    return true;
  } catch (error) {
    console.warn("A file of the library could not be opened again:", error);
    return false;
  }
}

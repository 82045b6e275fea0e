import { openBytes } from "@app/drawings/opening/openBytes";
import { activate } from "@app/drawings/tabs/drawingTabs";
import type { Drawing } from "@app/state/drawing/drawing";
import { navigateHub } from "@app/state/hubStore";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { newId } from "@quorvel/annotations/model/markupRecord";
import { connectorOf } from "../../cloud/connectors/connectAccount";
import { awaitMarkups, dropAwaitedMarkups } from "./keptMarkups";
import { libraryFileOf, recordLibraryFile } from "./libraryFiles";
import type { LibraryItem } from "./libraryItems";
import { library } from "./opened";
import { recordOrigin } from "./origins";

/** The files of drawings that don't have the library's markups yet. */
const early = new WeakMap<Drawing, LibraryItem>();

/** The id of the file that such a drawing is from: after a crash it opens from there. */
export function fileComingTo(drawing: Drawing): string | null {
  return early.get(drawing)?.id ?? null;
}

/** False when no tab has the file as it is now. */
async function showTabOf({ id, saved }: LibraryItem): Promise<boolean> {
  const tab = viewerStore.get().tabs.tabs.find(({ drawing }) => {
    const file = libraryFileOf(drawing) ?? early.get(drawing);
    return file?.id === id && file.saved === saved;
  });
  if (!tab) return false;
  navigateHub({ view: "viewer" });
  await activate(tab.id);
  return true;
}

/** Opens a file of the library with its markups, or goes to its tab. False when no tab has it, which the page shows. */
export async function openFromLibrary({ id }: LibraryItem, name?: string): Promise<boolean> {
  const item = await library().newest(id);
  if (await showTabOf(item)) return true;
  const bytes = await library().read(id);
  const markups = await library().readMarkups(id, bytes);
  await library().markOpened(id);
  if (await showTabOf(item)) return true; // whoever waits for a slow server may have asked twice
  const drawingId = newId();
  const laid = markups === null ? Promise.resolve(true) : awaitMarkups(drawingId, markups);
  const drawing = await openBytes(bytes, name ?? item.name, { id: drawingId, home: id });
  if (!drawing) {
    dropAwaitedMarkups(drawingId);
    return false;
  }
  const known = { markups, from: drawing.bytes };
  early.set(drawing, item);
  void laid.then((isLaid) => {
    early.delete(drawing);
    // Without its markups the drawing must not take the file's place: it is saved as a new one.
    if (isLaid) recordLibraryFile(drawing, item, known);
  });
  return true;
}

export async function openFromAccount(
  accountId: string,
  folderId: string | null,
  fileId: string,
  name: string,
): Promise<void> {
  const connector = await connectorOf(accountId);
  const bytes = await connector.read(fileId);
  const drawing: Drawing | null = await openBytes(bytes, name, { home: `${accountId} ${fileId}` });
  if (drawing) recordOrigin(drawing, { kind: "account", account: accountId, id: fileId, folder: folderId, name });
}

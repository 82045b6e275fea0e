import { keepFile, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { bytesForOthers } from "@app/drawings/exporting/presentFiles";
import { isPdfFile } from "@app/model/pdfFiles";
import { showToast } from "@app/state/app-store/toasts";
import { messageOf } from "@quorvel/core/messageOf";
import { connectorOf } from "../../cloud/connectors/connectAccount";
import { type LibraryItem, PERSONAL } from "./libraryItems";
import { markedUpFile, refuseUnsaved } from "./markedUpFile";
import { isLibraryOpen, library } from "./opened";

/** Files that come into the library and go out of it. */

export interface AddedFiles {
  readonly added: readonly LibraryItem[];
  /** The names of those that are no PDFs. */
  readonly skipped: readonly string[];
}

/** Adds the PDFs among the files. A failure tells which of them are in the library already. */
export async function addFiles(files: readonly File[], space: string, parentId: string | null): Promise<AddedFiles> {
  const added: LibraryItem[] = [];
  const skipped: string[] = [];
  for (const file of files) {
    if (!isPdfFile(file)) {
      skipped.push(file.name);
      continue;
    }
    try {
      added.push(await library().upload(space, parentId, file.name, await bytesForOthers(file)));
    } catch (error) {
      if (files.length === 1) throw error;
      throw new Error(`${file.name} was not added, and ${added.length} before it were: ${messageOf(error)}`);
    }
  }
  return { added, skipped };
}

export async function downloadItem(item: LibraryItem): Promise<void> {
  const { id, name } = item;
  refuseUnsaved(item);
  const markedUp = await markedUpFile(item).catch(() => null);
  const isSaved = await keepFile(markedUp ?? (await library().read(id)), name, PDF_TYPE, null);
  if (markedUp || !isSaved) return;
  showToast(`${name} was downloaded without its markups. Open it and save it as a PDF to have them in it.`, "error");
}

export async function importFromAccount(
  accountId: string,
  fileId: string,
  name: string,
  space = PERSONAL,
  parentId: string | null = null,
): Promise<LibraryItem> {
  const connector = await connectorOf(accountId);
  return library().upload(space, parentId, name, await connector.read(fileId));
}

/** Gives the name that the service gave the copy. */
export async function exportToAccount(item: LibraryItem, accountId: string, folderId: string | null): Promise<string> {
  const connector = await connectorOf(accountId);
  if (!connector.canWriteAt(folderId)) throw new Error("Choose a folder that can take files.");
  return (await connector.write(folderId, item.name, await markedUpFile(item))).name;
}

/** Keeps more bytes with an item, as revisions are. `suffix` is a whole number. Gives the key to read them by. */
export async function writeItemBlob(itemId: string, suffix: number, bytes: Uint8Array): Promise<string> {
  const key = `${itemId}@${suffix}`;
  await library().writeBlob(key, bytes);
  return key;
}

export async function readItemBlob(key: string): Promise<Uint8Array | null> {
  return isLibraryOpen() ? library().readBlob(key) : null;
}

/*
 * Answers the page's requests to save files into a folder picked in a dialog. One request takes a
 * whole batch and returns once it is written. The others share a single `FolderSession`: begin
 * asks for the folder, put saves one file into it, and end or abort drops what is still being
 * written.
 */
import { isPlainObject } from "@quorvel/core/plainObject";
import type { Shell } from "../../startup/shell";
import { chooseOutputFolder } from "../folderDialogs";
import { FolderSession } from "./folderSession";
import { MAX_FOLDER_FILES, writeFolderFiles } from "./writeFolderFiles";

/** Lets the page write several files into a folder that the person chose, all at once or one after the other. */
export function answerOutputFolder(shell: Shell): void {
  const { page, window } = shell;
  const session = new FolderSession();

  page.answer("desktop:folder-write", async (files, title) => {
    if (!Array.isArray(files) || files.length > MAX_FOLDER_FILES) return null;
    const folder = await chooseOutputFolder(shell, title);
    if (!folder) return null;
    const written: string[] = [];
    // An entry that is no object becomes `{}`, so it fails the name check instead of breaking the
    // destructuring.
    const checkable = files.map((file) => (isPlainObject(file) ? file : {}));
    // `written` is filled file by file, so after an error the answer still lists those already
    // placed.
    await writeFolderFiles(folder, checkable, written).catch((error: Error) => window.showError(error.message));
    return { folder, written };
  });
  page.answer("desktop:folder-begin", (title) => session.begin(() => chooseOutputFolder(shell, title)));
  page.answer("desktop:folder-put", (name, bytes) => session.put(name, bytes));
  page.answer("desktop:folder-end", () => session.end());
  page.answer("desktop:folder-abort", () => session.abort());
}

/*
 * Turns typed answers into the results of native dialogs, using one function that asks a question
 * in a window. A chooser repeats its question with the last text and the reason it failed, until
 * the path passes or the person cancels. The checks return null for a good path and a sentence for
 * a bad one, which becomes the detail of the next question.
 */
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { extname, isAbsolute, join } from "node:path";
import type { Dialogs, FileFilter, MessageBox } from "../desktopHost";
import type { AskInWindow } from "./questionWindow";

/** Dialogs for systems where no program shows native ones: files and folders are named by their whole path. */
export function typedDialogs(ask: AskInWindow): Dialogs {
  async function showMessage(box: MessageBox): Promise<number> {
    const cancelButton = box.cancelButton ?? box.buttons.length - 1;
    // The spread comes first so that the filled-in button numbers replace missing ones.
    const answer = await ask({ ...box, defaultButton: box.defaultButton ?? 0, cancelButton });
    if (!answer) console.error([box.message, box.detail].filter(Boolean).join("\n"));
    return answer?.button ?? cancelButton;
  }

  /** Asks until the path passes the check or the person gives up. */
  async function askPath(title: string, start: string, problem: (path: string) => Promise<string | null>) {
    const question = { title, message: "Type the whole path.", buttons: ["OK", "Cancel"] };
    let field = start;
    let detail = "";
    for (;;) {
      const answer = await ask({ ...question, detail, field, defaultButton: 0, cancelButton: 1 });
      if (answer?.button !== 0) return null;
      field = answer.text.trim();
      // An empty detail is what ends the loop, so a check must return null, or text that is not
      // empty.
      detail = isAbsolute(field) ? ((await problem(field)) ?? "") : `A whole path begins like ${homedir()}.`;
      if (!detail) return field;
    }
  }

  return {
    showMessage,
    async openFiles({ title, folder, filters }) {
      // The extension is compared first, so a path of the wrong kind is turned down without
      // touching the disk.
      const problem = async (path: string) => kindProblem(path, filters) ?? (await fileProblem(path));
      // The trailing slash lets the person type a file name straight after the folder.
      const path = await askPath(title, join(folder ?? homedir(), "/"), problem);
      return path ? [path] : [];
    },
    async saveFile({ title, path }) {
      const chosen = await askPath(title, path, async () => null);
      if (!chosen || (await fileProblem(chosen))) return chosen;
      const message = `${chosen} is there already. Replace it?`;
      const button = await showMessage({ kind: "warning", title, message, buttons: ["Replace", "Cancel"] });
      return button === 0 ? chosen : null;
    },
    chooseFolder: ({ title, folder }) => askPath(title, folder ?? homedir(), folderProblem),
  };
}

function kindProblem(path: string, filters: readonly FileFilter[]): string | null {
  // "/plans/A.PDF" gives "pdf", which matches only extensions that the filters list in lower case.
  const extension = extname(path).slice(1).toLowerCase();
  const wanted = filters.flatMap(({ extensions }) => extensions);
  const isWanted = wanted.length === 0 || wanted.includes("*") || wanted.includes(extension);
  return isWanted ? null : `It must be one of these: ${filters.map(({ name }) => name).join(", ")}.`;
}

async function fileProblem(path: string): Promise<string | null> {
  const found = await stat(path).catch(() => null);
  return found?.isFile() ? null : "There is no such file.";
}

async function folderProblem(path: string): Promise<string | null> {
  // Listing the folder fails for a file and for a folder that can't be read, so both get the same
  // sentence.
  return readdir(path).then(
    () => null,
    () => "There is no such folder.",
  );
}

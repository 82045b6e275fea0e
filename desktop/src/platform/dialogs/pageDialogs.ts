/*
 * Builds message boxes and path choosers out of one function that shows a dialog inside the page.
 * Choosers go through a loop that asks again, with the reason, until a typed path passes its check
 * or the person gives up. Saving adds a second dialog when the path names a file that exists.
 */
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join } from "node:path";
import type { Dialogs, MessageBox } from "../desktopHost";
import type { PageDialog, PageDialogAnswer } from "../page/pageDialog";

/** Shows a dialog inside the page; null when there is no page to show it in. */
export type ShowInPage = (dialog: PageDialog) => Promise<PageDialogAnswer | null>;

/** Dialogs for systems where no program shows native ones: files and folders are named by their whole path. */
export function pageDialogs(show: ShowInPage): Dialogs {
  async function showMessage(box: MessageBox): Promise<number> {
    const cancelButton = box.cancelButton ?? box.buttons.length - 1;
    const answer = await show({ ...box, defaultButton: box.defaultButton ?? 0, cancelButton });
    // With no page to ask in, the text goes to the log and the caller gets the cancelling button.
    if (!answer) console.error([box.message, box.detail].filter(Boolean).join("\n"));
    return answer?.button ?? cancelButton;
  }

  /** Asks until the path passes the check or the person gives up. */
  async function askPath(title: string, start: string, problem: (path: string) => Promise<string | null>) {
    let field = start;
    let detail = "";
    for (;;) {
      const message = "Type the whole path.";
      const answer = await show({
        title,
        message,
        detail,
        field,
        buttons: ["OK", "Cancel"],
        defaultButton: 0,
        cancelButton: 1,
      });
      // A missing answer ends the loop like Cancel does; otherwise it would ask forever without a
      // page.
      if (answer?.button !== 0) return null;
      field = answer.text.trim();
      // Only absolute paths reach the check, because the file system would resolve "plans/a.pdf"
      // against the working directory of the process.
      detail = isAbsolute(field) ? ((await problem(field)) ?? "") : `A whole path begins like ${homedir()}.`;
      if (!detail) return field;
    }
  }

  return {
    showMessage,
    async openFiles({ title, folder }) {
      const path = await askPath(title, join(folder ?? homedir(), "/"), fileProblem);
      return path ? [path] : [];
    },
    async saveFile({ title, path }) {
      const chosen = await askPath(title, path, async () => null);
      // The check is used in reverse: a problem means no file is there to replace, so the path is
      // returned at once.
      if (!chosen || (await fileProblem(chosen))) return chosen;
      const message = `${chosen} is there already. Replace it?`;
      const button = await showMessage({ kind: "warning", title, message, buttons: ["Replace", "Cancel"] });
      return button === 0 ? chosen : null;
    },
    chooseFolder: ({ title, folder }) => askPath(title, folder ?? homedir(), folderProblem),
  };
}

async function fileProblem(path: string): Promise<string | null> {
  const found = await stat(path).catch(() => null);
  return found?.isFile() ? null : "There is no such file.";
}

async function folderProblem(path: string): Promise<string | null> {
  return readdir(path).then(
    () => null,
    () => "There is no such folder.",
  );
}

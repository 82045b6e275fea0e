import type { Dialogs, HostDialogs } from "../desktopHost";

/** How many message boxes may wait for the one on the screen. */
const MOST_WAITING = 4;

/**
 * Keeps the page from covering the screen with dialogs: message boxes come one after the other, and while a file or a
 * folder is being chosen, every other choice counts as cancelled.
 */
export function fewDialogs(dialogs: Dialogs): HostDialogs {
  let lastMessage: Promise<unknown> = Promise.resolve();
  let waiting = 0;
  let isChoosing = false;

  async function choose<Chosen>(show: () => Promise<Chosen>, cancelled: Chosen): Promise<Chosen> {
    if (isChoosing) return cancelled;
    isChoosing = true;
    return show().finally(() => {
      isChoosing = false;
    });
  }

  return {
    get isOpen() {
      return isChoosing || waiting > 0;
    },
    showMessage(box) {
      const cancelled = box.cancelButton ?? box.buttons.length - 1;
      if (waiting > MOST_WAITING) {
        console.error([box.message, box.detail].filter(Boolean).join("\n"));
        return Promise.resolve(cancelled);
      }
      waiting++;
      const shown = lastMessage
        .then(() => (box.until?.aborted ? cancelled : dialogs.showMessage(box)))
        .finally(() => waiting--);
      lastMessage = shown.catch(() => {}); // whoever asked is told
      return shown;
    },
    openFiles: (options) => choose(() => dialogs.openFiles(options), []),
    saveFile: (options) => choose(() => dialogs.saveFile(options), null),
    chooseFolder: (options) => choose(() => dialogs.chooseFolder(options), null),
  };
}

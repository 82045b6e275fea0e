import type { OpenedFile } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";

type Open = (file: OpenedFile) => void;

/** What the shell sent before there was anybody to open it. */
const waiting: OpenedFile[] = [];
let isAsked = false;
let opener: Open | null = null;

/** Has the shell read its drawings while the page's own code is still on its way. `whenEarly` gets those that wait for it. */
export function askForDrawings(desktop: Pick<QuorvelDesktop, "onOpen" | "ready">, whenEarly: Open): void {
  isAsked = true;
  desktop.onOpen((file) => {
    if (opener) {
      opener(file);
      return;
    }
    waiting.push(file);
    whenEarly(file);
  });
  desktop.ready();
}

/** Opens every drawing that the shell sends, those first that it sent already. */
export function openShellDrawings(desktop: Pick<QuorvelDesktop, "onOpen">, open: Open): void {
  if (!isAsked) {
    desktop.onOpen(open);
    return;
  }
  opener = open;
  for (const file of waiting.splice(0)) open(file);
}

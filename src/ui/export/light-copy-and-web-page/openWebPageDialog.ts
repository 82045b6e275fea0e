import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { DialogSwitch } from "@app/state/dialogSwitch";
import type { PageNumber } from "@quorvel/core/pageCounting";

/** Where the pages go: into a drawing of their own, or behind a page of the one in front. */
export type WebPageTarget = { readonly mode: "create" } | { readonly mode: "insert"; readonly after: PageNumber };

export const webPageDialog = new DialogSwitch<WebPageTarget>();

export function openWebPageDialog(mode: WebPageTarget["mode"], after: PageNumber = 0): void {
  if (!window.quorvelDesktop?.printWebPage) showToast("Adding a web page works in the desktop app only.");
  else if (mode === "create") webPageDialog.show({ mode });
  else if (appStore.get().doc.phase === "ready") webPageDialog.show({ mode, after });
}

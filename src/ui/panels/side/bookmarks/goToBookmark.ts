import { showToast } from "@app/state/app-store";
import { callEngine } from "@app/state/engine-access";
import { followRemoteTarget } from "@app/ui/sheet/links";
import type { OutlineItem } from "@quorvel/editing/pages/navigation/outlines";

/** Goes where a bookmark leads: to a place of the drawing, to another file, or to a web page. */
export function goToBookmark({ dest, remote, uri }: Pick<OutlineItem, "dest" | "remote" | "uri">): void {
  if (dest) {
    const hasTop = dest.fit === "XYZ" || dest.fit === "FitH";
    callEngine("Go to bookmark", (adapter) => adapter.goToPoint(dest.page + 1, dest.left, hasTop ? dest.top : null));
  } else if (remote) followRemoteTarget(remote.file, remote.page ?? 0);
  else if (uri === null) showToast("This bookmark has no page to go to.", "error");
  else if (/^https?:/i.test(uri)) window.open(uri, "_blank", "noopener,noreferrer");
  else showToast(`This bookmark opens ${uri}, which is not a web address.`, "error");
}

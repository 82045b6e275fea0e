/*
 * Tells in toasts how a download goes, and copies the link to a session.
 */
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { copyText } from "@app/state/copyText";
import { joinLink } from "../../projects/projectModel";
import type { DownloadProgress } from "../download/downloadSessionZip";

/** Tells how a download of all drawings goes. It gives how many there were. */
export async function tellDownload(
  preparing: string,
  download: (onProgress: (progress: DownloadProgress) => void) => Promise<number>,
): Promise<void> {
  showToast(preparing);
  const count = await download(({ done, total }) => {
    // Of 3 drawings, 1 and 2 are told: at 0 the first message still stands, and at 3 the closing
    // one takes over.
    if (done > 0 && done < total) showToast(`${preparing} ${done} of ${total}`);
  });
  // A count of 0 ends without a closing message; a failure goes on to the caller.
  if (count > 0) showToast(`Downloaded ${countText(count, "drawing")} with markups.`);
}

export function copySessionLink(code: string): Promise<void> {
  const link = joinLink(location.href, "session", code);
  return copyText(link, "Link copied.", "The browser would not let the link be copied.");
}

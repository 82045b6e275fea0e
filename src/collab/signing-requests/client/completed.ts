import { openBytes } from "@app/drawings/opening";
import { close } from "@app/drawings/tabs";
import { appStore, showToast } from "@app/state/app-store";
import { frontDrawing, isUnsaved } from "@app/state/drawing";
import type { SentRequest } from "./records";
import { fetchSignedCopy } from "./requests";
import type { Sender } from "./senderKeys";

/** Tells that everyone has signed, and shows the signed copy in place of the drawing, unless that would lose work. */
export async function tellCompleted(sender: Sender, { id, title }: SentRequest): Promise<void> {
  const news = `Everyone has signed ${title}.`;
  const drawing = frontDrawing();
  if (!drawing || drawing.name !== title || appStore.get().doc.phase !== "ready") return showToast(news);
  if (isUnsaved(drawing)) {
    return showToast(`${news} Save your markups, then open the signed copy from Signatures.`);
  }
  const copy = await fetchSignedCopy(sender, id).catch(() => null);
  // The person may have gone on while it came.
  const isUntouched = frontDrawing() === drawing && !isUnsaved(drawing);
  const isShown = copy !== null && isUntouched && (await openBytes(copy, title)) !== null;
  if (isShown && !isUnsaved(drawing)) await close(drawing.id);
  showToast(isShown ? `${news} The signed copy is open.` : `${news} Open the signed copy from Signatures.`);
}

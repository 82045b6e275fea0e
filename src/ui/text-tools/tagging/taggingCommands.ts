import {
  changeDrawing,
  openDocumentIsSigned,
  settledBytes,
  type ToolWork,
} from "@app/commands/pages/command-frame/changeDrawing";
import { showToast } from "@app/state/app-store/toasts";
import { aboutDrawing, frontDrawing } from "@app/state/drawing/front";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import type { ReadingOrder } from "@quorvel/text/tagging/background/taggingJobs";
import { tagInBackground } from "@quorvel/text/tagging/background/tagInBackground";
import type { TagChange } from "@quorvel/text/tagging/structureTree";

const SIGNED = "This drawing is signed. Tagging would break the signature, so use an unsigned copy.";

/** Gives the drawing in front tags. Tells whether the tool ran: a drawing that has tags is left as it is. */
export function autoTagDocument(): Promise<boolean> {
  return changeTags("Auto tag", async (before, { name }) => {
    const title = name.replace(/\.pdf$/i, "");
    const { alreadyTagged, blocks, bytes = before } = await tagInBackground(before, "autoTag", { title });
    const told = alreadyTagged ? "Already tagged. Use Reading order to change the tags." : `Tagged: ${blocks} blocks`;
    return { bytes, result: told };
  });
}

/** Gives the tags another order and other types. */
export function saveReadingOrder(changes: readonly TagChange[]): Promise<boolean> {
  return changeTags("Reading order", async (before) => {
    const { bytes } = await tagInBackground(before, "retag", { changes });
    return { bytes, result: "Reading order saved" };
  });
}

/** Runs a tool that gives what the person is told once the drawing shows its result. */
async function changeTags(label: string, work: ToolWork<string>): Promise<boolean> {
  const drawing = frontDrawing();
  if (sessionRefuses("saveCopy", drawing)) return false;
  if (await openDocumentIsSigned()) {
    showToast(SIGNED);
    return false;
  }
  const told = await changeDrawing(label, work, { of: drawing });
  if (told !== null) showToast(aboutDrawing(drawing, told));
  return told !== null;
}

/** Null for a drawing without tags. */
export async function loadReadingOrder(): Promise<ReadingOrder | null> {
  return tagInBackground(await settledBytes(), "readOrder", {});
}

export async function runAccessibilityCheck() {
  return tagInBackground(await settledBytes(), "check", {});
}

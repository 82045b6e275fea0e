import { changeDrawing } from "@app/commands/document-tools/commands/changeDrawing";
import { showToast } from "@app/state/app-store";
import type { PageActionEdit } from "@quorvel/editing/pages/navigation/pageActionRules";

/** Tells whether it was done; the person is told why not. */
export async function savePageActions(edit: PageActionEdit): Promise<boolean> {
  const isDone = await changeDrawing("Page actions", async (before) => {
    const { writePageActions } = await import("@quorvel/editing/pages/navigation/pageActions");
    return { bytes: await writePageActions(before, [edit]), result: true };
  });
  if (!isDone) return false;
  showToast(`Page ${edit.page + 1}: actions saved`);
  return true;
}

/** What every command goes through that changes the pages of the drawing in front, or its file. */
import { undo } from "@app/drawings/undo-timeline/undoing";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";

/** Takes back the last change of the pages, while the pages panel has one to offer. */
export async function undoPageChange(): Promise<boolean> {
  return pagePanelStore.get().undo.length > 0 && undo();
}

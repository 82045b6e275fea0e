import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { DeletePagesDialog } from "./insert-and-remove/DeletePagesDialog";
import { InsertBlankDialog } from "./insert-and-remove/InsertBlankDialog";

/** The dialogs about pages. The pages panel's store says which one is open, and for which pages. */
export function PageEditOverlays() {
  const dialog = usePagePanelStore((state) => state.dialog);
  if (dialog?.kind === "insert") return <InsertBlankDialog pages={dialog.pages} where={dialog.where ?? "after"} />;
  if (dialog?.kind === "delete") return <DeletePagesDialog pages={dialog.pages} />;
  return null;
}

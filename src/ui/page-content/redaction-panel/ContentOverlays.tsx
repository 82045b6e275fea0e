import "./redaction.css";
import { pageEditStore } from "@app/commands/content/redaction-marks/store";
import { useStore } from "@app/state/useStore";
import { RedactionCheckDialog } from "../redaction-fixes/RedactionCheckDialog";
import { ConfirmRedaction } from "./ConfirmRedaction";
import { RedactPagesDialog } from "./RedactPagesDialog";

/** The dialogs of redaction, and what floats over a page while its content is changed. */
export function ContentOverlays() {
  const columns = useStore(pageEditStore, (state) => state.regionColumns);
  const isPageDialogOpen = useStore(pageEditStore, (state) => state.pageDialog);
  const confirm = useStore(pageEditStore, (state) => state.confirm);
  return (
    <>
      {columns && (
        <span className="region-columns" role="status" style={{ left: columns.x + 14, top: columns.y + 14 }}>
          {columns.n} {columns.n === 1 ? "column" : "columns"}
        </span>
      )}
      {isPageDialogOpen && <RedactPagesDialog />}
      <RedactionCheckDialog />
      {confirm && <ConfirmRedaction {...confirm} />}
    </>
  );
}

import "./redaction.css";
import { pageEditStore } from "@app/commands/content/redaction-marks/pageEditStore";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useStore } from "@app/state/useStore";
import { EachGuarded } from "@app/widgets/late-views/Guarded";
import { later } from "@app/widgets/late-views/later";
import { RedactionCheckDialog } from "../redaction-fixes/RedactionCheckDialog";
import { ConfirmRedaction } from "./ConfirmRedaction";
import { RedactPagesDialog } from "./RedactPagesDialog";

const EDIT_TOOLS: ReadonlySet<ToolKind> = new Set(["contentEdit", "addText", "addImage", "snip"]);

/** They bring along all that writes texts, and are there before the first letter is typed. */
const ContentBars = later(async () => (await import("../bars/ContentBars")).ContentBars);

/** The dialogs of redaction, and what floats over a page while its content is changed. */
export function ContentOverlays() {
  const columns = useStore(pageEditStore, (state) => state.regionColumns);
  const isPageDialogOpen = useStore(pageEditStore, (state) => state.pageDialog);
  const confirm = useStore(pageEditStore, (state) => state.confirm);
  const hasBars = useStore(
    pageEditStore,
    ({ selected, path, editing, snip }) => (selected ?? path ?? editing ?? snip) !== null,
  );
  const isEditing = useAppStore(({ tool }) => EDIT_TOOLS.has(tool));
  return (
    <EachGuarded>
      {(hasBars || isEditing) && <ContentBars />}
      {columns && (
        <span className="region-columns" role="status" style={{ left: columns.x + 14, top: columns.y + 14 }}>
          {columns.n} {columns.n === 1 ? "column" : "columns"}
        </span>
      )}
      {isPageDialogOpen && <RedactPagesDialog />}
      <RedactionCheckDialog />
      {confirm && <ConfirmRedaction ids={confirm} />}
    </EachGuarded>
  );
}

import "../style.css";
import { useSelectedRows } from "../selectedRows";
import { EngineNotice } from "./EngineNotice";
import { SelectionProperties } from "./SelectionProperties";
import { ToolPropertiesPanel } from "./ToolProperties";

/** The style of the selected markups, or that of the current tool. */
export function StylePanelBody() {
  const records = useSelectedRows();
  return (
    <div className="body style-panel">
      <EngineNotice />
      {records.length > 0 ? <SelectionProperties records={records} /> : <ToolPropertiesPanel />}
    </div>
  );
}

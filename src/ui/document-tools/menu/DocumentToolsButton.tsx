import {
  reloadActionLists,
  startRecording,
  useCustomTools,
  useStepRecorder,
} from "@app/commands/document-tools/action-lists";
import { openFileToolDialog } from "@app/commands/document-tools/commands/dialogs";
import { findPagesWithoutText, noTextHint } from "@app/commands/ocr/ocrPages";
import { ocrStore } from "@app/commands/ocr/ocrStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { useStore } from "@app/state/useStore";
import { MenuButton, type MenuRow } from "@app/widgets/menu";
import { documentTools, toolsWithoutDocument } from "../catalogue";
import "./documentToolsButton.css";

/** Stands before the id of a custom tool. */
const CUSTOM = "custom:";

/** Opens the menu of all that can be done to a drawing as a whole, or to files. */
export function DocumentToolsButton() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  const hint = noTextHint(useStore(ocrStore, ({ noText }) => noText) ?? [], pageCount);
  const { recording, steps } = useStepRecorder();
  const tools = useCustomTools();
  const recorder: MenuRow = recording
    ? { id: "stopRecording", label: `Stop recording (${steps.length})`, icon: "dot" }
    : { id: "record", label: "Record steps", icon: "dot", disabled: isBusy || !isReady };
  return (
    <span className="document-tools-button">
      <MenuButton
        icon="documentTools"
        label="Document tools"
        rows={[
          ...documentTools.map(({ id, label, icon }) => {
            return { id, label, icon, disabled: isBusy || !(isReady || toolsWithoutDocument.has(id)) };
          }),
          "separator",
          { id: "customTools", label: "Custom tools", icon: "toolChest", disabled: isBusy },
          recorder,
          ...tools.map((tool) => ({
            id: CUSTOM + tool.id,
            label: tool.name,
            help: `Run ${tool.name}`,
            disabled: isBusy || !isReady || tool.steps.length === 0,
          })),
          ...(isReady && hint ? [{ heading: hint }] : []),
        ]}
        onOpen={() => {
          reloadActionLists();
          if (isReady) void findPagesWithoutText();
        }}
        onPick={pick}
      />
      {recording && <span className="recording" title="Recording steps" />}
    </span>
  );
}

function pick(id: string): void {
  if (id === "customTools") openFileToolDialog({ kind: "custom" });
  else if (id === "stopRecording") openFileToolDialog({ kind: "record" });
  else if (id === "record") startRecording();
  else if (id.startsWith(CUSTOM)) void runCustomTool(id.slice(CUSTOM.length));
  else documentTools.find((tool) => tool.id === id)?.open();
}

async function runCustomTool(id: string): Promise<void> {
  const { runActionOnOpenDrawing } = await import("@app/commands/document-tools/batch-runner");
  await runActionOnOpenDrawing(id);
}

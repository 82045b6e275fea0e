/*
 * Lists the stored actions as tools that can be run, renamed or deleted, with their steps edited
 * in the batch dialog. The list comes from the same store that Batch actions writes to, so changes
 * made there show here. Running closes this dialog before the work begins, while renaming and
 * deleting keep it open and show the message they return, if there is one.
 */
import "../documentTools.css";
import {
  deleteAction,
  renameAction,
  stepsSummary,
  useCustomTools,
} from "@app/commands/document-tools/action-lists/actionLists";
import { ACTION_LIMITS, type BatchAction } from "@app/commands/document-tools/action-lists/checkAction";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { frontDrawing } from "@app/state/drawing/front";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { NameField } from "@app/widgets/field/NameField";
import { Empty, Notice } from "@app/widgets/notices";
import { useState } from "react";

const close = () => openFileToolDialog(null);

/** The chains of steps that a person keeps, each to be run on the drawing in front. */
export function CustomToolsDialog() {
  const tools = useCustomTools();
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  // Holds the id of the one tool whose name is being edited, so opening the field on another row
  // closes the first.
  const [renaming, setRenaming] = useState<string | null>(null);
  const [message, setMessage] = useState<string | null>(null);

  // Only the id is passed on, not the tool with its steps. The button is disabled without a ready
  // drawing, during other work and for a tool without steps, so none of that is tested again here.
  const run = async ({ id }: BatchAction) => {
    // Taken before the import, which may have to load the module first. In that time another
    // drawing could come to the front, and the steps would run on the wrong one.
    const drawing = frontDrawing();
    close(); // nobody could reach the button of its message that cancels it
    // Loaded on demand, so the code that runs actions isn't needed just to show this list.
    const { runActionOnOpenDrawing } = await import("@app/commands/document-tools/batch-runner/runOnOpenDrawing");
    await runActionOnOpenDrawing(id, drawing);
  };
  return (
    <DialogShell
      title="Custom tools"
      onClose={close}
      outlivesDrawing
      holdsBackdrop={isBusy}
      footer={
        <>
          <span className="fill" />
          <Button onClick={() => openFileToolDialog({ kind: "batch" })}>Make or edit steps</Button>
          <Button onClick={close}>Done</Button>
        </>
      }
    >
      <div className="document-tool">
        {message && <Notice tone="warn" text={message} />}
        {tools.length === 0 && (
          <Empty text="No custom tools yet. Make a list of steps in Batch actions and it shows here and on the Document tools menu." />
        )}
        {tools.length > 0 && (
          <ul className="files" aria-label="Custom tools">
            {tools.map((tool) => (
              <li key={tool.id}>
                <span className="two-lines">
                  {renaming === tool.id ? (
                    <NameField
                      label={`New name for ${tool.name}`}
                      name={tool.name}
                      maxLength={ACTION_LIMITS.nameLength}
                      onClose={(typed) => {
                        setRenaming(null);
                        // Null means that the field was closed without a new name, so nothing is
                        // renamed and an older message stays. Otherwise the answer of renameAction
                        // replaces it, and a null answer clears the notice.
                        if (typed !== null) setMessage(renameAction(tool.id, typed));
                      }}
                    />
                  ) : (
                    <span className="cut">{tool.name}</span>
                  )}
                  <span className="quiet cut">{stepsSummary(tool)}</span>
                </span>
                <Button
                  label={`Run ${tool.name}`}
                  disabled={!isReady || isBusy || tool.steps.length === 0}
                  onClick={() => void run(tool)}
                >
                  Run
                </Button>
                <BarButton small icon="rename" label={`Rename ${tool.name}`} onClick={() => setRenaming(tool.id)} />
                <BarButton
                  small
                  icon="trash"
                  label={`Delete ${tool.name}`}
                  onClick={onFirstClick(() => setMessage(deleteAction(tool.id)))}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
    </DialogShell>
  );
}

/*
 * Shows the steps that the step recorder holds and saves them under a name as a custom tool. The
 * steps live in the recorder, so leaving one out or discarding them goes through its functions,
 * while this component keeps just the typed name and the message of the last save. Closing with
 * "Keep recording" makes no call to the recorder; "Discard" tells it to drop the recording first.
 */
import "../documentTools.css";
import { ACTION_LIMITS } from "@app/commands/document-tools/action-lists/checkAction";
import {
  discardRecording,
  optionSummary,
  removeRecordedStep,
  saveRecordedTool,
  useStepRecorder,
} from "@app/commands/document-tools/action-lists/recorder";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { toolByKind } from "@app/commands/document-tools/steps/stepTools";
import { showToast } from "@app/state/app-store/toasts";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { Button } from "@app/widgets/button/Button";
import { onFirstClick } from "@app/widgets/button/onFirstClick";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Field } from "@app/widgets/field/Field";
import { Empty } from "@app/widgets/notices";
import { useState } from "react";

const close = () => openFileToolDialog(null);

/** Makes a custom tool of what was recorded. */
export function RecordedStepsDialog() {
  const { steps } = useStepRecorder();
  const [name, setName] = useState("");
  const [message, setMessage] = useState<string | null>(null);
  // Spaces alone are no name: "  " trims to "" and Save stays disabled.
  const canSave = steps.length > 0 && name.trim() !== "";

  const save = () => {
    // Enter in the name field calls this directly and passes by the disabled button, so the
    // condition is tested here again.
    if (!canSave) return;
    const problem = saveRecordedTool(name);
    // A refusal comes back as text and not as an exception. It is shown under the name field and
    // the dialog stays open; the toast and the closing follow only when there is no text.
    setMessage(problem);
    if (problem) return;
    showToast(`${name.trim()} saved as a custom tool`);
    close();
  };
  const discard = () => {
    discardRecording();
    close();
  };
  return (
    <DialogShell
      title="Save recorded steps"
      onClose={close}
      outlivesDrawing
      footer={
        <>
          <span className="fill" />
          <Button onClick={close}>Keep recording</Button>
          <Button onClick={discard}>Discard</Button>
          <Button kind="primary" disabled={!canSave} onClick={save}>
            Save
          </Button>
        </>
      }
    >
      <div className="document-tool">
        {steps.length === 0 && <Empty text="No steps yet. Run a document tool and it is added here." />}
        {steps.length > 0 && (
          <ol className="files" aria-label="Recorded steps">
            {steps.map((step, index) => {
              // A kind that has no tool is shown by its raw name, so its row can still be read and
              // left out.
              const label = toolByKind(step.kind)?.label ?? step.kind;
              return (
                // biome-ignore lint/suspicious/noArrayIndexKey: the same step may be there twice, and rows hold no state
                <li key={index}>
                  <span className="two-lines">
                    <span>{label}</span>
                    <span className="quiet">{optionSummary(step)}</span>
                  </span>
                  <BarButton
                    small
                    icon="close"
                    label={`Leave out ${label}`}
                    onClick={onFirstClick(() => removeRecordedStep(index))}
                  />
                </li>
              );
            })}
          </ol>
        )}
        <Field label="Name" error={message}>
          <input
            className="input"
            aria-label="Tool name"
            maxLength={ACTION_LIMITS.nameLength}
            value={name}
            autoComplete="off"
            onChange={({ target }) => {
              setName(target.value);
              // The message was about the name as it stood at the last save, so it goes with the
              // first edit.
              setMessage(null);
            }}
            onKeyDown={(event) => {
              // While an input method is composing, Enter confirms its characters and must not
              // save a half-typed name.
              if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
              event.preventDefault(); // else it presses the button that has the focus once this has closed
              save();
            }}
          />
        </Field>
      </div>
    </DialogShell>
  );
}

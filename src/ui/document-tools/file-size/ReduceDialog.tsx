/*
 * Takes a target size in megabytes, starts the reduction and shows its progress and outcome. The
 * state of the run comes from useReduce, outside the component, so a dialog that is closed during
 * a run and opened again finds the same run or its result. A result replaces the Reduce button and
 * freezes the size field until closing resets the store. Where the result has splitParts, the same
 * typed size serves as the limit for the parts of a split copy.
 */
import "../documentTools.css";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countText, formatFileSize } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { Button } from "@app/widgets/button/Button";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice, Progress } from "@app/widgets/notices";
import { useEffect, useState } from "react";
import { saveSplitCopy } from "../split/splitCopies";
import { useSplitRun } from "../split/useSplitRun";
import { cancelReduce, forgetOtherDrawing, reduceFileSizeCommand, resetReduce, useReduce } from "./reducing";
import { BYTES_PER_MB, loweredPicturesText } from "./sizeTexts";

/**
 * In megabytes: 0.01 comes to 10,486 bytes after rounding. The form has noValidate, so the test in
 * isValid is what holds this limit; the min of the input alone would not stop a submit.
 */
const LEAST_TARGET = 0.01;

function close(): void {
  // This does nothing during a run, so closing then leaves the run and its progress in the store.
  // A finished result or error is dropped here, which lets the next opening start with an empty
  // form.
  resetReduce();
  openFileToolDialog(null);
}

/** Works towards a size, and offers to split the drawing where that can't be reached. */
export function ReduceDialog() {
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const { running, step, index, total, result, error } = useReduce();
  const [typed, setTyped] = useState("25");
  const { isSplitting, message: split, run } = useSplitRun();
  // Runs on mount, since a result may have arrived for another drawing while the dialog was
  // closed. A run that is still going survives it, because resetReduce leaves a running state
  // alone.
  useEffect(forgetOtherDrawing, []);
  const target = Number(typed);
  const lowered = result && loweredPicturesText(result);
  // Text that is no number gives NaN, which fails the comparison. Infinity, as from "1e999",
  // passes it and is caught by isFinite.
  const isValid = typed.trim() !== "" && target >= LEAST_TARGET && Number.isFinite(target);
  // Shared by the button and by the form's submit, which does not go through the button. A result
  // blocks another run until the dialog has been closed and the store reset.
  const canReduce = isReady && isValid && !isBusy && !running && !result;
  const reduce = () => void reduceFileSizeCommand(target);

  const splitBySize = () => {
    // The field is disabled once there is a result, so this is the size that the reduction aimed
    // at and that the button names. A typed 25 gives 26,214,400 bytes.
    const maxBytes = Math.round(target * BYTES_PER_MB);
    return run(
      (signal) => saveSplitCopy({ kind: "size", maxBytes }, { signal }),
      ({ parts, oversize }) => {
        // With one oversize part the message ends in ", 1 still over the size (one page alone).";
        // with none, nothing is added.
        const over = oversize > 0 ? `, ${oversize} still over the size (one page alone)` : "";
        return `Saved ${countText(parts, "part")}${over}.`;
      },
    );
  };
  return (
    <DialogShell
      title="Reduce file size"
      onClose={close}
      holdsBackdrop={running || isSplitting}
      footer={
        <>
          <span className="fill" />
          <Button onClick={running ? cancelReduce : close}>{result || error ? "Close" : "Cancel"}</Button>
          {result?.splitParts && (
            <Button busy={isSplitting} disabled={isBusy} onClick={splitBySize}>
              {`Split so each part is under ${typed} MB`}
            </Button>
          )}
          {!result && (
            <Button kind="primary" busy={running} disabled={!canReduce} onClick={reduce}>
              Reduce
            </Button>
          )}
        </>
      }
    >
      <Form className="document-tool" noValidate onSubmit={() => canReduce && reduce()}>
        <Field
          label="Target size (MB)"
          hint="It drops what is free first (unused objects, duplicate streams, uncompressed streams), then lowers the pictures step by step until the copy is under the target. It stops at the first step that fits."
        >
          <input
            type="number"
            className="input"
            min={LEAST_TARGET}
            step="any"
            value={typed}
            disabled={running || result !== null}
            onChange={(event) => setTyped(event.target.value)}
          />
        </Field>
        {running && <Progress label={step} done={index} total={total} />}
        {result && (
          <>
            <Notice tone={result.reached ? "info" : "warn"} text={result.message} />
            {lowered && <Notice tone="info" text={lowered} />}
            {result.steps.length > 0 && (
              <ul className="files" aria-label="Steps taken">
                <StepRow name="Original" size={result.before} />
                {result.steps.map(({ name, size }) => (
                  <StepRow
                    key={name}
                    name={name === "free" ? "Dropped what is free" : `Pictures at ${name}`}
                    size={size}
                  />
                ))}
              </ul>
            )}
          </>
        )}
        {split && <Notice tone={split.ok ? "info" : "warn"} text={split.text} />}
        {error && <Notice tone="error" text={error} />}
      </Form>
    </DialogShell>
  );
}

function StepRow({ name, size }: { readonly name: string; readonly size: number }) {
  return (
    <li>
      <span className="fill">{name}</span>
      <span className="number">{formatFileSize(size)}</span>
    </li>
  );
}

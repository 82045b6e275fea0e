/*
 * Sets up and runs a chain of steps over the open drawing or over chosen files. The action comes
 * from the stored lists, while source, files, delivery, naming, numbering and logo live here until
 * Run passes them together to useBatchRun. The records that come back drive the progress, the
 * report and the guard against closing with unsaved results. Child components report through
 * callbacks and share one message line, where a message set here goes before the one of the run.
 */
import "../documentTools.css";
import "./batch.css";
import {
  NOT_STORED,
  reloadActionLists,
  renameAction,
  setActionLists,
  useCustomTools,
} from "@app/commands/document-tools/action-lists/actionLists";
import { ACTION_LIMITS, type BatchAction } from "@app/commands/document-tools/action-lists/checkAction";
import { batchSummary } from "@app/commands/document-tools/batch-runner/batchRecords";
import { type BatchFile, checkBatchFiles } from "@app/commands/document-tools/batch-runner/runBatch";
import { openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import type { Logo } from "@app/commands/document-tools/steps/logo";
import { countHiddenMarkups, hiddenLeftOutText } from "@app/drawings/exporting/hiddenMarkups";
import { presentBytes, withLayersOfTab } from "@app/drawings/exporting/presentFiles";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { noteUnfinished } from "@app/state/unfinishedWork";
import { Button } from "@app/widgets/button/Button";
import { FileButton } from "@app/widgets/button/FileButton";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { Question } from "@app/widgets/dialog-shell/Question";
import { Choice, RadioRows } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { TypedField } from "@app/widgets/field/TypedField";
import { Notice, Progress } from "@app/widgets/notices";
import { useEffect, useState } from "react";
import { BatesFields, FIRST_NUMBERING } from "../BatesFields";
import { ActionBar } from "./ActionBar";
import { BatchReport } from "./BatchReport";
import { type Delivery, deliveryChoices, firstDelivery } from "./deliveries";
import { LogoPicker } from "./LogoPicker";
import { StepList } from "./StepList";
import { TextPreview } from "./TextPreview";
import { batchProgressText, useBatchRun } from "./useBatchRun";

/** So many results are too much to be held until the end. */
const ZIP_COMFORT = 25;

const close = () => openFileToolDialog(null);

/** Chains document tools and runs them over many files. The files themselves are never changed. */
export function BatchDialog() {
  const actions = useCustomTools();
  const isReady = useAppStore(({ doc }) => doc.phase === "ready");
  const [selected, setSelected] = useState<string | null>(() => actions[0]?.id ?? null);
  const [message, setMessage] = useState<string | null>(null);
  // The open drawing is the first choice only if it is ready when the dialog opens; the source
  // doesn't follow later changes of the drawing.
  const [source, setSource] = useState<"open" | "files">(isReady ? "open" : "files");
  const [files, setFiles] = useState<readonly BatchFile[]>([]);
  const [delivery, setDelivery] = useState<Delivery>(firstDelivery);
  const [naming, setNaming] = useState<"original" | "bates">("original");
  const [bates, setBates] = useState(FIRST_NUMBERING);
  const [logo, setLogo] = useState<Logo | null>(null);
  const [isSaved, setIsSaved] = useState(false);
  const [isLeaving, setIsLeaving] = useState(false);
  const { state, start, cancel } = useBatchRun();
  // Runs once, on opening. The selection above was made from the list as it stood before this
  // reload.
  useEffect(reloadActionLists, []);

  const { isRunning, records } = state;
  // Looked up anew at each render, so an id that is no longer in the list gives null and the
  // dialog shows its hint to create an action.
  const action = actions.find(({ id }) => id === selected) ?? null;
  // Null stands for the open drawing, both for the run and for the text preview. An empty array
  // means that files are wanted but none are chosen.
  const batchFiles = source === "files" ? files : null;
  // A record with output still holds its result in memory. Records without one have nothing to
  // lose, so they don't hold up closing.
  const hasUnsaved = !isSaved && records.some(({ output }) => output);
  // What noteUnfinished returns becomes the cleanup of the effect, so the note ends when the
  // results are saved or the dialog unmounts.
  useEffect(
    () => (hasUnsaved ? noteUnfinished("The results of Batch actions are not saved.") : undefined),
    [hasUnsaved],
  );
  // Replaces the action of the same id in its place, which keeps the order of the list. Both the
  // list and this dialog go by id, so the id must not change in an edit.
  const change = (next: BatchAction) => {
    setMessage(setActionLists(actions.map((other) => (other.id === next.id ? next : other))) ? null : NOT_STORED);
  };
  const add = (picked: readonly File[]) => {
    const more = picked.map((file) => ({
      name: file.name,
      size: file.size,
      // Reading waits until load is called, so adding many files costs only their names and sizes.
      load: async () => withLayersOfTab(file, await presentBytes(file)),
    }));
    if (more.length === 0) return;
    const all = [...files, ...more];
    // The check covers old and new files together, as limits may be passed only by the sum. On a
    // problem the whole pick is dropped and the files chosen earlier stay.
    const problem = checkBatchFiles(all);
    setMessage(problem);
    if (problem) return;
    setFiles(all);
    setSource("files");
    const [best] = deliveryChoices();
    // 25 files keep the zip, 26 switch to the first of the delivery choices. A delivery other than
    // zip is left alone. The test is made when files are added, so zip can still be chosen by hand
    // afterwards.
    if (all.length > ZIP_COMFORT && delivery === "zip") setDelivery(best.value);
  };
  const run = () => {
    if (!action) return;
    setMessage(null);
    // A new run brings new results, so an earlier save must not count for them; otherwise they
    // could be closed away without a question.
    setIsSaved(false);
    setIsLeaving(false);
    // The numbering goes along only when files are to be named by it; with original names the run
    // gets null, whatever was typed before.
    void start({ action, files: batchFiles, delivery, bates: naming === "bates" ? bates : null, logo });
  };
  // One button and the dialog's own closing share three stages. During a run it cancels and stays
  // open, with unsaved results it asks first, and otherwise it closes. A second try while the
  // question is showing closes without asking again.
  const leave = () => {
    if (isRunning) cancel();
    else if (hasUnsaved && !isLeaving) setIsLeaving(true);
    else close();
  };
  // Only the first replaceText step gets a preview, even if the action has several.
  const textStep = action?.steps.find(({ kind }) => kind === "replaceText");
  // A step without the option counts as having no logo, so the picker shows only when some step
  // places one.
  const hasLogo = action?.steps.some(({ options: { logoPosition = "none" } }) => logoPosition !== "none");
  // An action without steps can't run. The open drawing has to be ready, whereas chosen files need
  // no open drawing at all.
  const canRun = !!action && action.steps.length > 0 && (source === "open" ? isReady : files.length > 0);
  return (
    <DialogShell
      wide
      title="Batch actions"
      onClose={leave}
      outlivesDrawing
      holdsBackdrop={isRunning || hasUnsaved || files.length > 0}
      footer={
        <>
          <span className="fill">
            {isRunning && (
              <Progress
                label={batchProgressText(state)}
                done={records.length}
                total={Math.max(1, state.total)}
                text=""
              />
            )}
            {!isRunning && records.length > 0 && <span className="quiet">{batchSummary(records)}</span>}
          </span>
          <Button onClick={leave}>{isRunning ? "Cancel run" : "Close"}</Button>
          <Button kind={hasUnsaved ? "plain" : "primary"} disabled={!canRun || isRunning} onClick={run}>
            Run
          </Button>
        </>
      }
    >
      <div className="document-tool batch">
        {isLeaving && (
          <Question
            text="The results are not saved yet. Close without them?"
            action="Close without saving"
            danger
            keep="Keep open"
            onAction={close}
            onCancel={() => setIsLeaving(false)}
          />
        )}
        <ActionBar
          actions={actions}
          selected={action?.id ?? null}
          disabled={isRunning}
          onSelect={setSelected}
          onMessage={setMessage}
        />
        {(message ?? state.message) && <Notice tone="warn" text={message ?? state.message ?? ""} />}
        {!action && <p className="quiet">Create an action to chain document tools and run them over many files.</p>}
        {action && (
          <>
            <Field label="Name">
              <TypedField
                label="Action name"
                value={action.name}
                maxLength={ACTION_LIMITS.nameLength}
                disabled={isRunning}
                read={(text) => text}
                onCommit={(name) => setMessage(renameAction(action.id, name))}
              />
            </Field>
            <StepList
              steps={action.steps}
              disabled={isRunning}
              onChange={(steps) => change({ ...action, steps })}
              onMessage={setMessage}
            />
          </>
        )}
        <FileSource
          source={source}
          files={files}
          disabled={isRunning}
          onSource={setSource}
          onAdd={add}
          onClear={() => setFiles([])}
        />
        {source === "files" && (
          <Field label="Save results" hint={deliveryChoices().find(({ value }) => value === delivery)?.hint}>
            <Choice
              label="Save results"
              value={delivery}
              choices={deliveryChoices()}
              disabled={isRunning}
              onChange={setDelivery}
            />
          </Field>
        )}
        <Field
          label="File names"
          hint={action && hasBates(action) ? namingHint(naming, batchFiles?.length ?? 1) : undefined}
        >
          <Choice
            label="File names"
            value={naming}
            disabled={isRunning}
            choices={[
              { value: "original", label: "Original names" },
              { value: "bates", label: "Bates numbers" },
            ]}
            onChange={setNaming}
          />
        </Field>
        {naming === "bates" && !(action && hasBates(action)) && <BatesFields value={bates} onChange={setBates} />}
        {hasLogo && <LogoPicker logo={logo} disabled={isRunning} onChange={setLogo} onMessage={setMessage} />}
        {textStep && (
          <TextPreview
            key={JSON.stringify([textStep.options, source, files.length])} // what was found holds for these alone
            step={textStep}
            files={batchFiles}
            disabled={isRunning}
            onMessage={setMessage}
          />
        )}
        {/* It comes into view when the first file is done, and again when it has its buttons. */}
        {records.length > 0 && (
          <BatchReport key={String(isRunning)} state={state} isSaved={isSaved} onSaved={() => setIsSaved(true)} />
        )}
      </div>
    </DialogShell>
  );
}

/**
 * With such a step the numbering is set there, so the dialog leaves out its own number fields and
 * shows a hint instead.
 */
const hasBates = ({ steps }: BatchAction) => steps.some(({ kind }) => kind === "bates");

/** For an action with a Bates step. */
function namingHint(naming: "original" | "bates", fileCount: number): string | undefined {
  if (naming === "bates") return "From the Bates step";
  // The open drawing counts as one file here, and a single file gets no hint, since numbering on
  // and starting again come to the same.
  if (fileCount > 1)
    return "Every file is numbered from the same start. Bates numbers here count on through all files.";
}

interface FileSourceProps {
  readonly source: "open" | "files";
  readonly files: readonly BatchFile[];
  readonly disabled: boolean;
  readonly onSource: (source: "open" | "files") => void;
  readonly onAdd: (files: readonly File[]) => void;
  readonly onClear: () => void;
}

function FileSource({ source, files, disabled, onSource, onAdd, onClear }: FileSourceProps) {
  const hidden = countHiddenMarkups();
  // The closing full stop is cut off because the text stands in brackets within a label: "Some
  // text." becomes " (Some text)". Without hidden markups nothing is added.
  const remark = hidden > 0 ? ` (${hiddenLeftOutText(hidden).replace(/\.$/, "")})` : "";
  return (
    <div>
      <RadioRows
        label="Run on"
        value={source}
        disabled={disabled}
        choices={[
          { value: "open", label: `The open drawing${remark}` },
          { value: "files", label: `Chosen files${files.length > 0 ? ` (${countText(files.length, "file")})` : ""}` },
        ]}
        onChange={onSource}
      />
      <div className="line">
        <FileButton
          icon="insertFile"
          label="Files to run on"
          accept="application/pdf,.pdf"
          multiple
          disabled={disabled}
          onPick={onAdd}
        >
          Add files
        </FileButton>
        <Button disabled={disabled || files.length === 0} onClick={onClear}>
          Clear files
        </Button>
      </div>
    </div>
  );
}

/*
 * Provides the hub's dialogs for entering a text and for confirming a step, and the hook that both
 * run their work through. The hook holds the busy state and the error. A dialog hands its `onDone`
 * to `run`, which closes it on success or leaves it open with the message, ready for another try.
 */
import { closeHubDialog, hubStore } from "@app/state/hubStore";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Notice } from "@app/widgets/notices";
import { messageOf } from "@quorvel/core/messageOf";
import { useLayoutEffect, useRef, useState } from "react";
import { HubDialog } from "./HubDialog";

/** Runs what a dialog is for. The dialog closes when that is done, and stays with the reason when it fails. */
export function useDialogWork() {
  const [error, setError] = useState<string | null>(null);
  const [isBusy, setIsBusy] = useState(false);
  const run = async (work: () => unknown) => {
    // Remembered before the work starts, to tell afterwards whether the same dialog is still open.
    const { dialog } = hubStore.get();
    setError(null);
    setIsBusy(true);
    try {
      // Work that returns no promise is fine, too: what it throws at once also ends up in the
      // `catch`.
      await work();
      if (hubStore.get().dialog === dialog) closeHubDialog(); // another may be open by now
    } catch (failure) {
      setError(messageOf(failure));
      // Only a failure ends the busy state. After success the buttons stay busy, so the work can't
      // be started twice while the dialog goes away.
      setIsBusy(false);
    }
  };
  // `setError` is given out so that a caller's own checks share the one place for messages with
  // failed work.
  return { error, isBusy, setError, run };
}

interface PromptDialogProps {
  readonly title: string;
  readonly label: string;
  readonly hint?: string;
  readonly placeholder?: string;
  readonly action: string;
  readonly initial?: string;
  /** Asked on each change: a sentence when the text is no good. */
  readonly problemOf?: (text: string) => string | null;
  readonly onDone: (text: string) => unknown;
}

/** Asks for one text. */
export function PromptDialog({ title, label, hint, placeholder, action, initial = "", ...rules }: PromptDialogProps) {
  const [text, setText] = useState(initial);
  const { error, isBusy, setError, run } = useDialogWork();
  const field = useRef<HTMLInputElement>(null);
  // Runs once, after the input is in the document and before it is painted, so the ref is set.
  // Later typing doesn't change the selection again.
  useLayoutEffect(() => selectStem(field.current!), []);
  const isBlank = text.trim() === "";
  const send = () => {
    // The form submits through here as well as the button, so the button's disabled state alone
    // wouldn't keep out a blank text or a second start.
    if (isBlank || isBusy) return;
    // The check sees the text as typed, with spaces at its ends, whereas `onDone` gets it trimmed.
    const problem = rules.problemOf?.(text) ?? null;
    if (problem) setError(problem);
    else void run(() => rules.onDone(text.trim()));
  };
  const buttons = (
    <DialogButtons onCancel={closeHubDialog} busy={isBusy} disabled={isBlank} onClick={send}>
      {action}
    </DialogButtons>
  );
  return (
    <HubDialog title={title} footer={buttons}>
      <Form onSubmit={send}>
        <Field label={label} hint={hint} error={error}>
          <input
            ref={field}
            className="input"
            value={text}
            placeholder={placeholder}
            spellCheck={false}
            autoComplete="off"
            onChange={({ target }) => {
              setText(target.value);
              // A blank text shows no message, since the disabled button already tells enough.
              // Each change also clears the message of a failed attempt, unless the new text has a
              // problem itself.
              setError(target.value.trim() === "" ? null : (rules.problemOf?.(target.value) ?? null));
            }}
          />
        </Field>
      </Form>
    </HubDialog>
  );
}

/** The ending of a file's name mostly stays. */
function selectStem(field: HTMLInputElement): void {
  const dot = field.value.lastIndexOf(".");
  // "plan.v2.pdf" has its last dot at 7, so "plan.v2" is selected. With no dot (-1), or only a
  // leading one as in ".env" (0), the whole text is.
  field.setSelectionRange(0, dot > 0 ? dot : field.value.length);
}

interface ConfirmDialogProps {
  readonly title: string;
  readonly text: string;
  readonly action: string;
  readonly onDone: () => unknown;
}

/** Asks before something is destroyed for good: Enter out of habit does nothing. */
export function ConfirmDialog({ title, text, action, onDone }: ConfirmDialogProps) {
  const { error, isBusy, run } = useDialogWork();
  const buttons = (
    <DialogButtons danger onCancel={closeHubDialog} busy={isBusy} onClick={() => run(onDone)}>
      {action}
    </DialogButtons>
  );
  return (
    <HubDialog title={title} isQuestion footer={buttons}>
      <p>{text}</p>
      {error && <Notice tone="error" text={error} />}
    </HubDialog>
  );
}

/*
 * Turns questions held in shared state into dialogs and hands the button chosen back through the
 * question's `answer`. One dialog is for saving, with three outcomes; the other takes its words
 * from the question and answers yes or no. Both keep key presses from the window while they are
 * open.
 */
import { type AskedQuestion, useDialogQuestion } from "@app/state/dialogQuestion";
import { type SaveQuestion, useSaveQuestion } from "@app/state/saveQuestion";
import { Button } from "@app/widgets/button/Button";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { useEffect } from "react";

/** Asks what becomes of a drawing's changes before it is closed. */
export function SaveChangesDialog() {
  const question = useSaveQuestion();
  return question && <SaveChanges {...question} />;
}

function SaveChanges({ drawingName, answer }: SaveQuestion) {
  useKeysOfDialog();
  return (
    <DialogShell
      title={`Save changes to ${drawingName}?`}
      closeLabel="Keep it open"
      onClose={() => answer("cancel")}
      holdsBackdrop
      isQuestion
      footer={
        <>
          <Button onClick={() => answer("discard")}>Don't save</Button>
          <Button onClick={() => answer("cancel")}>Cancel</Button>
          <Button kind="primary" onClick={() => answer("save")}>
            Save
          </Button>
        </>
      }
    >
      <p>{drawingName} has unsaved changes. They are lost if you don't save them.</p>
    </DialogShell>
  );
}

/** Whatever else concerns a whole drawing is asked here. */
export function QuestionDialog() {
  const question = useDialogQuestion();
  // The key makes each question a new dialog, even one with the same words, so that the focus
  // starts anew and isn't left on the button just pressed.
  return question && <Asked key={question.id} {...question} />;
}

function Asked({ title, text, action, refusal, danger, answer }: AskedQuestion) {
  useKeysOfDialog();
  return (
    <DialogShell
      title={title}
      closeLabel={refusal}
      onClose={() => answer(false)}
      holdsBackdrop
      isQuestion
      footer={
        <DialogButtons
          danger={danger}
          cancelLabel={refusal}
          onCancel={() => answer(false)}
          onClick={() => answer(true)}
        >
          {action}
        </DialogButtons>
      }
    >
      <p>{text}</p>
    </DialogShell>
  );
}

/**
 * Listens on the document, which a bubbling key reaches after the dialog's own controls and before
 * the window. Enter, Tab and Escape therefore still work inside.
 */
function useKeysOfDialog(): void {
  useEffect(() => {
    document.addEventListener("keydown", keepFromWindow);
    return () => document.removeEventListener("keydown", keepFromWindow);
  }, []);
}

/** The window's shortcuts would save, change or close what the question is about. */
function keepFromWindow(event: KeyboardEvent): void {
  event.stopPropagation();
  // Stopping the event doesn't stop the browser's own shortcuts, such as saving the page. Plain
  // keys keep their default, which the buttons need.
  if (event.ctrlKey || event.metaKey) event.preventDefault();
}

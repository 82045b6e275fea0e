import { type ReplaceQuestion, useReplaceQuestion } from "@app/state/replaceQuestion";
import { type SaveQuestion, useSaveQuestion } from "@app/state/saveQuestion";
import { Button } from "@app/widgets/button";
import { DialogButtons, DialogShell } from "@app/widgets/dialog-shell";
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
      <p>{drawingName} has unsaved markups. They are lost if you don't save them.</p>
    </DialogShell>
  );
}

/** Asks before a save takes the place of a file that others have changed: Enter out of habit loses nothing. */
export function ReplaceFileDialog() {
  const question = useReplaceQuestion();
  return question && <ReplaceFile key={question.fileName} {...question} />;
}

function ReplaceFile({ fileName, answer }: ReplaceQuestion) {
  useKeysOfDialog();
  return (
    <DialogShell
      title={`Replace ${fileName}?`}
      onClose={() => answer(false)}
      holdsBackdrop
      footer={
        <DialogButtons danger onCancel={() => answer(false)} onClick={() => answer(true)}>
          Replace
        </DialogButtons>
      }
    >
      <p>
        {fileName} changed on disk since it was opened. What others saved in it is lost if you replace it. To keep both,
        cancel and use Save as.
      </p>
    </DialogShell>
  );
}

function useKeysOfDialog(): void {
  useEffect(() => {
    document.addEventListener("keydown", keepFromWindow);
    return () => document.removeEventListener("keydown", keepFromWindow);
  }, []);
}

/** The window's shortcuts would save, change or close what the question is about. */
function keepFromWindow(event: KeyboardEvent): void {
  event.stopPropagation();
  if (event.ctrlKey || event.metaKey) event.preventDefault();
}

/*
 * Shows a small dialog that saves the markups as XFDF, with one choice: whether the hidden ones
 * are included. Saving closes the dialog first and then starts the export without waiting for it,
 * so the outcome is not shown here.
 */
import { fileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { countHiddenMarkups, hiddenLeftOutText } from "@app/drawings/exporting/hiddenMarkups";
import { saveMarkupsAsXfdf } from "@app/drawings/exporting/saveMarkups";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow } from "@app/widgets/field/choices";
import { useState } from "react";

/** Asks whether the hidden markups go into the file, too. */
export function SaveXfdfDialog() {
  // The function is handed over as the initializer, so the count is taken when the dialog opens
  // and stays fixed while it is open.
  const [hidden] = useState(countHiddenMarkups);
  const [includesHidden, setIncludesHidden] = useState(false);
  const close = () => fileToolDialog.show(null);
  const save = () => {
    close();
    void saveMarkupsAsXfdf(includesHidden);
  };
  return (
    <DialogShell
      title="Save markups (XFDF)"
      onClose={close}
      footer={
        <DialogButtons onCancel={close} onClick={save}>
          Save
        </DialogButtons>
      }
    >
      <CheckRow label="Include hidden markups" value={includesHidden} onChange={setIncludesHidden} />
      <p className="quiet" role="status">
        {!includesHidden && hidden > 0 && hiddenLeftOutText(hidden)}
      </p>
    </DialogShell>
  );
}

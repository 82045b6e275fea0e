/*
 * Asks for one option and then hands over to the XFDF export. While hidden markups exist and are
 * left out, a status line says so.
 */
import { fileToolDialog } from "@app/commands/document-tools/commands/dialogs";
import { countHiddenMarkups, hiddenLeftOutText, saveMarkupsAsXfdf } from "@app/drawings/exporting";
import { DialogButtons, DialogShell } from "@app/widgets/dialog-shell";
import { CheckRow } from "@app/widgets/field";
import { useState } from "react";

/** Asks whether the hidden markups go into the file, too. */
export function SaveXfdfDialog() {
  // Passing the function itself makes React count once, when the dialog opens, and not on each
  // render.
  const [hidden] = useState(countHiddenMarkups);
  const [includesHidden, setIncludesHidden] = useState(false);
  const close = () => fileToolDialog.show(null);
  const save = () => {
    // The dialog closes first and doesn't wait for the export or its outcome.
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

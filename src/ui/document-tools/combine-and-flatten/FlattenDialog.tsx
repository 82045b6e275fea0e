/*
 * Asks how the drawing in front is to be flattened and starts the work. The pages and the two
 * kinds of things to burn in are local state, which the button sends to flattenOpenDrawing
 * together with the answer of the signed guard. The button is off while neither kind is ticked or
 * the guard blocks, and the dialog closes itself when flattening reports success.
 */
import "../documentTools.css";
import { flattenOpenDrawing } from "@app/commands/document-tools/commands/flattening";
import { fileToolDialog, openFileToolDialog } from "@app/commands/document-tools/commands/toolDialogs";
import { recordsForExport } from "@app/drawings/exporting/hiddenMarkups";
import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, RadioRows } from "@app/widgets/field/choices";
import { useState } from "react";
import { SignedCheck, useSignedChangeGuard } from "../stamps/signedChangeGuard";

const close = () => openFileToolDialog(null);

export function FlattenDialog() {
  const pageCount = useAppStore(({ doc }) => doc.pages.length);
  // The value is thrown away on purpose. Subscribing draws the dialog again when markups change,
  // and the count below comes from a plain call that wouldn't do so by itself.
  useAppStore(({ markups }) => markups); // the file's own may still be read
  const markupCount = recordsForExport().records.length; // hidden ones stay as they are
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const guard = useSignedChangeGuard();
  const [scope, setScope] = useState<"all" | "current">("all");
  const [markups, setMarkups] = useState(true);
  const [fields, setFields] = useState(true);
  const flatten = async () => {
    // The closer is taken before the wait, because another dialog may be open by the time
    // flattening ends. When the result is false the dialog stays, with its choices.
    const closeThis = fileToolDialog.closerOfThis();
    if (await flattenOpenDrawing({ scope, markups, fields, allowSigned: guard.allow })) closeThis();
  };
  return (
    <DialogShell
      title="Flatten"
      onClose={close}
      footer={
        <DialogButtons
          onCancel={close}
          busy={isBusy}
          disabled={!(markups || fields) || guard.blocked}
          onClick={() => void flatten()}
        >
          Flatten
        </DialogButtons>
      }
    >
      <RadioRows
        label="Pages"
        value={scope}
        choices={[
          { value: "all", label: `All ${countText(pageCount, "page")}` },
          { value: "current", label: "This page" },
        ]}
        onChange={setScope}
      />
      <fieldset>
        <legend>Burn in</legend>
        <CheckRow
          label={markupCount > 0 ? `Markups (${markupCount})` : "Markups"}
          value={markups}
          onChange={setMarkups}
        />
        <CheckRow label="Form fields" value={fields} onChange={setFields} />
      </fieldset>
      <p className="quiet">
        After you save, flattened markups and fields cannot be edited again. Undo works until then.
      </p>
      <SignedCheck guard={guard} />
    </DialogShell>
  );
}

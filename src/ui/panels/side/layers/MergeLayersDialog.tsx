/*
 * Lets the user pick one layer of the PDF to keep and tick the others that are to be merged into
 * it. The ticks are stored as they were made, and the list that is sent is derived from them on
 * each render. The dialog closes when the merge reports success.
 */
import { mergeDrawingLayers } from "@app/commands/pages/drawingLayers";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { usePagePanelStore } from "@app/state/panel-stores/hooks";
import { DialogButtons } from "@app/widgets/dialog-shell/DialogButtons";
import { DialogShell } from "@app/widgets/dialog-shell/DialogShell";
import { CheckRow, Choice } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { useState } from "react";

export function MergeLayersDialog({ onClose }: { readonly onClose: () => void }) {
  // Groups can be neither the target nor merged from here.
  const layers = useAppStore((state) => state.pdfLayers).filter(({ group }) => !group);
  const isBusy = usePagePanelStore(({ busy }) => busy !== null);
  const [into, setInto] = useState(layers[0]?.id ?? "");
  const [checked, setChecked] = useState<readonly string[]>([]);
  // A ticked layer may become the target later. With B ticked and then chosen as the target, this
  // is empty and Merge is disabled. Choosing A again brings the tick on B back.
  const merged = checked.filter((id) => id !== into);
  // Target and list come from the same render, so the target is never among the merged ids.
  const merge = () => void mergeDrawingLayers(merged, into).then((isDone) => isDone && onClose());
  return (
    <DialogShell
      title="Merge layers"
      onClose={onClose}
      footer={
        <DialogButtons onCancel={onClose} busy={isBusy} disabled={merged.length === 0} onClick={merge}>
          Merge
        </DialogButtons>
      }
    >
      <Field label="Merge into">
        <Choice
          label="Merge into"
          value={into}
          choices={layers.map(({ id, name }) => ({ value: id, label: name }))}
          onChange={setInto}
        />
      </Field>
      <fieldset>
        <legend>Layers to merge</legend>
        {layers
          .filter(({ id }) => id !== into)
          .map(({ id, name }) => (
            <CheckRow
              key={id}
              label={name}
              value={checked.includes(id)}
              onChange={(isOn) => setChecked(isOn ? [...checked, id] : checked.filter((other) => other !== id))}
            />
          ))}
      </fieldset>
    </DialogShell>
  );
}

/*
 * Shows a form for the drawing scale of one set and for whether copies are sized by it. Text and
 * tick are held here until saved; `setDrawingScale` then judges the text, and its objection
 * appears at the field while the popup stays open. Submitting, removing and leaving with changes
 * all take this same path.
 */
import type { ToolSet } from "@app/adapter/tools/toolSets";
import { Button } from "@app/widgets/button/Button";
import { CheckRow } from "@app/widgets/field/choices";
import { Field } from "@app/widgets/field/Field";
import { Form } from "@app/widgets/field/Form";
import { Popup, type PopupAnchor } from "@app/widgets/popup/Popup";
import { useState } from "react";
import { type Objection, setDrawingScale } from "../model/setEdits";

interface DrawingScalePopupProps {
  readonly set: ToolSet;
  readonly anchor: PopupAnchor;
  readonly onClose: () => void;
}

/** The scale at which the pictures of a set were drawn. */
export function DrawingScalePopup({ set, anchor, onClose }: DrawingScalePopupProps) {
  // No scale counts as an empty text, which the field can show and the comparison below can use.
  const { name, baselineScale = "" } = set;
  // On for a new scale; sets of other programs may have one that copies don't follow.
  const { doScale = baselineScale === "" } = set;
  // Both fields take the set's values only when the popup is first shown; a later change of the
  // set does not overwrite what is being typed.
  const [typed, setTyped] = useState(baselineScale);
  const [sizesCopies, setSizesCopies] = useState(doScale);
  const [error, setError] = useState<Objection>(null);
  const save = (text: string) => {
    const objection = setDrawingScale(name, text, sizesCopies);
    setError(objection);
    if (objection === null) onClose();
  };
  // Without a change there is no handler for leaving, so a popup that was only looked at writes
  // nothing.
  const isUnchanged = typed === baselineScale && sizesCopies === doScale;
  return (
    <Popup
      anchor={anchor}
      label="Drawing scale"
      onClose={onClose}
      onLeave={isUnchanged ? undefined : () => save(typed)}
      outlivesDrawing
      className="chest-popup"
    >
      <Form onSubmit={() => save(typed)}>
        <Field label="Drawn at" error={error}>
          <input
            className="input"
            value={typed}
            maxLength={60}
            placeholder="1:50"
            onChange={({ target }) => {
              setTyped(target.value);
              // The objection was about the former text, so it goes as soon as that text changes.
              setError(null);
            }}
          />
        </Field>
        <CheckRow label="Size copies to the page scale" value={sizesCopies} onChange={setSizesCopies} />
        <footer>
          {baselineScale && <Button onClick={() => save("")}>Remove</Button>}
          <Button kind="primary" submits>
            Save
          </Button>
        </footer>
      </Form>
    </Popup>
  );
}

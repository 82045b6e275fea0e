import { NameField } from "@app/widgets/field/NameField";
import { useState } from "react";
import type { Objection } from "../model/setEdits";

interface NameFormProps {
  /** The present name, to be changed. */
  readonly name?: string;
  /** Why the name can't be taken, or null when it was. */
  readonly onSave: (typed: string) => Objection;
  readonly onClose: () => void;
}

/** Asks for the name of a tool set. */
export function NameForm({ name = "", onSave, onClose }: NameFormProps) {
  const [objection, setObjection] = useState<Objection>(null);
  const close = (typed: string | null) => {
    const refusal = typed === null ? null : onSave(typed);
    setObjection(refusal);
    if (refusal === null) onClose();
  };
  return (
    <div className="set-name" onChange={() => setObjection(null)}>
      <NameField label="Tool set name" name={name} buttons={["Save"]} onClose={close} />
      {objection !== null && (
        <p className="objection" role="alert">
          {objection}
        </p>
      )}
    </div>
  );
}

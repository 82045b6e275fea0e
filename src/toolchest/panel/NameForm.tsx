import { Button } from "@app/widgets/button/Button";
import { useEscape } from "@app/widgets/popup/escape";
import { useId, useState } from "react";
import type { Objection } from "../model/setEdits";

interface NameFormProps {
  readonly label: string;
  /** The present name, to be changed. */
  readonly name?: string;
  /** Why the name can't be taken, or null when it was. */
  readonly onSave: (typed: string) => Objection;
  readonly onClose: () => void;
}

/** Asks for the name of a tool set. */
export function NameForm({ label, name = "", onSave, onClose }: NameFormProps) {
  const [typed, setTyped] = useState(name);
  const [error, setError] = useState<Objection>(null);
  const errorId = useId();
  useEscape(true, onClose);
  return (
    <form
      className="set-name"
      onSubmit={(event) => {
        event.preventDefault();
        const objection = onSave(typed);
        setError(objection);
        if (objection === null) onClose();
      }}
    >
      <input
        ref={selectAll}
        className="input"
        aria-label={label}
        placeholder={label}
        value={typed}
        aria-invalid={error !== null}
        aria-describedby={error === null ? undefined : errorId}
        spellCheck={false}
        autoComplete="off"
        onChange={({ target }) => {
          setTyped(target.value);
          setError(null);
        }}
      />
      <Button kind="primary" submits>
        Save
      </Button>
      {error !== null && (
        <p id={errorId} className="objection" role="alert">
          {error}
        </p>
      )}
    </form>
  );
}

/** Ready for typing over what is there. */
function selectAll(input: HTMLInputElement | null): void {
  input?.select();
}

import { type AriaAttributes, cloneElement, type ReactElement, useId } from "react";

/** What a field tells its control, for assistive technology. */
export type FieldAria = Pick<AriaAttributes, "aria-describedby" | "aria-invalid">;

interface FieldProps {
  readonly label: string;
  readonly hint?: string;
  /** One sentence under the field, which gets a red edge. */
  readonly error?: string | null;
  /** The control. */
  readonly children: ReactElement<FieldAria>;
}

/** A control under its label, with what is to be said about it. */
export function Field({ label, hint, error, children }: FieldProps) {
  const noteId = useId();
  const note = error || hint;
  return (
    <div className="field">
      {/* biome-ignore lint/a11y/noLabelWithoutControl: the control is what it is given */}
      <label>
        <span>{label}</span>
        {cloneElement(children, {
          "aria-describedby": note ? noteId : undefined,
          "aria-invalid": error ? true : undefined,
        })}
      </label>
      {note && (
        <p id={noteId} className={error ? "error" : "hint"} role={error ? "alert" : undefined}>
          {note}
        </p>
      )}
    </div>
  );
}

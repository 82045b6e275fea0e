/*
 * A password field whose value is held by the parent. It reports each change and, if asked to, the
 * loss of focus and the Enter key.
 */
import { Field } from "@app/widgets/field/Field";

interface PasswordInputProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  /**
   * Called whenever the field loses the focus, even if nothing was changed.
   */
  readonly onLeave?: () => void;
  /** What Enter does where that isn't what the whole form is for. */
  readonly onEnter?: () => void;
  readonly error?: string | null;
  readonly hint?: string;
  /** A password that is being made up. */
  readonly isNew?: boolean;
  readonly maxLength?: number;
}

export function PasswordInput(props: PasswordInputProps) {
  const { label, value, onChange, onLeave, onEnter, error, hint, isNew, maxLength } = props;
  return (
    <Field label={label} error={error} hint={hint}>
      <input
        className="input"
        type="password"
        value={value}
        maxLength={maxLength}
        spellCheck={false}
        autoComplete={isNew ? "new-password" : "off"}
        onChange={({ target }) => onChange(target.value)}
        onBlur={onLeave}
        onKeyDown={(event) => {
          // Without onEnter the key keeps its normal effect and submits the surrounding form.
          if (event.key !== "Enter" || !onEnter) return;
          // Keeps the surrounding form from being submitted by the same key press.
          event.preventDefault();
          onEnter();
        }}
      />
    </Field>
  );
}

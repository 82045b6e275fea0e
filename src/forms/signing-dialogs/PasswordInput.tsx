import { Field } from "@app/widgets/field";

interface PasswordInputProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly onLeave?: () => void;
  readonly error?: string | null;
  readonly hint?: string;
  /** A password that is being made up. */
  readonly isNew?: boolean;
  readonly maxLength?: number;
}

export function PasswordInput({ label, value, onChange, onLeave, error, hint, isNew, maxLength }: PasswordInputProps) {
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
      />
    </Field>
  );
}

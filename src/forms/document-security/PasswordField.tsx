import { PasswordInput } from "../signing-dialogs/PasswordInput";
import { passwordStrength } from "./passwordStrength";

export const MAX_PASSWORD = 127;
/** Keeps the line that the strength will stand on. */
const NO_HINT = "\u00a0";

interface PasswordFieldProps {
  readonly label: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
}

/** A password that is being made up, with how good it is. */
export function PasswordField(props: PasswordFieldProps) {
  return <PasswordInput {...props} isNew maxLength={MAX_PASSWORD} hint={passwordStrength(props.value) || NO_HINT} />;
}

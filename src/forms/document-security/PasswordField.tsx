import { PasswordInput } from "../signing-dialogs/PasswordInput";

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

export function passwordStrength(password: string): "" | "Weak" | "Medium" | "Strong" {
  if (!password) return "";
  const classes = [/[a-z]/, /[A-Z]/, /\d/, /[^a-zA-Z\d]/].filter((kind) => kind.test(password)).length;
  if (password.length >= 12 && classes >= 3) return "Strong";
  return password.length >= 8 && classes >= 2 ? "Medium" : "Weak";
}

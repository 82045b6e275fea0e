import type { IconName } from "@app/model/tool-registry/icons";
import type { MouseEvent, ReactNode, Ref } from "react";
import { classNames } from "../classNames";
import { Icon } from "../Icon";

interface ButtonProps {
  /** At most one primary button in a view: what to do next. Danger is for what destroys. */
  readonly kind?: "plain" | "primary" | "danger" | "link";
  readonly icon?: IconName;
  readonly disabled?: boolean;
  /** Its work goes on: it shows that, and can't be pressed again. */
  readonly busy?: boolean;
  /** Says why it is disabled, or what its word leaves open. */
  readonly help?: string;
  /** What assistive technology says, where the word alone leaves open what it is about. */
  readonly label?: string;
  /** Sends the form that it stands in, instead of a click of its own. */
  readonly submits?: boolean;
  /** The button of a dialog that Enter in one of its fields presses. */
  readonly takesEnter?: boolean;
  readonly onClick?: (event: MouseEvent) => void;
  readonly children: ReactNode;
  readonly ref?: Ref<HTMLButtonElement>;
}

export function Button({
  kind = "plain",
  icon,
  disabled,
  busy = false,
  help,
  label,
  submits,
  takesEnter,
  onClick,
  children,
  ref,
}: ButtonProps) {
  return (
    <button
      ref={ref}
      type={submits ? "submit" : "button"}
      className={classNames("btn", kind !== "plain" && kind)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      aria-label={label}
      title={help}
      data-takes-enter={takesEnter || undefined}
      onClick={onClick}
    >
      {busy ? <Icon name="saving" spin /> : icon && <Icon name={icon} />}
      {children}
    </button>
  );
}

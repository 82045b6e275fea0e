/*
 * Draws an icon-only button whose label serves as both tooltip and accessible name.
 */
import { type IconName, icons } from "../model/tool-registry/icons";

interface IconButtonProps {
  readonly label: string;
  readonly icon: IconName;
  /**
   * Left undefined, React omits aria-pressed, so the button is announced as a plain one and not as
   * a toggle.
   */
  readonly pressed?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

/** Leaves the keyboard to the drawing. */
export function IconButton({ label, icon, pressed, disabled, onClick }: IconButtonProps) {
  const Icon = icons[icon];
  return (
    <button
      type="button"
      title={label}
      aria-label={label}
      aria-pressed={pressed}
      disabled={disabled}
      onPointerDown={(event) => event.preventDefault()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onClick}
    >
      <Icon size={18} strokeWidth={1.75} />
    </button>
  );
}

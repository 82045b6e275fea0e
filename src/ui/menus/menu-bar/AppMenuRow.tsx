import { isPlainReason } from "../reasons";
import { type MenuEntry, parseAccelerator } from "./menuEntry";

interface AppMenuRowProps {
  readonly entry: MenuEntry;
  readonly isActive: boolean;
  /** Whether its submenu is open. */
  readonly isOpen: boolean;
  readonly onPick: () => void;
  readonly onHover: () => void;
}

/** A row of the File, Edit, View and Help menus. */
export function AppMenuRow({ entry, isActive, isOpen, onPick, onHover }: AppMenuRowProps) {
  const { id, label, hint, title, disabled, why, checked, submenu } = entry;
  const { text } = parseAccelerator(label);
  const role = checked === undefined ? { role: "menuitem" } : { role: "menuitemradio", "aria-checked": checked };
  return (
    <button
      {...role}
      type="button"
      aria-label={hint ? `${text} ${hint}` : text}
      aria-haspopup={submenu && "menu"}
      aria-expanded={submenu && isOpen}
      data-help={id}
      title={disabled && why && !isPlainReason(why) ? why : title}
      disabled={disabled}
      tabIndex={-1}
      onClick={onPick}
      onPointerMove={isActive ? undefined : onHover}
    >
      <i>{checked && "\u2022"}</i>
      <span>
        <MarkedLabel label={label} />
      </span>
      {/* The blank parts the two words for those who say what they see. */}
      {hint && " "}
      {hint && <kbd>{hint}</kbd>}
      {submenu && <kbd>{"\u203a"}</kbd>}
    </button>
  );
}

/** The letter that picks it is underlined while the menus are driven by the keyboard. */
export function MarkedLabel({ label }: { readonly label: string }) {
  const { text, index } = parseAccelerator(label);
  if (index < 0) return text;
  return (
    <>
      {text.slice(0, index)}
      <u>{text[index]}</u>
      {text.slice(index + 1)}
    </>
  );
}

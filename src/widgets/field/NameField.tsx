import { canMeanText } from "@app/model/shortcuts/shortcutKeys";
import { useRef } from "react";
import { classNames } from "../classNames";
import { useEscape } from "../popup/escape";

interface NameFieldProps {
  readonly label: string;
  readonly name: string;
  readonly maxLength?: number;
  readonly small?: boolean;
  /** Gets what was typed, once; null when it was given up. */
  readonly onClose: (typed: string | null) => void;
}

/**
 * Takes another name where the present one stands in its row. Enter keeps what was typed, as leaving the field does; Escape
 * gives it up. The row doesn't hear of clicks and keys that are meant for the text.
 */
export function NameField({ label, name, maxLength, small, onClose }: NameFieldProps) {
  const isClosed = useRef(false);
  const close = (typed: string | null) => {
    if (isClosed.current) return;
    isClosed.current = true;
    onClose(typed);
  };
  useEscape(true, () => close(null));
  return (
    <input
      ref={selectAll}
      className={classNames("input", small && "small")}
      aria-label={label}
      defaultValue={name}
      maxLength={maxLength}
      spellCheck={false}
      autoComplete="off"
      onBlur={({ target }) => close(target.value)}
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        if (canMeanText(event)) event.stopPropagation();
        // Else the window would save or close the drawing without the new name.
        else if (event.ctrlKey || event.metaKey) close(event.currentTarget.value);
        if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
        event.preventDefault(); // else it presses the button that has the focus once this has closed
        close(event.currentTarget.value);
      }}
    />
  );
}

function selectAll(field: HTMLInputElement | null): void {
  field?.focus();
  field?.select();
}

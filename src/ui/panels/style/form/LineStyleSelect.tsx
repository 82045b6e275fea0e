/*
 * Draws a button that previews the current line style and, while open, a popup listbox with the
 * styles on offer. Only the open state is kept here; a picked style goes to the caller through
 * onPick, and the button changes once the caller hands back a new value.
 */
import { type LineStyle, lineStyleChoices, lineStyleNames } from "@app/model/tool-registry/styleChoices";
import { moveFocus } from "@app/widgets/arrowKeys";
import { Icon } from "@app/widgets/Icon";
import { Popup } from "@app/widgets/popup/Popup";
import { LineStylePreview } from "@app/widgets/style-previews/stylePreviews";
import { useRef, useState } from "react";

interface LineStyleSelectProps {
  readonly value: LineStyle;
  readonly onPick: (style: LineStyle) => void;
  /**
   * A current value of "cloud" is listed even when this is false, so that the selected style has
   * an option in the list.
   */
  readonly withCloud: boolean;
}

export function LineStyleSelect({ value, onPick, withCloud }: LineStyleSelectProps) {
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setIsOpen] = useState(false);
  // The list closes on every pick, but a pick of the style already in use is not reported, as it
  // would be a change without effect.
  const pick = (style: LineStyle) => {
    setIsOpen(false);
    if (style !== value) onPick(style);
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className="input style-list"
        aria-label={`Line style: ${lineStyleNames[value]}`}
        aria-haspopup="listbox"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        onKeyDown={(event) => {
          // The arrow opens and does not toggle, so pressing it again leaves the list open, unlike
          // a second click. Preventing the default keeps the page from scrolling.
          if (event.key !== "ArrowDown") return;
          event.preventDefault();
          setIsOpen(true);
        }}
      >
        <LineStylePreview style={value} />
        <span className="cut">{lineStyleNames[value]}</span>
        <Icon name="chevronDown" size={12} />
      </button>
      {isOpen && (
        <Popup
          anchor={button}
          label="Line style"
          role="listbox"
          className="line-styles"
          onClose={() => setIsOpen(false)}
        >
          {lineStyleChoices(withCloud || value === "cloud").map((style) => (
            <button
              key={style}
              type="button"
              role="option"
              aria-selected={style === value}
              tabIndex={-1}
              onClick={() => pick(style)}
              onKeyDown={(event) => {
                // The options are looked up again at each key press. This relies on them sharing
                // one parent element; with a wrapper around each option, moveFocus would get a
                // list of one.
                const list = event.currentTarget.parentElement!;
                if (event.key === "Tab") setIsOpen(false);
                else moveFocus(event, [...list.querySelectorAll<HTMLElement>("[role='option']")], "down");
              }}
            >
              <LineStylePreview style={style} />
              {lineStyleNames[style]}
            </button>
          ))}
        </Popup>
      )}
    </>
  );
}

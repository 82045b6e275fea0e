import { canMeanText } from "@app/model/shortcuts/shortcutKeys";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { useEffectEvent, useLayoutEffect, useRef } from "react";
import { Button } from "../button/Button";
import { classNames } from "../classNames";
import { useEscape } from "../popup/escape";

interface NameFieldProps {
  readonly label: string;
  readonly name: string;
  readonly maxLength?: number;
  readonly small?: boolean;
  /** What the buttons beside it are called: that which takes the name, and one that gives it up. Keys do the same. */
  readonly buttons?: readonly [take: string, giveUp?: string];
  /**
   * Gets another name, or null when the present one stays. Whoever can't take a name leaves the field open: it gives the next
   * one, too.
   */
  readonly onClose: (typed: string | null) => void;
}

/**
 * Takes another name where the present one stands in its row. Enter keeps what was typed, as leaving the field does; Escape
 * gives it up. The row doesn't hear of clicks and keys that are meant for the text.
 */
export function NameField({ label, name, maxLength, small, buttons, onClose }: NameFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  /** What `onClose` got last. */
  const given = useRef<string | null>(undefined);
  const give = (typed: string | null) => {
    given.current = typed === name ? null : typed;
    onClose(given.current);
  };
  const take = () => give(field.current!.value);
  const leave = () => {
    const { current } = field; // null for whoever asks when it has just gone
    if (current && given.current !== null && given.current !== current.value) take();
  };
  useEscape(true, () => give(null));
  useKeepWhenTypingEnds(true, leave, "ends");
  const keep = useEffectEvent(() => {
    if (field.current!.value !== name) leave();
  });
  useLayoutEffect(() => {
    field.current!.focus();
    field.current!.select();
    return () => keep(); // its row may have been scrolled away, or its panel closed
  }, []);
  return (
    <>
      <input
        ref={field}
        className={classNames("input", small && "small")}
        aria-label={label}
        defaultValue={name}
        maxLength={maxLength}
        spellCheck={false}
        autoComplete="off"
        onBlur={leave}
        onClick={(event) => event.stopPropagation()}
        onDoubleClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => {
          if (canMeanText(event)) event.stopPropagation();
          // Else the window would save or close the drawing without the new name.
          else if (event.ctrlKey || event.metaKey) leave();
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault(); // else it presses the button that has the focus once this has closed
          take();
        }}
      />
      {buttons && (
        // biome-ignore lint/a11y/noStaticElementInteractions: its buttons leave the focus to the name
        <span className="name-answers" onMouseDown={(event) => event.preventDefault()}>
          <Button onClick={take}>{buttons[0]}</Button>
          {buttons[1] && <Button onClick={() => give(null)}>{buttons[1]}</Button>}
        </span>
      )}
    </>
  );
}

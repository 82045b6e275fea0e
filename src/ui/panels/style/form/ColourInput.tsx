/*
 * Wraps the browser's colour input and leaves it uncontrolled, with a shared hook to report what
 * is picked.
 */
import { type RefObject, useLayoutEffect, useRef } from "react";
import { useChosen } from "./choosing";
import { normaliseColour } from "./palettes";

interface ColourInputProps {
  readonly label: string;
  /** What the chooser begins with. */
  readonly value: string | null | undefined;
  readonly onPick: (colour: string) => void;
  /** Only a button beside it opens the chooser. */
  readonly unseen?: boolean;
  readonly ref?: RefObject<HTMLInputElement | null>;
}

/** The system's own colour chooser. */
export function ColourInput({ label, value, onPick, unseen, ref }: ColourInputProps) {
  const own = useRef<HTMLInputElement>(null);
  const input = ref ?? own;
  // The input takes only a full hex colour, so black stands in where normalising gives none.
  const shown = normaliseColour(value) ?? "#000000";
  useChosen(input, onPick);
  // The default value sets only the start, so a colour changed from outside is written in here,
  // before the browser paints.
  useLayoutEffect(() => {
    input.current!.value = shown;
  }, [input, shown]);
  return (
    <input
      ref={input}
      type="color"
      className={unseen ? "unseen" : "colour-input"}
      aria-label={label}
      title={unseen ? undefined : label}
      tabIndex={unseen ? -1 : undefined}
      defaultValue={shown}
    />
  );
}

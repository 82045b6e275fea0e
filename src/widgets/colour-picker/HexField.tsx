import { normaliseHex, parseHexInput } from "@quorvel/core/theme/colours";
import { useId, useState } from "react";
import { useEscape } from "../popup/escape";

interface HexFieldProps {
  readonly value: string;
  readonly label: string;
  readonly onCommit: (colour: string) => void;
}

/** A field for a colour code. A whole code counts as soon as it is typed, a short one once typing ends. */
export function HexField({ value, label, onCommit }: HexFieldProps) {
  const errorId = useId();
  const [hasFocus, setHasFocus] = useState(false);
  const [shown, setShown] = useState({ value, text: value, isInvalid: false });
  if (shown.value !== value) {
    setShown(hasFocus ? { ...shown, value } : { value, text: value, isInvalid: false });
  }
  const { text, isInvalid } = shown;
  useEscape(hasFocus && (isInvalid || text !== value), () => setShown({ value, text: value, isInvalid: false }));

  const type = (typed: string) => {
    const colour = normaliseHex(typed);
    setShown({ value, text: typed, isInvalid: false });
    if (colour && colour !== value) onCommit(colour);
  };
  const endTyping = () => {
    const colour = parseHexInput(text);
    setShown({ value, text: colour ?? text, isInvalid: !colour });
    if (colour && colour !== value) onCommit(colour);
  };
  return (
    <span className="hex-field">
      <input
        className="input small"
        aria-label={label}
        aria-invalid={isInvalid || undefined}
        aria-describedby={isInvalid ? errorId : undefined}
        value={text}
        maxLength={7}
        spellCheck={false}
        autoComplete="off"
        onFocus={() => setHasFocus(true)}
        onChange={(event) => type(event.target.value)}
        onBlur={() => {
          setHasFocus(false);
          endTyping();
        }}
        onKeyDown={(event) => {
          if (event.key !== "Enter") return;
          event.preventDefault();
          endTyping();
        }}
      />
      {isInvalid && (
        <span id={errorId} className="error" role="alert">
          Type a colour code like #4991f3 or #49f.
        </span>
      )}
    </span>
  );
}

import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import { type ComponentProps, useRef, useState } from "react";
import { classNames } from "../classNames";
import { useEscape } from "../popup/escape";

interface TypedFieldProps<Value>
  extends Pick<
    ComponentProps<"input">,
    "disabled" | "inputMode" | "maxLength" | "title" | "aria-describedby" | "aria-invalid" | "ref"
  > {
  readonly label: string;
  /** As shown. */
  readonly value: string;
  /** Reads what was typed; null refuses it. */
  readonly read: (text: string) => Value | null;
  readonly onCommit: (value: Value) => void;
  readonly unit?: string;
  readonly placeholder?: string;
  readonly small?: boolean;
}

/** A field that counts once it is left or Enter is pressed. Escape, or a text that can't be read, puts the value back. */
export function TypedField<Value>({ label, value, read, onCommit, unit, small, ...input }: TypedFieldProps<Value>) {
  const [typed, setTyped] = useState<string | null>(null);
  const stored = useRef<string | null>(null);
  const putBack = () => {
    setTyped(null);
    stored.current = null;
  };
  useEscape(typed !== null && typed !== value, putBack);
  const store = () => {
    if (typed === null || typed === value || typed === stored.current) return;
    const taken = read(typed);
    if (taken === null) return;
    stored.current = typed;
    onCommit(taken);
  };
  const take = () => {
    store();
    putBack();
  };
  useKeepWhenTypingEnds(typed !== null, store);
  return (
    <span className={classNames("typed", unit && "with-unit")}>
      <input
        {...input}
        className={classNames("input", small && "small")}
        aria-label={label}
        value={typed ?? value}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => setTyped(event.target.value)}
        onBlur={take}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          event.preventDefault();
          take();
        }}
      />
      {unit && <span className="quiet">{unit}</span>}
    </span>
  );
}

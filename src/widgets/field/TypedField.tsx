import { frontDrawing } from "@app/state/drawing/front";
import { Typing } from "@app/state/drawing/typing";
import { useKeepWhenTypingEnds } from "@app/state/textEditing";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { type ComponentProps, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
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
  /** Enter or Escape was pressed: for fields that give the keys back to something else then. */
  readonly onDone?: () => void;
  readonly unit?: string;
  readonly placeholder?: string;
  readonly small?: boolean;
  /** A markup whose text it is. Saves and drafts have what is typed so far. */
  readonly about?: { readonly id: string; readonly becomes: (markup: Annotation, text: string) => Annotation };
}

/** A field that counts once it is left or Enter is pressed. Escape, or a text that can't be read, puts the value back. */
export function TypedField<Value>({
  label,
  value,
  read,
  onCommit,
  onDone,
  unit,
  small,
  about,
  ...input
}: TypedFieldProps<Value>) {
  const [typed, setTyped] = useState<string | null>(null);
  const stored = useRef<string | null>(null);
  const id = about?.id;
  const typing = useMemo(() => (id === undefined ? null : new Typing(frontDrawing(), id)), [id]);
  const change = (text: string) => {
    setTyped(text);
    if (about) typing?.typed((markup) => about.becomes(markup, text));
  };
  const putBack = () => {
    typing?.end();
    setTyped(null);
    stored.current = null;
  };
  /** The field shows its value again by then, so that leaving it stores nothing anew. */
  const end = () => onDone && queueMicrotask(onDone);
  useEscape(typed !== null && typed !== value, () => {
    putBack();
    end();
  });
  const store = () => {
    if (typed === null || typed === value || typed === stored.current) return;
    const taken = read(typed);
    if (taken === null) return;
    stored.current = typed;
    if (typing) typing.end(() => onCommit(taken));
    else onCommit(taken);
  };
  const take = () => {
    store();
    putBack();
  };
  useKeepWhenTypingEnds(typed !== null, store, about ? "taken" : "stores");
  // A field that goes away isn't left before.
  const keep = useEffectEvent(take);
  useEffect(() => (typing ? () => keep() : undefined), [typing]);
  return (
    <span className={classNames("typed", unit && "with-unit")}>
      <input
        {...input}
        className={classNames("input", small && "small")}
        aria-label={label}
        value={typed ?? value}
        spellCheck={false}
        autoComplete="off"
        onChange={(event) => change(event.target.value)}
        // What is typed next replaces the value. A second click puts the caret into it.
        onFocus={({ target }) => target.select()}
        onBlur={take}
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return;
          if (event.key === "Escape") end();
          if (event.key !== "Enter") return;
          event.preventDefault();
          take();
          end();
        }}
      />
      {unit && <span className="quiet">{unit}</span>}
    </span>
  );
}

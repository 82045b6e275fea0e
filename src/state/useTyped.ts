import { useEffect, useState } from "react";
import { isUnsaved } from "./drawing/changes";
import { frontDrawing } from "./drawing/front";
import { Typing } from "./drawing/typing";
import { callEngine, engineInFront } from "./engine-access/adapterAccess";
import type { MarkupEdit } from "./engine-access/operations/edits";
import { keepWhenTypingEnds } from "./textEditing";

interface TypedField<Value> {
  /** The markup that is typed about. */
  readonly id: string;
  readonly stored: Value;
  /** How a value changes the markup: once the typing ends, and before that for saves and drafts. */
  readonly edit: (value: Value) => MarkupEdit;
  /** Makes that change, where more has to be done. */
  readonly store?: (value: Value) => unknown;
  readonly isSame?: (a: Value, b: Value) => boolean;
}

/** What is typed in a field until it is stored. */
export class Typed<Value> {
  #typed: { readonly value: Value } | null = null;
  #stored: Value;
  readonly #typing: Typing;

  constructor(private readonly field: TypedField<Value>) {
    this.#stored = field.stored;
    this.#typing = new Typing(frontDrawing(), field.id);
  }

  /** To be told at each letter. */
  change(value: Value): void {
    this.#typed = { value };
    this.#typing.typed((markup) => engineInFront().markupWithEdit(markup, this.field.edit(value)));
  }

  /** Whether the last save has all that was typed. */
  get isSaved(): boolean {
    const { drawing } = this.#typing;
    return this.#typed !== null && drawing !== null && !isUnsaved(drawing);
  }

  /** The typing ends: stores the value if it was changed. */
  keep(): void {
    const changed = this.#take();
    const store = ({ value }: { readonly value: Value }) => {
      this.#stored = value;
      const { id, edit, store } = this.field;
      if (store) store(value);
      else callEngine("Changing the markup", (adapter) => adapter.updateMarkups([id], edit(value)));
    };
    this.#typing.end(changed && (() => store(changed)));
  }

  /** The typing ends, and what was typed is forgotten. Gives it if it was changed. */
  drop(): Value | null {
    const changed = this.#take();
    this.#typing.end();
    return changed ? changed.value : null;
  }

  #take(): { readonly value: Value } | null {
    const { isSame = Object.is } = this.field;
    const typed = this.#typed;
    this.#typed = null;
    return typed && !isSame(typed.value, this.#stored) ? typed : null;
  }
}

/**
 * For a field that types about a markup. Whoever shows it says when a letter was typed and when the field was left; it is
 * stored, too, when the field goes away or its drawing is left. Another text needs a component with another key.
 */
export function useTyped<Value>(field: TypedField<Value>): Typed<Value> {
  const [typed] = useState(() => new Typed(field));
  useEffect(() => {
    const stop = keepWhenTypingEnds(() => typed.keep(), "taken");
    return () => {
      stop();
      typed.keep();
    };
  }, [typed]);
  return typed;
}

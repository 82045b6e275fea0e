import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { Emitter } from "@quorvel/core/events/emitter";
import { mayHaveMore, noteChange, noteTakenBack } from "./changes";
import type { Drawing } from "./drawing";

/** What a markup becomes when the typing about it ends; null when it goes away again. */
export type Typed = (markup: Annotation) => Annotation | null;

interface TypedMarkup {
  readonly drawing: Drawing;
  readonly id: string;
}

const events = new Emitter<{ typed: TypedMarkup }>({
  onListenerError: (error) => console.error("A listener of what is typed failed:", error),
});

/** Tells at each letter which markup somebody types about. Returns the function that removes the listener. */
export function onTyped(listener: (typed: TypedMarkup) => void): () => void {
  return events.on("typed", listener);
}

/** How a drawing stood before the first letter, and how often it changed by letters since. */
export interface BeforeTyping {
  readonly changes: number;
  readonly savedChanges: number;
  letters: number;
}

export function beforeTyping({ changes, savedChanges }: Drawing): BeforeTyping {
  return { changes, savedChanges, letters: 0 };
}

/** Whether a drawing is as it was last saved once what was typed is dropped. */
export function isSavedWithout({ changes, savedChanges, letters }: BeforeTyping, drawing: Drawing): boolean {
  const wasClean = changes === savedChanges && drawing.savedChanges === savedChanges;
  return wasClean && !mayHaveMore(drawing) && drawing.changes === changes + letters;
}

/**
 * What somebody types about one markup. The markup changes only when the typing ends, but saves and drafts have every letter,
 * and the drawing counts as unsaved from the first one on.
 */
export class Typing {
  #start: BeforeTyping | null = null;

  constructor(
    /** Null while none is shown: then there is nothing that a save could miss. */
    readonly drawing: Drawing | null,
    readonly id: string,
  ) {}

  /** To be told at each letter. It is asked what the markup becomes when a save or a draft is written. */
  typed(becomes: Typed): void {
    const { drawing, id } = this;
    if (!drawing) return;
    this.#start ??= beforeTyping(drawing);
    this.#start.letters++;
    drawing.typing.set(this, becomes);
    events.emit("typed", { drawing, id });
    noteChange(drawing);
  }

  /** Nobody types any more: `store` changes the markup. Without it what was typed is dropped. */
  end(store: (() => unknown) | null = null): void {
    const { drawing, id } = this;
    const start = this.#start;
    this.#start = null;
    drawing?.typing.delete(this);
    if (!drawing || !start) {
      store?.();
      return;
    }
    const { changes, writing } = drawing;
    store?.();
    const now = drawing.changes;
    if (now !== changes) {
      // The last save may have taken it already, or the one that is being written.
      const noteTaken = () => {
        if (drawing.savedChanges === changes && drawing.changes === now) noteTakenBack(drawing);
      };
      noteTaken();
      void writing?.then(noteTaken);
      return;
    }
    if (isSavedWithout(start, drawing)) noteTakenBack(drawing);
    else {
      events.emit("typed", { drawing, id });
      noteChange(drawing); // the last save or draft has what was dropped
    }
  }
}

/** The markup as it is once all typing about it has ended. */
export function markupAsTyped({ typing }: Drawing, markup: Annotation): Annotation | null {
  let now: Annotation | null = markup;
  for (const [{ id }, becomes] of typing) if (now && id === markup.id) now = becomes(now);
  return now;
}

/** All markups of the drawing with what is being typed. */
export function markupsAsTyped(drawing: Drawing): readonly Annotation[] {
  const markups = drawing.store.all();
  if (drawing.typing.size === 0) return markups;
  return markups.flatMap((markup) => markupAsTyped(drawing, markup) ?? []);
}

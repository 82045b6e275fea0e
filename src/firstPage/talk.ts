export interface Question {
  readonly text: string;
  /** What the person types; without it they only agree. */
  readonly field?: "text" | "password";
  readonly agree: string;
  /** Something is lost when they agree: Enter alone doesn't. */
  readonly loses?: boolean;
}

/** How a drawing talks to the person who works on it. */
export interface Talk {
  tell(sentence: string): void;
  /** Tells what needs no answer: it goes by itself. */
  mention(sentence: string): void;
  /** Gives what was typed; null when the person gave up. */
  ask(question: Question): Promise<string | null>;
  /** What the page shows beside the drawing may be out of date. */
  changed(): void;
  /** A new text waits to be written. */
  writeText(): void;
}

import type { CharacterStyles } from "./characterStyles";
import type { TextStyleChange } from "./fontChanges";

/** What stands in the editor: offsets count 16-bit units, and the start never follows the end. */
export interface EditedText {
  readonly text: string;
  readonly start: number;
  readonly end: number;
  /** Left out while no character differs from the markup's font. */
  readonly styles?: CharacterStyles;
}

/** The styles of characters, with a change of the markup's own font where there was one, and the side it is put to. */
export interface StyleSide {
  readonly styles: CharacterStyles;
  readonly font?: { readonly change: TextStyleChange; readonly side: "undo" | "redo" };
}

type Step =
  | { readonly kind: "text"; readonly before: EditedText; readonly after: EditedText }
  | { readonly kind: "style"; readonly before: StyleSide; readonly after: StyleSide };

/** What an undo or redo puts back. */
export type RestoredStep =
  { readonly kind: "text"; readonly show: EditedText } | { readonly kind: "style"; readonly style: StyleSide };

const MERGE_MS = 1000;
const MAX_STEPS = 100;
/** Characters that all text steps keep together. */
const MAX_TEXT = 2_000_000;

/** Undo and redo of what is typed in one text box. Typing of one second is one step. */
export class TextEditHistory {
  #done: Step[] = [];
  #undone: Step[] = [];
  /** When the step began that the next change may still join. */
  #mergesSince: number | null = null;

  get canUndo(): boolean {
    return this.#done.length > 0;
  }

  get canRedo(): boolean {
    return this.#undone.length > 0;
  }

  record(before: EditedText, after: EditedText, time: number): void {
    if (before.text === after.text) return;
    this.#undone = [];
    const last = this.#done.at(-1);
    const joins = last?.kind === "text" && this.#mergesSince !== null && time < this.#mergesSince + MERGE_MS;
    if (joins) {
      this.#done[this.#done.length - 1] = { ...last, after: { ...after } };
    } else {
      this.#done.push({ kind: "text", before: { ...before }, after: { ...after } });
      this.#mergesSince = time;
    }
    this.#dropOldest();
  }

  recordStyle(before: StyleSide, after: StyleSide): void {
    this.#undone = [];
    this.cutoff();
    this.#done.push({ kind: "style", before, after });
    this.#dropOldest();
  }

  /** The next change of the text begins a step of its own. */
  cutoff(): void {
    this.#mergesSince = null;
  }

  undo(): RestoredStep | null {
    return this.#move(this.#done, this.#undone, "before");
  }

  redo(): RestoredStep | null {
    return this.#move(this.#undone, this.#done, "after");
  }

  #move(from: Step[], to: Step[], side: "before" | "after"): RestoredStep | null {
    const step = from.pop();
    if (!step) return null;
    to.push(step);
    this.cutoff();
    return step.kind === "text" ? { kind: "text", show: { ...step[side] } } : { kind: "style", style: step[side] };
  }

  #dropOldest(): void {
    this.#done = this.#done.slice(-MAX_STEPS);
    let kept = this.#done.reduce((sum, step) => sum + textOf(step), 0);
    while (kept > MAX_TEXT && this.#done.length > 1) kept -= textOf(this.#done.shift()!);
  }
}

function textOf(step: Step): number {
  return step.kind === "text" ? step.before.text.length + step.after.text.length : 0;
}

import type { ColumnsChange } from "@app/model/custom-columns/joinColumns";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { HistorySnapshot, MarkupHistory } from "@quorvel/tools/editing/markupHistory";
import type { SheetWays } from "../drafts/pageWays";
import type { DrawingMoment } from "./drawingMoment";

/** A change that the history of markups can't see, and that history around it. */
export interface DocumentStep {
  /** The person's words for it. */
  readonly what: string;
  /** It changed the markups itself, and not only by their pages. */
  readonly changesMarkups: boolean;
  /** As `changesMarkups`, of scales, viewports, matchlines and columns. */
  readonly changesBeside: boolean;
  /** Pages of other files have brought columns for the markup list. */
  readonly columns: ColumnsChange | null;
  /** For sheets that have taken the place of others. */
  readonly sheetWays: SheetWays | null;
  readonly custom: CustomActions | null;
  /** Shows the step without opening the drawing again, where that can be. */
  readonly inPlace: StepInPlace | null;
  /** For a step after which the next save starts afresh: the file that saves built on before, and how many there had been. */
  formerDisk: Pick<Drawing, "disk" | "saves"> | null;
  /** The markups as the step left them when it was last done or undone, if it changed them. */
  left: readonly Annotation[];
  before: DrawingMoment;
  /** Known once the step was undone. */
  after: DrawingMoment | null;
  historyBefore: HistorySnapshot;
  historyAfter: HistorySnapshot;
}

export interface StepInPlace {
  /**
   * Shows the drawing in front as it was at another moment, and gives what it was like just before. Null when it has to be
   * opened again for that: then nothing has changed.
   */
  show(drawing: Drawing, to: DrawingMoment, direction: "undo" | "redo", turn: Turn): Promise<DrawingMoment | null>;
}

export interface CustomActions {
  readonly undo: () => unknown;
  readonly redo: () => unknown;
}

export type NewStep = Pick<DocumentStep, "what" | "before"> &
  Partial<
    Pick<
      DocumentStep,
      "changesMarkups" | "changesBeside" | "columns" | "sheetWays" | "custom" | "inPlace" | "formerDisk"
    >
  >;

export type StepHistory = Pick<MarkupHistory, "state" | "snapshot" | "restore">;

/** What one Undo or Redo is about. */
export type NextStep =
  { readonly kind: "markup" } | { readonly kind: "document"; readonly step: DocumentStep } | { readonly kind: "none" };

export const NO_HISTORY: HistorySnapshot = Object.freeze({ steps: [], cursor: -1 });

const MAX_STEPS = 20;
/** So many times as many when most of them hold no file, as those of form fields. */
const MOST_WITHOUT_FILE = 10;

/**
 * Changes of the document in one line with those of its markups. The markups' own history holds what came after the last
 * step that is done; what came before lies in the steps.
 */
export class UndoTimeline {
  #steps: readonly DocumentStep[] = [];
  #position = 0;

  constructor(private readonly maxSteps = MAX_STEPS) {}

  get size(): number {
    return this.#steps.length;
  }

  /** How many steps are done. */
  get position(): number {
    return this.#position;
  }

  /** The oldest first. */
  get done(): readonly DocumentStep[] {
    return this.#steps.slice(0, this.#position);
  }

  /** Some steps stand for parts of a file, which a save can change. */
  get readsFile(): boolean {
    return this.#steps.some(({ before, after }) => before.file !== null || (after?.file ?? null) !== null);
  }

  /** The files that only the steps still hold. */
  get files(): readonly Uint8Array[] {
    const files = new Set(this.#steps.flatMap(({ before, after }) => [before.bytes, after?.bytes]));
    files.delete(this.#steps[this.#position]?.before.bytes); // the drawing has this one itself
    return [...files].filter((bytes) => bytes != null);
  }

  /** Whether it is still this step's turn: meanwhile something may have been drawn, edited, redacted or opened. */
  isNext(step: DocumentStep, direction: "undo" | "redo"): boolean {
    return this.#steps[direction === "undo" ? this.#position - 1 : this.#position] === step;
  }

  clear(): void {
    this.#steps = [];
    this.#position = 0;
  }

  /** The caller empties the history. */
  record(
    {
      what,
      before,
      changesMarkups = false,
      changesBeside = false,
      columns = null,
      sheetWays = null,
      custom = null,
      inPlace = null,
      formerDisk = null,
    }: NewStep,
    history: StepHistory | null,
  ): DocumentStep {
    const historyBefore = history?.snapshot(true) ?? NO_HISTORY;
    const told = { what, before, changesMarkups, changesBeside, columns, sheetWays, custom, inPlace, formerDisk };
    const added = { ...told, left: [], after: null, historyBefore, historyAfter: NO_HISTORY };
    this.#steps = [...this.done, added];
    this.#position = this.#steps.length;
    this.#dropTooMany();
    return added;
  }

  /** Nothing can be redone past a new change. */
  markupRecorded(): void {
    this.#steps = this.done;
  }

  canUndo(history: StepHistory | null): boolean {
    return this.nextUndo(history).kind !== "none";
  }

  canRedo(history: StepHistory | null): boolean {
    return this.nextRedo(history).kind !== "none";
  }

  nextUndo(history: StepHistory | null): NextStep {
    return nextOf(history?.state.canUndo === true, this.#steps[this.#position - 1]);
  }

  nextRedo(history: StepHistory | null): NextStep {
    return nextOf(history?.state.canRedo === true, this.#steps[this.#position]);
  }

  /** `left` is what the drawing was just before, with the history of that time; `history` is the one of now. */
  undone(step: DocumentStep, left: DrawingMoment, leftHistory: HistorySnapshot, history: StepHistory | null): void {
    step.after = left;
    step.historyAfter = leftHistory;
    history?.restore(step.historyBefore);
    this.#position = Math.max(0, this.#steps.indexOf(step));
  }

  redone(step: DocumentStep, left: DrawingMoment, leftHistory: HistorySnapshot, history: StepHistory | null): void {
    step.before = left;
    step.historyBefore = leftHistory;
    history?.restore(step.historyAfter);
    // Whoever draws while the step is being done again takes it off the line.
    if (!this.#steps.includes(step)) this.#steps = [...this.done, step];
    this.#position = this.#steps.indexOf(step) + 1;
    this.#dropTooMany();
  }

  #dropTooMany(): void {
    const withFile = () => this.#steps.filter(({ custom }) => !custom).length;
    while (withFile() > this.maxSteps || this.size > this.maxSteps * MOST_WITHOUT_FILE) this.dropOldest();
  }

  /** Drops the step that is furthest from now: the oldest one, or when all are undone the last one. */
  dropOldest(): void {
    if (this.#position > 0) {
      this.#steps = this.#steps.slice(1);
      this.#position--;
    } else this.#steps = this.#steps.slice(0, -1);
  }
}

function nextOf(isMarkupNext: boolean, step: DocumentStep | undefined): NextStep {
  if (isMarkupNext) return { kind: "markup" };
  return step ? { kind: "document", step } : { kind: "none" };
}

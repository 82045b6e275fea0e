import type { PDFDict, PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { resourceOf } from "../content/rewriting/contentParts";
import { applyCuts, type Cut } from "../content/rewriting/cuts";
import { TextCutter } from "../content/rewriting/textCutter";
import { contentOps, MAX_CONTENT_OPS, type RawContentOp } from "../content/streams/contentOps";

export interface CutLayers {
  /** Null when nothing was cut. */
  readonly text: string | null;
  /** Whether nothing hidden is left. */
  readonly isWhole: boolean;
}

/** Marked content that isn't shown, from its BDC on. */
interface Sequence {
  readonly start: number;
  readonly firstCut: number;
  /** Whether it begins between BT and ET. */
  readonly inText: boolean;
  /** Whether a path begun before it is still to be painted. */
  inPath: boolean;
  /** How many marks are open. */
  marks: number;
  /** Whether something that goes on to apply behind it was set inside it. */
  changesState: boolean;
  readonly groups: Group[];
}

/** What stands between q and Q. */
interface Group {
  readonly start: number;
  readonly firstCut: number;
  readonly changesState: boolean;
  /** Whether it begins outside of texts and paths. */
  readonly isClean: boolean;
}

const PATH = new Set(["m", "l", "c", "v", "y", "re", "h"]);
const CLIPPING = new Set(["W", "W*"]);
const PAINTING = new Set(["S", "s", "f", "F", "f*", "B", "B*", "b", "b*", "n"]);
const SHOWING = new Set(["Tj", "TJ", "'", '"']);
const OBJECTS = new Set(["Do", "sh", "BI", "EI"]);
const MOVING = new Set(["Td", "Tm", "T*"]);

/**
 * Cuts the marked content that isn't shown out of a content stream. What it sets for the drawing behind it stays: colours,
 * line widths, the position of texts. Every operation in hidden content that may name another object is handed to `note`.
 */
export function cutHiddenLayers(
  text: string,
  resources: PDFDict | null,
  isHidden: (mark: PDFObject | undefined) => boolean,
  note: (operation: RawContentOp) => void,
): CutLayers {
  const cutter = new LayerCutter(text, resources, isHidden, note);
  return cutter.run();
}

class LayerCutter {
  readonly #cuts: Cut[] = [];
  readonly #texts: TextCutter;
  #sequence: Sequence | null = null;
  #inText = false;
  /** The path being built in hidden content, to be cut when it is painted. */
  #path: Cut[] = [];
  #inPath = false;
  #clips = false;

  constructor(
    private readonly text: string,
    private readonly resources: PDFDict | null,
    private readonly isHidden: (mark: PDFObject | undefined) => boolean,
    private readonly note: (operation: RawContentOp) => void,
  ) {
    this.#texts = new TextCutter(resources);
  }

  run(): CutLayers {
    let operations = 0;
    for (const operation of contentOps(this.text)) {
      operations++;
      if (this.#sequence) this.#hidden(operation, this.#sequence);
      else if (this.#opensHidden(operation)) this.#open(operation);
      else this.#keep(operation);
    }
    if (operations >= MAX_CONTENT_OPS || this.#texts.isLost) return { text: null, isWhole: false };
    if (this.#sequence) this.#cuts.length = this.#sequence.firstCut;
    this.#cuts.sort((a, b) => a.start - b.start);
    return { text: applyCuts(this.text, this.#cuts), isWhole: !this.#sequence };
  }

  #opensHidden({ op, operands }: RawContentOp): boolean {
    return (
      op === "BDC" && operands[0] === "/OC" && this.isHidden(resourceOf(this.resources, "Properties", operands[1]))
    );
  }

  #open({ start, end }: RawContentOp): void {
    this.#sequence = {
      start,
      firstCut: this.#cuts.length,
      inText: this.#inText,
      inPath: this.#inPath,
      marks: 1,
      changesState: false,
      groups: [],
    };
    this.#clips = false;
    this.#cut(start, end);
  }

  #close({ start, end }: RawContentOp, sequence: Sequence): void {
    const isInPlace = !sequence.inText && !this.#inText && !sequence.inPath && !this.#inPath;
    if (isInPlace && !sequence.changesState && sequence.groups.length === 0) {
      this.#cuts.length = sequence.firstCut;
      this.#cut(sequence.start, end);
    } else this.#cut(start, end);
    this.#path = [];
    this.#sequence = null;
  }

  #cut(start: number, end: number, text = " "): void {
    this.#cuts.push({ start, end, text });
  }

  #keep(operation: RawContentOp): void {
    const { op } = operation;
    this.#texts.keep(operation);
    if (op === "BT") this.#inText = true;
    else if (op === "ET") this.#inText = false;
    else if (PATH.has(op)) this.#inPath = true;
    else if (PAINTING.has(op)) this.#inPath = false;
  }

  #hidden(operation: RawContentOp, sequence: Sequence): void {
    const { op, start, end } = operation;
    this.note(operation);
    if (op === "EMC" && --sequence.marks === 0) this.#close(operation, sequence);
    else if (["BMC", "BDC", "EMC", "MP", "DP"].includes(op)) {
      if (op === "BMC" || op === "BDC") sequence.marks++;
      this.#cut(start, end);
    } else if (OBJECTS.has(op)) this.#cut(start, end);
    else if (SHOWING.has(op)) {
      this.#cuts.push(this.#texts.cut(operation));
      if (op === '"') sequence.changesState = true;
    } else if (PATH.has(op) || CLIPPING.has(op)) this.#buildPath(operation);
    else if (PAINTING.has(op)) this.#paintPath(operation, sequence);
    else if (op === "q" || op === "Q") this.#group(operation, sequence);
    else {
      const isLocal = MOVING.has(op) || op === "BT" || op === "ET";
      if (!isLocal || sequence.inText) sequence.changesState = true;
      this.#keep(operation);
    }
  }

  #buildPath({ op, start, end }: RawContentOp): void {
    this.#path.push({ start, end, text: " " });
    this.#inPath = true;
    if (CLIPPING.has(op)) this.#clips = true;
  }

  /** A path that clips what follows, or was begun before, must end as one that paints nothing. */
  #paintPath({ start, end }: RawContentOp, sequence: Sequence): void {
    if (this.#clips || sequence.inPath) {
      this.#cut(start, end, " n ");
      sequence.changesState = true;
      sequence.inPath = false;
    } else {
      this.#cuts.push(...this.#path);
      this.#cut(start, end);
    }
    this.#path = [];
    this.#inPath = false;
    this.#clips = false;
  }

  #group(operation: RawContentOp, sequence: Sequence): void {
    const { op, start, end } = operation;
    this.#texts.keep(operation);
    const isClean = !this.#inText && !this.#inPath;
    if (op === "q") {
      const { changesState } = sequence;
      sequence.groups.push({ start, firstCut: this.#cuts.length, changesState, isClean });
      return;
    }
    const group = sequence.groups.pop();
    if (!group) sequence.changesState = true;
    else if (group.isClean && isClean) {
      this.#cuts.length = group.firstCut;
      this.#cut(group.start, end);
      sequence.changesState = group.changesState;
    }
  }
}

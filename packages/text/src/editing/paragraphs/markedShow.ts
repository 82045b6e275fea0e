/** Showing Arabic text whose marks stand over and under their letters. */

import { formatPdfNumber } from "@quorvel/editing/content/stream/operations/serializeContent";
import { MARK_ANCHORS } from "@quorvel/fonts/arabic/tables/anchors.generated";
import type { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { usualBaseAnchor } from "@quorvel/fonts/embedding/markPlacement";
import { hasArabicMarks } from "../textFaces/characterSets";

const ABOVE_CLASS = 0;
const BELOW_CLASS = 4;
/** In thousandths of the size, as everything here: a mark whose ink ends below this hangs under its letter. */
const BELOW_TOP = 80;
const STACK_GAP = 40;
const LEAST_RISE = 0.5;

/** How far the marks of one letter reach up and down so far. */
interface Stack {
  above: number | null;
  below: number | null;
}

/** Operators that show a text in drawing order. Each mark leaves the pen where it was. */
export function markedShow(face: EmbeddedFace, text: string, size: number): string {
  return new MarkedShow(face, size).show(text);
}

class MarkedShow {
  readonly #operators: string[] = [];
  /** Of the array that is being written. */
  #items: string[] = [];

  constructor(
    private readonly face: EmbeddedFace,
    private readonly size: number,
  ) {}

  show(text: string): string {
    let held: string[] = [];
    let last: { readonly base: string; readonly stack: Stack } | null = null;
    for (const character of text) {
      if (hasArabicMarks(character)) {
        held.push(character);
        continue;
      }
      const stack: Stack = { above: null, below: null };
      for (const mark of held) this.#place(mark, character, 0, stack);
      held = [];
      this.#items.push(this.#hex(character));
      last = { base: character, stack };
    }
    for (const mark of held) {
      if (last) this.#place(mark, last.base, this.face.advance(last.base), last.stack);
      else this.#items.push(this.#hex(mark));
    }
    this.#closeArray();
    return this.#operators.join(" ");
  }

  /** `pen` is how far the pen stands from the letter's start. */
  #place(mark: string, base: string, pen: number, stack: Stack): void {
    const place = markPlace(this.face, mark, base);
    const rise = stackedRise(this.face, mark, place.dy, stack);
    const shift = place.dx - pen;
    const items = [formatPdfNumber(-shift), this.#hex(mark), formatPdfNumber(shift + this.face.advance(mark))];
    if (Math.abs(rise) <= LEAST_RISE) {
      this.#items.push(...items);
      return;
    }
    this.#closeArray();
    const raised = formatPdfNumber((rise / 1000) * this.size);
    this.#operators.push(`${raised} Ts`, `[${items.join(" ")}] TJ`, "0 Ts");
  }

  #hex(character: string): string {
    return `<${this.face.encode(character)}>`;
  }

  #closeArray(): void {
    if (this.#items.length > 0) this.#operators.push(`[${this.#items.join(" ")}] TJ`);
    this.#items = [];
  }
}

function isBelow(face: EmbeddedFace, mark: string): boolean {
  return (face.inkBox(mark)?.[3] ?? 0) <= BELOW_TOP;
}

function markPlace(face: EmbeddedFace, mark: string, base: string): { readonly dx: number; readonly dy: number } {
  const { postScriptName, unitsPerEm } = face.program;
  const scale = 1000 / unitsPerEm;
  // The tables are those of one font.
  const anchor = postScriptName.startsWith("NotoSansArabic") ? MARK_ANCHORS[mark.codePointAt(0)!] : undefined;
  const ink = face.inkBox(base);
  if (anchor) {
    const [anchorClass, x, y] = anchor;
    const point = usualBaseAnchor(base.codePointAt(0)!, anchorClass);
    if (point) return { dx: (point[0] - x) * scale, dy: (point[1] - y) * scale };
    if (ink && (anchorClass === ABOVE_CLASS || anchorClass === BELOW_CLASS)) {
      const [left, bottom, right, top] = ink;
      return { dx: (left + right) / 2 - x * scale, dy: (isBelow(face, mark) ? bottom : top) - y * scale };
    }
  }
  const middle = face.inkMiddle(base) ?? face.advance(base) / 2;
  return { dx: middle - (face.inkMiddle(mark) ?? 0), dy: 0 };
}

/** Keeps the marks on the same side of a letter apart. */
function stackedRise(face: EmbeddedFace, mark: string, rise: number, stack: Stack): number {
  const [, bottom, , top] = face.inkBox(mark) ?? [0, 0, 0, 0];
  if (isBelow(face, mark)) {
    const lower = stack.below === null ? rise : Math.min(rise, stack.below - STACK_GAP - top);
    stack.below = lower + bottom;
    return lower;
  }
  const higher = stack.above === null ? rise : Math.max(rise, stack.above + STACK_GAP - bottom);
  stack.above = higher + top;
  return higher;
}

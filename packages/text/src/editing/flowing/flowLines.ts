/** Sets changed lines anew. The others keep their breaks, and text moves on only as far as it has to. */
import type { TextStyle } from "@quorvel/editing/content/objects/text-runs/textStyle";
import { partsWord } from "../text-blocks/compounds";
import { endsSentence, MARKER } from "../text-blocks/textParagraphs";
import { hasEastAsian } from "../textFaces/characterSets";
import { endsInHyphen, isBlank, type Letter, type LetterLine, shownLetters, textOf } from "./paragraphLetters";
import { ownLetter, type Passage } from "./typedText";

export interface ParagraphShape {
  readonly lines: readonly LetterLine[];
  readonly size: number;
  readonly align: TextStyle["align"];
  /** Its lines are spread to one right edge. */
  readonly isSpread: boolean;
  /** Each stands for itself, and is as long as it needs to be. */
  readonly hasOwnLines: boolean;
  /** From one baseline to the next, for lines that are new. */
  readonly leading: number;
}

export interface FlowedLine {
  readonly letters: readonly FlowedLetter[];
  readonly baseline: number;
}

export interface FlowedLetter {
  readonly letter: Letter;
  readonly left: number;
}

/**
 * How a line ends: "full" where the next word had no room, "loose" where it had some, and "hard" where another item or
 * paragraph begins, to which nothing flows on.
 */
type LineEnd = "full" | "loose" | "hard";

/** All lengths are shares of the size. */
const BLANK = 0.25;
/** Room that is left on purpose. */
const EARLY_END = 1.5;
const INDENT = 0.3;
/** What lines may be longer than those that are there. */
const EDGE_ROOM = 1.5;
/** By how much a line has to become shorter to take words of the next one. */
const LEAST_LOSS = 1;
/** How much narrower the blanks of spread lines may get, as a factor. */
const LEAST_SPREAD = 0.75;
const MOST_SPREAD = 1.5;

interface Row {
  readonly letters: readonly Letter[];
  /** The line in whose place it stands; null for a new one. */
  readonly line: number | null;
  readonly isChanged: boolean;
  /** Its paragraph goes on below it. */
  readonly goesOn: boolean;
}

export function flowLines(passages: readonly Passage[], shape: ParagraphShape): FlowedLine[] {
  return new LineFlow(shape).flow(passages);
}

class LineFlow {
  readonly #ends: readonly LineEnd[];
  /** How long lines are, from the left edge of the paragraph. */
  readonly #width: number;
  /** How long they may get: nobody knows where exactly the column ends. */
  readonly #room: number;
  readonly #left: number;

  constructor(private readonly shape: ParagraphShape) {
    const { lines, size, align, isSpread, hasOwnLines } = shape;
    this.#left = Math.min(...lines.map(({ left }) => left));
    const reach = ({ left, right }: LetterLine) => right - (align === "left" ? this.#left : left);
    const widest = Math.max(...lines.map(reach));
    const needs = lines.slice(1).map((next, index) => {
      const { left } = lines[index];
      const letters = shownLetters(lines[index]);
      const indent = align === "left" ? left - this.#left : 0;
      return indent + this.#widthOf(this.#joined(letters, next.letters.slice(0, wordEnd(next.letters, 0))));
    });
    this.#ends = needs.map((need, index) => (hasOwnLines ? "hard" : this.#endOf(index, need - widest)));
    const [least] = needs.filter((_, index) => this.#ends[index] === "full").sort((a, b) => a - b);
    const roomiest = widest + EDGE_ROOM * size;
    this.#width = hasOwnLines ? Number.POSITIVE_INFINITY : widest;
    this.#room = hasOwnLines ? this.#width : isSpread ? widest : Math.min(roomiest, least ?? roomiest);
  }

  #endOf(index: number, excess: number): LineEnd {
    const { lines, size, align } = this.shape;
    const [line, next] = [lines[index], lines[index + 1]];
    const text = textOf(next.letters);
    const isIndented = align === "left" && index > 0 && next.left - Math.max(this.#left, line.left) > INDENT * size;
    if (MARKER.test(text) || isIndented) return "hard";
    if (excess > 0) return "full";
    return endsSentence(textOf(line.letters), text) || excess < -EARLY_END * size ? "hard" : "loose";
  }

  flow(passages: readonly Passage[]): FlowedLine[] {
    const rows = this.#rows(passages);
    const { lines, leading } = this.shape;
    let [baseline, before] = [lines[0].baseline, null as number | null];
    return rows.map((row, index) => {
      const { line } = row;
      const isStep = line !== null && line > 0;
      if (index > 0) baseline -= isStep ? lines[line - 1].baseline - lines[line].baseline : leading;
      before = line ?? before;
      return { letters: this.#placed(row, before ?? 0), baseline };
    });
  }

  #rows(passages: readonly Passage[]): Row[] {
    const rows: Row[] = [];
    const left = [...passages];
    let carried: readonly Letter[] = [];
    for (let passage = left.shift(); passage; passage = left.shift()) {
      const { isChanged } = passage;
      const [line = null, ...places] = passage.places;
      let { end } = passage;
      const goesOn = () => end !== null && this.#ends[end] !== "hard" && left.length > 0;
      if (carried.length === 0 && !isChanged) {
        rows.push({ letters: passage.letters, line, isChanged, goesOn: goesOn() });
        continue;
      }
      const letters = carried.length > 0 ? this.#joined(carried, passage.letters) : passage.letters;
      let [row, rest] = this.#split(letters, line);
      let place = line;
      while (rest.length > 0 && (places.length > 0 || !goesOn())) {
        rows.push({ letters: row, line: place, isChanged: true, goesOn: true });
        place = places.shift() ?? null;
        [row, rest] = this.#split(rest, place);
      }
      carried = rest;
      // What became shorter by a word takes the next ones, where these had no room before.
      while (rest.length === 0 && end !== null && this.#ends[end] === "full" && left.length > 0) {
        const longer = this.#isShort(row, place) ? this.#withWordOf(row, left[0], place) : null;
        if (!longer) break;
        row = longer.row;
        if (longer.others.length > 0) left[0] = { ...left[0], letters: longer.others, isChanged: true };
        else end = left.shift()!.end;
      }
      // A line that was taken away whole leaves no gap.
      if (row.length === 0 && passage.end !== null) continue;
      const { behind } = this.shape.lines[end ?? this.shape.lines.length - 1];
      const isWhole = rest.length === 0 && (end !== null || left.length === 0);
      // What drew them before words of the next line came would reach over these, and readers would part the line.
      const isBehindOwn = isWhole && (row.length === 0 || row.at(-1)!.source === behind[0]?.source);
      rows.push({ letters: isBehindOwn ? [...row, ...behind] : row, line: place, isChanged: true, goesOn: goesOn() });
    }
    return rows;
  }

  /** A row with the first word of the next one, and what that has left; null when there is no room for it. */
  #withWordOf(row: readonly Letter[], next: Passage, line: number | null) {
    const end = wordEnd(next.letters, 0);
    const longer = this.#joined(row, next.letters.slice(0, end));
    if (row.length === 0 || !this.#fits(longer, line, true)) return null;
    const start = next.letters.findIndex((letter, index) => index >= end && !isBlank(letter));
    return { row: longer, others: start < 0 ? [] : next.letters.slice(start) };
  }

  #isShort(row: readonly Letter[], line: number | null): boolean {
    const { lines, size } = this.shape;
    return line !== null && this.#widthOf(shownLetters(lines[line])) - this.#widthOf(row) > LEAST_LOSS * size;
  }

  /** As much as there is room for, at least one word, and the rest. */
  #split(letters: readonly Letter[], line: number | null): [readonly Letter[], readonly Letter[]] {
    if (this.#fits(letters, line)) return [letters, []];
    let end = wordEnd(letters, 0);
    for (let next = end; next < letters.length; ) {
      const start = letters.findIndex((letter, index) => index >= next && !isBlank(letter));
      if (start < 0) break;
      next = wordEnd(letters, start);
      if (!this.#fits(letters.slice(0, next), line)) {
        return [letters.slice(0, start), letters.slice(start)]; // readers tell words apart by the blank at the end
      }
      end = next;
    }
    return [letters.slice(0, end), []];
  }

  /** `isTaken`: the last word would come from the next line, and nothing is squeezed together for that. */
  #fits(letters: readonly Letter[], line: number | null, isTaken = false): boolean {
    const { align, isSpread, lines } = this.shape;
    const indent = align === "left" && line !== null ? lines[line].left - this.#left : 0;
    const narrowed = isSpread && !isTaken ? blanksWidth(letters) * (1 - LEAST_SPREAD) : 0;
    return indent + this.#widthOf(letters) - narrowed <= (isTaken ? this.#width : this.#room) + 0.01;
  }

  #widthOf(letters: readonly Letter[]): number {
    const last = this.#follow(letters, 0, this.shape.isSpread).findLast(({ letter }) => !isBlank(letter));
    return last ? last.left + last.letter.width : 0;
  }

  /** Two parts of a text on one line. */
  #joined(before: readonly Letter[], after: readonly Letter[]): readonly Letter[] {
    const [last, first] = [before.at(-1), after[0]];
    if (!last || !first) return [...before, ...after];
    if (endsInHyphen(before)) {
      return [...(partsWord(textOf(before), textOf(after)) ? before.slice(0, -1) : before), ...after];
    }
    if (isBlank(last) || isBlank(first) || areUnparted(last, first)) return [...before, ...after];
    return [...before, this.#blankAfter(last), ...after];
  }

  #blankAfter({ place, source }: Letter): Letter {
    const behind = place && this.shape.lines[place.line].behind.find((letter) => isBlank(letter) && letter.width > 0);
    const own = behind ?? ownLetter(" ", source);
    const usual = this.shape.lines.flatMap(({ letters }) => letters).find(isBlank);
    const width = Math.min(usual?.width ?? BLANK * source.size, source.size);
    return own ?? { text: " ", source, glyph: null, place: null, width };
  }

  /** One letter after the other. Those that stood side by side keep their distance. */
  #follow(letters: readonly Letter[], left: number, isSpread: boolean, keepsColumns = false): FlowedLetter[] {
    let [next, end] = [left, left];
    return letters.map((letter, index) => {
      const { place, source } = letter;
      if (keepsColumns && place?.isTabbed && index > 0) next = Math.max(end + BLANK * source.size, place.left);
      const placed = { letter, left: next };
      if (!isBlank(letter)) end = next + letter.width;
      const after = letters[index + 1]?.place;
      const isBeside = place && after && after.line === place.line && after.index === place.index + 1;
      if (isSpread && isBlank(letter)) next += letter.glyph === null ? BLANK * source.size : letter.width;
      else next += isBeside ? after.left - place.left : letter.width;
      return placed;
    });
  }

  #placed({ letters, line, isChanged, goesOn }: Row, near: number): FlowedLetter[] {
    const { lines, align, isSpread } = this.shape;
    if (!isChanged) return letters.map((letter) => ({ letter, left: letter.place!.left }));
    const old = lines[near];
    const left = line === null ? (lines[near + 1] ?? lines[near]).left : old.left;
    const spread = isSpread && goesOn ? this.#spread(letters, left) : null;
    if (spread) return spread;
    const placed = this.#follow(letters, left, false, line !== null && align === "left");
    const last = placed.findLast(({ letter }) => !isBlank(letter));
    if (align === "left" || !last) return placed;
    const free = old.right - old.left - (last.left + last.letter.width - left);
    const shift = old.left - left + (align === "right" ? free : free / 2);
    return placed.map((each) => ({ ...each, left: each.left + shift }));
  }

  /** Null for a line that would be torn apart. */
  #spread(letters: readonly Letter[], left: number): FlowedLetter[] | null {
    const end = letters.findLastIndex((letter) => !isBlank(letter));
    const blanks = letters.slice(0, end + 1).filter(isBlank).length;
    const free = this.#left + this.#room - left - this.#widthOf(letters);
    const extra = blanks === 0 ? 0 : free / blanks;
    if (extra > MOST_SPREAD * this.shape.size) return null;
    let passed = 0;
    return this.#follow(letters, left, true).map((placed) => {
      const moved = { ...placed, left: placed.left + passed * extra };
      if (isBlank(placed.letter)) passed++;
      return moved;
    });
  }
}

function blanksWidth(letters: readonly Letter[]): number {
  return letters.filter(isBlank).reduce((sum, { width, source }) => sum + Math.min(width, BLANK * source.size), 0);
}

/** Chinese and Japanese lines break between any two characters. */
const areUnparted = (a: Letter, b: Letter) => hasEastAsian(a.text) && hasEastAsian(b.text);

function wordEnd(letters: readonly Letter[], start: number): number {
  let end = start + 1;
  while (end < letters.length && !isBlank(letters[end]) && !areUnparted(letters[end - 1], letters[end])) end++;
  return Math.min(end, letters.length);
}

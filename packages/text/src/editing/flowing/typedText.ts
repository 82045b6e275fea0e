/** What a text becomes when somebody types in it: the letters that stay, with those that are new. */

import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { commonParts } from "@quorvel/editing/content/objects/text-runs/commonParts";
import { layoutGlyphs } from "@quorvel/editing/content/stream/interpreter";
import { type FaceUse, measureText } from "../textFaces/faceUse";
import {
  endsInBlank,
  endsInHyphen,
  isBlank,
  type Letter,
  type LetterLine,
  type LetterSource,
} from "./paragraphLetters";

/** Letters between two line ends. */
export interface Passage {
  readonly letters: readonly Letter[];
  /** The lines in whose places it stands; none for what was typed on a line of its own. */
  readonly places: readonly number[];
  /** The line whose end it ends with; null for the end of the text, and for a typed one. */
  readonly end: number | null;
  readonly isChanged: boolean;
}

/** Finds a face for letters that the font of their text lacks; null when there is none. */
export type OtherFace = (text: string, source: LetterSource) => { readonly use: FaceUse; readonly text: string } | null;

/** Shorter pieces that two texts have in common say nothing about what was changed. */
const LEAST_COMMON = 3;
/** Of a font without a blank, as a share of the size. */
const BLANK = 0.25;

interface OldCharacter {
  /** Null for the end of a line. */
  readonly letter: Letter | null;
  readonly line: number;
  /** Within its letter. */
  readonly offset: number;
}

/** Null when no face has the new letters. */
export function typedPassages(
  lines: readonly LetterLine[],
  text: string,
  { lineEnd, otherFace }: { readonly lineEnd: " " | "\n"; readonly otherFace: OtherFace },
): Passage[] | null {
  const old = oldCharacters(lines);
  const before = old.map(({ letter, offset }) => letter?.text[offset] ?? lineEnd).join("");
  const typing = new Typing(lines, otherFace);
  const gaps = new Set(old.flatMap(({ letter }, place) => (letter && isBlank(letter) ? [place] : [])));
  const textEnd = { before: before.length, after: text.length, length: 0 };
  let [from, now] = [0, 0];
  for (const part of [...unchangedParts(before, text, gaps), textEnd]) {
    const removed = old.slice(from, part.before);
    const typed = text.slice(now, part.after);
    const isInWord = !/\s/.test(typed) && removed.every(({ letter }) => letter !== null && !isBlank(letter));
    // A word that is parted right where it was changed stays so.
    const partAt = (place: number, next: number) => {
      const [last, first] = [old[place - 1], old[place]];
      if (isInWord && last && first?.line > last.line && /^\S\S$/.test(text.slice(next - 1, next + 1))) {
        typing.partWord(last.line);
      }
    };
    partAt(from, now);
    if (removed.length > 0) typing.note();
    if (typed !== "" && !typing.type(typed, removed, old[part.before])) return null;
    if (removed.length > 0) partAt(part.before, part.after);
    const end = part.before + part.length;
    for (let at = part.before; at < end; at++) {
      const { letter, line, offset } = old[at];
      if (!letter) typing.endLine(line);
      else if (offset === 0 && at + letter.text.length <= end) {
        typing.keep(letter);
        at += letter.text.length - 1;
        if (at + 1 < end && old[at + 1].line > line) typing.partWord(line);
      } else if (!typing.type(letter.text[offset], [old[at]], undefined)) return null; // half of a ligature
    }
    [from, now] = [end, part.after + part.length];
  }
  return typing.finish();
}

function oldCharacters(lines: readonly LetterLine[]): OldCharacter[] {
  return lines.flatMap(({ letters }, line) => {
    const own = letters.flatMap((letter) =>
      Array.from({ length: letter.text.length }, (_, offset) => ({ letter, line, offset })),
    );
    const isEnd = line < lines.length - 1 && endsInBlank(lines[line]);
    return isEnd ? [...own, { letter: null, line, offset: 0 }] : own;
  });
}

function unchangedParts(before: string, after: string, gaps: ReadonlySet<number>) {
  let start = 0;
  while (start < before.length && before[start] === after[start]) start++;
  const most = Math.min(before.length, after.length) - start;
  let end = 0;
  while (end < most && before.at(-1 - end) === after.at(-1 - end)) end++;
  // Words that are put in or taken out before a gap leave the gap to what follows: it may part columns.
  const isEither = most === end && before.at(-1 - end) === after.at(-1 - end);
  if (isEither && gaps.has(start - 1)) [start, end] = [start - 1, end + 1];
  const [old, now] = [before.slice(start, before.length - end), after.slice(start, after.length - end)];
  const inner = commonParts(old, now, start, start).filter(({ length }) => length >= LEAST_COMMON);
  return [
    { before: 0, after: 0, length: start },
    ...inner,
    { before: before.length - end, after: after.length - end, length: end },
  ];
}

/** Some fonts have glyphs that stand for no known character. */
const isUnread = ({ text }: Letter) => text === "";

class Typing {
  readonly #passages: Passage[] = [];
  #letters: Letter[] = [];
  /** The first line whose place is still free. */
  #next = 0;
  #reached = -1;
  #isChanged = false;

  constructor(
    private readonly lines: readonly LetterLine[],
    private readonly otherFace: OtherFace,
  ) {}

  /** Something was taken away here. */
  note(): void {
    this.#isChanged = true;
  }

  keep(letter: Letter): void {
    const { line, index } = letter.place!;
    const { letters, before } = this.lines[line];
    const place = index - before.length;
    const start = letters.slice(0, place).every(isUnread) ? 0 : place;
    let end = place + 1;
    while (end < letters.length && isUnread(letters[end])) end++;
    this.#letters.push(...letters.slice(start, end));
    this.#reached = line;
    if (end === letters.length && line < this.lines.length - 1 && endsInHyphen(letters)) this.endLine(line);
  }

  /** A line ends within a word that stays. */
  partWord(line: number): void {
    const { hyphen } = this.lines[line];
    if (!hyphen) return;
    this.#letters.push(hyphen);
    this.endLine(line);
  }

  /** `reached` is the last line that it has letters of. */
  endLine(end: number | null, reached = end ?? this.#reached): void {
    const places = Array.from({ length: Math.max(0, reached + 1 - this.#next) }, (_, index) => this.#next + index);
    this.#passages.push({ letters: this.#letters, places, end, isChanged: this.#isChanged });
    this.#next += places.length;
    [this.#letters, this.#isChanged] = [[], false];
  }

  /** New letters look like those that they replace, or like those before them. */
  type(text: string, removed: readonly OldCharacter[], next: OldCharacter | undefined): boolean {
    this.#isChanged = true;
    const near = removed.find(({ letter }) => letter)?.letter ?? this.#letters.at(-1) ?? next?.letter;
    const beside = near?.source ?? this.#passages.at(-1)?.letters.at(-1)?.source ?? this.lines[0].letters[0].source;
    const source = beside.isRaised ? this.lines[beside.line].letters[0].source : beside;
    for (const [index, piece] of text
      .normalize("NFC")
      .split(/\r\n|\r|\n/)
      .entries()) {
      if (index > 0) {
        this.endLine(null);
        this.#isChanged = true;
      }
      const letters = this.#typed(piece, source);
      if (!letters) return false;
      this.#letters.push(...letters);
    }
    return true;
  }

  /** Null when letters would be lost that nobody can type again. */
  finish(): Passage[] | null {
    this.endLine(null, this.lines.length - 1);
    const unreadIn = (parts: readonly Pick<Passage, "letters">[]) =>
      parts.flatMap(({ letters }) => letters.filter((letter) => isUnread(letter) && letter.width > 0));
    return unreadIn(this.#passages).length === unreadIn(this.lines).length ? this.#passages : null;
  }

  #typed(text: string, source: LetterSource): Letter[] | null {
    const letters: Letter[] = [];
    for (const character of text) {
      const own = ownLetters(character, source) ?? this.#inOtherFace(character, source);
      if (!own) return null;
      letters.push(...own);
    }
    return letters;
  }

  #inOtherFace(character: string, source: LetterSource): Letter[] | null {
    if (character.trim() === "") return [this.blank(source)];
    const found = this.otherFace(character, source);
    if (!found) return null;
    const { use, text } = found;
    const { charSpacing, scale } = source.item.state;
    const width = Math.abs((measureText(use, text, otherFaceSize(source)) + charSpacing) * scale) * source.unit;
    return [{ text, source, glyph: null, place: null, width, typed: { use } }];
  }

  /** As wide as the others on the line: many texts are set without blanks, but with room between the words. */
  blank(source: LetterSource): Letter {
    const near = [...this.#letters, ...this.lines.flatMap(({ letters }) => letters)].find(
      (letter) => isBlank(letter) && letter.width < source.size,
    );
    return { text: " ", source, glyph: null, place: null, width: near?.width ?? BLANK * source.size };
  }
}

/** The size in which another face is chosen where a text stands: fonts whose glyphs are content have sizes of any kind. */
export function otherFaceSize({ item: { state }, size, unit }: LetterSource): number {
  return state.font.fontMatrix ? size / unit : state.size;
}

/** In the text's own font, a ligature by its letters where it must; null when the font lacks them. */
function ownLetters(character: string, source: LetterSource): Letter[] | null {
  for (const written of new Set([character, character.normalize("NFC"), character.normalize("NFKC")])) {
    const letters = Array.from(written, (part) => ownLetter(part, source));
    if (written !== "" && letters.every((letter) => letter !== null)) return letters;
  }
  return null;
}

/** Null for what the font lacks. */
export function ownLetter(text: string, source: LetterSource): Letter | null {
  const bytes = source.font.encode(text);
  if (!bytes || bytes.length === 0) return null;
  const { tm } = layoutGlyphs(bytes, 0, IDENTITY_MATRIX, IDENTITY_MATRIX, source.item.state);
  const width = Math.abs(tm[4]) * source.unit;
  return { text, source, glyph: null, place: null, width, typed: { bytes } };
}

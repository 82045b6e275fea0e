import type { Matrix, Point, Quad } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, transformPoint } from "@quorvel/core/geometry/matrix";
import { addPoints, ORIGIN, pointDistance, subtractPoints } from "@quorvel/core/geometry/point";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { type PlacedWord, placeWords } from "../lined-up-text/placedWords";
import { matchWordsByKey } from "../lined-up-text/wordPairs";
import { type Edit, EditScript, type EditStretch, newBudget, SequenceDiff } from "./editScript";

export interface WordChange {
  readonly kind: "replaced" | "deleted" | "inserted";
  /** Empty for an insertion. */
  readonly before: string;
  /** Empty for a deletion. */
  readonly after: string;
  /** Null where a side has no page. */
  readonly beforePage: PageIndex | null;
  readonly afterPage: PageIndex | null;
  readonly beforeQuads: readonly Quad[];
  readonly afterQuads: readonly Quad[];
}

export interface WordDifference {
  readonly changes: readonly WordChange[];
  /** Some of the text was compared by lines only. */
  readonly coarse: boolean;
  readonly steps: number;
}

export interface WordDiffOptions {
  /** From places on the original to those on the revision, where the sheets lie differently in their files. */
  readonly toRevised?: Matrix;
  readonly ignoreCase?: boolean;
  readonly maxSteps?: number;
  readonly maxEdits?: number;
}

const WORD_STEPS = 20_000_000;
const LINE_STEPS = 2_000_000;

/**
 * Finds the words that differ between two pages, in reading order. A missing page has no words. What stands where it stood
 * is no change, even when something new beside it is read in between; nor is what has moved with the whole drawing.
 */
export function wordDiff(
  before: PageText | null,
  after: PageText | null,
  { toRevised = IDENTITY_MATRIX, ignoreCase = false, maxSteps = WORD_STEPS, maxEdits }: WordDiffOptions = {},
): WordDifference {
  const a = placeWords(before, ignoreCase, (point) => transformPoint(toRevised, point));
  const b = placeWords(after, ignoreCase);
  const keys = new KeyIds();
  const words = newBudget(Math.max(0, maxSteps), maxEdits);
  const lines = newBudget(LINE_STEPS);
  const script = new EditScript();
  const byLines = (stretch: EditStretch) => {
    const [linesOfA, linesOfB] = [linesIn(a, stretch.a0, stretch.a1), linesIn(b, stretch.b0, stretch.b1)];
    const found = new EditScript();
    const ids = [linesOfA, linesOfB].map((side) => side.keys.map((key) => keys.idOf(key))) as [number[], number[]];
    new SequenceDiff(...ids, lines, found, (rest) => found.replace(rest)).compare();
    for (const { kind, a: first, b: second, length } of found.edits) {
      const [from, to] = [linesOfA.starts[first]!, linesOfB.starts[second]!];
      const tokens =
        kind === "insert" ? linesOfB.starts[second + length]! - to : linesOfA.starts[first + length]! - from;
      script.add(kind, from, to, tokens);
    }
  };
  const ids = [a, b].map((side) => side.map(({ key }) => keys.idOf(key))) as [number[], number[]];
  new SequenceDiff(...ids, words, script, byLines).compare();

  const spans = changedSpans(script.edits);
  const stayed = wordsInPlace(
    spans.flatMap(({ deleted }) => tokensIn(a, deleted)),
    spans.flatMap(({ inserted }) => tokensIn(b, inserted)),
    commonShift(script.edits, a, b),
  );
  const changedText = (text: PageText | null, tokens: readonly PlacedWord[], span: Span | null) =>
    textOf(
      text,
      tokensIn(tokens, span).filter((token) => !stayed.has(token)),
    );
  const changes = spans.flatMap(({ deleted, inserted }) => {
    const change = changeBetween(changedText(before, a, deleted), changedText(after, b, inserted));
    return change ? [{ ...change, beforePage: before?.page ?? null, afterPage: after?.page ?? null }] : [];
  });
  return { changes, coarse: words.cut, steps: words.steps + lines.steps };
}

/** Numbers stand for words and lines, which are compared millions of times. */
class KeyIds {
  readonly #ids = new Map<string, number>();

  idOf(key: string): number {
    const id = this.#ids.get(key) ?? this.#ids.size;
    this.#ids.set(key, id);
    return id;
  }
}

/** The lines of a stretch of words: a key for each, and where they start, with the end of the last. */
function linesIn(tokens: readonly PlacedWord[], from: number, to: number) {
  const starts: number[] = [];
  for (let index = from; index < to; index++) {
    if (index === from || tokens[index]!.line !== tokens[index - 1]!.line) starts.push(index);
  }
  starts.push(to);
  const wordsOf = (start: number, end: number) => tokens.slice(start, end).map(({ key }) => key);
  // No word begins with a line break.
  const keys = starts.slice(0, -1).map((start, line) => `\n${wordsOf(start, starts[line + 1]!).join(" ")}`);
  return { starts, keys };
}

interface Span {
  readonly from: number;
  readonly to: number;
}

/** What was taken out and put in between two runs that are equal. */
function changedSpans(edits: readonly Edit[]) {
  const spans: { deleted: Span | null; inserted: Span | null }[] = [];
  let isOpen = false;
  for (const { kind, a, b, length } of edits) {
    if (kind !== "equal" && !isOpen) spans.push({ deleted: null, inserted: null });
    isOpen = kind !== "equal";
    const span = spans.at(-1)!;
    if (kind === "delete") span.deleted = { from: span.deleted?.from ?? a, to: a + length };
    else if (kind === "insert") span.inserted = { from: span.inserted?.from ?? b, to: b + length };
  }
  return spans;
}

interface ChangedText {
  readonly text: string;
  readonly quads: readonly Quad[];
}

function tokensIn(tokens: readonly PlacedWord[], span: Span | null): readonly PlacedWord[] {
  return span ? tokens.slice(span.from, span.to) : [];
}

/** In heights of the word. Even narrow figures that have changed places have moved further. */
const IN_PLACE = 0.3;

/** How far most words have moved that both sides read in the same order; null where they haven't moved together. */
function commonShift(edits: readonly Edit[], a: readonly PlacedWord[], b: readonly PlacedWord[]): Point | null {
  const moves = edits.flatMap((edit) => {
    if (edit.kind !== "equal") return [];
    return Array.from({ length: edit.length }, (_, at) => {
      const word = a[edit.a + at]!;
      return { word, by: subtractPoints(b[edit.b + at]!.centre, word.centre) };
    });
  });
  const middle = (values: readonly number[]) => values.toSorted((x, y) => x - y)[values.length >> 1] ?? 0;
  const shift = { x: middle(moves.map(({ by }) => by.x)), y: middle(moves.map(({ by }) => by.y)) };
  const together = moves.filter(({ word, by }) => pointDistance(by, shift) <= IN_PLACE * word.height);
  return together.length > moves.length / 2 ? shift : null;
}

/** Those of both sides that are on the other side, too, in the same place or moved by the shift. */
function wordsInPlace(
  deleted: readonly PlacedWord[],
  inserted: readonly PlacedWord[],
  shift: Point | null,
): ReadonlySet<PlacedWord> {
  const stayed = new Set<PlacedWord>();
  for (const by of shift ? [ORIGIN, shift] : [ORIGIN]) {
    const isLeft = (word: PlacedWord) => !stayed.has(word);
    const sources = new Map(
      deleted.filter(isLeft).map((word) => [{ ...word, centre: addPoints(word.centre, by) }, word] as const),
    );
    const pairs = matchWordsByKey([...sources.keys()], inserted.filter(isLeft), { tolerance: 1, moveRadius: 0 });
    for (const [word, other] of pairs) {
      if (pointDistance(word.centre, other.centre) > IN_PLACE * word.height) continue;
      stayed.add(sources.get(word)!).add(other);
    }
  }
  return stayed;
}

function textOf(page: PageText | null, tokens: readonly PlacedWord[]): ChangedText {
  const runs: { start: number; end: number; next: number }[] = [];
  for (const { start, end, index } of tokens) {
    const run = runs.at(-1);
    if (run?.next === index) [run.end, run.next] = [end, index + 1];
    else runs.push({ start, end, next: index + 1 });
  }
  return {
    text: withSingleBlanks(runs.map(({ start, end }) => page!.text.slice(start, end)).join(" ")),
    quads: runs.flatMap(({ start, end }) => rangeQuads(page!, { page: page!.page, start, end })),
  };
}

export function withSingleBlanks(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}

/** Null when neither side has a text. */
export function changeBetween(
  before: ChangedText,
  after: ChangedText,
): Omit<WordChange, "beforePage" | "afterPage"> | null {
  if (!before.text && !after.text) return null;
  const kind = before.text && after.text ? "replaced" : before.text ? "deleted" : "inserted";
  return { kind, before: before.text, after: after.text, beforeQuads: before.quads, afterQuads: after.quads };
}

import type { Quad } from "@quorvel/core/geometry";
import { groupBy } from "@quorvel/core/groupBy";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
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
  readonly ignoreCase?: boolean;
  readonly maxSteps?: number;
  readonly maxEdits?: number;
}

const WORD_STEPS = 20_000_000;
const LINE_STEPS = 2_000_000;

interface Token {
  readonly key: string;
  /** Its place among the words of its page. */
  readonly index: number;
  readonly quad: Quad;
  readonly start: number;
  readonly end: number;
  readonly line: number;
}

/**
 * Finds the words that differ between two pages, in reading order. A missing page has no words. What stands where it stood
 * is no change, even when something new beside it is read in between.
 */
export function wordDiff(
  before: PageText | null,
  after: PageText | null,
  { ignoreCase = false, maxSteps = WORD_STEPS, maxEdits }: WordDiffOptions = {},
): WordDifference {
  const [a, b] = [before, after].map((text) => tokensOf(text, ignoreCase)) as [Token[], Token[]];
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
  );
  const changedText = (text: PageText | null, tokens: readonly Token[], span: Span | null) =>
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

function tokensOf(text: PageText | null, ignoreCase: boolean): Token[] {
  return (text?.words ?? []).map(({ start, end, line, quad }, index) => {
    const word = text!.text.slice(start, end);
    return { key: ignoreCase ? word.toLowerCase() : word, index, quad, start, end, line };
  });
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
function linesIn(tokens: readonly Token[], from: number, to: number) {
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

function tokensIn(tokens: readonly Token[], span: Span | null): readonly Token[] {
  return span ? tokens.slice(span.from, span.to) : [];
}

/** Those of both sides that are on the other side, too, in the same place. */
function wordsInPlace(deleted: readonly Token[], inserted: readonly Token[]): ReadonlySet<Token> {
  const placeOf = ({ key, quad }: Token) => `${Math.round(quad[0].x)} ${Math.round(quad[0].y)} ${key}`;
  const left = groupBy(deleted, placeOf);
  return new Set(
    inserted.flatMap((token) => {
      const same = left.get(placeOf(token))?.pop();
      return same ? [same, token] : [];
    }),
  );
}

function textOf(page: PageText | null, tokens: readonly Token[]): ChangedText {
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

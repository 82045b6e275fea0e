import type { BidiClass } from "./bidiClass";
import { resolveBrackets, strongDirection } from "./brackets";
import { embed, isIsolateInitiator, isRemoved } from "./embedding";
import { directionOf, isolatingSequences, type Sequence } from "./sequences";
import { resolveWeakTypes } from "./weakTypes";

export interface BidiLevelOptions {
  /** The code points of the same text; without them brackets are plain neutrals. Ignored when of another length. */
  readonly codePoints?: ArrayLike<number>;
  /** Whether the text ends its line, so that trailing blanks take the paragraph's level. */
  readonly lineEnd?: boolean;
}

/** Comma, semicolon and question mark of Arabic text. */
const ARABIC_PUNCTUATION: ReadonlySet<number> = new Set([0x060c, 0x061b, 0x061f]);

/**
 * The embedding level of each character by the Unicode Bidirectional Algorithm; odd levels run right to left.
 * The caller splits paragraphs and chooses their level; marks and mirrored characters are left to it too.
 */
export function bidiLevels(
  classes: readonly BidiClass[],
  paragraphLevel: number,
  { codePoints, lineEnd = true }: BidiLevelOptions = {},
): Uint8Array {
  const embedding = embed(classes, paragraphLevel);
  const { levels, types } = embedding;
  const characters = codePoints?.length === classes.length ? codePoints : null;
  for (const sequence of isolatingSequences(classes, embedding, paragraphLevel)) {
    resolveWeakTypes(sequence, types);
    if (characters) {
      resolveArabicPunctuation(sequence, classes, types, characters);
      resolveBrackets(sequence, classes, types, characters);
    }
    resolveNeutrals(sequence, types);
    for (const index of sequence.indices) levels[index] += levelRise(sequence.level, types[index]);
  }
  removedFollowPrevious(classes, levels, paragraphLevel);
  resetBlanks(classes, levels, paragraphLevel, lineEnd);
  return levels;
}

/** Punctuation that ends an Arabic word stays with it. */
function resolveArabicPunctuation(
  { indices }: Sequence,
  classes: readonly BidiClass[],
  types: BidiClass[],
  codePoints: ArrayLike<number>,
): void {
  for (const index of indices) {
    if (index === 0 || types[index] !== "ON" || !ARABIC_PUNCTUATION.has(codePoints[index])) continue;
    const previous = classes[index - 1];
    const next = classes[index + 1] ?? "B";
    const afterArabic = previous === "AL" || previous === "AN";
    if (afterArabic && (next === "WS" || next === "S" || next === "B")) types[index] = "R";
  }
}

/** Neutrals take the direction on which their neighbours agree, else that of the level (rules N1 and N2). */
function resolveNeutrals({ indices, level, before, after }: Sequence, types: BidiClass[]): void {
  let previous = before;
  for (let start = 0; start < indices.length; start++) {
    const direction = strongDirection(types[indices[start]]);
    if (direction) {
      previous = direction;
      continue;
    }
    let end = start;
    while (end < indices.length && !strongDirection(types[indices[end]])) end++;
    const next = end < indices.length ? strongDirection(types[indices[end]]) : after;
    const resolved = previous === next ? previous : directionOf(level);
    for (let place = start; place < end; place++) types[indices[place]] = resolved;
    start = end - 1;
  }
}

/** How far a resolved type lies above its sequence's level (rules I1 and I2). */
function levelRise(level: number, type: BidiClass): number {
  if (level % 2 === 1) return type === "R" ? 0 : 1;
  if (type === "L") return 0;
  return type === "R" ? 1 : 2;
}

function removedFollowPrevious(classes: readonly BidiClass[], levels: Uint8Array, paragraphLevel: number): void {
  for (const [index, name] of classes.entries()) {
    if (isRemoved(name)) levels[index] = index === 0 ? paragraphLevel : levels[index - 1];
  }
}

/** Separators, and the blanks before them and at the end of the line, take the paragraph's level (rule L1). */
function resetBlanks(
  classes: readonly BidiClass[],
  levels: Uint8Array,
  paragraphLevel: number,
  lineEnd: boolean,
): void {
  let resets = lineEnd;
  for (let index = classes.length - 1; index >= 0; index--) {
    const name = classes[index];
    if (name === "S" || name === "B") resets = true;
    else if (name !== "WS" && name !== "PDI" && !isIsolateInitiator(name) && !isRemoved(name)) resets = false;
    if (resets) levels[index] = paragraphLevel;
  }
}

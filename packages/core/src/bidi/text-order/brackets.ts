import { CLOSER_OF_OPENER, CLOSING_BRACKETS, canonicalBracket } from "../bracketPairs";
import type { BidiClass } from "./bidiClass";
import { type BidiDirection, directionOf, type Sequence } from "./sequences";

const MAX_OPEN_BRACKETS = 63;

/** The direction that a resolved type gives its neighbours; numbers count as right to left. */
export function strongDirection(type: BidiClass): BidiDirection | null {
  if (type === "L") return "L";
  return type === "R" || type === "EN" || type === "AN" ? "R" : null;
}

/** Gives the two brackets of a pair one direction, that of the text inside or before them (rule N0). */
export function resolveBrackets(
  { indices, level, before }: Sequence,
  classes: readonly BidiClass[],
  types: BidiClass[],
  codePoints: ArrayLike<number>,
): void {
  const embedding = directionOf(level);
  // Text inside nested pairs is looked at once for each of them; this bounds the work that a hostile text can ask for.
  let steps = 64 * indices.length + 64;

  const directionInside = (opener: number, closer: number): BidiDirection | null => {
    let found: BidiDirection | null = null;
    for (let place = opener + 1; place < closer && steps > 0; place++, steps--) {
      const direction = strongDirection(types[indices[place]]);
      if (direction === embedding) return direction;
      found ??= direction;
    }
    return found;
  };

  const directionBefore = (opener: number): BidiDirection => {
    for (let place = opener - 1; place >= 0 && steps > 0; place--, steps--) {
      const direction = strongDirection(types[indices[place]]);
      if (direction) return direction;
    }
    return before;
  };

  const setBracket = (bracket: number, direction: BidiDirection) => {
    types[indices[bracket]] = direction;
    for (let place = bracket + 1; classes[indices[place]] === "NSM"; place++) types[indices[place]] = direction;
  };

  for (const [opener, closer] of bracketPairs(indices, types, codePoints)) {
    const inside = directionInside(opener, closer);
    const direction = inside && inside !== embedding ? directionBefore(opener) : inside;
    if (steps <= 0) return;
    if (!direction) continue;
    setBracket(opener, direction);
    setBracket(closer, direction);
  }
}

/** The pairs, as places in the sequence, in the order of their openers (definition BD16). */
function bracketPairs(
  indices: readonly number[],
  types: readonly BidiClass[],
  codePoints: ArrayLike<number>,
): [opener: number, closer: number][] {
  const pairs: [number, number][] = [];
  const open: { readonly closer: number; readonly place: number }[] = [];
  for (const [place, index] of indices.entries()) {
    if (types[index] !== "ON") continue;
    const bracket = canonicalBracket(codePoints[index]);
    const closer = CLOSER_OF_OPENER.get(bracket);
    if (closer !== undefined) {
      if (open.length === MAX_OPEN_BRACKETS) break;
      open.push({ closer, place });
    } else if (CLOSING_BRACKETS.has(bracket)) {
      const match = open.findLastIndex((entry) => entry.closer === bracket);
      if (match < 0) continue;
      pairs.push([open[match].place, place]);
      open.length = match;
    }
  }
  return pairs.sort(([a], [b]) => a - b);
}

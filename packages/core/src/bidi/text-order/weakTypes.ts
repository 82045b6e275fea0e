/*
 * Rewrites the types of one sequence in place, in passes that each depend on what the former left
 * behind. Neighbours are taken from `indices`, not from the text, so characters on either side of
 * a skipped stretch count as adjacent. Afterwards no "NSM", "AL", "ES", "CS" or "ET" is left for
 * the bracket and neutral steps.
 */
import type { BidiClass } from "./bidiClass";
import { isIsolateInitiator } from "./embedding";
import type { Sequence } from "./sequences";

/** Settles marks, digits and what belongs to numbers (rules W1 to W7), in `types`. */
export function resolveWeakTypes({ indices, before }: Sequence, types: BidiClass[]): void {
  marksFollowTheirBase(indices, types, before);
  // Must run before "AL" turns into "R", or digits after Arabic letters could not be told from
  // those after Hebrew ones.
  digitsFollowStrong(indices, types, before, "AL", "AN");
  replaceTypes(indices, types, ["AL"], "R");
  separatorsJoinNumbers(indices, types);
  terminatorsJoinNumbers(indices, types);
  replaceTypes(indices, types, ["ES", "CS", "ET"], "ON");
  // Comes last because the joining passes look for "EN". In "a1" the digit becomes "L" and stays
  // at level 0 instead of rising to 2.
  digitsFollowStrong(indices, types, before, "L", "L");
}

function marksFollowTheirBase(indices: readonly number[], types: BidiClass[], before: BidiClass): void {
  let previous = before;
  for (const index of indices) {
    if (types[index] === "NSM") types[index] = previous;
    const type = types[index];
    // A mark right after an isolate's start or end becomes neutral, and so do further marks behind
    // it.
    previous = isIsolateInitiator(type) || type === "PDI" ? "ON" : type;
  }
}

/** European digits whose last strong character is `strong` become `result`. */
function digitsFollowStrong(
  indices: readonly number[],
  types: BidiClass[],
  before: BidiClass,
  strong: BidiClass,
  result: BidiClass,
): void {
  // `before` is "L" or "R", so digits that open a sequence are never turned into "AN".
  let last = before;
  for (const index of indices) {
    const type = types[index];
    if (type === "L" || type === "R" || type === "AL") last = type;
    if (type === "EN" && last === strong) types[index] = result;
  }
}

function replaceTypes(indices: readonly number[], types: BidiClass[], from: readonly BidiClass[], to: BidiClass): void {
  for (const index of indices) if (from.includes(types[index])) types[index] = to;
}

function separatorsJoinNumbers(indices: readonly number[], types: BidiClass[]): void {
  for (let place = 1; place < indices.length - 1; place++) {
    const type = types[indices[place]];
    const number = types[indices[place - 1]];
    if (number !== types[indices[place + 1]]) continue;
    // "1,2" becomes three "EN", but "1,,2" stays unjoined because neither comma has a number on
    // both sides. Arabic numbers are joined by "CS" only.
    const joins = number === "EN" ? type === "ES" || type === "CS" : number === "AN" && type === "CS";
    if (joins) types[indices[place]] = number;
  }
}

function terminatorsJoinNumbers(indices: readonly number[], types: BidiClass[]): void {
  for (let start = 0; start < indices.length; start++) {
    if (types[indices[start]] !== "ET") continue;
    let end = start;
    while (end < indices.length && types[indices[end]] === "ET") end++;
    // At either edge of the sequence the lookup gives undefined, which simply isn't "EN". In "5%%"
    // both signs become "EN".
    if (types[indices[start - 1]] === "EN" || types[indices[end]] === "EN") {
      for (let place = start; place < end; place++) types[indices[place]] = "EN";
    }
    start = end;
  }
}

/*
 * Works out in which order a run's characters stand on the page, which way each one runs, and what
 * the run counts as within its line. Runs with right-to-left text go through the bidi levels,
 * unless they are vertical; others keep or reverse their order as a whole.
 */
import { type BidiClass, bidiClassOf } from "@quorvel/core/bidi/text-order/bidiClass";
import { bidiLevels } from "@quorvel/core/bidi/text-order/levels";
import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import { hasRtlText } from "@quorvel/core/bidi/text-order/textDirection";
import type { TextRun } from "@quorvel/viewer/document/textRun";

/** What a whole run counts as when the runs of its line are put in order. */
export type RunKind = Extract<BidiClass, "L" | "R" | "EN" | "ON">;

export interface RunDirections {
  /** The characters' indexes in the order in which they stand on the page. */
  readonly shown: readonly number[];
  /** For each character whether it runs from right to left. */
  readonly rightToLeft: readonly boolean[];
  readonly kind: RunKind;
}

export function directionsOf({ text, direction }: TextRun, characters: readonly string[]): RunDirections {
  if (direction !== "ttb" && hasRtlText(text)) return resolvedDirections(direction === "rtl", characters);
  const indexes = characters.map((_, index) => index);
  // No character here is right-to-left by itself, so the run's direction decides: `abc` is shown
  // as 2, 1, 0.
  if (direction === "rtl") {
    return { shown: indexes.reverse(), rightToLeft: characters.map(() => true), kind: "R" };
  }
  return { shown: indexes, rightToLeft: characters.map(() => false), kind: plainKind(text) };
}

function resolvedDirections(isRtlRun: boolean, characters: readonly string[]): RunDirections {
  const codePoints = characters.map((character) => character.codePointAt(0)!);
  const classes = codePoints.map(bidiClassOf);
  // An odd level means right to left; Latin letters in a right-to-left run get an even one.
  const levels = bidiLevels(classes, isRtlRun ? 1 : 0, { codePoints });
  const rightToLeft = Array.from(levels, (level) => level % 2 === 1);
  // A left-to-right run without letters or digits still counts as `R` if some character resolved
  // that way.
  const kind = isRtlRun ? "R" : (kindOfClasses(classes) ?? (rightToLeft.includes(true) ? "R" : "ON"));
  return { shown: visualOrder(levels), rightToLeft, kind };
}

function kindOfClasses(classes: readonly BidiClass[]): RunKind | null {
  // Order matters: one Latin letter outweighs Hebrew ones, and digits count only without letters.
  if (classes.includes("L")) return "L";
  if (classes.includes("R") || classes.includes("AL")) return "R";
  return classes.includes("EN") || classes.includes("AN") ? "EN" : null;
}

function plainKind(text: string): RunKind {
  // Letters go first, so `A4` is `L`, `15` is `EN` and a lone bracket is `ON`.
  if (/\p{L}/u.test(text)) return "L";
  return /\p{Nd}/u.test(text) ? "EN" : "ON";
}

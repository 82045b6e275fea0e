import { SESSION_REFUSALS } from "@app/state/engine-access/sessionPermissions";
import { COMPARISON_OPEN, NEEDS_DOCUMENT, NEEDS_MARKUPS, NOT_NOW, TOO_BIG } from "../reasons";
import type { Command } from "./command";
import type { CommandFacts } from "./facts";

/** The reason that people read; null when it is there. */
type Rule = (facts: CommandFacts) => string | null;

const drawing: Rule = ({ phase }) => (phase === "ready" ? null : NEEDS_DOCUMENT);

/** What commands may need. */
const rules = {
  drawing,
  /** One that is open, or on its way. */
  anyDrawing: ({ phase }) => (phase === "empty" ? NEEDS_DOCUMENT : null),
  /** The drawing as it is seen: a comparison lies over that. */
  sheet: (facts) => (facts.isComparing ? COMPARISON_OPEN : drawing(facts)),
  severalPages: ({ pageCount }) => (pageCount > 1 ? null : NOT_NOW),
  /** Selected markups, or selected words of the drawing. */
  markupsOrText: ({ hasMarkups, hasText }) => (hasMarkups || hasText ? null : NEEDS_MARKUPS),
  /** Selected markups, or fields of a form that is being designed. */
  selection: ({ hasMarkups, hasFields }) => (hasMarkups || hasFields ? null : NEEDS_MARKUPS),
  set: (facts) => (facts.isSetOpen ? null : (drawing(facts) ?? NOT_NOW)),
  /** Its work changes or reads the whole file at once. */
  whole: ({ isTooBig }) => (isTooBig ? TOO_BIG : null),
  /** A drawing that may be copied, or printed: the owner of a live session can forbid it. */
  copying: (facts) => (facts.mayCopy ? drawing(facts) : SESSION_REFUSALS.saveCopy),
  printing: (facts) => (facts.mayPrint ? drawing(facts) : SESSION_REFUSALS.print),
} satisfies { readonly [need: string]: Rule };

export type Need = keyof typeof rules;

/** Why a command can't be used now; null when it can. */
export function whyNot({ needs = [] }: Pick<Command, "needs">, facts: CommandFacts): string | null {
  for (const need of needs) {
    const reason = rules[need](facts);
    if (reason !== null) return reason;
  }
  return null;
}

/** Whether its work is seen on the drawing itself: the home area gives way to that, and a comparison is in the way. */
export function isSeenOnSheet({ needs }: Pick<Command, "needs">): boolean {
  return needs?.includes("sheet") ?? false;
}

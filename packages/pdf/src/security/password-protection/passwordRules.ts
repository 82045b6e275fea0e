import { sameBytes } from "@quorvel/core/bytes";
import { MAX_PASSWORD_BYTES_R6, passwordForms, preparePassword } from "../standard-handler/passwordForms";
import { PROHIBITED, RIGHT_TO_LEFT, UNASSIGNED } from "./codePoints.generated";

/** A password or a choice that the rules refuse; the message is meant for the user. */
export class PasswordRuleError extends Error {
  override readonly name = "PasswordRuleError";
}

export type PasswordLabel = "open password" | "permissions password";

/** The bytes that a new password stands for (SASLprep, RFC 4013). */
export function checkPassword(typed: string, label: PasswordLabel): Uint8Array {
  const prepared = preparePassword(typed);
  const problem = passwordProblem(prepared);
  if (problem) throw new PasswordRuleError(`The ${label} ${problem}.`);
  const bytes = new TextEncoder().encode(prepared);
  if (bytes.length > MAX_PASSWORD_BYTES_R6) {
    throw new PasswordRuleError(`The ${label} is too long (at most ${MAX_PASSWORD_BYTES_R6} bytes).`);
  }
  // Whoever types the same text later must get the same bytes, or the file stays closed. Characters that count for
  // nothing are no password: the file would be open to everybody.
  const isNothing = typed !== "" && bytes.length === 0;
  if (isNothing || !sameBytes(passwordForms(typed, 6)[0]!, bytes)) {
    throw new PasswordRuleError(`The ${label} cannot be used.`);
  }
  return bytes;
}

/** Why a prepared text can't be a password, or null. */
function passwordProblem(prepared: string): string | null {
  const characters = Array.from(prepared, (character) => ({ character, code: character.codePointAt(0)! }));
  const refused = characters.find(({ code }) => isIn(PROHIBITED, code) || isIn(UNASSIGNED, code));
  if (refused) {
    const code = refused.code.toString(16).toUpperCase().padStart(4, "0");
    return `has a character that cannot be used in a password (U+${code})`;
  }
  const rightToLeft = characters.map(({ code }) => isIn(RIGHT_TO_LEFT, code));
  if (!rightToLeft.includes(true)) return null;
  if (characters.some(({ character }, i) => !rightToLeft[i] && /[\p{L}\p{Mc}]/u.test(character))) {
    return "mixes right-to-left letters with left-to-right letters";
  }
  if (rightToLeft[0] && rightToLeft.at(-1)) return null;
  return "has right-to-left letters, so it must start and end with one";
}

/** Whether one of a table's ranges holds a code point. */
function isIn(ranges: readonly number[], code: number): boolean {
  let low = 0;
  let high = ranges.length / 2;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (code > ranges[2 * middle + 1]!) low = middle + 1;
    else high = middle;
  }
  return low < ranges.length / 2 && code >= ranges[2 * low]!;
}

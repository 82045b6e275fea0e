import { ARABIC_FORMS, JOINED } from "../tables/letters.generated";
import { ARABIC_MARKS } from "../tables/marks";

const TATWEEL = 0x640;
export const ZWJ = 0x200d;
export const LAM = 0x644;

/**
 * How a character joins its neighbours: "dual" on both sides, "right" only to the character before it,
 * "causing" on both sides without a form of its own; "transparent" marks are looked through.
 */
export type Joining = "causing" | "transparent" | "dual" | "right" | "none";

export function isMark(code: number): boolean {
  return ARABIC_MARKS.some(([first, last]) => code >= first && code <= last);
}

export function joining(code: number): Joining {
  if (code === TATWEEL || code === ZWJ) return "causing";
  if (isMark(code)) return "transparent";
  const forms = ARABIC_FORMS[code];
  if (forms) {
    const [, final, initial, medial] = forms;
    if (initial || medial) return "dual";
    return final ? "right" : "none";
  }
  const joined = JOINED[code];
  if (!joined) return "none";
  return joined[0] === "D" ? "dual" : "right";
}

/** Whether a character of this type joins the one after it. */
export const joinsForward = (type: Joining | undefined) => type === "dual" || type === "causing";

/** Whether a character of this type lets the one before it join. */
export const joinsBackward = (type: Joining | undefined) => type === "right" || joinsForward(type);

/** Text that holds none of these is drawn as it stands. U+FEFF, the zero-width no-break space, is not Arabic. */
export function hasArabic(text: string): boolean {
  return /[\u0600-\u08ff\ufb50-\ufdff\ufe70-\ufefc]/.test(text);
}

/*
 * Makes one PDF file name per part: the numbering is brought within its limits, the numbers of the
 * end pages are joined, and the result is made fit for a file system and unique in the list.
 */
import { clamp } from "@quorvel/core/geometry";
import { isDeviceName } from "@quorvel/editing/pages/navigation/named-destinations";
import { type BatesNumbering, batesNumber } from "@quorvel/editing/pages/output/stamps";

export const BATES_LIMITS = { affix: 40, start: 999_999_999, digits: 15 } as const;

const MAX_NAME = 120;

/** A name for each part, after the Bates numbers of its first and its last page. */
export function batesFileNames(
  parts: readonly { readonly pages: readonly number[] }[],
  numbering: BatesNumbering,
): string[] {
  const { affix, start, digits } = BATES_LIMITS;
  // NaN and infinite input give the usual value; the rest is rounded and clamped, so 20.4 digits
  // become 15.
  const whole = (value: number, least: number, most: number, usual: number) =>
    Number.isFinite(value) ? clamp(Math.round(value), least, most) : usual;
  const clean = {
    prefix: (numbering.prefix ?? "").slice(0, affix),
    suffix: (numbering.suffix ?? "").slice(0, affix),
    start: whole(numbering.start, 0, start, 1),
    digits: whole(numbering.digits, 1, digits, 6),
  };
  // Holds lower-case names, since many file systems ignore case: after "a-1.pdf", a second
  // "A-1.pdf" becomes "A-1 (2).pdf".
  const taken = new Set<string>();
  return parts.map(({ pages }) => {
    const ends = pages.length > 1 ? [pages[0], pages[pages.length - 1]] : pages;
    const stem = safeName(ends.map((page) => batesNumber(clean, page)).join("-"));
    let name = `${stem}.pdf`;
    for (let copy = 2; taken.has(name.toLowerCase()); copy++) name = `${stem} (${copy}).pdf`;
    taken.add(name.toLowerCase());
    return name;
  });
}

/**
 * The end is trimmed after the cut, because cutting can itself leave a space or dot there.
 */
function safeName(text: string): string {
  const name = text
    .replace(/[\p{Cc}<>:"/\\|?*]/gu, "_")
    .replace(/\s+/g, " ")
    .replace(/^[. ]+/, "")
    .slice(0, MAX_NAME)
    .replace(/[. ]+$/, "");
  return isDeviceName(name) ? `_${name}` : name || "bates";
}

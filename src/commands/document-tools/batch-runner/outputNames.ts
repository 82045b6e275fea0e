/*
 * Makes file names out of Bates numbers or out of names that came with a file. For numbers,
 * cleanNumbering brings the input into range, batesOutputName joins the first and last number, and
 * batesPartNames keeps the parts of one drawing apart through a shared set of taken names.
 * folderFileName does the cleaning for a given name and keeps its ending.
 */
import { nameParts, uniqueName } from "@app/model/uniqueName";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { BatesNumbering } from "@quorvel/editing/pages/output/stamps/stampSpec";
import { batesNumber } from "@quorvel/editing/pages/output/stamps/stampTexts";

export const BATES_NAME_LIMITS = { affix: 40, start: 999_999_999, digits: 15 } as const;

const MAX_BATES_NAME = 120;
const MAX_NAME = 110;
/** Windows keeps these for devices. */
const DEVICE = /^(?:con|prn|aux|nul|com\d|lpt\d)$/i;
const FORBIDDEN = /[\p{Cc}<>:"/\\|?*]/gu;

/** What people typed, as numbers that can be written. */
export function cleanNumbering({ prefix, suffix, start, digits }: BatesNumbering): Required<BatesNumbering> {
  // Rounds before it limits: 2.6 digits become 3 and 20 become 15. NaN and infinity can't be
  // limited sensibly and give the usual value.
  const whole = (value: number, [least, most]: readonly [number, number], usual: number) =>
    Number.isFinite(value) ? clamp(Math.round(value), least, most) : usual;
  return {
    prefix: (prefix ?? "").slice(0, BATES_NAME_LIMITS.affix),
    suffix: (suffix ?? "").slice(0, BATES_NAME_LIMITS.affix),
    start: whole(start, [0, BATES_NAME_LIMITS.start], 1),
    digits: whole(digits, [1, BATES_NAME_LIMITS.digits], 6),
  };
}

/** A file's name after the numbers of its first and its last page, which are counted from 0. */
export function batesOutputName(numbering: BatesNumbering, first: number, last: number): string {
  const clean = cleanNumbering(numbering);
  // From ABC005, pages 0 to 2 give "ABC005-ABC007.pdf", and a single page gives one number.
  const ends = last > first ? [first, last] : [first];
  // The order matters: cutting to length can leave a dot or space at the end, so the end is
  // trimmed last.
  const stem = ends
    .map((page) => batesNumber(clean, page))
    .join("-")
    .replace(FORBIDDEN, "_")
    .replace(/\s+/g, " ")
    .replace(/^[. ]+/, "")
    .slice(0, MAX_BATES_NAME)
    .replace(/[. ]+$/, "");
  return `${DEVICE.test(stem) ? `_${stem}` : stem || "bates"}.pdf`;
}

/** A name for each part of a drawing. */
export function batesPartNames(
  numbering: BatesNumbering,
  parts: readonly { readonly pages: readonly number[] }[],
): string[] {
  const taken = new Set<string>();
  return parts.map(({ pages }) => {
    // Pages may come in any order, and a part without pages is named like the first page.
    const [first, last] = pages.length > 0 ? [Math.min(...pages), Math.max(...pages)] : [0, 0];
    return uniqueName(batesOutputName(numbering, first, last), taken);
  });
}

/** A name that every folder takes. */
export function folderFileName(name: string): string {
  const { stem, ending } = nameParts(name.replace(FORBIDDEN, "_").trimStart());
  // The stem alone is shortened: an ending of four characters leaves it 106.
  const short = stem.slice(0, Math.max(1, MAX_NAME - ending.length)).replace(/[. ]+$/, "");
  const clean = `${short}${ending}` || "file";
  // Windows reserves a device name even with an ending, so the part before the first dot decides:
  // "con.a.pdf" becomes "_con.a.pdf".
  return DEVICE.test(clean.split(".")[0]) ? `_${clean}` : clean;
}

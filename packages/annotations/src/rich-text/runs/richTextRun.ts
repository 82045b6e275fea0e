import { clamp } from "@quorvel/core/geometry/numbers";
import { MARKUP_LIMITS } from "../../model/reviewData";
import { normaliseLineBreaks } from "../lineBreaks";

/** One stretch of text with one style. A member that isn't set is left out. */
export interface RichTextRun extends RichTextStyle {
  /** Line breaks are "\n" only. */
  readonly text: string;
}

export interface RichTextStyle {
  /** False switches off what the base font has. */
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: true;
  readonly strike?: true;
  /** "#rrggbb" in lower case. */
  readonly colour?: string;
  /** Points, from 1 to 144. */
  readonly size?: number;
  /** One of `RUN_FONT_FAMILIES`. */
  readonly family?: string;
}

export const RUN_FONT_FAMILIES: readonly string[] = [
  "Helvetica",
  "Times New Roman",
  "Courier New",
  "Inter",
  "Roboto",
  "Open Sans",
  "Roboto Mono",
  "Carlito",
  "Caladea",
];

export const RICH_TEXT_LIMITS = {
  /** Characters of a rich text body that are read at most. */
  input: 64_000,
  runs: 400,
  /** Characters of all runs together. */
  text: MARKUP_LIMITS.comment,
  /** Nested elements. */
  depth: 64,
} as const;

const MIN_SIZE = 1;
const MAX_SIZE = 144;

export function isRunSize(size: number): boolean {
  return size >= MIN_SIZE && size <= MAX_SIZE;
}

export function isRunFamily(family: string | null | undefined): family is string {
  return typeof family === "string" && RUN_FONT_FAMILIES.includes(family);
}

/** The style members of a run, as far as they hold what they may. */
export function cleanRunStyle({ bold, italic, underline, strike, colour, size, family }: RichTextStyle): RichTextStyle {
  return {
    ...(typeof bold === "boolean" && { bold }),
    ...(typeof italic === "boolean" && { italic }),
    ...(underline === true && { underline }),
    ...(strike === true && { strike }),
    ...(colour && { colour }),
    ...(size !== undefined && Number.isFinite(size) && { size: clamp(size, MIN_SIZE, MAX_SIZE) }),
    ...(isRunFamily(family) && { family }),
  };
}

function sameRunStyle(a: RichTextStyle, b: RichTextStyle): boolean {
  return (
    a.bold === b.bold &&
    a.italic === b.italic &&
    a.underline === b.underline &&
    a.strike === b.strike &&
    a.colour === b.colour &&
    a.size === b.size &&
    a.family === b.family
  );
}

/** The runs within the limits, cleaned, with neighbours of one style joined. */
export function normaliseRuns(runs: readonly RichTextRun[]): RichTextRun[] {
  const result: RichTextRun[] = [];
  let budget: number = RICH_TEXT_LIMITS.text;
  for (const run of runs) {
    if (budget <= 0 || result.length === RICH_TEXT_LIMITS.runs) break;
    const written = normaliseLineBreaks(run.text);
    appendRun(result, { ...run, text: cutText(written, budget) });
    budget -= written.length;
  }
  return result;
}

/** The runs cleaned and joined as well, but with all of their text. */
export function joinRuns(runs: readonly RichTextRun[]): RichTextRun[] {
  const result: RichTextRun[] = [];
  for (const run of runs) appendRun(result, { ...run, text: normaliseLineBreaks(run.text) });
  return result;
}

function appendRun(runs: RichTextRun[], { text, ...own }: RichTextRun): void {
  if (text === "") return;
  const style = cleanRunStyle(own);
  const last = runs.at(-1);
  if (last && sameRunStyle(last, style)) runs[runs.length - 1] = { ...last, text: last.text + text };
  else runs.push({ text, ...style });
}

/** Never cuts a character of two units in half. */
function cutText(text: string, length: number): string {
  if (text.length <= length) return text;
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, "");
}

export function runsText(runs: readonly RichTextRun[]): string {
  return runs.map(({ text }) => text).join("");
}

/** The runs without the white space before and after the whole text. */
export function trimRuns(runs: readonly RichTextRun[]): RichTextRun[] {
  const whole = runsText(runs);
  const first = whole.length - whole.trimStart().length;
  const end = whole.trimEnd().length;
  let start = 0;
  return runs.flatMap((run) => {
    const text = run.text.slice(Math.max(0, first - start), Math.max(0, end - start));
    start += run.text.length;
    return text === "" ? [] : { ...run, text };
  });
}

/** Whether any run says anything about its look. */
export function hasRunStyle(runs: readonly RichTextRun[]): boolean {
  return runs.some((run) => Object.keys(cleanRunStyle(run)).length > 0);
}

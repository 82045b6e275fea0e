import type { MarkupFont } from "../../model/markupRecord";
import { normaliseLineBreaks } from "../lineBreaks";
import { appendRun, mergeFontStyle, type RunStyle, type StyledRun, sameStyle } from "./runStyle";

const SOFT_HYPHEN = "\u00ad";
/** What wrapping may put into a line in place of a character of the text. */
const WRAPPED_FORMS: ReadonlyMap<string, string> = new Map([
  ["\u2011", "-"],
  ["\u2060", SOFT_HYPHEN],
]);

/** One style for each 16-bit unit of the runs' text. */
function unitStyles(runs: readonly StyledRun[]): RunStyle[] {
  return runs.flatMap(({ text, style }) => Array.from({ length: text.length }, () => style));
}

/** The runs of each line that wrapping made of the contents; wrapping drops blanks and soft hyphens. */
export function runsOnLines(lines: readonly string[], contents: string, runs: readonly StyledRun[]): StyledRun[][] {
  const text = normaliseLineBreaks(contents);
  const styles = unitStyles(runs);
  let cursor = 0;
  let style = styles[0] ?? {};

  const matches = (char: string) =>
    text.startsWith(char, cursor) || text.startsWith(WRAPPED_FORMS.get(char) ?? char, cursor);

  return lines.map((line) => {
    const lineRuns: StyledRun[] = [];
    for (const char of line) {
      while (cursor < text.length && !matches(char) && /[\s\u00ad]/.test(text[cursor])) cursor++;
      if (matches(char)) {
        style = styles[cursor] ?? {};
        cursor += char.length;
      }
      if (char !== SOFT_HYPHEN) appendRun(lineRuns, char, style);
    }
    return lineRuns;
  });
}

/** Measures text that stands at the offset in the runs' text, each stretch in its own style. */
export function styledWidth(
  runs: readonly StyledRun[],
  font: MarkupFont,
  measure: (text: string, font: MarkupFont) => number,
): (text: string, offset: number) => number {
  const styles = unitStyles(runs);
  return (text, offset) => {
    let width = 0;
    for (let start = 0, end = 0; start < text.length; start = end) {
      const style = styles[offset + start] ?? {};
      while (end < text.length && sameStyle(styles[offset + end] ?? {}, style)) end++;
      width += measure(text.slice(start, end), mergeFontStyle(font, style));
    }
    return width;
  };
}

/** The largest size on each line, never below the font's own. */
export function lineSizes(lineRuns: readonly (readonly StyledRun[])[], font: MarkupFont): number[] {
  return lineRuns.map((runs) => Math.max(font.size, ...runs.map(({ style }) => style.size ?? 0)));
}

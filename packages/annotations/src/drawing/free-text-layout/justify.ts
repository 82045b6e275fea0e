import { baseDirectionOf } from "@quorvel/core/bidi/text-order/textDirection";
import { hardLines, restoreDashes } from "@quorvel/fonts/measuring/lineBreaking";
import type { TextAlign } from "../../model/markupRecord";

/** Blanks and soft hyphens that wrapping drops where a line ends; a hard break is none of them. */
const DROPPED = /[^\S\n]|\u00ad/;

/** For each line of the text, whether a paragraph ends with it. */
export function paragraphEndFlags(text: string, lines: readonly string[]): boolean[] {
  const contents = hardLines(restoreDashes(text)).join("\n");
  let cursor = 0;
  const skipDroppedTo = (char: string) => {
    while (cursor < contents.length && !contents.startsWith(char, cursor) && DROPPED.test(contents[cursor])) cursor++;
  };
  return lines.map((line, index) => {
    for (const char of restoreDashes(line)) {
      skipDroppedTo(char);
      if (contents.startsWith(char, cursor)) cursor += char.length;
    }
    skipDroppedTo("\n");
    const ends = cursor >= contents.length || contents[cursor] === "\n";
    if (ends) cursor++;
    return ends || index === lines.length - 1;
  });
}

/** What each space of a justified line is widened by; nothing where a paragraph ends. */
export function justifySpacing(line: string, width: number, lineWidth: number, endsParagraph: boolean): number {
  if (endsParagraph) return 0;
  const spaces = line.trim().split(" ").length - 1;
  const spacing = (width - lineWidth) / spaces;
  return spacing > 0 && Number.isFinite(spacing) ? spacing : 0;
}

/** The side that a line stands at. A justified one that isn't widened stands where it is read from. */
export function lineAlign(align: TextAlign, line: string): Exclude<TextAlign, "justify"> {
  if (align !== "justify") return align;
  return baseDirectionOf(line) === "rtl" ? "right" : "left";
}

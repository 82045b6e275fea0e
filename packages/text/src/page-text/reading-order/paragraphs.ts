import { type LineExtent, overlapOf } from "./lineExtent";

export interface ParagraphLine extends LineExtent {
  /** A paragraph never runs from one group into another. */
  readonly group: number;
}

/** What the lines of the current paragraph have in common. */
interface Paragraph {
  readonly count: number;
  readonly meanHeight: number;
  /** From line to line; 0 until there are two lines. */
  readonly meanStep: number;
}

/** Limits in heights of the line before. */
const MAX_HEIGHT_CHANGE = 0.6;
const MIN_STEP = 0.5;
const MAX_STEP = 4;

/** How much of a line must lie below the one before it. */
const MIN_OVERLAP_SHARE = 0.7;

/** Limits in mean steps of the paragraph. */
const TIGHT_STEP = 0.7;
const WIDE_STEP = 1.45;

/** One paragraph number for each line, counting up from `first`. Lines come in reading order. */
export function groupParagraphs(lines: readonly ParagraphLine[], first = 0): number[] {
  const numbers: number[] = [];
  let paragraph: Paragraph | null = null;
  let number = first - 1;
  for (const [index, line] of lines.entries()) {
    const previous = lines[index - 1];
    const relation = paragraph ? relationOf(line, previous, paragraph) : "apart";
    const step = previous ? previous.base - line.base : 0;
    if (paragraph && relation === "joined") {
      paragraph = grown(paragraph, line, step);
    } else if (relation === "tight") {
      // The line before was only taken for the paragraph's last: it stands closer to this one.
      number++;
      numbers[index - 1] = number;
      paragraph = { count: 2, meanHeight: (previous.height + line.height) / 2, meanStep: step };
    } else {
      number++;
      paragraph = { count: 1, meanHeight: line.height, meanStep: 0 };
    }
    numbers.push(number);
  }
  return numbers;
}

function relationOf(line: ParagraphLine, previous: ParagraphLine, paragraph: Paragraph): "joined" | "tight" | "apart" {
  const step = previous.base - line.base;
  const overlap = overlapOf(line, previous);
  if (
    line.group !== previous.group ||
    Math.abs(paragraph.meanHeight - line.height) > MAX_HEIGHT_CHANGE * previous.height ||
    overlap <= 0 ||
    overlap < MIN_OVERLAP_SHARE * (line.hi - line.lo) ||
    Math.abs(step) > MAX_STEP * previous.height ||
    Math.abs(step) < MIN_STEP * previous.height
  ) {
    return "apart";
  }
  if (paragraph.meanStep === 0) return "joined";
  const share = step / paragraph.meanStep;
  if (share < 0 || share > WIDE_STEP) return "apart";
  return share < TIGHT_STEP ? "tight" : "joined";
}

function grown({ count, meanHeight, meanStep }: Paragraph, line: ParagraphLine, step: number): Paragraph {
  return {
    count: count + 1,
    meanHeight: (meanHeight * count + line.height) / (count + 1),
    meanStep: meanStep === 0 ? step : (meanStep * (count - 1) + step) / count,
  };
}

import { atOnce } from "@quorvel/core/atOnce";
import type { TextRun } from "@quorvel/viewer/document/textRun";
import { groupParagraphs } from "../reading-order/paragraphs";
import { orderLines } from "../readingOrder";
import { groupByAngle } from "./angleGroups";
import { buildLines, type RunLine } from "./buildLines";
import type { PageText } from "./pageText";
import { layoutRun, type RunLayout } from "./runLayout";
import { writePageText } from "./writePageText";

export interface PageTextOptions {
  /** A gap of more than this many characters between two runs of a line is a space. */
  readonly spaceGapFactor?: number;
  /** How far from a line's first run others may lie above or below it, in heights. */
  readonly lineTolerance?: number;
  /** A gap of more than this many characters cuts a line in two. */
  readonly columnGapFactor?: number;
}

/** Builds a page's text in reading order from its runs; runs without a place on the page are left out. */
export function buildPageText(page: number, runs: readonly TextRun[], options: PageTextOptions = {}): PageText {
  return atOnce(pageTextSteps(page, runs, options));
}

/** As `buildPageText`, step by step, for callers that let other work run in between. */
export function* pageTextSteps(
  page: number,
  runs: readonly TextRun[],
  { spaceGapFactor = 0.3, lineTolerance = 0.5, columnGapFactor = 4 }: PageTextOptions = {},
): Generator<void, PageText> {
  const lines: (RunLine & { readonly flow: number })[] = [];
  for (const group of groupByAngle(yield* layoutRuns(runs))) {
    const groupLines = buildLines(group, { lineTolerance, columnGapFactor });
    yield;
    const isMostlyRtl = groupLines.filter(({ rtl }) => rtl).length > groupLines.length / 2;
    const ordered = orderLines(groupLines, isMostlyRtl);
    const firstFlow = (lines.at(-1)?.flow ?? -1) + 1;
    for (const [index, line] of ordered.lines.entries()) {
      lines.push({ ...line, flow: firstFlow + ordered.flows[index] });
    }
    yield;
  }
  const paragraphs = groupParagraphs(lines.map((line) => ({ ...line, group: line.flow })));
  const flowLines = lines.map((line, index) => ({ ...line, paragraph: paragraphs[index] }));
  return yield* writePageText(page, flowLines, spaceGapFactor);
}

function* layoutRuns(runs: readonly TextRun[]): Generator<void, RunLayout[]> {
  const layouts: RunLayout[] = [];
  let glyphBase = 0;
  for (const [index, run] of runs.entries()) {
    const layout = layoutRun(run, glyphBase, runs[index + 1]);
    if (layout) layouts.push(layout);
    glyphBase += run.text.length;
    yield;
  }
  return layouts;
}

import { rectWidth } from "@quorvel/core/geometry/rect";
import { hardLines, wrapText } from "@quorvel/fonts/measuring/lineBreaking";
import { type TextMeasurer, textWidth } from "@quorvel/fonts/measuring/text-width/installedMeasurer";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { parseRichText } from "../../rich-text/styled/parseRichText";
import { hasOwnStyling, type StyledRun } from "../../rich-text/styled/runStyle";
import { styledWidth } from "../../rich-text/styled/styledLines";
import { freeTextPadding, styledLineSizes } from "./size";

export interface RichSpans {
  /** The contents with line feeds for hard breaks: the runs' offsets count in it. */
  readonly text: string;
  readonly runs: readonly StyledRun[];
}

/** The styled runs of the contents; null for another text, and where nothing differs from the markup's font. */
export function richSpansOf(markup: FreeTextMarkup, text = markup.contents): RichSpans | null {
  const { contents, richContents, font } = markup;
  if (!richContents || text !== contents) return null;
  const runs = parseRichText(richContents, contents);
  return runs && hasOwnStyling(runs, font) ? { text: hardLines(text).join("\n"), runs } : null;
}

/** The lines that the text is drawn in. */
export function freeTextLines(markup: FreeTextMarkup, text = markup.contents): string[] {
  if (markup.autoSize === "auto") return hardLines(text);
  return wrappedLines(markup, text, rectWidth(markup.box) - 2 * freeTextPadding(markup), textWidth);
}

export function wrappedLines(markup: FreeTextMarkup, text: string, width: number, measure: TextMeasurer): string[] {
  const { font } = markup;
  const spans = richSpansOf(markup, text);
  if (!spans) return wrapText(text, width, font, measure);
  return wrapText(spans.text, width, font, measure, styledWidth(spans.runs, font, measure));
}

/** The largest font size on each line; null when all have the markup's own. */
export function lineHeightsOf(
  markup: FreeTextMarkup,
  lines: readonly string[],
  text = markup.contents,
): number[] | null {
  const spans = richSpansOf(markup, text);
  return spans && styledLineSizes(lines, spans.text, spans.runs, markup.font);
}

/*
 * Turns the styled runs that parseRichText reads into the editor's run format. A free text's own
 * runs are first reduced to what differs from its font, while foreign ones keep every style. Both
 * ways end in the same conversion and give null when no run has a style left.
 */
import { toHexColour } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import type { FreeTextMarkup, MarkupFont } from "../../model/markupRecord";
import { parseRichText } from "../styled/parseRichText";
import { type RunStyle, type StyledRun, sameColour } from "../styled/runStyle";
import { cleanRunStyle, hasRunStyle, type RichTextRun } from "./richTextRun";

export function hexColour(colour: Colour): string {
  return toHexColour(colour).toLowerCase();
}

/** A free text's rich text as runs that hold only what differs from its own font; null when nothing does. */
export function richRunsOf({
  richContents,
  contents,
  font,
}: Pick<FreeTextMarkup, "richContents" | "contents" | "font">): RichTextRun[] | null {
  const runs = parseRichText(richContents, contents) ?? [];
  return styledOrNull(runs.map(({ text, style }) => toRun({ text, style: styleBeyond(style, font) })));
}

/** The runs of another program's free text with every style kept; null when it has none. */
export function foreignRichRuns(richText: string | null, contents: string): RichTextRun[] | null {
  return styledOrNull((parseRichText(richText, contents) ?? []).map(toRun));
}

function styledOrNull(runs: RichTextRun[]): RichTextRun[] | null {
  return hasRunStyle(runs) ? runs : null;
}

/**
 * A run knows underline and strike only as true, so false becomes undefined and cleanRunStyle
 * leaves it out.
 */
function toRun({ text, style }: StyledRun): RichTextRun {
  const { bold, italic, underline, strikeout, colour, size, family } = style;
  const members = {
    bold,
    italic,
    underline: underline || undefined,
    strike: strikeout || undefined,
    colour: colour && hexColour(colour),
    size,
    family,
  };
  return { text, ...cleanRunStyle(members) };
}

/**
 * The negations make a missing flag equal to false. Underline and strikeout are left out when the
 * font has them, since a run can't switch them off: under an underlined font, an underlined run
 * gets no member for it.
 */
function styleBeyond(style: RunStyle, font: MarkupFont): RunStyle {
  const { bold, italic, underline, strikeout, colour, size, family } = style;
  return {
    ...(!bold !== !font.bold && { bold }),
    ...(!italic !== !font.italic && { italic }),
    ...(!font.underline && { underline }),
    ...(!font.strikeout && { strikeout }),
    ...(colour && !sameColour(colour, font.colour) && { colour }),
    ...(size !== font.size && { size }),
    ...(family !== font.family && { family }),
  };
}

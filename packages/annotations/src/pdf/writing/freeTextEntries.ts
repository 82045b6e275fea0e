/*
 * Builds the entries from which other programs lay out and colour a free text annotation,
 * consulting the markup's drawing list so that the one colour in the default appearance suits the
 * border where there is one.
 */
import { isTransparent } from "@quorvel/core/geometry";
import { PDFString } from "@quorvel/pdf/library/pdfLibrary";
import { markupDrawingList } from "../../drawing/drawing-lists";
import type { FreeTextMarkup } from "../../model/markupRecord";
import { defaultStyleText } from "../../xfdf/elements";
import { type Entries, pointNumbers, textValue } from "./entries";
import { freeTextRichText } from "./richText";

/**
 * Left is the format's default and justify has no number there, so both give undefined.
 */
const ALIGNMENTS = { left: undefined, centre: 1, right: 2, justify: undefined };

export function freeTextEntries(markup: FreeTextMarkup): Entries {
  const { callout, kind, align } = markup;
  return {
    DA: PDFString.of(defaultAppearance(markup)),
    Q: ALIGNMENTS[align],
    DS: textValue(defaultStyleText(markup)),
    RC: freeTextRichText(markup),
    CL: callout ? pointNumbers(callout.points) : undefined,
    LE: callout && kind === "callout" ? callout.ending : undefined,
  };
}

/** Its colour is that of the border where one is drawn, since other programs draw the border in it. */
function defaultAppearance(markup: FreeTextMarkup): string {
  const { r, g, b } = hasDrawnBorder(markup) ? markup.colour : markup.font.colour;
  // Channels run from 0 to 255 but the operator takes 0 to 1: size 12 with 255, 0, 51 gives "/Helv
  // 12 Tf 1 0 0.2 rg".
  return `/Helv ${markup.font.size} Tf ${[r, g, b].map((channel) => channel / 255).join(" ")} rg`;
}

function hasDrawnBorder(markup: FreeTextMarkup): boolean {
  if (isTransparent(markup.colour)) return false;
  return markupDrawingList(markup).some((item) => item.kind === "path" && (item.stroke?.width ?? 0) > 0);
}

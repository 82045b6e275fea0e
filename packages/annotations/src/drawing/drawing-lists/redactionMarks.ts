import { BLACK, isTransparent, withAlpha } from "@quorvel/core/geometry/colour";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectHeight } from "@quorvel/core/geometry/rect";
import { pathFromPoints } from "../../geometry/paths/path";
import { redactionStyleOf } from "../../model/data-records/redaction";
import type { RedactMarkup } from "../../model/markupRecord";
import type { DrawingItem, StrokeStyle, TextItem } from "./drawingList";
import { pathItem, present } from "./shapes";

const MARK_FILL_ALPHA = 0.18;
const MARK_TEXT_OPACITY = 0.85;
const MIN_TEXT_HEIGHT = 4;

/** The mark as it stands over the page until it is applied. */
export function redactionDrawing(markup: RedactMarkup): DrawingItem[] {
  const { quads, fillColour, colour, strokeWidth } = markup;
  const fill = isTransparent(fillColour) ? null : withAlpha(fillColour, MARK_FILL_ALPHA);
  const stroke: StrokeStyle | null = isTransparent(colour)
    ? null
    : { colour, width: Math.max(0, strokeWidth), dashes: null, cap: "butt", join: "miter" };
  const areas = quads.map((quad) => pathItem(markup, pathFromPoints(quad, true), fill, stroke));
  return present<DrawingItem>([...areas, overlayItem(markup)]);
}

function overlayItem(markup: RedactMarkup): TextItem | null {
  const { overlayText, fontSize, textColour, align } = redactionStyleOf(markup);
  if (overlayText === "" || markup.quads.length === 0) return null;
  const box = rectFromQuad(markup.quads[0]);
  const size = Math.min(fontSize, Math.max(MIN_TEXT_HEIGHT, rectHeight(box)));
  return {
    kind: "text",
    text: overlayText,
    box,
    rotation: 0,
    font: { family: "Helvetica", size, colour: isTransparent(textColour) ? BLACK : textColour },
    align,
    verticalAlign: "middle",
    opacity: MARK_TEXT_OPACITY,
  };
}

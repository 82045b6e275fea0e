/*
 * Draws a redaction as a faint fill and an outline over each of its quads, followed by its overlay
 * text. Both colours may be transparent; a quad left with neither fill nor stroke yields null,
 * which is filtered out together with a missing text.
 */
import { BLACK, isTransparent, withAlpha } from "@quorvel/core/geometry/colour";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectFromQuad } from "@quorvel/core/geometry/quad";
import { rectCentre, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { rectAbout } from "../../geometry/bounds/boxKinds";
import { pathFromPoints } from "../../geometry/paths/path";
import { redactionStyleOf } from "../../model/data-records/redaction";
import type { RedactMarkup } from "../../model/markupRecord";
import type { DrawingItem, StrokeStyle, TextItem } from "./drawingList";
import { pathItem, present } from "./shapes";

const MARK_FILL_ALPHA = 0.18;
const MARK_TEXT_OPACITY = 0.85;
const MIN_TEXT_HEIGHT = 4;

/** The mark as it stands over the page until it is applied. */
export function redactionDrawing(markup: RedactMarkup, viewRotation: PageRotation = 0): DrawingItem[] {
  const { quads, fillColour, colour, strokeWidth } = markup;
  const fill = isTransparent(fillColour) ? null : withAlpha(fillColour, MARK_FILL_ALPHA);
  const stroke: StrokeStyle | null = isTransparent(colour)
    ? null
    : { colour, width: Math.max(0, strokeWidth), dashes: null, cap: "butt", join: "miter" };
  const areas = quads.map((quad) => pathItem(markup, pathFromPoints(quad, true), fill, stroke));
  return present<DrawingItem>([...areas, overlayItem(markup, viewRotation)]);
}

function overlayItem(markup: RedactMarkup, rotation: PageRotation): TextItem | null {
  const { overlayText, fontSize, textColour, align } = redactionStyleOf(markup);
  if (overlayText === "" || markup.quads.length === 0) return null;
  // Only the first quad carries the text, however many there are.
  const area = rectFromQuad(markup.quads[0]);
  // At a quarter turn an area of 100 by 20 gives a text box of 20 by 100 about the same centre,
  // which the item's rotation lays back over the area.
  const { width, height } = rotatedSize({ width: rectWidth(area), height: rectHeight(area) }, rotation);
  // The area's height caps the font size, but never below the minimum: a size of 12 becomes 9 in a
  // height of 9, and 4 in a height of 2.
  const size = Math.min(fontSize, Math.max(MIN_TEXT_HEIGHT, height));
  return {
    kind: "text",
    text: overlayText,
    box: rectAbout(rectCentre(area), width, height),
    rotation,
    font: { family: "Helvetica", size, colour: isTransparent(textColour) ? BLACK : textColour },
    align,
    verticalAlign: "middle",
    opacity: MARK_TEXT_OPACITY,
  };
}

import { isTransparent } from "@quorvel/core/geometry/colour";
import type { Colour, PageRotation, Point } from "@quorvel/core/geometry/geometry";
import { radToDeg } from "@quorvel/core/geometry/numbers";
import { addPoints, ORIGIN } from "@quorvel/core/geometry/point";
import type { Annotation } from "../../model/markupRecord";
import { INK_BLACK } from "../borderStyles";
import { captionBox, captionSize } from "../captions/labelSizes";
import { lineTextAngle, readableTurn, shownTurn } from "../captions/lineFrame";
import type { TextItem } from "./drawingList";
import { showsMeasureCaption } from "./shapes";

export function captionItem(
  markup: Annotation,
  text: string,
  at: Point,
  rotation: number,
  colour: Colour = isTransparent(markup.colour) ? INK_BLACK : { ...markup.colour, a: 1 },
): TextItem {
  const size = captionSize(markup);
  return {
    kind: "text",
    text,
    box: captionBox(at, text, size),
    rotation,
    font: { family: "Helvetica", size, colour },
    align: "centre",
    verticalAlign: "middle",
    opacity: markup.opacity,
  };
}

/** What a markup measures, at its place or where it was moved from there. */
export function measureCaption(markup: Annotation, at: Point, rotation: number): TextItem | null {
  const { measure } = markup;
  if (!measure || !showsMeasureCaption(markup)) return null;
  return captionItem(markup, measure.label, addPoints(at, measure.captionOffset ?? ORIGIN), rotation);
}

/** The segment's angle in degrees, turned round where text along it would stand upside down on a page shown so. */
export function readableAngle(from: Point, to: Point, viewRotation: PageRotation = 0): number {
  return readableTurn(radToDeg(lineTextAngle(from, to)), viewRotation);
}

/** The angle of a caption that follows no line: upright for the reader, unless its markup has turned it. */
export function areaCaptionAngle(turn: number, viewRotation: PageRotation): number {
  return viewRotation === 0 ? turn : shownTurn(turn, viewRotation);
}

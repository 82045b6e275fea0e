import { transformMarkup } from "@quorvel/annotations/geometry/bounds/edits";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { type Matrix, transformRect } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { withAttribute } from "@quorvel/core/xml/guardedXml";

/** A markup of a stacked page, at its new place. */
export function markupOnLongPage(markup: Annotation, way: Matrix, page: PageIndex): Annotation {
  if (markup.type !== "unknown") return { ...transformMarkup(markup, way), page };
  const rect = transformRect(way, markup.rect);
  const corners = [rect.x1, rect.y1, rect.x2, rect.y2].map((value) => Number(value.toFixed(6)));
  return { ...markup, page, rect, element: withAttribute(markup.element, "rect", corners.join(",")) };
}

/*
 * Carries one markup over to the stacked pages in two independent steps: first its own place,
 * then, if it is a link to a page, the place it leads to. A link on an untouched page can thus get
 * a new target, and one on a stacked page can keep leading to an untouched one.
 */
import { markupOnNewSheet } from "@quorvel/annotations/geometry/bounds/carryMarkup";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { linkFromXfdf, linkToPlace, linkWithPage } from "@quorvel/core/links/linkRecord";
import type { StackedPages } from "./stackPages";

/** A markup of the drawing once some of its pages have become a long one: links lead to where their places are now. */
export function markupAfterStacking(markup: Annotation, { at, map, parts }: StackedPages): Annotation {
  const part = parts.get(markup.page);
  const there = part
    ? { ...markupOnNewSheet(markup, part.way), page: at }
    : { ...markup, page: map.oldToNew[markup.page] ?? markup.page };
  const target = there.type === "unknown" ? linkFromXfdf(there.element)?.target : null;
  if (there.type !== "unknown" || target?.kind !== "page") return there;
  const linked = parts.get(target.page);
  if (!linked) return { ...there, element: linkWithPage(there.element, map.oldToNew[target.page] ?? target.page) };
  const { x = null, y = null, zoom = null } = target.at ?? {};
  const corner = { x: linked.box.x1, y: linked.box.y2 };
  // If either coordinate is missing, the top left of the part's area is used. With a part that
  // moved up by 400, the point 10,20 becomes 10,420.
  const place = x === null || y === null ? corner : transformPoint(linked.way, { x, y });
  return { ...there, element: linkToPlace(there.element, at, { ...place, zoom }) };
}

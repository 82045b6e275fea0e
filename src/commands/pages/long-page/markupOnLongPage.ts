import { transformWithPage } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { linkFromXfdf, linkToPlace, linkWithPage } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { withUserUnit } from "@quorvel/measure/scales/scale";
import type { StackedPages } from "./stackPages";

/** A markup of the drawing once some of its pages have become a long one: links lead to where their places are now. */
export function markupAfterStacking(markup: Annotation, { at, map, parts, userUnit }: StackedPages): Annotation {
  const part = parts.get(markup.page);
  const there = part
    ? markupOnLongPage(markup, part.way, { page: at, userUnit })
    : { ...markup, page: map.oldToNew[markup.page] ?? markup.page };
  const target = there.type === "unknown" ? linkFromXfdf(there.element)?.target : null;
  if (there.type !== "unknown" || target?.kind !== "page") return there;
  const linked = parts.get(target.page);
  if (!linked) return { ...there, element: linkWithPage(there.element, map.oldToNew[target.page] ?? target.page) };
  const { x = null, y = null, zoom = null } = target.at ?? {};
  const corner = { x: linked.box.x1, y: linked.box.y2 };
  const place = x === null || y === null ? corner : transformPoint(linked.way, { x, y });
  return { ...there, element: linkToPlace(there.element, at, { ...place, zoom }) };
}

interface LongPage {
  readonly page: PageIndex;
  readonly userUnit: number;
}

function markupOnLongPage(markup: Annotation, way: Matrix, { page, userUnit }: LongPage): Annotation {
  const moved = { ...transformWithPage(markup, way), page };
  if (!markup.measure || !moved.measure) return moved;
  // Its size on paper is the same, and so is what it reads.
  const settings = withUserUnit(markup.measure.settings, userUnit);
  const { label } = markup.measure;
  return { ...moved, contents: markup.contents, measure: { ...moved.measure, settings, label } };
}

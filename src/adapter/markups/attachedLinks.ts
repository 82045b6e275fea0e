/*
 * Keeps links in step with the markups they were made for. It picks the moved and removed markups
 * out of a store change, finds their links by the id in the link's element, and puts or removes
 * those links in the same store.
 */
import { transformWithPage } from "@quorvel/annotations/geometry/bounds/moveAndReshape";
import type { Annotation, UnknownMarkup } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { StoreChange } from "@quorvel/annotations/model/store/storeChange";
import type { Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { rectHeight, rectsEqual, rectWidth } from "@quorvel/core/geometry/rect";
import { attributeOf } from "@quorvel/core/guardedXml";

/** In the element of a link: the id of the markup that it was made for. */
export const LINK_OF_ATTRIBUTE = "quorvel-of";

const FOLLOWING = { origin: "user", source: "link", keepDates: true } as const;

/** Links that were made for a markup move with it, and go with it. */
export function followWithLinks(store: AnnotationStore, { origin, modified, removed }: StoreChange): void {
  const moved = modified.filter(
    ({ before, after }) => before.page !== after.page || !rectsEqual(before.rect, after.rect),
  );
  // The cheap checks come first, so that the whole store is searched only when the person moved or
  // removed something.
  if (origin !== "user" || moved.length + removed.length === 0) return;
  const links = store.all().filter(isAttached);
  if (links.length === 0) return;
  // Keyed by markup id, so each link finds the change of its own markup directly.
  const changes = new Map(moved.map((change) => [change.after.id, change]));
  const placed = links.flatMap((link) => {
    const change = changes.get(attributeOf(link.element, LINK_OF_ATTRIBUTE)!);
    if (!change) return [];
    const { before, after } = change;
    return [{ ...transformWithPage(link, fromTo(before.rect, after.rect)), page: after.page }];
  });
  const gone = new Set(removed.map(({ id }) => id));
  const left = links.filter((link) => gone.has(attributeOf(link.element, LINK_OF_ATTRIBUTE)!));
  if (placed.length > 0) store.put(placed, FOLLOWING);
  if (left.length > 0)
    store.remove(
      left.map(({ id }) => id),
      FOLLOWING,
    );
}

function isAttached(markup: Annotation): markup is UnknownMarkup {
  return markup.type === "unknown" && attributeOf(markup.element, LINK_OF_ATTRIBUTE) !== null;
}

/** Stretched only where both have a size. */
export function fromTo(from: Rect, to: Rect): Matrix {
  // A flat or empty side keeps the ratio 1 and is only shifted, which avoids dividing by zero.
  const ratio = (size: (rect: Rect) => number) => (size(from) > 0 && size(to) > 0 ? size(to) / size(from) : 1);
  const [x, y] = [ratio(rectWidth), ratio(rectHeight)];
  // The shift makes the corners meet: from x 5 to 15 onto 30 to 50 the ratio is 2 and the shift 30
  // - 2 * 5 = 20, so 5 lands on 30 and 15 on 50.
  return [x, 0, 0, y, to.x1 - x * from.x1, to.y1 - y * from.y1];
}

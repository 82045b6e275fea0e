import { linkFromXfdf, linkWithPage } from "@quorvel/core/links/linkRecord";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { Annotation } from "./markupRecord";

/** The page of the drawing that a link leads to; null for any other markup. */
export function linkedPageOf(markup: Annotation): PageIndex | null {
  const target = markup.type === "unknown" ? linkFromXfdf(markup.element)?.target : null;
  return target?.kind === "page" ? target.page : null;
}

/**
 * The markup once the pages of its drawing stand elsewhere. `way` tells where each is, or gives -1 for one that is gone. Null
 * when the markup's own page is gone, or the one that a link leads to.
 */
export function markupOnMovedPages(markup: Annotation, way: (page: PageIndex) => number): Annotation | null {
  const page = way(markup.page);
  const linked = linkedPageOf(markup);
  const target = linked === null ? null : way(linked);
  if (page < 0 || (target !== null && target < 0)) return null;
  if (page === markup.page && target === linked) return markup;
  if (markup.type !== "unknown" || target === null) return { ...markup, page };
  return { ...markup, page, element: linkWithPage(markup.element, target) };
}

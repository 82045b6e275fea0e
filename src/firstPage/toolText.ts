/*
 * Answers the tools' questions about a page's text from the text cache. quadsBetween and textAt go
 * through ask, which replies at once for a page already read and otherwise with a promise.
 * directionOf, markupRange and textDirection only peek, and give null for an unread page;
 * markupRangePending then hands over the promise to wait for.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Quad } from "@quorvel/core/geometry";
import type { PageText as PageContent } from "@quorvel/text/page-text/building";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import {
  adjustSelection,
  isOverText,
  rangeQuads,
  textDirectionAt,
  textRangeBetween,
} from "@quorvel/text/page-text/textSelection";
import type { ToolContext } from "@quorvel/tools/drawing/base";
import type { RedactToolOptions, ToolText } from "@quorvel/tools/drawing/placement";

type TextHooks = Pick<ToolContext, "markupRange" | "markupRangePending" | "textDirection">;

/** The page's text as the tools ask for it: answers come at once where the text is read already. */
export function toolText(texts: PageTextCache) {
  function ask<T>(page: number, answer: (text: PageContent) => T): T | Promise<T> {
    const text = texts.peek(page);
    // Callers have to handle a plain value as well as a promise. A read that fails rejects the
    // promise; it isn't caught here.
    return text ? answer(text) : texts.get(page).then(answer);
  }
  const quadsOf = (markup: Annotation): readonly Quad[] => ("quads" in markup ? markup.quads : []);

  const text: ToolText = {
    quadsBetween: (page, from, to) =>
      ask(page, (content) => {
        const range = textRangeBetween(content, from, to);
        return range ? rangeQuads(content, range) : [];
      }),
    directionOf(page, quads) {
      const content = texts.peek(page);
      return content ? textDirectionAt(content, quads, "end") : null;
    },
  };
  const textAt: RedactToolOptions["textAt"] = (page: number, point: Point) =>
    ask(page, (content) => isOverText(content, point));
  const hooks: TextHooks = {
    markupRange(markup, end, point) {
      const content = texts.peek(markup.page);
      // Null covers two cases, an unread page and a selection that couldn't be adjusted;
      // markupRangePending tells them apart.
      return (content && adjustSelection(content, quadsOf(markup), end, point)?.quads) ?? null;
    },
    markupRangePending: ({ page }) => (texts.peek(page) ? null : texts.get(page)),
    textDirection(markup) {
      const content = texts.peek(markup.page);
      return content ? textDirectionAt(content, quadsOf(markup)) : null;
    },
  };
  return { text, textAt, hooks };
}

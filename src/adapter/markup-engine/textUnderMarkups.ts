import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import type { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import {
  adjustSelection,
  pageHasRtl,
  type RangeEnd,
  type TextDirection,
  textDirectionAt,
} from "@quorvel/text/page-text/text-selection/quadRanges";
import { rangeQuads } from "@quorvel/text/page-text/text-selection/rangeQuads";
import { textRangeBetween } from "@quorvel/text/page-text/text-selection/selecting";
import type { ToolText } from "@quorvel/tools/drawing/placement/toolText";
import { quadIsMirrored } from "@quorvel/tools/editing/edit-handles/textHandles";

/** The pages' text for the tools that draw over it, whichever drawing is in front. */
export function textOfTools(textNow: () => PageTextCache | null): Required<ToolText> {
  return {
    quadsBetween(page, from, to) {
      const quads = (text: PageText): readonly Quad[] => {
        const range = textRangeBetween(text, from, to);
        return range ? rangeQuads(text, range) : [];
      };
      const texts = textNow();
      const loaded = texts?.peek(page);
      if (loaded) return quads(loaded);
      return texts ? texts.get(page).then(quads) : [];
    },
    directionOf(page, quads) {
      const text = textNow()?.peek(page);
      return text ? textDirectionAt(text, quads, "end") : "ltr";
    },
  };
}

type TextMarkup = Extract<Annotation, { readonly type: "highlight" | "underline" | "strikeout" | "squiggly" }>;
const TEXT_MARKUPS: ReadonlySet<string> = new Set(["highlight", "underline", "strikeout", "squiggly"]);

export function isTextMarkupWithQuads(markup: Annotation): markup is TextMarkup {
  return TEXT_MARKUPS.has(markup.type) && (markup as TextMarkup).quads.length > 0;
}

/** The quads once one end of the markup's text has moved to a point; null while the page's text is still being read. */
export function textMarkupRange(
  texts: PageTextCache | null,
  markup: Annotation,
  end: RangeEnd,
  point: Point,
): readonly Quad[] | null {
  if (!texts || !isTextMarkupWithQuads(markup)) return null;
  const text = texts.peek(markup.page);
  if (text) return adjustSelection(text, markup.quads, end, point)?.quads ?? null;
  texts.get(markup.page).catch(() => {});
  return null;
}

export function textMarkupRangePending(texts: PageTextCache | null, { page }: Annotation): Promise<unknown> | null {
  return !texts || texts.peek(page) ? null : texts.get(page);
}

/** Reads the text under the text markups among these, and tells of each page once it is there. */
export function preloadTextOf(
  texts: PageTextCache | null,
  markups: readonly Annotation[],
  loaded: (page: PageIndex) => void,
): void {
  if (!texts) return;
  const pages = new Set(markups.filter(isTextMarkupWithQuads).map(({ page }) => page));
  for (const page of pages) {
    if (texts.peek(page)) continue;
    texts.get(page).then(
      () => loaded(page),
      () => {}, // such a page has no text to follow
    );
  }
}

/** Whether a page's text holds any that runs from right to left, for the pages whose text was read once. */
const rtlPages = new WeakMap<PageTextCache, Map<PageIndex, boolean>>();
/** The direction found for a markup, and the text that told it. */
const directions = new WeakMap<Annotation, { readonly text: PageText; readonly direction: TextDirection }>();

function rtlPagesOf(texts: PageTextCache): Map<PageIndex, boolean> {
  const known = rtlPages.get(texts) ?? new Map<PageIndex, boolean>();
  rtlPages.set(texts, known);
  return known;
}

/** Null while it can't be told. */
export function textMarkupDirection(texts: PageTextCache | null, markup: Annotation): TextDirection | null {
  if (!texts || !isTextMarkupWithQuads(markup)) return "ltr";
  const isMirrored = quadIsMirrored(markup.quads[0]);
  const text = texts.peek(markup.page);
  const known = directions.get(markup);
  if (!text) {
    if (isMirrored) return "rtl";
    return known?.direction ?? (rtlPagesOf(texts).get(markup.page) === false ? "ltr" : null);
  }
  if (known?.text === text) return known.direction;
  const direction = isMirrored ? "rtl" : textDirectionAt(text, markup.quads);
  directions.set(markup, { text, direction });
  return direction;
}

/** Remembers of each page that is read whether its text can run from right to left. The answer ends that. */
export function watchTextDirection(texts: PageTextCache): () => void {
  const offs = [
    texts.events.on("text-loaded", ({ page }) => {
      const text = texts.peek(page);
      if (text) rtlPagesOf(texts).set(page, pageHasRtl(text));
    }),
    texts.events.on("texts-forgotten", () => rtlPages.delete(texts)),
  ];
  return () => {
    for (const off of offs) off();
  };
}

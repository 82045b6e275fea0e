/*
 * Collects ids in two passes over the markups, into a set that starts with the areas' own ids. The
 * first pass goes by place: a markup is held against the rectangles of its own page, after being
 * put into the terms of the redaction check. The second goes by id and adds replies.
 */
import { quadRects } from "@quorvel/annotations/geometry/bounds/markupBounds";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { Quad, Rect } from "@quorvel/core/geometry/geometry";
import {
  annotationUnderRedaction,
  type JudgedAnnotation,
} from "@quorvel/editing/content/redaction/annotationsUnderAreas";

/** An area to redact. */
export type AreaMarkup = Pick<Annotation, "id" | "page"> & { readonly quads: readonly Quad[] };

/** The markups that go with redaction areas: the areas themselves, what lies under them, and the replies to all that. */
export function markupsUnderAreas(
  markups: readonly Annotation[],
  areas: readonly AreaMarkup[],
  glyphsOfPage?: ReadonlyMap<number, readonly Quad[]>,
): Set<string> {
  const taken = new Set(areas.map(({ id }) => id));
  const rects = new Map<number, Rect[]>();
  for (const area of areas) rects.set(area.page, [...(rects.get(area.page) ?? []), ...quadRects(area)]);

  // Members of a group count as markups of their own and are tested by place; other replies follow
  // their parent, wherever they lie.
  const isReply = ({ inReplyTo, replyType }: Annotation) => inReplyTo !== null && replyType !== "group";
  for (const markup of markups) {
    const onPage = rects.get(markup.page);
    if (!onPage || isReply(markup) || taken.has(markup.id)) continue;
    if (annotationUnderRedaction(judged(markup), onPage, glyphsOfPage?.get(markup.page))) taken.add(markup.id);
  }
  // This waits for the first pass to end, since a parent may come after its reply in the list.
  for (const markup of markups) {
    if (isReply(markup) && taken.has(markup.inReplyTo!)) taken.add(markup.id);
  }
  return taken;
}

function judged(markup: Annotation): JudgedAnnotation {
  switch (markup.type) {
    case "redact":
      return { kind: "redact", box: markup.rect };
    case "highlight":
    case "underline":
    case "strikeout":
    case "squiggly":
      return { kind: "textMarkup", box: markup.rect, quads: markup.quads };
    case "text":
      return { kind: "note", box: markup.rect };
    // Without quads, such a markup is judged by its whole rectangle.
    default:
      return { kind: "other", box: markup.rect };
  }
}

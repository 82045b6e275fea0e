import type { Quad, Rect } from "@quorvel/core/geometry";
import { notBuilt } from "@quorvel/core/notBuilt";

/** An annotation as far as it matters for whether it goes with a redaction. */
export interface JudgedAnnotation {
  readonly kind: "link" | "widget" | "textMarkup" | "redact" | "popup" | "other";
  readonly box: Rect;
  readonly quads?: readonly Quad[];
}

/** Whether an annotation goes with the areas of its page and the glyphs that were taken out there. */
export const annotationUnderRedaction: (
  annotation: JudgedAnnotation,
  areas: readonly Rect[],
  removedGlyphs?: readonly Quad[],
) => boolean = notBuilt;

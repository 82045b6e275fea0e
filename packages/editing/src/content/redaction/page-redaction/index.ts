import type { Quad, Rect } from "@quorvel/core/geometry";
import { notBuilt } from "@quorvel/core/notBuilt";

/** Whether a redaction of the areas takes the glyph. */
export const glyphUnderAreas: (glyph: Quad, areas: readonly Rect[]) => boolean = notBuilt;

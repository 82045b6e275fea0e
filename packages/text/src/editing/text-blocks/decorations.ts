import { rectsEqual } from "@quorvel/core/geometry/rect";
import type { ContentItem } from "@quorvel/editing/content/stream/interpreter";
import { paintedPaths } from "./rules";
import type { TextBlock } from "./textBlock";

const SAME_PLACE = 0.01;

/** The ids of the lines drawn under and through a text, as they stand on the page now. */
export function decorationIds(items: readonly ContentItem[], { decorations }: TextBlock): string[] {
  if (decorations.length === 0) return [];
  const found = paintedPaths(items).filter(({ bounds }) => {
    return decorations.some((decoration) => rectsEqual(decoration, bounds, SAME_PLACE));
  });
  return found.map(({ index }) => `p${index}`);
}

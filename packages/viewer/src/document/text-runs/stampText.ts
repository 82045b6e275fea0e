import type { RendererTextItem, TextContent } from "../renderer/rendererLibrary";
import { STAMP_TEXT_TAG } from "../textRun";

type TextContentItem = TextContent["items"][number];

/** Leaves out what this program stamped on a page. The page's text may come piece by piece, with its marks. */
export class TextBesideStamps {
  /** How many marks are open since the stamp's own. */
  #depth = 0;

  of(items: readonly TextContentItem[]): RendererTextItem[] {
    return items.filter((item) => this.#isBeside(item));
  }

  #isBeside(item: TextContentItem): item is RendererTextItem {
    if ("str" in item) return this.#depth === 0;
    if (item.type === "endMarkedContent") this.#depth = Math.max(0, this.#depth - 1);
    else if (this.#depth > 0 || item.tag === STAMP_TEXT_TAG) this.#depth++;
    return false;
  }
}

/*
 * Multiplies the pixel width and height that a request gives its page by four bytes, so 1000 by
 * 500 pixels count 2,000,000; a page outside the layout counts 0.
 */
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import type { PageLayout } from "../../layout/pageLayout";
import { pixelRect } from "../../rendering/planning/renderCanvas";
import type { RenderRequest } from "../../rendering/planning/renderRequest";

/** What the picture of a request takes in memory. */
export function requestBytes(layout: PageLayout, request: RenderRequest): number {
  const page = layout.page(request.page);
  if (!page) return 0;
  const { width, height } = pixelRect(rectFromCoords(...page.view.box), request);
  return width * height * 4;
}

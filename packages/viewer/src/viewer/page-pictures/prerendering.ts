import type { PageView } from "@quorvel/core/geometry/geometry";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import type { PageLayout, VisiblePage } from "../../layout/pageLayout";
import { planRenders } from "../../rendering/planning/planRenders";
import type { RenderRequest } from "../../rendering/planning/renderRequest";
import type { PdfViewerState } from "../pdf-viewer/pdfViewerState";
import { requestBytes } from "./requestBytes";

/** The share of the picture cache that all requests together may fill. */
const CACHE_SHARE = 0.9;

/** Whole pages to draw ahead, in the direction in which the user scrolls, as far as the cache has room beside `kept`. */
export function prerenderRequests(
  state: PdfViewerState,
  layout: PageLayout,
  inWindow: readonly VisiblePage[],
  kept: readonly RenderRequest[],
): RenderRequest[] {
  const { renderer, scrollDirection, options } = state;
  const most = Math.max(Math.floor(options.render?.prerenderPages ?? 2), 0);
  const onScreen = inWindow.filter(({ visibleFraction }) => visibleFraction > 0).map(({ page }) => page.index);
  if (!renderer || most === 0 || onScreen.length === 0) return [];

  let room = renderer.cache.maxBytes * CACHE_SHARE;
  for (const request of kept) room -= requestBytes(layout, request);
  const [focusPage] = onScreen;
  const start = scrollDirection === 1 ? Math.max(...onScreen) : Math.min(...onScreen);
  const requests: RenderRequest[] = [];
  for (let step = 1; step <= most + inWindow.length && requests.length < most; step++) {
    const page = layout.page(start + step * scrollDirection);
    if (!page) break;
    if (state.renderWindow.has(page.index) || state.document?.isHeavy(page.index)) continue;
    const request = wholePageRequest(state, { page, visibleFraction: 1, region: boxOf(page.view) });
    room -= request ? requestBytes(layout, request) : 0;
    if (!request || room < 0) break;
    requests.push({ ...request, focusPage });
  }
  return requests;
}

/** What would be drawn if the page were in sight; null for a page too large to be drawn whole. */
function wholePageRequest({ devicePixelRatio, options }: PdfViewerState, seen: VisiblePage): RenderRequest | null {
  const frame = { devicePixelRatio, viewport: seen.page.bounds };
  const planned = planRenders([seen], frame, { ...options.render, quickPage: undefined });
  return planned.find(({ role, region }) => role === "page" && !region) ?? null;
}

function boxOf({ box }: PageView) {
  return rectFromCoords(...box);
}

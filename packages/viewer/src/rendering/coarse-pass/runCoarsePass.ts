import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import type { RenderContext } from "../../document/renderer/rendererLibrary";
import type { HiddenGroups } from "./hiddenGroups";
import { inflateAhead } from "./inflateAhead";
import { DEFAULT_BUDGETS, PageContentWalker, type WalkerBudgets, type WalkOutcome } from "./pageContentWalker";
import type { ContentObjects } from "./pageStreams";

/**
 * Walks a page's content, and paints it on white, while the page's thread stays free between short slices; null when it
 * was stopped.
 */
export async function runCoarsePass(
  objects: ContentObjects,
  page: PdfDict,
  context: RenderContext,
  matrix: Matrix,
  stopped: () => boolean,
  sliceMs = 12,
  budgets: WalkerBudgets = DEFAULT_BUDGETS,
  options: { readonly hiddenGroups?: HiddenGroups | null } = {},
): Promise<WalkOutcome | null> {
  if (stopped()) return null;
  const decodedStreams = await inflateAhead(objects, page, budgets.decodedBytes, stopped);
  if (stopped()) return null;
  // Not before: what is drawn first makes the browser allocate the canvas, which a page that was passed doesn't need.
  context.fillStyle = "#ffffff";
  context.fillRect(0, 0, context.canvas.width, context.canvas.height);
  const walker = new PageContentWalker(objects, page, context, matrix, budgets, undefined, {
    ...options,
    decodedStreams,
  });
  while (!stopped()) {
    if (walker.step(sliceMs)) return stopped() ? null : walker.outcome;
    await yieldToLoop();
  }
  return null;
}

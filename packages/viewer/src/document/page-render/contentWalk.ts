import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { IDENTITY_MATRIX } from "@quorvel/core/geometry/matrix";
import { inheritedResources } from "@quorvel/pdf/objects/inheritedResources";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { PdfDict } from "@quorvel/pdf/objects/syntax/pdfValue";
import { hiddenGroupsOf } from "../../rendering/coarse-pass/hiddenGroups";
import { inflateAhead } from "../../rendering/coarse-pass/inflateAhead";
import { DEFAULT_BUDGETS, PageContentWalker, type WalkerBudgets } from "../../rendering/coarse-pass/pageContentWalker";
import type { OptionalContentConfig, RenderContext, RendererPage } from "../renderer/rendererLibrary";

const BUDGETS: WalkerBudgets = {
  ...DEFAULT_BUDGETS,
  decodedBytes: 268_435_456,
  operators: 50_000_000,
  points: 100_000_000,
  qDepth: 10_000,
  formDepth: 28,
  timeMs: Number.POSITIVE_INFINITY,
};
const SLICE_MS = 8;
/** Fainter paint isn't seen. */
const LEAST_ALPHA = 0.5 / 255;

/**
 * Has a page's paths drawn on a context in page space, straight from the file. The renderer's own list, which is asked for
 * in pieces, takes several times as long. False when only that tells what is seen; some paths may be drawn then.
 */
export async function walkContent(
  objects: PdfObjects | null,
  { ref }: Pick<RendererPage, "ref">,
  context: RenderContext,
  layers: OptionalContentConfig | null,
): Promise<boolean> {
  const page = ref && objects?.dict(objects.get(ref.num));
  if (!objects || !page || hidesPaint(objects, page)) return false;
  const hiddenGroups = hiddenGroupsOf(layers);
  const decodedStreams = await inflateAhead(objects, page, BUDGETS.decodedBytes, () => false);
  const options = { hiddenGroups, decodedStreams, thinnestLine: 0, drawsDashes: true, drawsClips: true };
  const walker = new PageContentWalker(objects, page, context, IDENTITY_MATRIX, BUDGETS, undefined, options);
  const pause = pauseEvery(0);
  while (!walker.step(SLICE_MS)) await pause();
  return walker.outcome?.end === "done" && walker.outcome.lost === 0;
}

/** The walk takes all paint for solid. */
function hidesPaint(objects: PdfObjects, page: PdfDict): boolean {
  const states = objects.dict(inheritedResources(objects, page)?.entries.get("ExtGState"));
  return [...(states?.entries.values() ?? [])].some((value) => {
    const state = objects.dict(value);
    return ["CA", "ca"].some((key) => (objects.number(state?.entries.get(key)) ?? 1) < LEAST_ALPHA);
  });
}

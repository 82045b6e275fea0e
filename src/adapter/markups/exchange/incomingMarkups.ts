import { autoFitFreeText } from "@quorvel/annotations/drawing/free-text-layout/fitting";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { reformatted } from "../../documents/readers/readerOperations";
import { loadTextFonts, pageTextMeasurer } from "../../documents/readers/textMeasuring";
import type { Adapter } from "../../engine/adapter";

/** The page answers input while thousands of markups come in. */
const SLICE_MS = 12;
export const slicePause = () => pauseEvery(SLICE_MS);

/**
 * Markups from elsewhere as the drawing takes them: with labels in the current units, and texts in boxes that hold them.
 * Those that keep the look of their file keep its boxes. Null when the drawing was left meanwhile.
 */
export async function preparedMarkups(
  adapter: Adapter,
  markups: readonly Annotation[],
  keepsLook: (markup: Annotation) => boolean,
): Promise<Annotation[] | null> {
  const open = adapter.state.doc;
  await loadTextFonts(markups.flatMap((markup) => (markup.type === "freetext" ? [markup.font] : [])));
  const pause = slicePause();
  const prepared: Annotation[] = [];
  for (const markup of markups) {
    await pause();
    prepared.push(reformatted(adapter, keepsLook(markup) ? markup : fitted(markup)));
  }
  return adapter.state.doc === open ? prepared : null;
}

export function fitted(markup: Annotation): Annotation {
  if (markup.type !== "freetext" || markup.data[MARKUP_DATA_KEYS.ownLook] !== undefined) return markup;
  const fit = autoFitFreeText(markup, pageTextMeasurer());
  return fit ? updateAnnotation(markup, fit) : markup;
}

import { COLUMNS, LAYERS, withoutMadeLayers } from "@app/adapter/markups/exchange/drawingElements";
import { movedBeside } from "@app/drawings/drafts/pageWays";
import { hiddenPdfLayers } from "@app/drawings/exporting/pdfCopies";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** What a drawing says of its markups beside them. Redaction marks and such, which have no annotation, are "annots". */
const ABOUT_MARKUPS: ReadonlySet<string> = new Set(["annots", COLUMNS, LAYERS]);

/**
 * A new file of these pages of a drawing, each of them once, with the scales that belong to them. No bookmark or named place in
 * it tells of the others.
 */
export async function partOfDrawing(
  bytes: Uint8Array,
  pages: readonly PageIndex[],
  withMarkups: boolean,
): Promise<Uint8Array> {
  const [{ loadPdf }, { SplitSource }] = await Promise.all([
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
    import("@quorvel/editing/pages/files/splitSource"),
  ]);
  const part = await new SplitSource(await loadPdf(bytes)).build(pages);
  return withScalesOf(part.bytes, pages, withMarkups);
}

/**
 * As `partOfDrawing`, for a big drawing in front, as a save would write it, without reading the rest. Null where that
 * can't be.
 */
export async function partReadByRange(pages: readonly PageIndex[], withMarkups: boolean): Promise<Uint8Array | null> {
  if (engineInFront().documentBytes()) return null;
  try {
    const source = await engineInFront().savedSource();
    const { extractPagesByRange } = await import("../ranged/pageExtract");
    const extracted = source && (await extractPagesByRange(source, pages, hiddenPdfLayers()));
    if (!extracted) return null;
    const part = await withScalesOf(extracted, pages, withMarkups);
    if (withMarkups) return part;
    const { pdfWithMarkups } = await import("@quorvel/annotations/pdf/writing/pdfWithMarkups");
    return await pdfWithMarkups(part, [], { leftOut: true });
  } catch (error) {
    console.warn("The pages have to be taken out of the whole drawing:", error);
    return null;
  }
}

/** Page 2 alone is page 1 of its file: the scales, and all else that a drawing says of its pages, go there with it. */
export async function withScalesOf(
  part: Uint8Array,
  pages: readonly PageIndex[],
  withMarkups: boolean,
): Promise<Uint8Array> {
  const { withBeside } = await import("@quorvel/annotations/pdf/writing/travellingPages");
  return withBeside(part, (elements) => {
    const kept = elements.filter(({ name }) => withMarkups || !ABOUT_MARKUPS.has(name));
    return movedBeside(withoutMadeLayers(kept), (page) => pages.indexOf(page));
  });
}

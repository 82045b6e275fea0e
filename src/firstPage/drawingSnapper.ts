/*
 * Gives a page snapper its way to read a page: fetch the operator list, walk its paths and build
 * the index from them in the background.
 */
import { buildIndexInBackground } from "@quorvel/tools/snapping/backgroundIndex";
import { PageSnapper } from "@quorvel/tools/snapping/pageSnapper";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { ANNOTATION_MODE } from "@quorvel/viewer/document/renderer";
import { walkOperatorList } from "../adapter/viewer-support/pagePaths";

/** Snaps to the lines of the drawing's pages. */
export function drawingSnapper({ rendererDocument }: PdfDocument): PageSnapper {
  return new PageSnapper(async (page) => {
    // Pages count from 0 here but from 1 in the renderer, hence `page + 1`.
    const [rendererPage, optionalContent] = await Promise.all([
      rendererDocument.getPage(page + 1),
      rendererDocument.getOptionalContentConfig(),
    ]);
    // Annotations are left out, so the index holds lines of the page's own content.
    const list = await rendererPage.getOperatorList({ annotationMode: ANNOTATION_MODE.none });
    return buildIndexInBackground((builder) => walkOperatorList(list, builder, { optionalContent }));
  });
}

import type { PDFDocument } from "@quorvel/pdf/library/pdfLibrary";
import { listNeededCMaps } from "../../pages/content/font-metrics/cmaps";
import type { HiddenContentRemover } from "../../pages/hidden-information/sanitise/sanitise";
import { pageInfoAt } from "../../pages/sequence/pageGeometry";
import type { JpegCodec } from "../pictures/samples/decodedPicture";
import { cutToPage } from "../redaction/page-redaction/redactPages";
import { pageByIndex } from "../stream/pageContents";
import { removeHiddenContent } from "./hiddenContent";

/** Removes hidden content. Of photos and texts that reach over the edge of a cropped page, the part beyond it goes, too. */
export function hiddenContentRemover(codec: JpegCodec | null): HiddenContentRemover {
  /** Looked up once for all pages of a document: that takes a walk through the whole of it. */
  const areLettersKnown = new WeakMap<PDFDocument, boolean>();
  return async (document, index, options) => {
    const removed = removeHiddenContent(document, index, options);
    const { cropped } = pageInfoAt(pageByIndex(document, index), index);
    if (!options.outside || !cropped || removed.unread || removed.left) return removed;
    const isReadable = areLettersKnown.get(document) ?? listNeededCMaps(document).length === 0;
    areLettersKnown.set(document, isReadable);
    if (!isReadable) return { ...removed, unread: 1 };
    const { cut, unread } = await cutToPage(document, index, codec, options.collects);
    return { ...removed, outsideBox: removed.outsideBox + cut, ...(unread > 0 && { unread }) };
  };
}

import { rectContainsRect } from "@quorvel/core/geometry/rect";
import type { HiddenContentRemover } from "../../pages/hidden-information/sanitise/sanitise";
import { pageInfoOf } from "../../pages/sequence/pageGeometry";
import type { JpegCodec } from "../pictures/samples/decodedPicture";
import { cutToPage } from "../redaction/page-redaction/redactPages";
import { removeHiddenContent } from "./hiddenContent";

/** Removes hidden content. Of photos and texts that reach over the edge of a cropped page, the part beyond it goes, too. */
export function hiddenContentRemover(codec: JpegCodec | null): HiddenContentRemover {
  return async (document, index, options) => {
    const removed = removeHiddenContent(document, index, options);
    const { cropBox, mediaBox } = pageInfoOf(document)[index];
    const isCropped = !rectContainsRect(cropBox, mediaBox);
    if (!options.outside || !isCropped || removed.unread || removed.left) return removed;
    const { cut, unread } = await cutToPage(document, index, codec, options.collects);
    return { ...removed, outsideBox: removed.outsideBox + cut, ...(unread > 0 && { unread }) };
  };
}

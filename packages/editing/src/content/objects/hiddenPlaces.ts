/*
 * Walks a page's operations once and collects the indexes of those that draw nothing while the
 * given layers are hidden, because a marked part around them is hidden or because the XObject that
 * a Do names is. The indexes count through the whole parsed content, marks included, though the
 * marks themselves are not collected.
 */
import { dictEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { type PDFDocument, PDFName, type PDFObject } from "@quorvel/pdf/library/pdfLibrary";
import { resolveStream, resourceKey } from "../../pages/frame/resolvedValues";
import { LayerStates } from "../../pages/hidden-information/layerStates";
import { begunLayer, type ContentOp, isNameOperand } from "../stream/operations/contentOp";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { pageByIndex, pageContentBytes, pageResources } from "../stream/pageContents";

/** The places of those operations of a page that draw nothing while the layers with these ids are hidden. */
export function hiddenPlaces(document: PDFDocument, index: PageIndex, layers: ReadonlySet<string>): Set<number> {
  const states = new LayerStates(document, layers);
  const page = pageByIndex(document, index);
  const resources = pageResources(page);
  const marks = resources && dictEntry(resources, "Properties");
  const drawn = resources && dictEntry(resources, "XObject");
  const isHidden = (operation: ContentOp): boolean => {
    const layer = begunLayer(operation);
    if (layer !== null) return states.isHidden(marks?.get(resourceKey(layer)));
    const [name] = operation.args;
    const form =
      operation.op === "Do" && isNameOperand(name) ? resolveStream(document, drawn?.get(resourceKey(name.name))) : null;
    return states.isHidden(form?.dict.get(OC) as PDFObject | undefined);
  };
  const hidden = new Set<number>();
  /** For each marked part that is open, whether it is seen. */
  const open: boolean[] = [];
  let isSeen = true;
  parseContentStream(pageContentBytes(page)).forEach((operation, place) => {
    const { op } = operation;
    if (op === "BDC" || op === "BMC") {
      // Marks without a layer are pushed as well, since the EMC of each one pops an entry.
      open.push(isSeen);
      // A visible layer inside a hidden one stays unseen. With a hidden BDC at 0, a visible one at
      // 1, Tj at 2, EMC at 3, Tj at 4 and EMC at 5, the result is 2 and 4.
      isSeen &&= !isHidden(operation);
    } else if (op === "EMC") isSeen = open.pop() ?? true;
    else if (!isSeen || isHidden(operation)) hidden.add(place);
  });
  return hidden;
}

const OC = PDFName.of("OC");

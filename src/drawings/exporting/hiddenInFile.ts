import { isSignedFileBytes } from "@app/adapter/documents/saving/signedOriginals";
import { saveReport } from "@app/adapter/documents/saving/writers";
import { toldLayers } from "@app/adapter/markups/exchange/drawingElements";
import { idsOnHiddenLayers } from "@app/adapter/markups/exchange/layerStates";
import { leftOutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { isPdfContent } from "@app/model/pdfFiles";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { isMembershipVisible } from "@quorvel/annotations/pdf/optional-content/membership";
import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isUpdatedFile } from "@quorvel/pdf/objects/syntax/startxref";

/**
 * A file that needn't be open, for other people: without its hidden markups, and without what was deleted in it earlier. The
 * very bytes where there is nothing of that, and for a locked file. Fails with a sentence where signatures would break.
 */
export async function withoutHiddenMarkups(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  if (!isPdfContent(bytes) || PdfObjects.open(bytes).encrypted) return bytes;
  const read = await readPdfAnnotations(bytes).catch((error) => {
    console.warn(`The markups of ${name} can't be read, so nobody can tell which are hidden:`, error);
    return null;
  });
  if (!read) return bytes;
  const { xfdf, hiddenByLayer, optional } = read;
  const { annotations: markups, other } = xfdf ? readXfdf(xfdf) : { annotations: [], other: [] };
  const unseen = new Set([...hiddenByLayer, ...idsOnHiddenLayers(toldLayers(other) ?? [], markups)]);
  if (optional.size > 0) {
    const hidden = await hiddenPdfLayers(bytes);
    for (const [id, layers] of optional)
      if (!isMembershipVisible(layers, (layer) => !hidden.has(layer))) unseen.add(id);
  }
  const isAnyHidden = leftOutIds(markups, false, unseen).size > 0;
  if (!isAnyHidden && (isSignedFileBytes(bytes) || !isUpdatedFile(bytes))) return bytes;
  const unchanged = new Set(markups);
  const options = {
    heldIds: new Set(markups.map(({ id }) => id)),
    untouched: (markup: Annotation) => unchanged.has(markup),
    keepOwn: () => true,
    other,
    leavesBeside: true,
  };
  const file = { drawing: { disk: null, lock: null }, bytes, markups, unseen, options };
  const report = await saveReport(file, "leave-out");
  if (report.breaks.length > 0) {
    throw new Error(
      `${name} is signed: leaving its hidden markups out would break its signatures. Show or delete them first.`,
    );
  }
  return report.bytes;
}

/** The ids of the layers that are hidden when the file opens. */
async function hiddenPdfLayers(bytes: Uint8Array): Promise<ReadonlySet<string>> {
  return new Set([...new LayerStates(await loadPdf(bytes)).hidden].map(layerIdOf));
}

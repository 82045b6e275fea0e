import { isSignedFileBytes } from "@app/adapter/documents/saving/signedOriginals";
import { saveReport } from "@app/adapter/documents/saving/writers";
import { idsHiddenByElements } from "@app/adapter/markups/exchange/drawingElements";
import { leftOutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { isPdfContent } from "@app/model/pdfFiles";
import { countText, shortenName } from "@app/model/wording";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { hiddenByLayers } from "@quorvel/annotations/pdf/optional-content/membership";
import { layerIdOf } from "@quorvel/annotations/pdf/optional-content/readMembership";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { withoutFormerStates } from "@quorvel/annotations/pdf/writing/pdfWithMarkups";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { LayerStates } from "@quorvel/editing/pages/hidden-information/layerStates";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { isUpdatedFile } from "@quorvel/pdf/objects/syntax/startxref";
import { agreesToRemains, askAnyway } from "./signatureWarning";

/**
 * A file that needn't be open, for other people: without its hidden markups, and without what was deleted in it earlier. The
 * very bytes where there is nothing of that, and for a locked file. Where nobody can tell what is hidden, or take out what was
 * deleted, the person decides. Fails with a sentence where they would rather not share it, and where signatures would break.
 */
export async function withoutHiddenMarkups(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  if (!isPdfContent(bytes) || PdfObjects.open(bytes).encrypted) return bytes;
  const read = await readMarkups(bytes).catch((error) => {
    console.warn(`The markups of ${name} can't be read:`, error);
    return null;
  });
  if (!read) {
    const warning = `The markups of ${name} can't be read. If any are hidden, others may be able to see them.`;
    if (await askAnyway("Share", warning)) return bytes;
    throw new Error(`${name} ${REFUSALS.Share}.`);
  }
  const { markups, other, unseen } = read;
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
  if (report.holdsDeleted) await askAboutRemains(name, "Share");
  return report.bytes;
}

const REFUSALS = { Share: "was not shared", Save: "was not saved", Add: "was not added" } as const;

/** Fails with a sentence where the person would rather keep a file in which others can find what was deleted. */
export async function askAboutRemains(name: string, action: keyof typeof REFUSALS): Promise<void> {
  if (!(await agreesToRemains(name, action))) throw new Error(`${name} ${REFUSALS[action]}.`);
}

/** With the ids of those that layers keep off the sheets. */
async function readMarkups(bytes: Uint8Array) {
  const { xfdf, hiddenByLayer, optional } = await readPdfAnnotations(bytes);
  const { annotations: markups, other } = xfdf ? readXfdf(xfdf) : { annotations: [], other: [] };
  const unseen = new Set([...hiddenByLayer, ...idsHiddenByElements(other, markups)]);
  if (optional.size > 0) {
    const hidden = await hiddenPdfLayers(bytes);
    for (const id of hiddenByLayers(optional, (layer) => !hidden.has(layer))) unseen.add(id);
  }
  return { markups, other, unseen };
}

/**
 * A sentence about a file that goes into another as it is, where others can read what is hidden in it; null where nothing is,
 * and where nobody can tell.
 */
export async function hiddenInsideText(name: string, bytes: Uint8Array): Promise<string | null> {
  const count = await countHidden(bytes).catch(() => 0);
  return count > 0 ? `${shortenName(name)} has ${countText(count, "hidden markup")} that others can show again.` : null;
}

async function countHidden(bytes: Uint8Array): Promise<number> {
  if (!isPdfContent(bytes) || PdfObjects.open(bytes).encrypted) return 0;
  const { markups, unseen } = await readMarkups(bytes);
  return leftOutIds(markups, false, unseen).size;
}

/**
 * Without what was deleted in the file earlier. The very bytes of a signed or locked one, of what is no PDF, and where the
 * person agrees to a damaged one. Fails with a sentence where they don't.
 */
export async function withoutDeleted(bytes: Uint8Array, name: string): Promise<Uint8Array> {
  const isPlain = isPdfContent(bytes) && isUpdatedFile(bytes) && !isSignedFileBytes(bytes);
  if (!isPlain || PdfObjects.open(bytes).encrypted) return bytes;
  const cleared = await withoutFormerStates(bytes);
  if (!cleared) await askAboutRemains(name, "Add");
  return cleared ?? bytes;
}

/** The ids of the layers that are hidden when the file opens. */
async function hiddenPdfLayers(bytes: Uint8Array): Promise<ReadonlySet<string>> {
  return new Set([...new LayerStates(await loadPdf(bytes)).hidden].map(layerIdOf));
}

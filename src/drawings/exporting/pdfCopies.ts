import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { frontDrawing } from "@app/state/drawing/front";
import { engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import type { DrawingEngine } from "@app/state/engine-access/markupAdapter";
import type { PlainReport } from "@app/state/engine-access/operations/saving";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { type DownloadData, drawingBaseName, keepFile, PDF_TYPE } from "./downloads";
import {
  allMarkupsHidden,
  countHiddenMarkups,
  hiddenLeftOutText,
  hiddenStaysSigned,
  hideModeOfView,
  recordsForExport,
  signedCopyWarning,
} from "./hiddenMarkups";
import { agreesToBreak, agreesToRemains, askAnyway, signedLayersWarning } from "./signatureWarning";

/** The drawing with its markups as annotations that other programs can edit, but for the hidden ones. */
export async function downloadWithMarkups(): Promise<void> {
  if (sessionRefuses("saveCopy")) return;
  const name = drawingBaseName();
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork("reading"); // the file's own markups can be hidden, too
  const left = countHiddenMarkups();
  const staysSigned = left > 0 && hiddenStaysSigned();
  if (staysSigned && !(await askAnyway("Download", signedCopyWarning(left)))) return;
  if (frontDrawing() !== drawing) {
    showToast("Another drawing was opened, so nothing was downloaded.", "error");
    return;
  }
  const hasMarkups = staysSigned || recordsForExport().records.length > 0;
  try {
    const copy = await copyForDownload(engineFor(drawing), name);
    if (!copy || !(await keepFile(copy.data, `${name} (marked up).pdf`, PDF_TYPE, drawing, left > 0))) return;
    const what = hasMarkups
      ? "PDF downloaded with markups as editable annotations."
      : "PDF downloaded without markups.";
    const note = notInCopyText(staysSigned ? 0 : left, copy.hiddenLayers);
    showToast(note ? `${what} ${note}` : what);
  } catch (error) {
    reportEngineFailure("Downloading the PDF", error);
  }
}

/** Null when the person would rather have no such copy. */
async function copyForDownload(
  engine: DrawingEngine,
  name: string,
): Promise<{ readonly data: DownloadData; readonly hiddenLayers: number } | null> {
  const hideMarkups = hideModeOfView();
  const layers = layersOfPdf();
  const hiddenLayers = hiddenIdsOf(layers).size;
  const isLocked = engine.protection() !== null;
  if (hiddenLayers === 0 && !engine.showsHiddenLayers()) {
    const { parts, breaks, holdsDeleted = false } = await engine.savePdfParts({ hideMarkups });
    if (holdsDeleted && !(await agreesToRemains(name, "Download"))) return null;
    return (await agreesToBreak(breaks, "Download")) ? { data: parts, hiddenLayers } : null;
  }
  const { bytes, breaks, holdsDeleted } = await engine.savePdfReport({ hideMarkups });
  if (holdsDeleted && !(await agreesToRemains(name, "Download"))) return null;
  // Hiding the layers in the file, too, would break the signatures further: they are visible then.
  if (breaks.length > 0)
    return (await agreesToBreak(breaks, "Download", hiddenLayers)) ? { data: bytes, hiddenLayers: 0 } : null;
  const plain = isLocked ? await engine.savePlainPdf({ hideMarkups }) : bytes; // nobody sets the layers of a locked file
  const shown = await withShownLayers(plain, layers);
  if (shown === plain) return { data: bytes, hiddenLayers }; // the file hides them by itself
  const { isSignedFile } = await import("@quorvel/editing/pages/frame/loadAndSavePdf");
  if (await isSignedFile(plain)) {
    const mayGo = hiddenLayers === 0 || (await askAnyway("Download", signedLayersWarning(hiddenLayers)));
    return mayGo ? { data: bytes, hiddenLayers: 0 } : null;
  }
  return { data: isLocked ? await engine.lockBytes(shown) : shown, hiddenLayers };
}

/** What a PDF made of the drawing lacks, and which of its layers come along unseen; empty where it is all there to see. */
export function notInCopyText(hiddenMarkups: number, hiddenLayers = hiddenPdfLayers().size): string {
  const layers = hiddenLayers === 1 ? "1 hidden layer is" : `${hiddenLayers} hidden layers are`;
  return [
    hiddenMarkups > 0 && hiddenLeftOutText(hiddenMarkups),
    hiddenLayers > 0 && `${layers} in the file and can be shown again.`,
  ]
    .filter(Boolean)
    .join(" ");
}

/** As `notInCopyText`, for parts of the drawing in front: files that are attached to no page go along with each. */
export function partNoteText(hiddenMarkups: number): string {
  const { length } = viewerStore.get().media.files;
  const went = length === 1 ? "The attached file" : `The ${length} attached files`;
  return [notInCopyText(hiddenMarkups), length > 0 && `${went} went along.`].filter(Boolean).join(" ");
}

export interface PdfCopy extends PlainReport {
  /** How many hidden markups are not in it. */
  readonly left: number;
}

/**
 * The drawing as it is seen, never encrypted: without its hidden markups, and with the layers that are shown now. For
 * pictures it also has a look for markups whose program left that to others. Fails once another is in front.
 */
export async function copyOfOpenPdf({
  keepsLayers = false,
  markups = true,
  forPrint = false,
  forPictures = false,
  drawing = frontDrawing(),
} = {}): Promise<PdfCopy> {
  const engine = engineFor(drawing);
  await engine.settleBackgroundWork("reading"); // the file's own markups can be hidden, too
  const layers = keepsLayers ? [] : layersOfPdf();
  const left = markups ? engine.hiddenMarkupCount(allMarkupsHidden()) : 0;
  const hideMarkups = markups ? hideModeOfView() : "leave-out-all";
  const copy = await engine.savePlainReport({ hideMarkups, forPrint, hidesUnseen: forPictures });
  return { ...copy, bytes: await withShownLayers(copy.bytes, layers), left };
}

/** A file of the drawing in front that opens with the layers that are shown now. */
export async function withShownLayers(bytes: Uint8Array, layers = layersOfPdf()): Promise<Uint8Array> {
  if (layers.length === 0) return bytes;
  const { applyLayerVisibility } = await import("@quorvel/editing/pages/layers/layerConfigs");
  return (await applyLayerVisibility(bytes, hiddenIdsOf(layers))).bytes;
}

/**
 * As `withShownLayers`, for reading its texts. What was filled in and typed onto the sheets is part of the pages, and
 * nothing is left of hidden layers: texts are read whether they show or not.
 */
export async function shownContentOfOpenPdf(): Promise<PdfCopy> {
  const hidden = hiddenPdfLayers();
  const copy = await copyOfOpenPdf({ keepsLayers: hidden.size > 0, forPictures: true });
  const { flattenPdf } = await import("@quorvel/editing/pages/output/flatten/flatten");
  const { bytes } = await flattenPdf(copy.bytes, { markups: "texts", allowSigned: true });
  return { ...copy, bytes: await withoutLayers(bytes, hidden) };
}

/** The file without what lies on these layers; the rest of its layers' content becomes part of the pages. */
export async function withoutLayers(bytes: Uint8Array, hidden: ReadonlySet<string>): Promise<Uint8Array> {
  if (hidden.size === 0) return bytes;
  const { flattenLayers } = await import("@quorvel/editing/pages/layers/layerEdits");
  return (await flattenLayers(bytes, hidden)).bytes;
}

const layersOfPdf = () => appStore.get().pdfLayers.filter(({ group }) => !group);

/** The ids of the drawing's own layers that aren't shown. */
export const hiddenPdfLayers = () => hiddenIdsOf(layersOfPdf());

function hiddenIdsOf(layers: ReturnType<typeof layersOfPdf>): ReadonlySet<string> {
  return new Set(layers.filter(({ visible }) => !visible).map(({ id }) => id));
}

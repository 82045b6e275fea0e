import { appStore, showToast } from "@app/state/app-store";
import { currentAdapter, type MarkupAdapter, reportEngineFailure, sessionRefuses } from "@app/state/engine-access";
import { type DownloadData, downloadBlob, drawingBaseName, PDF_TYPE } from "./downloads";
import {
  allMarkupsHidden,
  countHiddenMarkups,
  hiddenLeftOutText,
  hiddenStaysSigned,
  hideModeOfView,
  signedCopyWarning,
} from "./hiddenMarkups";
import { signatureBreakWarning } from "./signatureWarning";

/** The drawing with its markups as annotations that other programs can edit, but for the hidden ones. */
export async function downloadWithMarkups(): Promise<void> {
  if (sessionRefuses("saveCopy")) return;
  const name = drawingBaseName();
  const left = countHiddenMarkups();
  const staysSigned = left > 0 && hiddenStaysSigned();
  if (staysSigned && !confirm(signedCopyWarning(left))) return;
  try {
    const data = await copyForDownload();
    if (!data || !downloadBlob(data, `${name} (marked up).pdf`, PDF_TYPE)) return;
    const note = left > 0 && !staysSigned ? ` ${hiddenLeftOutText(left)}` : "";
    showToast(`PDF downloaded with markups as editable annotations.${note}`);
  } catch (error) {
    reportEngineFailure("Downloading the PDF", error);
  }
}

/** Null when the person would rather keep the signatures as they are. */
async function copyForDownload(): Promise<DownloadData | null> {
  const adapter = currentAdapter();
  const hideMarkups = hideModeOfView();
  const hiddenLayers = appStore.get().pdfLayers.filter(({ group, visible }) => !group && !visible);
  if (hiddenLayers.length === 0) {
    const { parts, breaks } = await adapter.savePdfParts({ hideMarkups });
    return breaks.length === 0 || confirm(signatureBreakWarning(breaks)) ? parts : null;
  }
  const { bytes, breaks } = await adapter.savePdfReport({ hideMarkups });
  // Hiding the layers in the file, too, would break the signatures further: they are visible then.
  if (breaks.length > 0) return confirm(signatureBreakWarning(breaks, hiddenLayers.length)) ? bytes : null;
  const { applyLayerVisibility } = await import("@quorvel/editing/pages/layers/layerConfigs");
  return (await applyLayerVisibility(bytes, new Set(hiddenLayers.map(({ id }) => id)))).bytes;
}

export interface PdfCopy {
  readonly bytes: Uint8Array;
  /** How many hidden markups are not in it. */
  readonly left: number;
}

/** The drawing without its hidden markups, never encrypted. */
export async function copyOfOpenPdf(adapter: MarkupAdapter = currentAdapter()): Promise<PdfCopy> {
  const left = adapter.hiddenMarkupCount(allMarkupsHidden());
  return { bytes: await adapter.savePlainPdf({ hideMarkups: hideModeOfView() }), left };
}

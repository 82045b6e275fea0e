/** What commands over several files take in place of the files of open drawings. */
import { layersHiddenInstead } from "@app/adapter/markups/switchedLayers";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { awaitsDrafts } from "@app/state/engine-access/hooks/adapterHooks";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { findTabOf } from "../tabs/pickedFile";
import { whileInFront } from "../tabs/showing";
import { PDF_TYPE } from "./downloads";
import { signatureBreakWarning } from "./signatureWarning";

/**
 * A picked file as its drawing stands in its tab, where that has what the file lacks; else the very file. Not to be awaited
 * inside a turn. Fails with a sentence.
 */
export async function presentFile(file: File): Promise<File> {
  const drawing = await drawingAheadOf(file);
  if (!drawing || !sessionAllows("saveCopy", drawing)) return file;
  const picture = await pictureOf(drawing);
  const { parts, breaks } = await currentAdapter().savePdfParts({ picture });
  if (breaks.length > 0) showToast(signatureBreakWarning(breaks), "error");
  return new File(parts as BlobPart[], file.name, { type: PDF_TYPE });
}

/** As `presentFile`, for pages that join others: layers that the person hides in the tab don't come to light there. */
export async function presentPages(file: File): Promise<File> {
  const present = await presentFile(file);
  const drawing = (await findTabOf(file))?.drawing;
  const hidden = drawing && !drawing.lock ? layersHiddenInstead(drawing) : null;
  if (!hidden) return present;
  const { applyLayerVisibility } = await import("@quorvel/editing/pages/layers/layerConfigs");
  const { bytes } = await applyLayerVisibility(new Uint8Array(await present.arrayBuffer()), hidden);
  return new File([bytes as BlobPart], file.name, { type: PDF_TYPE });
}

/** For commands that work inside a turn, to be awaited before. Null when a file can't be read, which is shown. */
export async function presentFiles(label: string, files: readonly File[]): Promise<readonly File[] | null> {
  try {
    const present: File[] = [];
    for (const file of files) present.push(await presentFile(file));
    return present;
  } catch (error) {
    reportEngineFailure(label, error);
    return null;
  }
}

export async function presentBytes(file: File): Promise<Uint8Array> {
  return new Uint8Array(await (await presentFile(file)).arrayBuffer());
}

/** An open drawing with all that was done to it, never encrypted. Not to be awaited inside a turn. */
export async function presentContent(drawing: Drawing): Promise<Uint8Array | BlobLike> {
  const held = drawing.bytes ?? drawing.file;
  if (held && drawing.changes === 0 && !awaitsDrafts(drawing)) return held;
  const picture = await pictureOf(drawing);
  return (await currentAdapter().savedSource({ picture })) ?? currentAdapter().savePlainPdf({ picture, asSaved: true });
}

/** The open drawing of a picked file, if it has work that the file lacks. */
export async function drawingAheadOf(file: File): Promise<Drawing | null> {
  const drawing = (await findTabOf(file))?.drawing;
  if (!drawing) return null;
  const isAhead = drawing.token ? isUnsaved(drawing) : drawing.changes > 0; // without the shell no save reaches the file
  return isAhead || awaitsDrafts(drawing) ? drawing : null;
}

async function pictureOf(drawing: Drawing): Promise<SavePicture> {
  const take = () => engineFor(drawing).takeSavePicture();
  const picture = await inTurn((turn) => whileInFront(drawing, turn, take));
  if (!picture) throw new Error(`${drawing.name} was closed meanwhile.`);
  return picture;
}

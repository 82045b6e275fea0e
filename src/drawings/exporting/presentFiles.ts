/** What commands over several files take in place of the files of open drawings. */
import { layersHiddenInstead } from "@app/adapter/markups/switchedLayers";
import type { HideMode } from "@app/model/measuring/rules/leftOutMarkups";
import { readFileBytes } from "@app/state/app-store/fileReading";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurnOf } from "@app/state/drawing/turns";
import { currentAdapter, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { awaitsDrafts } from "@app/state/engine-access/hooks/adapterHooks";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { findTabOf } from "../tabs/pickedFile";
import { whileInFront } from "../tabs/showing";
import { PDF_TYPE } from "./downloads";
import { hideModeOfView } from "./hiddenMarkups";
import { signatureBreakWarning } from "./signatureWarning";

/**
 * A picked file as its drawing stands in its tab, where that has what the file lacks; else the very file. Not to be awaited
 * inside a turn. Fails with a sentence.
 */
export async function presentFile(file: File): Promise<File> {
  const drawing = await drawingAheadOf(file);
  if (!drawing || !sessionAllows("saveCopy", drawing)) return file;
  return savedAs(file.name, drawing);
}

/** What was deleted isn't to be found in it, unless the person agrees to that for others. */
async function savedAs(name: string, drawing: Drawing, leavesOutHidden = false): Promise<File> {
  const { picture, hideMode } = await pictureOf(drawing);
  const hideMarkups = leavesOutHidden ? hideMode : "all";
  const { parts, breaks, holdsDeleted } = await currentAdapter().savePdfParts({ picture, hideMarkups });
  if (holdsDeleted && leavesOutHidden) await (await import("./hiddenInFile")).askAboutRemains(name, "Share");
  if (breaks.length > 0) showToast(signatureBreakWarning(breaks), "error");
  return new File(parts as BlobPart[], name, { type: PDF_TYPE });
}

/**
 * The content of a picked file, for pages that join others and for other people: layers that the person hides in its tab don't
 * come to light there. The very bytes where there is none, and for a file that is still locked. `keepsSigned` spares signatures.
 */
export async function withLayersOfTab(file: File, bytes: Uint8Array, keepsSigned = false): Promise<Uint8Array> {
  const drawing = (await findTabOf(file))?.drawing;
  const hidden = drawing && layersHiddenInstead(drawing);
  if (!hidden || PdfObjects.open(bytes).encrypted) return bytes;
  const { isSignedFile } = await import("@quorvel/editing/pages/frame/loadAndSavePdf");
  if (keepsSigned && (await isSignedFile(bytes))) return bytes;
  const { applyLayerVisibility } = await import("@quorvel/editing/pages/layers/layerConfigs");
  return (await applyLayerVisibility(bytes, hidden)).bytes;
}

/** For commands that work inside a turn, to be awaited before. Null when a file can't be read, which is shown. */
export async function presentFiles(
  label: string,
  files: readonly File[],
  read = presentFile,
): Promise<readonly File[] | null> {
  try {
    const present: File[] = [];
    for (const file of files) present.push(await read(file));
    return present;
  } catch (error) {
    reportEngineFailure(label, error);
    return null;
  }
}

export async function presentBytes(file: File): Promise<Uint8Array> {
  return new Uint8Array(await (await presentFile(file)).arrayBuffer());
}

/**
 * As `presentFile`, for other people: layers that the person hides in its tab are hidden for them, and what was deleted is
 * gone, also where a save has only added to the file. Signatures stay valid.
 */
export async function fileForOthers(file: File): Promise<File> {
  const present = await presentFile(file);
  if (!(await findTabOf(file))) return present;
  const { withoutDeleted } = await import("./hiddenInFile");
  const kept = await withoutDeleted(new Uint8Array(await present.arrayBuffer()), file.name);
  const bytes = await withLayersOfTab(file, kept, true);
  const { name, type, lastModified } = present;
  return new File([bytes as BlobPart], name, { type, lastModified });
}

export async function bytesForOthers(file: File): Promise<Uint8Array> {
  return new Uint8Array(await (await fileForOthers(file)).arrayBuffer());
}

/**
 * As `bytesForOthers`, but without hidden markups: for people who get the drawing from this person, and not for places where
 * it stays this person's own, as in their library. Fails with a sentence.
 */
export async function bytesWithoutHidden(file: File): Promise<Uint8Array> {
  const { name } = file;
  const fail = (cause: unknown): never => {
    throw new Error(`${name} could not be read.`, { cause });
  };
  const drawing = (await findTabOf(file).catch(fail))?.drawing;
  if (!drawing || !sessionAllows("saveCopy", drawing)) {
    const { withoutHiddenMarkups } = await import("./hiddenInFile");
    return withoutHiddenMarkups(await readFileBytes(file).catch(fail), name);
  }
  const shown = await savedAs(name, drawing, true);
  return withLayersOfTab(file, new Uint8Array(await shown.arrayBuffer()), true);
}

/** An open drawing with all that was done to it, never encrypted. Not to be awaited inside a turn. */
export async function presentContent(drawing: Drawing): Promise<Uint8Array | BlobLike> {
  const held = drawing.bytes ?? drawing.file;
  if (held && drawing.changes === 0 && !awaitsDrafts(drawing)) return held;
  const { picture } = await pictureOf(drawing);
  return (await currentAdapter().savedSource({ picture })) ?? currentAdapter().savePlainPdf({ picture, asSaved: true });
}

/** The open drawing of a picked file, if it has work that the file lacks. */
export async function drawingAheadOf(file: File): Promise<Drawing | null> {
  const drawing = (await findTabOf(file))?.drawing;
  if (!drawing) return null;
  const isAhead = drawing.token ? isUnsaved(drawing) : drawing.changes > 0; // without the shell no save reaches the file
  return isAhead || awaitsDrafts(drawing) ? drawing : null;
}

/** With what its own view hides: the person may have another drawing before them. */
async function pictureOf(drawing: Drawing): Promise<{ readonly picture: SavePicture; readonly hideMode: HideMode }> {
  const take = async () => ({ picture: await engineFor(drawing).takeSavePicture(), hideMode: hideModeOfView() });
  const taken = await inTurnOf(drawing, (turn) => whileInFront(drawing, turn, take));
  if (!taken) throw new Error(`${drawing.name} was closed meanwhile.`);
  return taken;
}

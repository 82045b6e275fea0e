/*
 * Joins the size functions of the editing package to the app: optimise, shrink pictures, audit and
 * estimate. The two that change the drawing go through changeDrawing, giving it the new bytes with
 * the report as the result; the two that read take their bytes from settledBytes. Callers get null
 * in place of a report when there is none.
 */
import { recordStep } from "@app/commands/document-tools/action-lists/recorder";
import { changeDrawing, settledBytes } from "@app/commands/pages/command-frame/changeDrawing";
import { showToast } from "@app/state/app-store/toasts";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { auditSpace, type SpaceAudit } from "@quorvel/editing/pages/size/audit-and-reduce/auditSpace";
import { type OptimiseReport, optimisePdf } from "@quorvel/editing/pages/size/optimise";
import {
  estimateShrink,
  type ShrinkEstimate,
  type ShrinkReport,
  shrinkImagesOnly,
} from "@quorvel/editing/pages/size/shrinkPictures";

export interface PictureSettings {
  readonly targetDpi: number;
  readonly jpegQuality: number;
}

export interface OptimiseChoices {
  readonly images?: PictureSettings;
  readonly subsetFonts?: boolean;
}

/** Each gives null when it was refused or failed, which the person is told. */

export async function optimiseCommand(allowSigned: boolean, choices: OptimiseChoices): Promise<OptimiseReport | null> {
  const done = await changeDrawing(
    "Optimise",
    async (before) => {
      const { bytes, report } = await optimisePdf(before, { ...choices, allowSigned });
      return { bytes, result: report };
    },
    { startsAfresh: allowSigned },
  );
  const { images, subsetFonts = false } = choices;
  // Recorded after success, so a refused or failed run leaves no step. The picture settings are
  // flattened: images { targetDpi: 150, jpegQuality: 80 } becomes images: true, targetDpi: 150,
  // jpegQuality: 80. Without images, the spread of undefined adds nothing.
  if (done) recordStep("optimise", { images: images !== undefined, ...images, subsetFonts, allowSigned });
  return done;
}

export function shrinkImagesCommand(allowSigned: boolean, settings: PictureSettings): Promise<ShrinkReport | null> {
  return changeDrawing(
    "Shrink images",
    async (before) => {
      const { bytes, report } = await shrinkImagesOnly(before, { ...settings, allowSigned });
      return { bytes, result: report };
    },
    { startsAfresh: allowSigned },
  );
}

export async function auditSpaceCommand(): Promise<SpaceAudit | null> {
  if (sessionRefuses("saveCopy")) return null;
  try {
    // The await inside the try matters: a bare return of the promise would let a rejection pass
    // the catch.
    return await auditSpace(await settledBytes());
  } catch (error) {
    // The || also covers an empty message, which ?? would show as a blank toast.
    showToast((error as Error | null)?.message || "The space audit could not be made.", "error");
    return null;
  }
}

/** Null where it can't be told. */
export async function estimateShrinkOf(settings: PictureSettings): Promise<ShrinkEstimate | null> {
  try {
    return await estimateShrink(await settledBytes(), settings);
  } catch {
    // Unlike the audit, a failed estimate shows no toast.
    return null;
  }
}

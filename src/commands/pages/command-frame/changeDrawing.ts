import { withShownLayers } from "@app/drawings/exporting/pdfCopies";
import { appStore } from "@app/state/app-store/appStore";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { isSignedFile } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { contentsWithoutLayers } from "../drawingLayers";
import { bytesForEdit, wholeDrawingBytes } from "./drawingBytes";
import { type OpOptions, op } from "./op";
import { reopenWith } from "./reopening";

/** What a tool made of a drawing's file: the very bytes that it was given, when there was nothing to change. */
export interface ToolOutcome<Result> {
  readonly bytes: Uint8Array;
  readonly result: Result;
  /** The markups that are left, as XFDF, for a tool that takes some away. */
  readonly xfdf?: string;
}

export interface ChangeOptions<Result> extends Pick<OpOptions, "of" | "within"> {
  /** Gives the file that the tool works on, in place of the drawing's own bytes. */
  readonly read?: () => Promise<Uint8Array>;
  /** The next save writes the file anew: added to a signed one, the change would leave all that was there before. */
  readonly startsAfresh?: boolean;
  /** The tool makes the layers that are shown a part of the pages, and drops the others. */
  readonly flattensLayers?: boolean;
  /** Looks at what a save writes of the changed drawing, and may correct its file and the result. */
  readonly review?: (outcome: ToolOutcome<Result>) => Promise<ToolOutcome<Result>>;
}

/**
 * Runs a tool on the file of the drawing in front and shows what it made, as a step that can be undone. Null when it was
 * refused or failed, which the person is told: then the drawing is as it was.
 */
export async function changeDrawing<Result>(
  label: string,
  work: (bytes: Uint8Array) => Promise<ToolOutcome<Result>>,
  { read = bytesForEdit, startsAfresh = false, flattensLayers = false, review, of, within }: ChangeOptions<Result> = {},
): Promise<Result | null> {
  if (sessionRefuses("saveCopy")) return null;
  const results: Result[] = [];
  const isDone = await op(
    label,
    async () => {
      const losesLayers = flattensLayers && appStore.get().pdfLayers.length > 0;
      const before = losesLayers ? await withShownLayers(await read()) : await read();
      const outcome = await work(before);
      const { bytes, result, xfdf } = outcome;
      if (bytes === before) {
        results.push(result);
        return;
      }
      await reopenWith(label, bytes, null, losesLayers ? contentsWithoutLayers(xfdf) : xfdf);
      const drawing = frontDrawing();
      if (drawing && startsAfresh) drawing.disk = null;
      const reviewed = (await review?.(outcome)) ?? outcome;
      if (reviewed.bytes !== bytes) engineFor(drawing).setDocumentBytes(reviewed.bytes);
      results.push(reviewed.result);
    },
    { of, within },
  );
  return isDone ? results[0] : null;
}

/** The file of the drawing in front, once everything that is being done to it has ended. */
export async function settledBytes(): Promise<Uint8Array> {
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork();
  if (drawing) assertInFront(drawing);
  return wholeDrawingBytes();
}

/** False without a drawing, and where nobody can tell: the tools themselves refuse signed files. */
export async function openDocumentIsSigned(): Promise<boolean> {
  try {
    return await isSignedFile(await settledBytes());
  } catch {
    return false;
  }
}

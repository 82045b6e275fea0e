import { bytesForEdit, op, reopenWith, sess, wholeDrawingBytes } from "@app/commands/pages/command-frame";
import { frontDrawing } from "@app/state/drawing";
import { sessionRefuses } from "@app/state/engine-access";
import { isSignedFile } from "@quorvel/editing/pages/frame";

/** What a tool made of a drawing's file: the very bytes that it was given, when there was nothing to change. */
export interface ToolOutcome<Result> {
  readonly bytes: Uint8Array;
  readonly result: Result;
  /** The markups that are left, as XFDF, for a tool that takes some away. */
  readonly xfdf?: string;
}

export interface ChangeOptions {
  /** Gives the file that the tool works on, in place of the drawing's own bytes. */
  readonly read?: () => Promise<Uint8Array>;
  /** The next save writes the file anew: added to a signed one, the change would leave all that was there before. */
  readonly startsAfresh?: boolean;
}

/**
 * Runs a tool on the file of the drawing in front and shows what it made, as a step that can be undone. Null when it was
 * refused or failed, which the person is told: then the drawing is as it was.
 */
export async function changeDrawing<Result>(
  label: string,
  work: (bytes: Uint8Array) => Promise<ToolOutcome<Result>>,
  { read = bytesForEdit, startsAfresh = false }: ChangeOptions = {},
): Promise<Result | null> {
  if (sessionRefuses("saveCopy")) return null;
  const results: Result[] = [];
  const isDone = await op(label, async () => {
    const before = await read();
    const { bytes, result, xfdf } = await work(before);
    if (bytes !== before) {
      await reopenWith(label, bytes, null, xfdf);
      const drawing = frontDrawing();
      if (drawing && startsAfresh) drawing.disk = null;
    }
    results.push(result);
  });
  return isDone ? results[0] : null;
}

/** The file of the drawing in front, once everything that is being done to it has ended. */
export async function settledBytes(): Promise<Uint8Array> {
  await sess().settleBackgroundWork();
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

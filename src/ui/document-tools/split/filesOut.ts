/*
 * Writes through the desktop bridge into a folder when that bridge exists, and otherwise packs the
 * files into one zip for keepCopy. Either way the caller gets a `where` phrase to put into its
 * sentence, or a refusal with the reason.
 */
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { type Refusal, refuse } from "@app/model/refusal";
import type { Drawing } from "@app/state/drawing/drawing";
import { storedZip, type ZippedFile } from "@quorvel/core/zip/storedZip";

/** Saves several files that were made of a drawing: into a folder that the person chooses, or in one zip. */
export async function writeFilesOut(
  drawing: Drawing,
  files: readonly ZippedFile[],
  name: string,
): Promise<{ readonly ok: true; readonly where: string } | Refusal> {
  // Optional access keeps this from throwing where there is no window at all.
  const desktop = globalThis.window?.quorvelDesktop;
  if (!desktop) {
    const isKept = await keepCopy(drawing, storedZip(files), `${name}.zip`, "zip");
    return isKept ? { ok: true, where: "one zip" } : refuse("The files were not saved.");
  }
  const saved = await desktop.folderOut.write([...files], name);
  if (!saved) return refuse("No folder was chosen, so nothing was saved.");
  // A partial write counts as a refusal: with 4 of 5 files written, the text is "1 of 5 files
  // could not be written."
  const missing = files.length - saved.written.length;
  if (missing > 0) return refuse(`${missing} of ${files.length} files could not be written.`);
  return { ok: true, where: "the folder you chose" };
}

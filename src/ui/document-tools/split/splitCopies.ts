/*
 * Turns the drawing in front into parts and keeps them as one zip. After the checks for an open
 * drawing, the session's permission and signatures, a copy of the PDF goes to splitPdf, with
 * finishedPart as the last step for a part. The parts are then named, zipped and handed to
 * keepCopy. Errors thrown once copying has begun come back as a refusal, so the caller has a
 * single result to read.
 */
import { withoutMadeLayers } from "@app/adapter/markups/exchange/drawingElements";
import { batesPartNames } from "@app/commands/document-tools/batch-runner/outputNames";
import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { movedBeside } from "@app/drawings/drafts/pageWays";
import { drawingBaseName } from "@app/drawings/exporting/downloads";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { copyOfOpenPdf, partNoteText } from "@app/drawings/exporting/pdfCopies";
import { type Refusal, refuse } from "@app/model/refusal";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { DrawingLeftError, frontDrawing } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import { storedZip } from "@quorvel/core/zip/storedZip";
import { type SplitPart, type SplitRequest, splitPdf } from "@quorvel/editing/pages/files/splitFiles";
import type { BatesNumbering } from "@quorvel/editing/pages/output/stamps/stampSpec";

export interface SavedParts {
  readonly ok: true;
  readonly parts: number;
  /** Parts of one page that is larger than a part should be. */
  readonly oversize: number;
}

interface SplitCopyOptions {
  readonly allowSigned?: boolean;
  /** Names the files after the numbers of their pages. */
  readonly bates?: BatesNumbering | null;
  /** The pages' labels, which typed ranges may name. */
  readonly labels?: readonly string[];
  /**
   * Handed on to splitPdf, which is the step that can be stopped.
   */
  readonly signal?: AbortSignal;
}

/** Saves the drawing in front as several files in one zip. The drawing stays as it is. */
export async function saveSplitCopy(
  rule: SplitRequest,
  { allowSigned = false, bates = null, labels = [], signal }: SplitCopyOptions = {},
): Promise<SavedParts | Refusal> {
  const drawing = frontDrawing();
  if (!drawing) return refuse("Open a drawing first.");
  if (!sessionAllows("saveCopy", drawing)) return refuse("A copy cannot be saved in this session.");
  // The signature lookup is skipped when the caller has already allowed signed drawings.
  if (!allowSigned && (await openDocumentIsSigned())) return refuse("This drawing is signed.");
  try {
    const { bytes, left } = await copyOfOpenPdf({ drawing });
    const base = drawingBaseName(drawing.name);
    const parts = await splitPdf(bytes, rule, base, {
      labels,
      signal,
      // Uses the drawing picked at the start, so the parts keep its protection even if another
      // drawing comes to the front meanwhile.
      finish: (part) => finishedPart(part, drawing),
    });
    // Names and parts are paired by index below, so both lists must have the same length and
    // order.
    const names = bates ? batesPartNames(bates, parts) : parts.map(({ name }) => name);
    const files = parts.map(({ bytes: part }, index) => ({ name: names[index], bytes: part }));
    if (!(await keepCopy(drawing, storedZip(files), `${base} (split).zip`, "zip"))) {
      return refuse("The parts were not saved.");
    }
    showToast(`Split copy saved. ${partNoteText(left)}`.trim());
    return { ok: true, parts: parts.length, oversize: parts.filter(({ oversize }) => oversize).length };
  } catch (error) {
    // Covers a thrown null and an error with an empty message, which both get the general
    // sentence.
    const message = (error as Error | null)?.message || "The drawing could not be split.";
    return refuse(error instanceof DrawingLeftError ? `Split was stopped: ${message}.` : message);
  }
}

/** A part with the scales of its own pages, protected as its drawing is. */
export async function finishedPart(
  { bytes, pages }: Pick<SplitPart, "pages" | "bytes">,
  drawing: Drawing,
): Promise<Uint8Array> {
  // Loaded on demand, when a part is first finished.
  const { withBeside } = await import("@quorvel/annotations/pdf/writing/travellingPages");
  // `pages` holds the part's page indices in the whole drawing, and indexOf turns them into places
  // within the part. For pages [4, 7], page 7 becomes 1, and page 5, which is not in the part,
  // gives -1.
  const whole = await withBeside(bytes, (elements) =>
    movedBeside(withoutMadeLayers(elements), (page) => pages.indexOf(page)),
  );
  // Locking comes last, because the scales have to be written into the part before it is
  // protected.
  return engineFor(drawing).lockBytes(whole);
}

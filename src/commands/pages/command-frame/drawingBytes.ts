import type { Drawing } from "@app/state/drawing/drawing";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { engineFor, engineInFront } from "@app/state/engine-access/adapterAccess";
import { withFormValues } from "@app/state/engine-access/hooks/adapterHooks";
import { carryIdStampState, idStampsFor, markIdStampsDone } from "@quorvel/annotations/pdf/reading/idStampState";
import type { PageEditJob } from "@quorvel/editing/pages/workers/page-edits/pageEditsMessages";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";
import { type PageEditOutcome, runPageEditJob } from "../workerClient";

/** Null for a drawing that is read by ranges. */
export function currentBytes(): Uint8Array | null {
  return engineInFront().documentBytes();
}

/** Reads the whole file where the bytes aren't held. */
export async function wholeDrawingBytes(): Promise<Uint8Array> {
  const bytes = await engineInFront().readDocumentBytes();
  if (!bytes) throw new Error("no drawing is open");
  return bytes;
}

/** What was given out last of each drawing, for `carryStampState`. */
const givenForEdit = new WeakMap<Drawing, Uint8Array>();

/**
 * What a page command changes: all earlier work is in it, and annotations that had an id only by their place have it for
 * good, so that the change doesn't part them from their markups. The drawing itself keeps its bytes.
 */
export async function bytesForEdit(): Promise<Uint8Array> {
  const drawing = frontDrawing();
  const bytes = await bytesWithAllWork();
  const { stampAnnotationIds } = await import("@quorvel/annotations/pdf/reading/idStamps");
  const stamped = (await stampAnnotationIds(bytes)) ?? bytes;
  if (drawing) givenForEdit.set(drawing, stamped);
  return stamped;
}

/** The drawing's file with typed values, once all that is being done to it has ended. */
export async function bytesWithAllWork(): Promise<Uint8Array> {
  const drawing = frontDrawing();
  await engineFor(drawing).settleBackgroundWork();
  if (drawing) assertInFront(drawing);
  return withFormValues(currentBytes() ?? (await wholeDrawingBytes()));
}

/** Changes what `bytesForEdit` gives, but in a worker: the page answers meanwhile. The drawing itself keeps its bytes. */
export async function editInWorker(job: PageEditJob): Promise<PageEditOutcome> {
  return editBytesInWorker(await bytesWithAllWork(), job);
}

/** As `editInWorker`, for bytes that such a change has made. */
export async function editBytesInWorker(bytes: Uint8Array, job: PageEditJob): Promise<PageEditOutcome> {
  const outcome = await runPageEditJob(bytes, { ...job, name: idStampsFor(bytes)?.size !== 0 });
  const bringsPages = job.kind === "plan" && (job.sources?.length ?? 0) > 0;
  if (outcome.clean) markIdStampsDone(outcome.bytes);
  else if (!bringsPages) carryIdStampState(bytes, outcome.bytes);
  return outcome;
}

/** After a change that brought no annotations along the ids needn't be looked for again. */
export function carryStampState(drawing: Drawing): void {
  const given = givenForEdit.get(drawing);
  if (given && drawing.bytes) carryIdStampState(given, drawing.bytes);
  givenForEdit.delete(drawing);
}

export function pagesLockedNote(lock: Pick<DocumentSecurity, "allows"> | null): string | null {
  return lock && !lock.allows("assemble") ? "This drawing's password does not allow changing its pages." : null;
}

export function assertPagesUnlocked(drawing = frontDrawing()): void {
  const note = pagesLockedNote(drawing?.lock ?? null);
  if (note) throw new Error(note);
}

/*
 * Makes a copy of the front drawing that carries revocation data for its signatures, keeps it and
 * opens it. addValidation runs the whole course: fileToComplete picks the bytes to start from,
 * addTo fetches the answers and stores the copy, and the result is opened and reported in a toast.
 * The busy flag in the signatures store admits one run at a time.
 */
import { drawingBaseName, type KeptFile } from "@app/drawings/exporting/downloads";
import { keepCopy } from "@app/drawings/exporting/keepCopy";
import { openBytes } from "@app/drawings/opening/openBytes";
import { showToast } from "@app/state/app-store/toasts";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { inTurnOf } from "@app/state/drawing/turns";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import type { SignedBytes } from "@app/state/engine-access/operations/saving";
import { relayRevocationFetch } from "@quorvel/forms/digital/signing/page-worker/relayFetches";
import {
  type AddedValidation,
  addValidationData,
  LtvError,
} from "@quorvel/forms/digital/validation-data/addValidationData";
import { signaturesStore } from "./signaturesState";
import { validationResultNote } from "./validationTexts";

interface SignedFile {
  readonly original: Uint8Array;
  /** Of a protected drawing. */
  readonly encrypted: SignedBytes | null;
}

interface ValidatedCopy extends KeptFile {
  readonly bytes: Uint8Array;
  readonly note: string;
  readonly isLacking: boolean;
}

/** Keeps the issuers' answers about revocation in a copy of the drawing in front, and opens that. */
export async function addValidation(): Promise<void> {
  const drawing = frontDrawing();
  // The flag is set before the first await, so a second call returns here; the finally block
  // clears it however the run ends.
  if (!drawing || signaturesStore.get().busy) return;
  signaturesStore.set({ busy: true });
  try {
    // Waits for a write in progress, then asks again whether the drawing is in front, as the
    // person may have switched meanwhile. The requests to issuers follow outside this turn.
    const file = await inTurnOf(drawing, async () => {
      await drawing.writing;
      return frontDrawing() === drawing ? fileToComplete(drawing) : null;
    });
    const copy = file && (await addTo(drawing, file));
    if (!copy) return;
    const { bytes, name, token, seen } = copy;
    await openBytes(bytes, name, { token, seen });
    showToast(copy.note, copy.isLacking ? "error" : "info");
  } catch (error) {
    // Only an LtvError carries a message that is shown as it is; other errors get a general text.
    showToast(error instanceof LtvError ? error.message : "Validation data could not be added.", "error");
  } finally {
    signaturesStore.set({ busy: false });
  }
}

/**
 * Markups go into the copy, but for those that would break a signature. Saved ones too: a signed drawing is still held as it
 * was opened.
 */
async function fileToComplete(drawing: Drawing): Promise<SignedFile | null> {
  const engine = engineFor(drawing);
  const encrypted = engine.signedBytes();
  // A report that fails counts as none, so the run goes on with the bytes as opened.
  const report = drawing.changes > 0 ? await engine.savePdfReport().catch(() => null) : null;
  // The bytes with markups are used only if saving them breaks no signature.
  const whole = report?.breaks.length === 0 ? report.bytes : null;
  const original = whole ?? encrypted?.bytes ?? (await engine.readDocumentBytes());
  return original && { original, encrypted };
}

/** Null when no copy was made or kept, which the person knows. */
async function addTo(drawing: Drawing, { original, encrypted }: SignedFile): Promise<ValidatedCopy | null> {
  const added = await addValidationData(original, {
    fetch: relayRevocationFetch(signaturesStore.get().relay),
    ...(encrypted && {
      encrypted: {
        unlock: encrypted.unlock,
        // The update is locked against the same original that was handed in above.
        lockUpdate: (plain, updated) => encrypted.updateOn(original, plain, updated),
      },
    }),
  });
  const [note, isLacking] = [validationResultNote(added), lacksAnswers(added)];
  // Nothing was written, so there is no copy to keep or open, and the note is shown here.
  if (!added.written) {
    showToast(note, isLacking ? "error" : "info");
    return null;
  }
  // The suffix is removed before it is added, so a second run on "Plan (validation data)" does not
  // double it.
  const name = `${drawingBaseName(drawing.name).replace(/ \(validation data\)$/, "")} (validation data).pdf`;
  const kept = await keepCopy(drawing, added.bytes, name);
  return kept && { ...kept, bytes: added.bytes, note, isLacking };
}

function lacksAnswers({ signatures }: AddedValidation): boolean {
  return signatures.some(({ missing, revoked }) => missing.length > 0 || revoked.length > 0);
}

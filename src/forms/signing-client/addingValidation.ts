import { downloadBlob, drawingBaseName, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { openBytes } from "@app/drawings/opening";
import { runSave } from "@app/drawings/save-state";
import { showToast } from "@app/state/app-store";
import { type Drawing, frontDrawing, isUnsaved } from "@app/state/drawing";
import { currentAdapter, type SignedBytes } from "@app/state/engine-access";
import { relayRevocationFetch } from "@quorvel/forms/digital/signing/page-worker/relayFetches";
import { type AddedValidation, addValidationData, LtvError } from "@quorvel/forms/digital/validation-data";
import { signaturesStore } from "./signaturesState";
import { validationResultNote } from "./validationTexts";

interface ValidatedCopy {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly note: string;
  readonly isLacking: boolean;
}

/** Keeps the issuers' answers about revocation in a copy of the drawing in front, and opens that. */
export async function addValidation(): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing || signaturesStore.get().busy) return;
  signaturesStore.set({ busy: true });
  try {
    const copy = await (isUnsaved(drawing) ? addWithMarkups(drawing) : addToFile(drawing));
    if (!copy) return;
    await openBytes(copy.bytes, copy.name);
    showToast(copy.note, copy.isLacking ? "error" : "info");
  } catch (error) {
    showToast(error instanceof LtvError ? error.message : "Validation data could not be added.", "error");
  } finally {
    signaturesStore.set({ busy: false });
  }
}

/** The copy counts as a save only when it holds the markups; those that would break a signature stay out of it. */
async function addWithMarkups(drawing: Drawing): Promise<ValidatedCopy | null> {
  let copy: ValidatedCopy | null = null;
  let failure: unknown = null;
  await runSave(drawing, async (picture) => {
    try {
      const encrypted = currentAdapter().signedBytes();
      const report = await currentAdapter()
        .savePdfReport({ picture })
        .catch(() => null);
      const saved = report?.breaks.length === 0 ? report.bytes : null;
      copy = await addTo(drawing, saved ?? encrypted?.bytes ?? drawing.bytes, encrypted);
      return saved && copy ? { ok: true } : null;
    } catch (error) {
      failure = error;
      return null;
    }
  });
  if (failure) throw failure;
  return copy;
}

async function addToFile(drawing: Drawing): Promise<ValidatedCopy | null> {
  const adapter = currentAdapter();
  const encrypted = adapter.signedBytes();
  return addTo(drawing, encrypted?.bytes ?? (await adapter.readDocumentBytes()), encrypted);
}

/** Null when no copy was made, which the person was told. */
async function addTo(
  drawing: Drawing,
  original: Uint8Array | null,
  encrypted: SignedBytes | null,
): Promise<ValidatedCopy | null> {
  if (!original) return null;
  const added = await addValidationData(original, {
    fetch: relayRevocationFetch(signaturesStore.get().relay),
    ...(encrypted && {
      encrypted: {
        unlock: encrypted.unlock,
        lockUpdate: (plain, updated) => encrypted.updateOn(original, plain, updated),
      },
    }),
  });
  const [note, isLacking] = [validationResultNote(added), lacksAnswers(added)];
  if (!added.written) {
    showToast(note, isLacking ? "error" : "info");
    return null;
  }
  const name = `${drawingBaseName(drawing.name).replace(/ \(validation data\)$/, "")} (validation data).pdf`;
  if (downloadBlob(added.bytes, name, PDF_TYPE, drawing)) return { bytes: added.bytes, name, note, isLacking };
  showToast("Saving a copy is not allowed in this session", "error");
  return null;
}

function lacksAnswers({ signatures }: AddedValidation): boolean {
  return signatures.some(({ missing }) => missing.length > 0);
}

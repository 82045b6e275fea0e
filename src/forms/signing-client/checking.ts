import { onSaved } from "@app/drawings/save-state/runSave";
import type { Drawing } from "@app/state/drawing/drawing";
import { DrawingLeftError, frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { engineFor } from "@app/state/engine-access/adapterAccess";
import { idleMoment } from "@quorvel/core/events/idleMoment";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { checkFile } from "./checkInWorker";
import type { FileToCheck } from "./lookAtSignatures";
import { NOTHING_FOUND, type SignaturesState, signaturesStore } from "./signaturesState";
import { trustStore } from "./signingSettings";

/** One look at the signatures of a drawing. A later one makes its results count for nothing. */
interface Check {
  readonly drawing: Drawing;
  readonly content: Drawing["bytes"] | Drawing["file"];
  done: Promise<void>;
}

let latest: Check | null = null;

/**
 * Follows the drawing in front. A signed one is checked as soon as it is shown; for the others it is enough when somebody
 * asks. Gives the function that ends it.
 */
export function installSignatures(): () => void {
  const follow = (drawing: Drawing | null) => {
    latest = null;
    signaturesStore.set({ ...NOTHING_FOUND, stamped: [] });
    if (drawing) void checkIfSigned(drawing);
  };
  follow(frontDrawing());
  const offs = [
    onFrontChange(({ drawing }) => follow(drawing)),
    // What was added since is a change after signing now.
    onSaved((drawing) => frontDrawing() === drawing && signaturesStore.get().signatures.length > 0 && recheck()),
  ];
  return () => {
    for (const off of offs) off();
    latest = null;
  };
}

async function checkIfSigned(drawing: Drawing): Promise<void> {
  await idleMoment(1000); // the first picture of the drawing comes first
  if (frontDrawing() === drawing && drawing.bytes && looksSigned(drawing.bytes)) await ensureChecked();
}

/** Settles when all is known of the drawing in front as it is now. Never fails: what went wrong stands in the state. */
export function ensureChecked(): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing) return Promise.resolve();
  if (!latest || !isOf(latest, drawing)) {
    const check: Check = { drawing, content: drawing.bytes ?? drawing.file, done: Promise.resolve() };
    latest = check;
    check.done = run(check);
  }
  return latest.done;
}

function isOf(check: Check, drawing: Drawing): boolean {
  return check.drawing === drawing && check.content === (drawing.bytes ?? drawing.file);
}

/** For the panel that shows what was found. */
export const signatureChecking = {
  isReady(): boolean {
    const drawing = frontDrawing();
    return !drawing || (latest !== null && isOf(latest, drawing) && !signaturesStore.get().checking);
  },
  prepare: ensureChecked,
};

/** After a change of what is trusted, or of who is asked. */
export function recheck(): void {
  if (!latest) return;
  latest = null;
  void ensureChecked();
}

async function run(check: Check): Promise<void> {
  const tell = (found: Partial<SignaturesState>) => {
    if (latest === check) signaturesStore.set({ checking: false, ...found });
  };
  signaturesStore.set({ checking: true, percent: null, error: null });
  try {
    const file = await fileToCheck(check.drawing);
    if (file) tell({ ...NOTHING_FOUND, ...(await checkFile(file, (percent) => tell({ checking: true, percent }))) });
    else tell(NOTHING_FOUND);
  } catch (error) {
    if (error instanceof DrawingLeftError) return; // what is in front now has a check of its own
    console.error("The signatures could not be checked:", error);
    tell({
      ...NOTHING_FOUND,
      stamped: [],
      error: (error as Error | null)?.message || "The signatures could not be read",
    });
  }
}

/** With all edits as a revision behind the signed bytes, as a save would write them; with the markups once they are saved. */
async function fileToCheck(drawing: Drawing): Promise<FileToCheck | null> {
  const engine = engineFor(drawing);
  const { online, relay } = signaturesStore.get();
  const rules = { trust: trustStore.toJSON(), relay: online ? relay : null };
  const saved = drawing.bytes && drawing.saves > 0 ? (await engine.savePdfReport()).bytes : null;
  const edited = saved ?? (await engine.signedUpdate())?.bytes;
  const [encrypted, lock] = [engine.signedBytes(), engine.protection()];
  if (encrypted && lock) {
    const security = lock.toSend();
    if (!edited) return { ...rules, bytes: encrypted.bytes, plain: encrypted.plain, security };
    return { ...rules, bytes: saved ?? (await encrypted.update(encrypted.plain, edited)), security };
  }
  const bytes = edited ?? (await engine.readDocumentBytes());
  const { bytes: shown } = drawing;
  return bytes && { ...rules, bytes, ...(shown && shown !== bytes && { shown }) };
}

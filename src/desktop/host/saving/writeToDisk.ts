import { endsOfFile } from "@app/drawings/drafts/draftKeys";
import { agreesToBreak, agreesToRemains } from "@app/drawings/exporting/signatureWarning";
import type { AnnounceFile, SaveWriter } from "@app/drawings/save-state/runSave";
import { namesText } from "@app/model/wording";
import { canBeHeld } from "@app/state/app-store/fileReading";
import { showToast } from "@app/state/app-store/toasts";
import { askInDialog } from "@app/state/dialogQuestion";
import type { Drawing } from "@app/state/drawing/drawing";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { currentAdapter } from "@app/state/engine-access/adapterAccess";
import type { AppendPlan } from "@app/state/engine-access/operations/saving";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { reviewHooks } from "@app/state/reviewFolder";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import type { FileState, FileToken, SavedAs } from "@quorvel/core/bridge/files";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { bytesAsBlob, isBlobLike, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { fileOnShell } from "../opening/fileOnShell";

const MAX_TIMINGS = 20;
/** Even large files are mostly written by then. */
const SLOW_MS = 10_000;
const timings: SaveTiming[] = [];

type Answer = ReturnType<SaveWriter>;

/** What goes over at once of a drawing that is too big to be held. */
const PART_BYTES = 8 * 1024 ** 2;

/** Writes a drawing into its file, or where the person says when it has none. */
export function writeToItsFile(desktop: QuorvelDesktop): SaveWriter {
  const asNewFile = writeAsNewFile(desktop);
  return async (picture, announce) => {
    const { drawing, token } = picture;
    if (!token) return asNewFile(picture, announce);
    if (sessionRefuses("saveCopy", drawing)) return null;
    return new FileSave(desktop, token, picture, announce).write();
  };
}

/** Writes the whole drawing where the person says. */
export function writeAsNewFile(desktop: QuorvelDesktop): SaveWriter {
  return async (picture, announce) => {
    const { drawing, token } = picture;
    if (sessionRefuses("saveCopy", drawing)) return null;
    const source = drawing.bytes ? null : await currentAdapter().savedSource({ picture });
    if (source) return writeInParts(desktop, picture, source, announce);
    const { bytes, breaks, holdsDeleted } = await currentAdapter().savePdfReport({ picture, hideMarkups: "all" });
    if (holdsDeleted && !(await agreesToRemains(drawing.name, "Save"))) return null;
    if (!(await agreesToBreak(breaks, "Save"))) return null;
    await announce([bytes]);
    return savedAs(desktop, drawing, await desktop.saveAs(bytes, drawing.name, "pdf", token));
  };
}

/** What was deleted earlier isn't to be found in a new file. Null when that can't be had, and the person wants no other. */
async function asNewFile(picture: SavePicture, source: BlobLike): Promise<BlobLike | null> {
  const { withoutRemains } = await import("@quorvel/annotations/pdf/writing/withoutRemains");
  const cleared = await withoutRemains(source);
  if (cleared) return cleared;
  if (canBeHeld(source)) {
    const { bytes, holdsDeleted } = await currentAdapter().savePdfReport({ picture, hideMarkups: "all" });
    if (!holdsDeleted) return bytesAsBlob(bytes);
  }
  return (await agreesToRemains(picture.drawing.name, "Save")) ? source : null;
}

/** Copies a big drawing, with what is new in it, to where the person says. */
async function writeInParts(
  desktop: QuorvelDesktop,
  picture: SavePicture,
  saved: BlobLike,
  announce: AnnounceFile,
): Answer {
  const { streamSave } = desktop;
  const { drawing, token } = picture;
  const save = await streamSave.begin(drawing.name, token, true);
  if (!save) return null;
  try {
    const source = await asNewFile(picture, saved);
    if (!source) {
      await streamSave.abort(save.id);
      return null;
    }
    await announce(await endsOfFile(source));
    for (let start = 0; start < source.size; start += PART_BYTES) {
      const isWritten = await streamSave.append(save.id, await readByteRange(source, start, start + PART_BYTES));
      if (!isWritten) return { ok: false, error: `${save.name} could not be saved. The disk may be full.` };
    }
  } catch (error) {
    await streamSave.abort(save.id);
    throw error;
  }
  return savedAs(desktop, drawing, await streamSave.end(save.id, true));
}

/** Null when the person cancelled, or was told by the shell why nothing was written. */
function savedAs(desktop: QuorvelDesktop, drawing: Drawing, saved: SavedAs | null) {
  if (!saved) return null;
  const { token, name, state } = saved;
  if (viewerStore.get().tabs.tabs.some((tab) => tab.drawing !== drawing && tab.drawing.token === token)) {
    showToast(`${name} was open in another tab, which still shows it as it was before.`, "error");
  }
  return { ok: true as const, name, ...writtenWhole(desktop, drawing, token, state) };
}

/** One save into the file that the drawing came from. */
class FileSave {
  readonly #started = performance.now();
  /** The file that is to be replaced or added to. */
  #seen: FileState | null;

  constructor(
    private readonly desktop: QuorvelDesktop,
    private readonly token: FileToken,
    private readonly picture: SavePicture,
    private readonly announce: AnnounceFile,
  ) {
    this.#seen = picture.drawing.seen;
  }

  /** What is new goes behind the file where that is possible. Otherwise the whole drawing takes the file's place. */
  async write(): Answer {
    const { picture } = this;
    const plan = canAddTo(picture.drawing) ? await currentAdapter().savePdfAppend({ picture }) : null;
    if (!plan) return this.#writeWhole();
    if (!(await agreesToBreak(plan.breaks, "Save"))) return null;
    if (plan.update.length > 0) return this.#append(plan.baseSize, plan.update);
    // A save that failed may have written all the same, and has left a place for drafts of its file.
    const mayDiffer = picture.drawing.bytes !== null && picture.drawing.drafts.length > 1;
    return mayDiffer ? this.#writeWhole(true) : this.#lookForFile(plan);
  }

  /** A share that hangs answers late or never: the person hears why the save doesn't end. */
  async #patiently<Reply>(writing: Promise<Reply>): Promise<Reply> {
    const { name } = this.picture.drawing;
    const text = `${name} is still being saved: its disk or network drive is slow to answer. You can go on working.`;
    const slow = setTimeout(() => showToast(text), SLOW_MS);
    return writing.finally(() => clearTimeout(slow));
  }

  /** Nothing is new, but people save to have the file. */
  async #lookForFile({ baseSize, update }: AppendPlan): Answer {
    const answer = await this.#patiently(this.desktop.appendUpdate(this.token, baseSize, update, this.#seen));
    if (!answer.ok && !answer.found) {
      const canBeNew = answer.mismatch && this.picture.drawing.bytes;
      return canBeNew ? this.#writeWhole(true) : { ok: false, error: answer.error };
    }
    if (!answer.ok) this.#tellOfNewer(answer.found);
    noteSaveTimes(this.#started, performance.now(), 0);
    return { ok: true };
  }

  /** Else the person goes on with what is no longer in the file. Whoever works together on it sees the others' markups. */
  #tellOfNewer(found: FileState | undefined): void {
    const { drawing } = this.picture;
    if (!found || found.digest === drawing.seen?.digest || reviewHooks.isShared?.(drawing)) return;
    showToast(`${drawing.name} was replaced on disk, and is still shown as it was. Open it again to see the new file.`);
  }

  async #append(baseSize: number, update: Uint8Array): Answer {
    const { desktop, token, picture } = this;
    const { drawing } = picture;
    if (drawing.disk) await this.announce([drawing.disk.bytes, update], token);
    else if (isBlobLike(picture.bytes)) {
      const ends = await endsOfFile(picture.bytes, baseSize).catch(() => null); // the write tells what is wrong
      if (ends) await this.announce([...ends, update], token);
    }
    const built = performance.now();
    const answer = await this.#patiently(desktop.appendUpdate(token, baseSize, update, this.#seen));
    if (answer.ok) {
      noteSaveTimes(this.#started, built, answer.ms);
      const { state: seen } = answer;
      return { ok: true, seen, ...(!drawing.bytes && { file: fileOnShell(desktop, token, seen) }) };
    }
    // Of a drawing that is read by ranges the page has nothing that could take the place of another file.
    if (!answer.mismatch || !drawing.bytes) return { ok: false, error: answer.error };
    if (!(await this.#mayReplace(answer.found))) return null;
    console.warn(`${drawing.name} is written whole (${answer.mismatch}): ${answer.error}`);
    return this.#writeWhole(true);
  }

  async #writeWhole(isAgreed = false): Answer {
    const { desktop, token, picture } = this;
    const { drawing } = picture;
    const { bytes, breaks } = await currentAdapter().savePdfReport({ picture, hideMarkups: "all" });
    if (!isAgreed && !(await agreesToBreak(breaks, "Save"))) return null;
    await this.announce([bytes], token);
    for (;;) {
      const built = performance.now();
      const answer = await this.#patiently(desktop.save(token, bytes, this.#seen));
      noteSaveTimes(this.#started, built, answer.ok ? answer.ms : -1);
      if (answer.ok) return { ok: true, ...writtenWhole(desktop, drawing, token, answer.state) };
      const { found, goneFrom, error } = answer;
      if (!drawing.bytes || (!found && goneFrom === undefined)) return { ok: false, error };
      if (!(await (found ? this.#mayReplace(found) : this.#mayMakeNew(goneFrom)))) return null;
    }
  }

  /** People would go on with the file that they have moved, which lacks what is saved from now on. */
  async #mayMakeNew(folder = ""): Promise<boolean> {
    this.#seen = null;
    const { name } = this.picture.drawing;
    return askInDialog({
      title: `Save ${name} as a new file?`,
      text:
        `${name} was moved or deleted since it was opened. A new file would be made where it was, in the folder ` +
        `"${folder}". To save into the file that you moved, cancel and use Save as.`,
      action: "Make a new file",
    });
  }

  /** Null where the file in the drawing's place can't be read. */
  async #takeAnswers(file: Uint8Array): Promise<number | null> {
    const { drawing } = this.picture;
    try {
      return (await reviewHooks.takeAnswers?.(drawing, file)) ?? null;
    } catch (error) {
      console.warn(`What others saved in ${drawing.name} could not be read:`, error);
      return null;
    }
  }

  async #readFound(found: FileState): Promise<Uint8Array | null> {
    const { desktop, token, picture } = this;
    if (picture.drawing.lock) return null;
    return readByteRange(fileOnShell(desktop, token, found), 0, found.size).catch((error) => {
      console.warn(`What others saved in ${picture.drawing.name} could not be read:`, error);
      return null;
    });
  }

  /** What else others have changed since the drawing's file was read or saved. Only markups are shared. */
  async #changedBeside(file: Uint8Array): Promise<readonly string[]> {
    const { disk, name } = this.picture.drawing;
    if (!disk) return [];
    try {
      const { differencesBesideMarkups } = await import("./besideMarkups");
      return await differencesBesideMarkups(disk.plain, file);
    } catch (error) {
      console.warn(`What others changed in ${name} could not be told:`, error);
      return [];
    }
  }

  /** Nobody else's work is replaced without a question. */
  async #mayReplace(found: FileState | undefined): Promise<boolean> {
    if (!found) return true;
    this.#seen = found;
    const { drawing } = this.picture;
    const { name, seen } = drawing;
    if (found.digest === seen?.digest) return true; // it was gone only while the person was asked
    if (reviewHooks.isShared?.(drawing)) {
      const file = await this.#readFound(found);
      const taken = file && (await this.#takeAnswers(file));
      if (taken) {
        const what = taken === 1 ? "1 answer" : `${taken} answers`;
        showToast(`${what} that others saved in ${name} came into your drawing. Save again to keep everything.`);
        return false;
      }
      const changed = file ? await this.#changedBeside(file) : [];
      if (changed.length > 0) {
        return askInDialog({
          title: `Replace ${name}?`,
          text:
            `Somebody else has changed the ${namesText(changed)} in ${name} since you opened it. ` +
            "That change is lost if you replace the file. To keep it, cancel: the others have your markups all the same.",
          action: "Replace",
          danger: true,
        });
      }
      const lost =
        taken === null
          ? "What others wrote there with another program would be lost."
          : "Only pages, and what was changed here later, would be as they are here.";
      return askInDialog({
        title: `Save into ${name}, too?`,
        text:
          `Somebody else has saved ${name} since you opened it. The markups of everybody who works together on it are in ` +
          `your drawing already. ${lost}`,
        action: "Save",
      });
    }
    return askInDialog({
      title: `Replace ${name}?`,
      text:
        `${name} changed on disk since it was opened. What others saved in it is lost if you replace it. ` +
        "To keep both, cancel and use Save as.",
      action: "Replace",
      danger: true,
    });
  }
}

/**
 * Whether an update alone may be written: it has to fit the file that lies there. Of signed and protected drawings `disk`
 * may be older than that, and an encrypted file may have changed at the same length.
 */
function canAddTo({ bytes, disk, lock, seen }: Drawing): boolean {
  return !bytes || (!lock && disk !== null && disk.bytes.length === seen?.size);
}

function writtenWhole(desktop: QuorvelDesktop, { bytes }: Drawing, token: FileToken, seen: FileState) {
  return { token, seen, ...(!bytes && { file: fileOnShell(desktop, token, seen), isRewritten: true }) };
}

/** How long a save took, in whole milliseconds. */
export interface SaveTiming {
  /** Until the bytes were ready. */
  readonly build: number;
  /** Until the shell had written them. */
  readonly write: number;
  /** As the shell measured its own writing: 0 when there was nothing to write, -1 when that failed. */
  readonly disk: number;
  readonly total: number;
}

/** For programs that watch how fast drawings are saved. The latest stands last. */
function noteSaveTimes(started: number, built: number, disk = -1, now = performance.now()): void {
  const [build, write, total] = [built - started, now - built, now - started].map(Math.round);
  timings.push({ build, write: disk === 0 ? 0 : write, disk: Math.round(disk), total });
  timings.splice(0, timings.length - MAX_TIMINGS);
  Object.assign(globalThis, { __quorvelSaveTimes: timings });
}

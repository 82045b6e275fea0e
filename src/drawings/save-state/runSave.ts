import type { Toast } from "@app/state/app-store/appState";
import { appStore } from "@app/state/app-store/appStore";
import { endToast, showToast } from "@app/state/app-store/toasts";
import { isUnsaved, noteSaved } from "@app/state/drawing/changes";
import type { DraftPlace, Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import { inTurn, inTurnOf, type Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor, reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { hasTab } from "@app/state/viewer-store/viewerStore";
import type { Failure, FileState, FileToken } from "@quorvel/core/bridge/files";
import { joinBytes } from "@quorvel/core/bytes";
import { Emitter } from "@quorvel/core/events/emitter";
import { messageOf } from "@quorvel/core/messageOf";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { FileParts } from "../drafts/draftKeys";
import { whileInFront } from "../tabs/showing";
import { type DraftKeeper, keeperOf } from "./draftKeeper";

/** What a save has written. What is left out stays as it was. */
export interface SavedFile {
  readonly ok: true;
  readonly token?: FileToken;
  readonly name?: string;
  /** The file as the shell told it after the write. */
  readonly seen?: FileState;
  /** Of a drawing that is read by ranges: its file as it is now. */
  readonly file?: BlobLike;
  /** That file doesn't begin with the one of before, and has to be shown again. */
  readonly isRewritten?: boolean;
}

/**
 * To be awaited just before bytes go out, each time others than before do: with the whole file that will lie there, in its
 * parts, and its token if it has one already. From then on drafts are kept for that file, too.
 */
export type AnnounceFile = (file: FileParts, token?: FileToken | null) => Promise<void>;

/**
 * Builds a file from the picture and brings it where it belongs. It looks at nothing else: another drawing may be in front
 * by now, and this one may have changed. Gives null when the person changed their mind, or a failure whose sentence they
 * are shown. Without an announcement nothing was written, because the file has it all.
 */
export type SaveWriter = (picture: SavePicture, announce: AnnounceFile) => Promise<SavedFile | Failure | null>;

const events = new Emitter<{ saved: Drawing }>({
  onListenerError: (error) => console.error("A listener of saves failed:", error),
});

/** Returns the function that removes the listener. */
export function onSaved(listener: (drawing: Drawing) => void): () => void {
  return events.on("saved", listener);
}

/**
 * The one road of every save. The caller names the drawing at the key press. A turn takes the picture; then the person
 * draws on, or changes the tab, while it is written. Tells whether the drawing was saved, and never fails: the person is
 * told why.
 */
export async function runSave(drawing: Drawing, write: SaveWriter, within?: Turn): Promise<boolean> {
  // Not inside the turn: when a share hangs, the person can still go on to another tab.
  while (!within && drawing.writing) await drawing.writing;
  const begun = await inTurnOf(drawing, (turn) => begin(drawing, write, turn), within);
  return begun ? begun.writing : false;
}

/** The promise is wrapped, so that the turn doesn't wait for it. */
interface BegunSave {
  readonly writing: Promise<boolean>;
}

async function begin(drawing: Drawing, write: SaveWriter, turn: Turn): Promise<BegunSave | null> {
  try {
    const begun = await whileInFront(drawing, turn, async () => {
      await drawing.writing;
      const engine = engineFor(drawing);
      await engine.settleBackgroundWork();
      return startWriting(await engine.takeSavePicture(), write);
    });
    if (!begun) showToast(`${drawing.name} was not saved: it was closed before.`, "error");
    return begun;
  } catch (error) {
    reportEngineFailure("Saving the drawing", error);
    return null;
  }
}

/**
 * As `runSave`, with the picture that was taken while the drawing was being left. Nothing is written if it is closed by then,
 * in front again, or no longer as it was left.
 */
export async function saveLeft(picture: SavePicture, write: SaveWriter): Promise<void> {
  const { drawing, changes } = picture;
  await inTurn(() => {
    const isAsLeft = hasTab(drawing) && frontDrawing() !== drawing && drawing.changes === changes;
    if (isAsLeft && isUnsaved(drawing) && !drawing.writing) startWriting(picture, write);
  });
}

function startWriting(picture: SavePicture, write: SaveWriter): BegunSave {
  const { drawing } = picture;
  const writing = writePicture(picture, write).finally(() => {
    drawing.writing = null;
  });
  drawing.writing = writing;
  return { writing };
}

/** What was said when a drawing could not be saved. It is no longer true once a later save succeeds. */
const failures = new WeakMap<Drawing, Toast | null>();

async function writePicture(picture: SavePicture, write: SaveWriter): Promise<boolean> {
  const { drawing, changes } = picture;
  const keeper = keeperOf(drawing);
  const sent: Sent = { file: null, place: null };
  const announced: DraftPlace[] = [];
  const announce: AnnounceFile = async (file, token = null) => {
    sent.file = file;
    sent.place = await keeper.addPlace(drawing.name, file, changes, token);
    if (sent.place) announced.push(sent.place);
  };
  keeper.tell({ file: { kind: "saving" } });
  try {
    const answer = await write(picture, announce);
    if (answer?.ok) {
      await finish(picture, answer, sent, keeper);
      return true;
    }
    // A share that no longer answers may have written all the same: then all places for drafts stay.
    if (!answer) keeper.calledOff(announced);
    keeper.tell({ file: answer ? { kind: "error", message: answer.error } : { kind: "none" } });
    if (!answer) return false;
    showToast(answer.error, "error");
  } catch (error) {
    keeper.tell({ file: { kind: "error", message: messageOf(error) } });
    reportEngineFailure("Saving the drawing", error);
  }
  failures.set(drawing, appStore.get().toast);
  return false;
}

/** The last file that was sent, and the place of its drafts. */
interface Sent {
  file: FileParts | null;
  place: DraftPlace | null;
}

async function finish(picture: SavePicture, saved: SavedFile, sent: Sent, keeper: DraftKeeper): Promise<void> {
  const { drawing, changes } = picture;
  const { name = drawing.name, token = drawing.token } = saved;
  // Drafts are found by the name and the place, too.
  if (sent.file && (name !== drawing.name || token !== drawing.token)) {
    sent.place = await keeper.addPlace(name, sent.file, changes, token);
  }

  drawing.token = token;
  drawing.seen = saved.seen ?? drawing.seen;
  if (name !== drawing.name) rename(drawing, name);
  if (!drawing.bytes) drawing.file = saved.file ?? drawing.file;
  else if (sent.file) renewDisk(picture, sent.file);
  noteSaved(drawing, changes);
  const failure = failures.get(drawing);
  if (failure) endToast(failure);
  keeper.saved(sent.place);
  keeper.tell({ file: { kind: "saved", at: Date.now() } });
  events.emit("saved", drawing);
  if (saved.isRewritten) void showAgain(drawing);
}

function rename(drawing: Drawing, name: string): void {
  drawing.name = name;
  if (frontDrawing() === drawing) appStore.set(({ doc }) => ({ doc: { ...doc, name } }));
}

/**
 * The next save builds on this one. Not so for signed and protected drawings: their saves go on building on the file as it
 * was opened, since encrypting can renumber its objects, and then no later revision fits.
 */
function renewDisk({ drawing, bytes: from, markups, options }: SavePicture, file: FileParts): void {
  const parts = file.filter((part) => part instanceof Uint8Array);
  if (drawing.lock || !(from instanceof Uint8Array) || parts.some(looksSigned)) return;
  const bytes = parts.length === 1 ? parts[0] : joinBytes(parts);
  drawing.disk = { bytes, plain: bytes, from };
  const unchanged = new Set(markups.filter((markup) => options.keepOwn?.(markup)).map(({ id }) => id));
  for (const [id, look] of drawing.looks) {
    drawing.looks.set(id, { ...look, isReplaced: !unchanged.has(id) });
  }
}

/** The renderer would go on reading the new file by the places of the old one. */
function showAgain(drawing: Drawing): Promise<void> {
  return inTurn(async (turn) => {
    await drawing.writing;
    if (frontDrawing() !== drawing) return;
    const adapter = currentAdapter();
    await adapter.openAhead(drawing, turn);
    await adapter.leaveDrawing(turn);
    await adapter.showDrawing(drawing, turn);
  }).catch(() => {}); // the page shows why
}

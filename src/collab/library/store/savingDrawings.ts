import { drawingBaseName, PDF_TYPE } from "@app/drawings/exporting/downloads";
import { hasFileOf } from "@app/drawings/exporting/saveMarkups";
import { agreesToBreak } from "@app/drawings/exporting/signatureWarning";
import { type AnnounceFile, runSave, type SaveWriter, saveLeft } from "@app/drawings/save-state/runSave";
import { showToast } from "@app/state/app-store/toasts";
import { isUnsaved } from "@app/state/drawing/changes";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import type { SavePicture } from "@app/state/drawing/savePicture";
import type { Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
import { liveSessionHooks } from "@app/state/engine-access/hooks/commandHooks";
import { bumpHubVersion, hubStore } from "@app/state/hubStore";
import { reviewHooks } from "@app/state/reviewFolder";
import { connectorOf } from "../../cloud/connectors/connectAccount";
import { type FolderRights, folderRights } from "../../projects/folderRights";
import { ServerRefusalError, ServerUnreachableError } from "../../server-sign-in/serverRequests";
import { isShared, refreshSharedProjects } from "../shared-spaces/sharedProjects";
import { findFile } from "./findFile";
import { areAwaited } from "./keptMarkups";
import { type LibraryFile, libraryFileOf, recordLibraryFile } from "./libraryFiles";
import { LibraryError, type LibraryItem, PERSONAL } from "./libraryItems";
import { isLibraryOpen, library } from "./opened";
import { originOf } from "./origins";
import { newestItem, takeOthersMarkups } from "./othersMarkups";
import { lookAfterSave } from "./overlookedSaves";
import { withSaves } from "./savesBefore";
import { fileBehind } from "./standIns";
import { saveOnceReachable } from "./waitingSaves";

const UNREAD_MARKUPS =
  "The markups in this PDF can't be read, so it can't be saved to the library. Download it as a PDF instead.";
const SIGNATURES_WOULD_BREAK = "Saving these changes would break a signature. Save the drawing yourself to be asked.";
const NOT_LASTING =
  "This browser refused local storage, so the library has your changes only until the page is closed. Download them to keep them.";

const WAITS_FOR_PROJECT =
  "The drawing's project can't be reached. Your changes are kept in this browser, and saved there once it can.";
const NEW_VERSION =
  "The file has a new version since you opened it: open it again to see that. What you have here was saved before.";

/** What became of a drawing that was saved to the library. */
interface Kept {
  readonly item: LibraryItem;
  /** Why it is a new file, where it had one. */
  readonly reason: string | null;
}

/** The Save command. Gives a sentence for the person, and null when the drawing isn't saved to the library. */
export async function saveToLibrary(within?: Turn): Promise<string | null> {
  const drawing = frontDrawing();
  const live = drawing && liveSessionHooks.savingOf?.(drawing);
  if (!drawing || !isLibraryOpen() || (live && live.status !== "ended")) return null;
  await engineFor(drawing).settleBackgroundWork("reading"); // it may still be getting its markups from there
  const origin = originOf(drawing);
  if (origin && origin.kind !== "library") return null;
  if (fileBehind(drawing)) return WAITS_FOR_PROJECT;
  if (!origin && hubStore.get().memoryOnly) return null;
  if (await isOutdated(drawing)) return NEW_VERSION;
  const kept = await keep(drawing, true, within);
  if (!kept) return null;
  const { item, reason } = kept;
  if (reason) return `${reason} ${savedAs(item)}`;
  if (!isLasting(item.space)) return NOT_LASTING;
  return item.space === PERSONAL ? savedAs(item) : "Markups saved to the library.";
}

/** For drawings that save themselves after each change. Fails with a sentence. */
export async function keepInLibrary(drawing: Drawing): Promise<void> {
  const kept = await keep(drawing, false);
  if (!kept && drawing.token) return; // it has become a file on the disk meanwhile
  if (!kept) throw new Error("The library doesn't have the last changes.");
  tellNewFile(kept);
  if (!isLasting(kept.item.space)) throw new Error(NOT_LASTING);
}

/**
 * As `keepInLibrary`, for a drawing that is being left: done once all that the save needs of it is taken. What others have
 * saved meanwhile can't come into it then, and it is saved with that when it is in front again.
 */
export async function keepLeft(drawing: Drawing): Promise<void> {
  if (drawing.ownMarkups !== "read" || areAwaited(drawing.id)) return; // nobody waits for them to leave a drawing
  const engine = engineFor(drawing);
  const picture = await engine.takeSavePicture();
  const xfdf = engine.exportXfdfInSlices();
  xfdf.catch(() => {}); // told where it is awaited
  const tell = (kept: Kept | "overtaken") => kept !== "overtaken" && tellNewFile(kept);
  void saveLeft(
    picture,
    libraryWriter(() => xfdf, { mayAsk: false, mayCopy: false }, tell),
  );
}

function tellNewFile({ reason, item }: Kept): void {
  if (reason) showToast(`${reason} ${savedAs(item)}`, "error");
}

/** Saves the drawing in front back to where it came from. Fails with a sentence. */
export async function saveBack(within?: Turn): Promise<string> {
  const drawing = frontDrawing();
  const origin = originOf(drawing);
  if (!drawing || !origin) throw new Error("This drawing was not opened from the library or an account.");
  if (origin.kind === "session") return "Session markups are saved by the session itself.";
  if (origin.kind === "account") return saveToAccount(drawing, origin, within);
  if (await isOutdated(drawing)) return NEW_VERSION;
  const kept = await keep(drawing, true, within);
  if (!kept) throw new Error("The drawing was not saved to the library.");
  if (kept.reason) return `${kept.reason} ${savedAs(kept.item)}`;
  return isLasting(kept.item.space) ? "Markups saved to the library." : NOT_LASTING;
}

function savedAs({ name, space }: LibraryItem): string {
  return space === PERSONAL ? `Saved to My documents as ${name}.` : `Saved to the project as ${name}.`;
}

function isLasting(space: string): boolean {
  return isShared(space) || !hubStore.get().memoryOnly;
}

/**
 * Whether somebody has put a new version in the file's place, while the drawing has nothing that was not saved before. A
 * copy would only be an outdated sheet beside the new one.
 */
async function isOutdated(drawing: Drawing): Promise<boolean> {
  const file = isUnsaved(drawing) ? null : libraryFileOf(drawing);
  const item = file && (await newestItem(file));
  return item !== null && item.replaced !== file?.replaced;
}

/** How often others may save at the same moment, before the drawing becomes a file of its own. */
const MOST_TRIES = 4;

/** Null when it was not saved, which the person was told. */
async function keep(drawing: Drawing, mayAsk: boolean, within?: Turn): Promise<Kept | null> {
  for (let tries = 1; ; tries++) {
    const isTogether = await takeOthersMarkups(drawing);
    const kept = await keepOnce(drawing, { mayAsk, mayCopy: !isTogether || tries === MOST_TRIES }, within);
    if (kept !== "overtaken") return kept;
  }
}

interface KeepOptions {
  readonly mayAsk: boolean;
  /** Where somebody else has saved the file since. */
  readonly mayCopy: boolean;
}

async function keepOnce(drawing: Drawing, options: KeepOptions, within?: Turn): Promise<Kept | "overtaken" | null> {
  let kept: Kept | "overtaken" | null = null;
  // The turn that took the picture isn't over yet when they are asked for: the markups are still as the picture has them.
  const exportMarkups = () => engineFor(drawing).exportXfdfInSlices();
  const write = libraryWriter(exportMarkups, options, (became) => {
    kept = became;
  });
  await runSave(drawing, write, within);
  return kept;
}

/** Writes a drawing to the library, and tells what became of it, unless it was not saved. */
function libraryWriter(
  exportMarkups: () => Promise<string>,
  { mayAsk, mayCopy }: KeepOptions,
  tell: (kept: Kept | "overtaken") => void,
): SaveWriter {
  const write: SaveWriter = async (picture, announce) => {
    const { drawing } = picture;
    if (!mayAsk && drawing.token) return null;
    if (drawing.ownMarkups === "failed") return { ok: false, error: UNREAD_MARKUPS };
    const file = libraryFileOf(drawing);
    const markups = exportMarkups().then((xfdf) => withSaves(xfdf, file?.known ?? []));
    markups.catch(() => {}); // told where they are awaited
    const isChanged = !file || file.from !== picture.bytes;
    const bytes = isChanged ? await contentsOf(picture, announce, mayAsk) : undefined;
    if (bytes === null) return null;
    let { item, reason } = file ? await saveOver(file, await markups, bytes) : NEW_FILE;
    if (reason === SAVED_ELSEWHERE && !mayCopy) {
      tell("overtaken");
      return null;
    }
    if (!item) {
      const whole = bytes ?? (await contentsOf(picture, announce, mayAsk));
      if (!whole) return null;
      item = await addNew(drawing, whole, await markups);
    }
    tell({ item, reason });
    recordLibraryFile(drawing, item, { markups: await markups, from: picture.bytes });
    if (isShared(item.space)) lookAfterSave(drawing);
    return isLasting(item.space) ? { ok: true, name: nameInLibrary(drawing, item) } : null;
  };
  return (picture, announce) =>
    write(picture, announce).catch((error) => {
      const file = libraryFileOf(picture.drawing);
      if (file && error instanceof ServerUnreachableError) void saveOnceReachable(picture.drawing, file.id);
      throw error;
    });
}

/** A copy that lies beside its original must not go by the original's name. */
function nameInLibrary(drawing: Drawing, { name }: LibraryItem): string {
  // On the disk, and in a folder where people share it, its file is found by the name that it has there.
  return drawing.token || reviewHooks.isShared?.(drawing) ? drawing.name : name;
}

/** The whole file, as it would lie on a disk; null when the person changed their mind. */
async function contentsOf(picture: SavePicture, announce: AnnounceFile, mayAsk: boolean): Promise<Uint8Array | null> {
  const { drawing, bytes: current } = picture;
  // The file as it was opened has its signatures and its protection; its markups lie beside it.
  if (hasFileOf(picture)) {
    if (drawing.disk) return drawing.disk.bytes;
    if (current instanceof Blob) return new Uint8Array(await current.arrayBuffer());
  }
  const { bytes, breaks } = await currentAdapter().savePdfReport({ picture });
  if (breaks.length > 0 && !mayAsk) throw new Error(SIGNATURES_WOULD_BREAK);
  if (!(await agreesToBreak(breaks, "Save"))) return null;
  await announce([bytes]);
  return bytes;
}

const SAVED_ELSEWHERE = "The file was saved elsewhere since you opened it.";
const ONLY_VIEWED = "You can only view the file in its project.";

interface SavedOver {
  readonly item: LibraryItem | null;
  readonly reason: string | null;
}

const NEW_FILE: SavedOver = { item: null, reason: null };

/** Without an item, and with a reason, when the file can't be replaced: others' work, or their decision, would be lost. */
async function saveOver(
  { id, saved }: LibraryFile,
  markups: string,
  bytes: Uint8Array | undefined,
): Promise<SavedOver> {
  const before = await findFile(id);
  if (before && (await rightsBeside(before))?.edit === false) return { item: null, reason: ONLY_VIEWED };
  try {
    const item = await library().saveFile(id, { markups, bytes, since: saved });
    return { item, reason: item ? null : SAVED_ELSEWHERE };
  } catch (error) {
    if (error instanceof LibraryError && error.code === "not-found") {
      return { item: null, reason: "The file was deleted from the library." };
    }
    if (error instanceof ServerRefusalError && error.status === 403) {
      await refreshSharedProjects(); // the person may no longer be in the project
      return { item: null, reason: error.message };
    }
    throw error;
  }
}

/** What the person may do in the folder of an item; null in a project that isn't theirs, or not known yet. */
async function rightsBeside({ space, parentId }: LibraryItem): Promise<FolderRights | null> {
  const { projects, profile } = hubStore.get();
  const project = projects.find(({ id }) => id === space) ?? null;
  if (!project && space !== PERSONAL) return null;
  const chain = project && parentId !== null ? await library().path(parentId) : [];
  return folderRights(
    project,
    profile.email,
    chain.map(({ id }) => id),
  );
}

/** A copy of a file that somebody else has changed lies beside it, where the person may add files. */
async function addNew(drawing: Drawing, bytes: Uint8Array, markups: string): Promise<LibraryItem> {
  const file = libraryFileOf(drawing);
  const before = file && (await library().find(file.id));
  const isBeside = before && (await rightsBeside(before))?.add;
  const place = isBeside ? before : { space: PERSONAL, parentId: null, name: drawing.name, mime: PDF_TYPE };
  return library().markOpened((await library().addDrawing(place, bytes, markups)).id);
}

/** How often each drawing had been saved when its account got it. */
const inAccounts = new WeakMap<Drawing, number>();

/** Whether the drawing in front came from an account that lacks what was saved since, on the disk for example. */
export function isAccountBehind(): boolean {
  const drawing = frontDrawing();
  return originOf(drawing)?.kind === "account" && drawing!.saves !== (inAccounts.get(drawing!) ?? 0);
}

async function saveToAccount(
  drawing: Drawing,
  { account, folder, name }: { readonly account: string; readonly folder: string | null; readonly name: string },
  within?: Turn,
): Promise<string> {
  const connector = await connectorOf(account);
  if (!connector.canWriteAt(folder)) {
    throw new Error("That location cannot take files; import the drawing to the library first.");
  }
  let savedName = "";
  const write: SaveWriter = async (picture, announce) => {
    const { bytes, breaks } = await currentAdapter().savePdfReport({ picture, hideMarkups: "all" });
    if (!(await agreesToBreak(breaks, "Save"))) return null;
    await announce([bytes]);
    ({ name: savedName } = await connector.write(folder, `${drawingBaseName(name)} (marked up).pdf`, bytes));
    return { ok: true };
  };
  if (!(await runSave(drawing, write, within))) throw new Error("The drawing was not saved.");
  inAccounts.set(drawing, drawing.saves);
  bumpHubVersion(); // the button for it has seen the save already
  return `Saved as ${savedName}.`;
}

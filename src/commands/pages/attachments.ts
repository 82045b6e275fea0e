/** The files that a drawing carries: attached to it as a whole, in a portfolio, or pinned to its pages. */

import { downloadBlob } from "@app/drawings/exporting/downloads";
import { fileForOthers, presentFiles } from "@app/drawings/exporting/presentFiles";
import { countText, shortenName } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { assertInFront, frontDrawing } from "@app/state/drawing/front";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { type PinnedFile, pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { type FilePickLimits, type LimitedPick, limitFilePick } from "@app/widgets/view-aids/limitFilePick";
import type { Point } from "@quorvel/core/geometry/geometry";
import { messageOf } from "@quorvel/core/messageOf";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DocumentFacts } from "@quorvel/editing/pages/files/document-facts/documentFacts";
import { chooseTool } from "../tool-choice/chooseTool";
import { assertPagesUnlocked, bytesForEdit, currentBytes, wholeDrawingBytes } from "./command-frame/drawingBytes";
import { op } from "./command-frame/op";
import { reopenWith, replaceBytes } from "./command-frame/reopening";
import { FileReading } from "./fileReading";
import { readThroughWorker } from "./workerClient";

export type CarriedFiles = Pick<DocumentFacts, "attachments" | "portfolio">;

/**
 * 25 MB for each file and 100 MB together, with a megabyte of 1,048,576 bytes.
 */
const ATTACH_PICK_LIMITS: FilePickLimits = { files: 50, eachBytes: 26_214_400, totalBytes: 104_857_600 };
const UNKNOWN_TYPE = "application/octet-stream";

/**
 * Loaded when a command first needs it; later calls get the same module.
 */
const attachments = () => import("@quorvel/editing/pages/files/attachments");
const portfolios = () => import("@quorvel/editing/pages/files/portfolio");

export const carriedFilesReading = new FileReading<CarriedFiles>({
  name: "attached files",
  read: (bytes) => readThroughWorker(bytes, "facts"),
});

/** The files of the drawing in front, while somebody follows them. */
export const carriedFilesStore = carriedFilesReading.store;
/**
 * Gives back the function that ends the following.
 */
export const followCarriedFiles = carriedFilesReading.follow;

export function readCarriedFilesNow(): Promise<void> {
  return carriedFilesReading.readNow(true);
}

/** The drawing is the one that was in front when the person asked for files. */
export async function addAttachments(picked: readonly File[], drawing = frontDrawing()): Promise<boolean> {
  // Done before the command begins; when it gives no files, the drawing stays as it is.
  const files = await presentFiles("Add attachments", picked, fileForOthers);
  if (!files) return false;
  // The drawing goes along in `of`, because another one can come to the front while the files are
  // being prepared.
  return op(
    "Add attachments",
    async () => {
      assertPagesUnlocked();
      const bytes = await bytesForEdit();
      const { addAttachmentsToFile, listAttachments } = await attachments();
      // Counted in the same bytes that are written into below, so the number handed to the limits
      // fits the file that is changed.
      const { embedded } = await listAttachments(bytes);
      const { kept, note } = limitFilePick(files, ATTACH_PICK_LIMITS, embedded.length);
      // Ends the command before any bytes are replaced.
      if (kept.length === 0) throw new Error(note ?? "Choose at least one file");
      const count = countText(kept.length, "file");
      const contents = await contentsOf(kept);
      // Awaited before the toast, so success is told only once the new bytes are in place.
      await replaceBytes(`Attach ${count}`, (await addAttachmentsToFile(bytes, contents)).bytes);
      const done = `Attached ${count}`;
      const notes = await notesOn(contents, note);
      // Shown as an error although files were attached, for example "Attached 1 file. film.mov was
      // left out: over 25.0 MB."
      if (notes) showToast(`${done}. ${notes}`, "error");
      else showToast(done);
    },
    { of: drawing },
  );
}

export function removeAttachment(key: string): Promise<boolean> {
  return op("Remove attachment", async () => {
    const { removeAttachments } = await attachments();
    // The bytes are fetched inside the command, when its turn has come, and not when the person
    // clicked.
    await replaceBytes(`Remove ${key}`, await removeAttachments(await bytesForEdit(), [key]));
  });
}

/** Takes the keys of all files of the portfolio in their new order. */
export function reorderPortfolioFiles(keys: readonly string[]): Promise<boolean> {
  return op("Reorder portfolio", async () => {
    const { reorderPortfolio } = await portfolios();
    await replaceBytes("Reorder portfolio files", await reorderPortfolio(await bytesForEdit(), keys));
  });
}

/**
 * The file is found by its key, which stays valid when the order of the files changes.
 */
export function renamePortfolioItem(key: string, name: string): Promise<boolean> {
  return op("Rename portfolio file", async () => {
    const { renamePortfolioFile } = await portfolios();
    await replaceBytes("Rename portfolio file", await renamePortfolioFile(await bytesForEdit(), key, name));
  });
}

export function downloadAttachment(key: string, fileName: string, mime: string | null): Promise<boolean> {
  // Only the way of reading differs between attachments and paperclips, so it is handed over as a
  // function and `download` does the rest.
  return download(fileName, mime ?? UNKNOWN_TYPE, async (bytes) => (await attachments()).readAttachment(bytes, key));
}

/** Paperclips are named by their object in the file: "12 0 R". */
export function downloadPageAttachment(reference: string, fileName: string): Promise<boolean> {
  const read = async (bytes: Uint8Array) => (await attachments()).readPageAttachment(bytes, reference);
  return download(fileName, UNKNOWN_TYPE, read);
}

/** Reading changes nothing, so it waits for no other command. */
async function download(
  fileName: string,
  mime: string,
  read: (bytes: Uint8Array) => Promise<Uint8Array>,
): Promise<boolean> {
  // Taken before the first wait, so the download stays tied to the drawing it was asked for, even
  // if another comes to the front meanwhile.
  const drawing = frontDrawing();
  try {
    // Bytes already at hand are preferred; the whole drawing is fetched only when there are none.
    return downloadBlob(await read(currentBytes() ?? (await wholeDrawingBytes())), fileName, mime, drawing);
  } catch (error) {
    reportEngineFailure("Download attachment", error);
    return false;
  }
}

/** Lets the person click the place on a page where these files are pinned. */
export async function startPin(files: readonly File[], drawing = frontDrawing()): Promise<boolean> {
  // Runs outside `op`, as the drawing is not changed yet, so failures have to be turned into a
  // toast here.
  try {
    const { PAGE_ATTACH_LIMITS } = await attachments();
    const present = await Promise.all(files.map(fileForOthers));
    const { kept, note }: LimitedPick<File> = limitFilePick(present, PAGE_ATTACH_LIMITS);
    if (kept.length === 0) throw new Error(note ?? "Choose at least one file");
    // The contents are read now and kept in memory with the box until `pinFiles` takes them. The
    // names are shortened for display only; the files keep their full ones.
    const pin = { names: kept.map(({ name }) => shortenName(name)), files: await contentsOf(kept) };
    // Reading the files took time. If another drawing came to the front meanwhile, this stops
    // before the box is set, or the files could be pinned to the wrong drawing.
    assertInFront(drawing);
    chooseTool("select");
    const box = { purpose: "pin", pages: [], page: null, rect: null, pin } as const;
    // Set in one go, so the box never shows together with an open dialog or menu.
    pagePanelStore.set({ box, dialog: null, menu: null });
    // The files already wait for their place here, so a note does not make the result false.
    const notes = await notesOn(pin.files, note);
    if (notes) showToast(notes, "error");
    return true;
  } catch (error) {
    showToast(messageOf(error), "error");
    return false;
  }
}

/** Pins the files that wait for their place. */
export async function pinFiles(page: PageNumber, place: Point): Promise<boolean> {
  const files = pagePanelStore.get().box?.pin?.files ?? [];
  // Nothing waits for a place, so the click is no pin: no command is started and no toast appears.
  if (files.length === 0) return false;
  return op("Pin files", async () => {
    const { addPageAttachments } = await attachments();
    // Pages are counted from 1 in the app and from 0 in the file, so page 1 becomes 0. The count
    // in the messages is the one that comes back from the writing.
    const { bytes, count } = await addPageAttachments(await bytesForEdit(), page - 1, place, files);
    await reopenWith(`Pin ${countText(count, "file")} to page`, bytes);
    showToast(`Pinned ${countText(count, "file")} to page ${page}`);
  });
}

/** The new place is a box in the space of the paperclip's page. */
export function movePageAttachment(reference: string, rect: readonly number[]): Promise<boolean> {
  return op("Move paperclip", async () => {
    const { setPageAttachmentRect } = await attachments();
    await reopenWith("Move paperclip", await setPageAttachmentRect(await bytesForEdit(), reference, rect));
  });
}

export function deletePageAttachment(reference: string): Promise<boolean> {
  return op("Delete paperclip", async () => {
    const { removePageAttachment } = await attachments();
    // The reference is looked up in the bytes fetched here, so it must come from the current state
    // of the file.
    await reopenWith("Delete paperclip", await removePageAttachment(await bytesForEdit(), reference));
    showToast("Paperclip deleted");
  });
}

/** What has to be said about files that others get inside the drawing, and about those that were left out; "" for nothing. */
async function notesOn(files: readonly PinnedFile[], leftOut: string | null): Promise<string> {
  const { hiddenInsideText } = await import("@app/drawings/exporting/hiddenInFile");
  const hidden = await Promise.all(files.map(({ name, data }) => hiddenInsideText(name, data)));
  // The note on left-out files comes first and gets its full stop here. Files with nothing to tell
  // give an empty text, which the filter drops, so no stray blanks remain.
  return [leftOut && `${leftOut}.`, ...hidden].filter(Boolean).join(" ");
}

/**
 * Keeps the order of the files. If one can't be read, the whole call fails and none is used. A
 * file without a time of change gets the present one.
 */
async function contentsOf(files: readonly File[]): Promise<PinnedFile[]> {
  return Promise.all(
    files.map(async (file) => ({
      name: file.name,
      data: new Uint8Array(await file.arrayBuffer()),
      mime: file.type,
      modified: file.lastModified > 0 ? new Date(file.lastModified) : new Date(),
    })),
  );
}

import { openDocumentIsSigned } from "@app/commands/pages/command-frame/changeDrawing";
import { copyOfOpenPdf, notInCopyText } from "@app/drawings/exporting/pdfCopies";
import { bytesWithoutHidden } from "@app/drawings/exporting/presentFiles";
import { isPdfContent } from "@app/model/pdfFiles";
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing } from "@app/state/drawing/front";
import { sessionAllows } from "@app/state/engine-access/sessionPermissions";
import { libraryFileOf } from "../../library/store/libraryFiles";
import type { LibraryItem } from "../../library/store/libraryItems";
import { markedUpFile } from "../../library/store/markedUpFile";
import { library } from "../../library/store/opened";
import { openLibrary } from "../../library/store/openLibrary";
import { uniqueItemName } from "../../namesAndJoinCodes";
import { FirstOffers } from "../client/fileMarkups";
import type { NewSession, SessionServerApi } from "../protocol/SessionServerApi";
import type { SessionRow } from "../protocol/sessionRecords";

/** A drawing that a session is to be started with. */
export interface SessionDrawing {
  readonly name: string;
  /** What it was taken from: two drawings may have one name. */
  readonly source: unknown;
  /** What people don't see of it; empty when that is nothing. */
  readonly note?: string;
  readonly read: () => Promise<Uint8Array>;
}

export function drawingOfFile(file: File): SessionDrawing {
  const read = async () => {
    const bytes = await bytesWithoutHidden(file);
    if (!isPdfContent(bytes)) throw new Error(`${file.name} could not be read as a PDF.`);
    return bytes;
  };
  return { name: file.name, source: [file.name, file.size, file.lastModified].join("/"), read };
}

export function drawingOfLibrary(item: LibraryItem): SessionDrawing {
  return { name: item.name, source: item.id, read: () => markedUpFile(item, { leavesOutHidden: true }) };
}

/** The drawing as it is now, without its hidden markups. Fails with a sentence when it must not be shared. */
export async function drawingInFront(): Promise<SessionDrawing> {
  const drawing = frontDrawing();
  if (!drawing) throw new Error("Open a drawing first.");
  if (drawing.lock) {
    throw new Error("Password protected: save an unprotected copy first");
  }
  if (!sessionAllows("saveCopy", drawing)) throw new Error("The session owner has not allowed you to save copies.");
  const { name } = drawing;
  // Writing which layers show would break the signatures.
  const isSigned = await openDocumentIsSigned();
  const { bytes, left, holdsDeleted } = await copyOfOpenPdf({ keepsLayers: isSigned, drawing });
  if (holdsDeleted) await (await import("@app/drawings/exporting/hiddenInFile")).askAboutRemains(name, "Share");
  return {
    name,
    source: sourceOf(drawing),
    note: notInCopyText(left, isSigned ? 0 : undefined),
    read: async () => bytes,
  };
}

function sourceOf(drawing: Drawing): string {
  return libraryFileOf(drawing)?.id ?? drawing.id;
}

/** What a session with these drawings calls the one in front; null when that isn't among them. */
export function nameOfFront(drawings: readonly SessionDrawing[]): string | null {
  const front = frontDrawing();
  return (front && drawings.find(({ source }) => source === sourceOf(front))?.name) ?? null;
}

/** Each drawing once. Those of one name, as from two folders, get a number. */
export function withAdded(
  drawings: readonly SessionDrawing[],
  added: readonly SessionDrawing[],
): readonly SessionDrawing[] {
  const all = [...drawings];
  for (const one of added) {
    if (all.some(({ source }) => source === one.source)) continue;
    const taken = all.map(({ name }) => name);
    all.push({ ...one, name: uniqueItemName(one.name, taken) });
  }
  return all;
}

export async function latestOfLibrary(): Promise<readonly LibraryItem[]> {
  await openLibrary();
  return library().latest(8);
}

/** Starts a session with its drawings, or none at all: what fails halfway is taken back. */
export async function startSession(
  api: SessionServerApi,
  session: NewSession,
  drawings: readonly SessionDrawing[],
  signal: AbortSignal,
): Promise<SessionRow> {
  if (drawings.length === 0) throw new Error("Add at least one drawing.");
  const row = await api.create(session);
  const offers = new FirstOffers(api, row.id);
  try {
    for (const { name, read } of drawings) {
      signal.throwIfAborted();
      const bytes = await read();
      const document = await api.addDocument(row.id, name, bytes);
      if (document) await offers.offer(document.id, bytes);
    }
    signal.throwIfAborted();
    return row;
  } catch (error) {
    await api.remove(row.id).catch(() => {}); // the first failure is the one to tell
    throw error;
  } finally {
    offers.end();
  }
}

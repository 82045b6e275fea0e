import { keepFile } from "@app/drawings/exporting/downloads";
import { uniqueName } from "@app/model/uniqueName";
import { sessionRefuses } from "@app/state/engine-access/sessionPermissions";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { fitsZip, writeZip, type ZippedFile } from "@quorvel/core/zip/storedZip";
import { originOf } from "../../library/store/origins";
import type { SessionServerApi } from "../protocol/SessionServerApi";
import type { SessionContents, SessionDocument } from "../protocol/sessionRecords";
import { drawingWithMarkups, markupsInFile, type NameOf, recordsOf } from "./sessionDrawing";

export interface DownloadProgress {
  readonly done: number;
  readonly total: number;
  /** The drawing that is being fetched; empty at the end. */
  readonly name: string;
}

const TOO_MUCH = "That is too much for one ZIP file; download the drawings in smaller groups.";

/** Saves all drawings of a session with their markups as one zip, and gives how many there were; 0 when nothing was saved. */
export async function downloadSessionZip(
  api: SessionServerApi,
  session: string,
  onProgress: (progress: DownloadProgress) => void,
  nameOf: NameOf,
): Promise<number> {
  const contents = await api.markups(session);
  const { info, documents } = contents;
  const total = documents.length;
  if (total === 0) throw new Error("The session has no drawings.");
  if (isRefused(documents)) return 0;
  const files: ZippedFile[] = [];
  for (const [done, document] of documents.entries()) {
    onProgress({ done, total, name: document.name });
    files.push(...(await filesOf(api, contents, document, nameOf)));
    if (!fitsZip(files.map(({ name, bytes }) => ({ name, size: bytes.length })))) throw new Error(TOO_MUCH);
  }
  onProgress({ done: total, total, name: "" });
  const names = distinctNames(files.map(({ name }) => archiveName(name)));
  const named = files.map(({ bytes }, index) => ({ name: names[index]!, bytes }));
  const fileName = `${(info.name || "session").replace(/[\\/:*?"<>|]/g, "-")}.zip`;
  return (await keepFile(writeZip(named, new Date()), fileName, "application/zip", null)) ? total : 0;
}

/** The session's owner forbids copies of what is open here. */
function isRefused(documents: readonly SessionDocument[]): boolean {
  const ids = new Set(documents.map(({ id }) => id));
  return viewerStore.get().tabs.tabs.some(({ drawing }) => {
    const origin = originOf(drawing);
    return origin?.kind === "session" && ids.has(origin.id) && sessionRefuses("saveCopy", drawing);
  });
}

/** Where the markups can't be written into a drawing, as into a protected one, they stand beside it. */
async function filesOf(
  api: SessionServerApi,
  { info, markups }: SessionContents,
  { id, name }: SessionDocument,
  nameOf: NameOf,
): Promise<ZippedFile[]> {
  const file = await api.document(info.id, id);
  const own = markups.filter(({ docId }) => docId === id);
  const records = recordsOf(own, nameOf, await markupsInFile(file, own));
  const stem = name.replace(/\.pdf$/i, "");
  const fileName = stem === name ? `${name}.pdf` : name;
  try {
    return [{ name: fileName, bytes: await drawingWithMarkups(file, own, records) }];
  } catch (error) {
    console.warn(`The markups could not be written into ${name}:`, error);
    const xfdf = new TextEncoder().encode(writeXfdf(records));
    const beside = records.length > 0 ? [{ name: `${stem} (markups).xfdf`, bytes: xfdf }] : [];
    return [{ name: fileName, bytes: file }, ...beside];
  }
}

/** A name that every system takes: a path of plain names, parted by slashes. */
export function archiveName(name: string): string {
  const pieces = name.replaceAll("\\", "/").split("/");
  const kept = pieces.filter((piece) => !["", ".", ".."].includes(piece)).map(cleanPiece);
  return kept.join("/") || "file";
}

function cleanPiece(piece: string): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  return piece.replace(/[<>:"|?*\u0000-\u001f]/g, "_").replace(/[. ]+$/, "") || "_";
}

/** The names as they are, but for those that stand before already, whatever their case: these get a number. */
export function distinctNames(names: readonly string[]): string[] {
  const taken = new Set<string>();
  return names.map((name) => uniqueName(name, taken));
}

import { type FileHandle, open, stat } from "node:fs/promises";
import type { AppendResult } from "@quorvel/core/bridge/files";
import { diskReason } from "./access/diskReason";
import { MAX_FILE_BYTES } from "./access/readPdf";

const MIN_UPDATE_BYTES = 20;
/** Pages that come from other files are part of an update, too. */
export const MAX_UPDATE_BYTES = MAX_FILE_BYTES;

/** How much of an update, and of a file, is looked at for its end. */
const UPDATE_TAIL_BYTES = 64;
const FILE_TAIL_BYTES = 2048;
const PDF_END = /startxref[\t-\r \xa0]+\d{1,15}[\t-\r \xa0]*%%EOF[\t-\r \xa0]*$/;

export function looksLikeUpdate(bytes: Uint8Array): boolean {
  return bytes.length >= MIN_UPDATE_BYTES && bytes.length <= MAX_UPDATE_BYTES && endsAsPdf(bytes, UPDATE_TAIL_BYTES);
}

function endsAsPdf(bytes: Uint8Array, tailLength: number): boolean {
  return PDF_END.test(Buffer.from(bytes.subarray(-tailLength)).toString("latin1"));
}

/** As the page is answered, but for the state that the file is in then. */
export type Appended = Omit<Extract<AppendResult, { ok: true }>, "state"> | Refusal;
type Refusal = Extract<AppendResult, { ok: false }>;

/**
 * Appends an update to a PDF in place, so that a big file needn't be written again. Nothing is written unless the file
 * still has its size; when the write fails, it is as long again as the update expected. `fileSize` is larger than that
 * when the file's end broke off, as after a loss of power: the update takes the place of that end.
 */
export async function appendUpdate(
  target: string,
  expectedSize: unknown,
  bytes: unknown,
  fileSize = expectedSize,
): Promise<Appended> {
  const started = performance.now();
  if (!Number.isSafeInteger(expectedSize) || (expectedSize as number) <= 0) return failure("Nothing to save.");
  if (!(bytes instanceof Uint8Array) || !looksLikeUpdate(bytes)) {
    return failure("The update to save was not in the form a PDF update takes.");
  }
  const size = expectedSize as number;
  let file: FileHandle | null = null;
  try {
    file = await open(target, "r+");
    const refusal = await refusalOf(file, size, fileSize as number);
    if (refusal) return refusal;
    await append(file, size, bytes);
    if (!(await isInPlace(file, target, size, bytes))) return changedOnDisk();
    return { ok: true, size: size + bytes.length, ms: Math.round(performance.now() - started) };
  } catch (error) {
    return failure(appendErrorMessage(error as NodeJS.ErrnoException));
  } finally {
    await file?.close().catch(() => {}); // what was written is on the disk already
  }
}

async function refusalOf(file: FileHandle, size: number, fileSize: number): Promise<Refusal | null> {
  const found = await file.stat();
  if (!found.isFile()) return failure("This drawing has no file to save to. Use Save As.");
  const losesRevision = fileSize > size && (await endsAsPdfAt(file, fileSize));
  const endsWell = await endsAsPdfAt(file, size);
  // The size comes last, so that nobody who saves at the same time is written over.
  if ((await file.stat()).size !== fileSize || size > fileSize || losesRevision) return changedOnDisk();
  if (endsWell) return null;
  return { ...failure("The file does not end as a PDF does, so it was not saved into."), mismatch: "no-pdf-end" };
}

async function endsAsPdfAt(file: FileHandle, end: number): Promise<boolean> {
  const tail = new Uint8Array(Math.min(end, FILE_TAIL_BYTES));
  const { bytesRead } = await file.read(tail, 0, tail.length, end - tail.length);
  return endsAsPdf(tail.subarray(0, bytesRead), FILE_TAIL_BYTES);
}

/** Whoever saved at the same moment may have put another file there, or have written over the update. */
async function isInPlace(file: FileHandle, target: string, size: number, bytes: Uint8Array): Promise<boolean> {
  const [mine, there] = await Promise.all([file.stat({ bigint: true }), stat(target, { bigint: true })]);
  if (mine.ino !== there.ino || there.size !== BigInt(size + bytes.length)) return false;
  const end = new Uint8Array(Math.min(bytes.length, FILE_TAIL_BYTES));
  await file.read(end, 0, end.length, size + bytes.length - end.length);
  return Buffer.compare(end, bytes.subarray(-end.length)) === 0;
}

async function append(file: FileHandle, size: number, bytes: Uint8Array): Promise<void> {
  try {
    for (let done = 0; done < bytes.length; ) {
      const { bytesWritten } = await file.write(bytes, done, bytes.length - done, size + done);
      if (bytesWritten === 0) throw new Error("short write");
      done += bytesWritten;
    }
    await file.truncate(size + bytes.length); // an end that broke off may have been longer
    await file.datasync();
  } catch (error) {
    await file.truncate(size).catch(() => {}); // the first error tells more
    throw error;
  }
}

function changedOnDisk(): Refusal {
  return { ...failure("The file changed on disk since it was opened, so it was not saved into."), mismatch: "changed" };
}

function failure(error: string) {
  return { ok: false, error } as const;
}

function appendErrorMessage(error: NodeJS.ErrnoException): string {
  const { code } = error;
  const failed = "The drawing could not be saved";
  if (["EBUSY", "ETXTBSY", "EPERM", "EACCES", "EROFS"].includes(code ?? "")) {
    return `${failed}. It may be open in another program, or read-only.`;
  }
  return `${failed}: ${code === "ENOSPC" ? "the disk is full." : diskReason(error)}`;
}

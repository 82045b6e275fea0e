import { askOnce } from "@quorvel/core/events/workerReply";
import type {
  DocumentSecurity,
  GivenNumbers,
  SentSecurity,
} from "@quorvel/pdf/security/document-security/documentSecurity";
import { type FileResult, type FileWork, runFileWork } from "./runFileWork";

export interface FileWorkRequest {
  readonly work: FileWork;
  readonly security: SentSecurity | null;
}

export type FileWorkReply =
  | {
      readonly result: FileResult;
      /** The original file itself is the result. */
      readonly isSame: boolean;
      readonly numbers: GivenNumbers | null;
    }
  | { readonly error: string };

/** Smaller files are done before a worker has started. */
const WORKER_MIN_BYTES = 8 * 1024 * 1024;

/** Two files that are encrypted at a time would take the same object numbers, so each waits for the one before it. */
const turns = new WeakMap<DocumentSecurity, Promise<unknown>>();

/** Does work on a file beside the page, which a big one would hold up for seconds. */
export function doFileWork(work: FileWork, lock: DocumentSecurity | null): Promise<FileResult> {
  if (!lock) return runBeside(work, null);
  const before = turns.get(lock) ?? Promise.resolve();
  const done = before.catch(() => {}).then(() => runBeside(work, lock));
  turns.set(lock, done);
  return done;
}

export function encryptFile(plain: Uint8Array, lock: DocumentSecurity): Promise<Uint8Array> {
  return written({ kind: "encrypt", plain }, lock);
}

/** As `encryptedUpdate`. */
export function updateEncryptedFile(
  original: Uint8Array,
  plainOriginal: Uint8Array,
  plain: Uint8Array,
  lock: DocumentSecurity,
): Promise<Uint8Array> {
  return written({ kind: "update", original, plainOriginal, plain }, lock);
}

/** Whether a file keeps to the standards that it says it keeps to, as far as that can be told. */
export async function stillKeepsClaims(file: Uint8Array): Promise<boolean> {
  const work = { kind: "checkClaims", original: file } as const;
  return (await doFileWork(work, null).catch(() => null))?.bytes === file;
}

/** Null for a file that isn't under this protection. */
export async function decryptFile(bytes: Uint8Array, lock: DocumentSecurity): Promise<Uint8Array | null> {
  return (await doFileWork({ kind: "decrypt", bytes }, lock)).bytes;
}

async function written(work: FileWork, lock: DocumentSecurity): Promise<Uint8Array> {
  const { bytes } = await doFileWork(work, lock);
  if (!bytes) throw new Error("The file could not be encrypted");
  return bytes;
}

async function runBeside(work: FileWork, lock: DocumentSecurity | null): Promise<FileResult> {
  const isQuick = work.kind !== "checkClaims" && sizeOf(work) < WORKER_MIN_BYTES;
  const reply = isQuick ? null : await askWorker({ work, security: lock?.toSend() ?? null });
  // A save never fails because its worker doesn't start, as when the page's server is gone.
  if (!reply) return runFileWork(work, lock);
  if ("error" in reply) throw new Error(reply.error);
  const { result, isSame, numbers } = reply;
  if (lock && numbers) lock.continueAfter(numbers);
  return isSame && "original" in work ? { ...result, bytes: work.original } : result;
}

function sizeOf(work: FileWork): number {
  return Object.values(work).reduce((size, part) => size + (part instanceof Uint8Array ? part.length : 0), 0);
}

/** Null when there is no worker to ask. */
async function askWorker(request: FileWorkRequest): Promise<FileWorkReply | null> {
  if (typeof Worker === "undefined") return null;
  const worker = new Worker(new URL("./fileWorker.ts", import.meta.url), { type: "module", name: "quorvel-file" });
  return askOnce<FileWorkReply>(worker, request).catch(() => null);
}

import { lossText, readableBytes, UnknownProtectionError } from "@app/adapter/documents/lifecycle/fileBytes";
import { WrongPasswordsError } from "@app/adapter/documents/protectedOpening";
import { joinFiles } from "@app/commands/pages/joinFiles";
import { presentFile, withLayersOfTab } from "@app/drawings/exporting/presentFiles";
import { openNewFile } from "@app/drawings/opening/openBytes";
import { replacedFileNote } from "@app/drawings/tabs/replacedFile";
import { countText } from "@app/model/wording";
import { showToast } from "@app/state/app-store/toasts";
import { reportEngineFailure } from "@app/state/engine-access/adapterAccess";
import { needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import type { QuorvelDesktop } from "@quorvel/core/bridge/quorvelDesktop";
import { messageOf } from "@quorvel/core/messageOf";
import type { CombineEntry, CombineOptions, CombineResult } from "@quorvel/editing/pages/files/combineFiles";
import type { PdfSink } from "@quorvel/editing/pages/files/pdfWriter";
import type { DocumentSecurity } from "@quorvel/pdf/security/document-security/documentSecurity";

const WINDOW_BYTES = 16_777_216;

/** A file that waits to be combined. */
export interface CombineSource {
  readonly id: number;
  readonly name: string;
  /** Read again when its turn comes; or, for one that was protected or damaged, what it was opened as. */
  readonly content: File | Uint8Array;
  /** Of a protected file. */
  readonly lock: DocumentSecurity | null;
  /** Nobody opens the file without one. */
  readonly hasPassword: boolean;
  /** What is missing in a damaged file. */
  readonly loss: string | null;
  readonly pages: number;
  readonly signed: boolean;
  /** Of the picked file. */
  readonly size: number;
}

const PASSWORD_TRIES = 3;

/** Reads a picked file, or an open drawing as it stands in its tab. Fails with a sentence. */
export async function openFileForCombine(picked: File, id: number): Promise<CombineSource> {
  const { name } = picked;
  const { COMBINE_LIMITS } = await import("@quorvel/editing/pages/files/combineFiles");
  if (picked.size > COMBINE_LIMITS.fileBytes) throw new Error(`${name} is larger than 1 GB.`);
  const source = await readSource(picked, await presentFile(picked), id).catch((error) => {
    throw notAdded(name, error);
  });
  if (source.pages === 0) throw new Error(`${name} has no pages, so it was not added.`);
  return source;
}

async function readSource(picked: File, file: File, id: number): Promise<CombineSource> {
  const { name } = picked;
  const [{ hasSignature }, { loadPdf }] = await Promise.all([
    import("@quorvel/editing/pages/files/document-facts/documentFacts"),
    import("@quorvel/editing/pages/frame/loadAndSavePdf"),
  ]);
  const bytes = await readFileChunked(file);
  const readable = await readableBytes(bytes, name, undefined, { passwordTries: PASSWORD_TRIES });
  const pages = await withLayersOfTab(picked, readable.bytes);
  const document = await loadPdf(pages);
  return {
    ...{ id, name, lock: readable.lock, hasPassword: readable.hasPassword },
    content: pages === bytes ? file : pages,
    loss: lossText(name, readable),
    pages: document.getPageCount(),
    signed: hasSignature(document),
    size: file.size,
  };
}

function notAdded(name: string, cause: unknown): Error {
  if (cause instanceof UnknownProtectionError) {
    return new Error(`${name} is protected in a way that cannot be combined. Save an unprotected copy first.`, {
      cause,
    });
  }
  if (cause instanceof WrongPasswordsError) {
    return new Error(`${name} was not added: the password was wrong three times.`, { cause });
  }
  const isGivenUp = messageOf(cause) === needsPasswordText;
  const reason = isGivenUp ? "needs a password, so it was not added" : "could not be read as a PDF";
  return new Error(`${name} ${reason}.`, { cause });
}

/** Larger results go to the disk while they are made, where there is a shell that writes them. */
const STREAM_FROM_BYTES = 67_108_864;
const RESULT_NAME = "Combined.pdf";
const CANCELLED = "Combine was cancelled. Nothing was changed.";

/** Joins files to a new drawing. False when nothing came of it, which the person is told. */
export async function combineFiles(
  sources: readonly CombineSource[],
  options: Pick<CombineOptions, "signal" | "onProgress"> = {},
): Promise<boolean> {
  const desktop = globalThis.window?.quorvelDesktop;
  const size = sources.reduce((total, source) => total + source.size, 0);
  try {
    const made = await (desktop && size >= STREAM_FROM_BYTES
      ? combineToDisk(desktop.streamSave, sources, options)
      : combineInMemory(sources, options));
    if (!made) return false;
    const { place, renamed, note } = made;
    const fields = renamed === 1 ? "1 form field was renamed" : `${renamed} form fields were renamed`;
    const isOpen = sources.some(({ lock }) => lock) ? ". The combined file has no password" : "";
    const done = `Combined ${countText(sources.length, "file")}${place}${renamed > 0 ? `. ${fields}` : ""}${isOpen}`;
    showToast(note ? `${done}. ${note}` : done, note ? "error" : "info");
    return true;
  } catch (error) {
    if (options.signal?.aborted) showToast(CANCELLED);
    else reportEngineFailure("Combine files", error);
    return false;
  }
}

interface Combined {
  /** The end of the sentence that tells where the result is. */
  readonly place: string;
  readonly renamed: number;
  /** Why the result isn't shown. */
  readonly note?: string | null;
}

async function combineInMemory(sources: readonly CombineSource[], options: CombineOptions): Promise<Combined | null> {
  const { bytes, renamed } = await joinFiles(entriesOf(sources, options.signal), options);
  // One that opens without a password would guard none of the others.
  const byPassword = sources.toSorted((a, b) => Number(b.hasPassword) - Number(a.hasPassword));
  const [guard = null] = byPassword.flatMap(({ name, lock }) => (lock ? [{ name, lock }] : []));
  if (!(await openNewFile(bytes, RESULT_NAME, guard))) return null; // the page shows why
  return { place: "", renamed: renamed.length };
}

async function combineToDisk(
  streamSave: QuorvelDesktop["streamSave"],
  sources: readonly CombineSource[],
  options: CombineOptions,
): Promise<Combined | null> {
  const save = await streamSave.begin(RESULT_NAME, null);
  if (!save) {
    showToast(CANCELLED);
    return null;
  }
  const unwritten = () => new Error(`${save.name} could not be written.`);
  const sink: PdfSink = {
    async write(part) {
      if (!(await streamSave.append(save.id, part))) throw unwritten();
    },
  };
  let combined: CombineResult;
  try {
    combined = await joinFiles(entriesOf(sources, options.signal), { ...options, sink });
  } catch (error) {
    await streamSave.abort(save.id);
    throw error;
  }
  const saved = await streamSave.end(save.id);
  if (!saved) throw unwritten();
  return { place: ` into ${saved.name}`, renamed: combined.renamed.length, note: replacedFileNote(saved) };
}

function entriesOf(sources: readonly CombineSource[], signal: AbortSignal | undefined): CombineEntry[] {
  return sources.map(({ name, content, size }) => ({
    name,
    size,
    load: async () => (content instanceof Uint8Array ? content : readFileChunked(content, signal)),
  }));
}

/** Reads a file piece by piece, so that a big one can be given up. */
async function readFileChunked(file: Blob, signal?: AbortSignal): Promise<Uint8Array> {
  const bytes = new Uint8Array(file.size);
  for (let start = 0; start < bytes.length; start += WINDOW_BYTES) {
    if (signal?.aborted) throw new Error("Reading was cancelled. Nothing was changed.");
    bytes.set(new Uint8Array(await file.slice(start, start + WINDOW_BYTES).arrayBuffer()), start);
  }
  return bytes;
}

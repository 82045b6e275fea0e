import { scanFile, showToast } from "@app/state/app-store";
import { askForPassword, needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { looksSigned } from "@quorvel/forms/digital/verification/looksSigned";
import { type BlobLike, blobByteReader, type MemoryRangeSource } from "@quorvel/pdf/files/byteRangeSources";
import { TooManyPagesError, tellsTooManyPages } from "@quorvel/pdf/files/pageLimit";
import { MARKUP_FILE_LIMITS, RangedPdfReader } from "@quorvel/pdf/files/ranged-reader";
import { withReachablePages } from "@quorvel/pdf/files/reachablePages";
import { cmapBaseUrl, openPdfWithRenderer, PasswordCancelledError } from "@quorvel/viewer/document/opening";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer";
import { damagedText } from "./fileBytes";
import { SteadyFile } from "./steadyFile";

/** Smaller ones go to the renderer whole: of thousands of markups it would ask the busy page for part after part. */
const READ_BY_PARTS_FROM = 16_777_216;

/** A file that the renderer has open. */
export interface ShownFile {
  readonly backend: PdfDocument;
  /** What the renderer goes on reading until it is closed; null for bytes. */
  readonly source: SteadyFile | null;
  /** Lets big parts of the bytes be read, too: they wait while the first page is drawn. */
  readonly releaseRanges: () => void;
}

/** A file that is opened before it is to be shown. */
export interface FileAhead {
  readonly content: Uint8Array | BlobLike;
  readonly opening: Promise<ShownFile>;
  /** It is what the drawing in front will hold, and takes its place unnoticed. */
  readonly isSameDrawing: boolean;
}

export interface OpenFileOptions {
  readonly name: string;
  readonly signal?: AbortSignal;
  /** Told of the password that opened the file. */
  readonly onPassword?: (password: string) => void;
  /** Nobody is asked for a password before that. */
  readonly isWanted?: Promise<void>;
}

/** Opens bytes, or a file that is read part by part. Fails with a sentence, and leaves nothing open then. */
export async function openShownFile(content: Uint8Array | BlobLike, options: OpenFileOptions): Promise<ShownFile> {
  const { name, signal, onPassword, isWanted } = options;
  const lost = new AbortController();
  const lostText = `${name} can't be read any more. It may have been moved or changed`;
  const tellLost = () => {
    lost.abort();
    showToast(`${lostText}: close it and open it again.`, "error");
  };
  const source = content instanceof Uint8Array ? null : new SteadyFile(content, tellLost);
  const ranges: MemoryRangeSource[] = [];
  const open = async () => {
    const readable = source ? ((await readableByParts(source)) ?? source) : (content as Uint8Array);
    return openPdfWithRenderer(readable, {
      signal: signal ? AbortSignal.any([signal, lost.signal]) : lost.signal,
      staysRanged: true,
      localRangeMinBytes: READ_BY_PARTS_FROM,
      spareWorker: true,
      cMapUrl: cmapBaseUrl(),
      rendererSrc: RENDERER_WORKER_SCRIPT,
      glyphAdvances: true,
      onContentTooLarge: () =>
        showToast(`Parts of ${name} can't be shown: they would take more memory than there is.`, "error"),
      onLocalRanges(held) {
        held.hold();
        ranges.push(held);
      },
      async getPassword({ incorrect }) {
        await isWanted;
        const password = await askForPassword(name, incorrect, signal);
        if (password !== null) onPassword?.(password);
        return password;
      },
    });
  };
  const backend = await open().catch((error) => {
    source?.close();
    signal?.throwIfAborted();
    if (error instanceof TooManyPagesError) throw error;
    if (lost.signal.aborted) throw new Error(`${lostText}: open it again.`);
    throw new Error(error instanceof PasswordCancelledError ? needsPasswordText : damagedText(name), { cause: error });
  });
  if (backend.pageCount === 0) {
    source?.close();
    await backend.destroy();
    throw new Error("the file has no pages");
  }
  return {
    backend,
    source,
    releaseRanges() {
      for (const held of ranges) held.release();
    },
  };
}

/** What the viewer reads of a file that needn't be held; null for one that can't be read, or added to, without that. */
export async function readableByParts(file: BlobLike): Promise<BlobLike | null> {
  const reader = await rangedReader(file);
  const { updateTarget } = await import("@quorvel/annotations/pdf/writing/fileUpdate");
  const end = reader && (await updateTarget(file, reader));
  return reader && end && withReachablePages(file, reader, end);
}

/** Whether a file can be worked on without being held: its pages are reached, and updates can be appended. */
export async function isReadByParts(file: BlobLike): Promise<boolean> {
  return (await readableByParts(file)) !== null;
}

/** Whether a file holds a signature. One whose form doesn't tell is looked through. */
export function isSignedShownFile(file: BlobLike): Promise<boolean> {
  return scanFile(file, looksSigned, async () => (await rangedReader(file))?.signedByForm() ?? null);
}

async function rangedReader(file: BlobLike): Promise<RangedPdfReader | null> {
  const reader = await RangedPdfReader.open(blobByteReader(file), MARKUP_FILE_LIMITS);
  // The renderer would go through them all before it shows the first.
  if (reader && (await tellsTooManyPages(reader))) throw new TooManyPagesError();
  return reader?.isIndexWhole && !reader.encrypted ? reader : null;
}

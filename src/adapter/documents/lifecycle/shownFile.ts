import { askForPassword, needsPasswordText } from "@app/state/engine-access/passwordPrompt";
import { notePartlyShown } from "@app/state/partlyShown";
import type { MemoryRangeSource } from "@quorvel/pdf/files/byte-ranges/memoryRangeSource";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import { TooManyPagesError } from "@quorvel/pdf/files/pageLimit";
import { cmapBaseUrl } from "@quorvel/viewer/document/opening/dataFolders";
import { openPdfWithRenderer } from "@quorvel/viewer/document/opening/openPdfWithRenderer";
import { PasswordCancelledError } from "@quorvel/viewer/document/opening/passwordPrompt";
import type { PdfDocument } from "@quorvel/viewer/document/pdf-document/pdfDocument";
import { RENDERER_WORKER_SCRIPT } from "@quorvel/viewer/document/renderer/loadRenderer";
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
  readonly firstAnswers?: Uint8Array;
}

/** Opens bytes, or a file that is read part by part. Fails with a sentence, and leaves nothing open then. */
export async function openShownFile(content: Uint8Array | BlobLike, options: OpenFileOptions): Promise<ShownFile> {
  const { name, signal, onPassword, isWanted, firstAnswers } = options;
  const lost = new AbortController();
  const lostText = `${name} can't be read any more. It may have been moved or changed`;
  const tellLost = () => {
    lost.abort();
    void tell(`${lostText}: close it and open it again.`);
  };
  const source = content instanceof Uint8Array ? null : new SteadyFile(content, tellLost);
  const ranges: MemoryRangeSource[] = [];
  let backend: PdfDocument | null = null;
  let isPartly = false;
  const open = async () => {
    const readable = source ? await partsOf(source) : (content as Uint8Array);
    return openPdfWithRenderer(readable, {
      signal: signal ? AbortSignal.any([signal, lost.signal]) : lost.signal,
      staysRanged: true,
      localRangeMinBytes: READ_BY_PARTS_FROM,
      spareWorker: true,
      firstAnswers,
      cMapUrl: cmapBaseUrl(),
      rendererSrc: RENDERER_WORKER_SCRIPT,
      glyphAdvances: true,
      onContentTooLarge() {
        isPartly = true;
        if (backend) notePartlyShown(backend);
        void tell(`Parts of ${name} can't be shown: they would take more memory than there is.`);
      },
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
  backend = await open().catch((error) => {
    source?.close();
    signal?.throwIfAborted();
    if (error instanceof TooManyPagesError) throw error;
    if (lost.signal.aborted) throw new Error(`${lostText}: open it again.`);
    throw new Error(error instanceof PasswordCancelledError ? needsPasswordText : damagedText(name), { cause: error });
  });
  if (isPartly) notePartlyShown(backend);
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

export function damagedText(name: string): string {
  return `${name} could not be opened. Check the file is a PDF that opens elsewhere, then try again.`;
}

// The page's first drawing is bytes, and opens before there is anything of the application but this.

async function partsOf(file: BlobLike): Promise<BlobLike> {
  const { readableByParts } = await import("./fileByParts");
  return (await readableByParts(file)) ?? file;
}

async function tell(text: string): Promise<void> {
  const { showToast } = await import("@app/state/app-store/toasts");
  showToast(text, "error");
}

import type { BlobRangeSource } from "@quorvel/pdf/files/byte-ranges/blobRangeSource";
import type { MemoryRangeSource } from "@quorvel/pdf/files/byte-ranges/memoryRangeSource";
import type { BlobLike, ByteRangeReader } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import type { RecyclePlan } from "../../rendering/recycling/rendererRecycler";
import type { MainWorker, RendererDocument, RendererLibrary } from "../renderer/rendererLibrary";
import type { RendererWorker } from "../renderer/workers";

/** A web address, bytes in memory, a file, or what is read like one. */
export type DrawingSource = string | URL | Uint8Array | Blob | BlobLike;

export interface OpenDrawingOptions {
  readonly signal?: AbortSignal;
  /** The renderer's module; loaded when it isn't given. */
  readonly lib?: RendererLibrary;
  /** Takes the worker that `useSharedPdfWorker` made ahead. */
  readonly spareWorker?: boolean;
  /** What the renderer has said of the first sheet of these bytes, packed. For the spare worker only. */
  readonly firstAnswers?: Uint8Array;
  /** The first password to try. */
  readonly password?: string;
  /** Asks the user; anything but a text cancels the opening. */
  readonly getPassword?: (question: { readonly incorrect: boolean }) => unknown;
  /** Address of the script that draws pages in a worker: `RENDERER_WORKER_SCRIPT`. Without it the page draws them. */
  readonly rendererSrc?: string;
  readonly standardFontDataUrl?: string;
  readonly cMapUrl?: string;

  /** These four are for web addresses. */
  readonly disableRange?: boolean;
  readonly rangeChunkSize?: number;
  readonly httpHeaders?: Readonly<Record<string, string>>;
  readonly withCredentials?: boolean;

  /** Bytes from this length on are handed to the renderer piece by piece. */
  readonly localRangeMinBytes?: number;
  readonly onLocalRanges?: (source: MemoryRangeSource) => void;
  readonly onBlobRanges?: (source: BlobRangeSource) => void;
  /** The file is never read whole, and no page before it is looked at. */
  readonly staysRanged?: boolean;

  /** Called once when a part of the drawing is left out because it would take all memory. */
  readonly onContentTooLarge?: () => void;

  /** See `DocumentOptions`. */
  readonly reportScripts?: boolean;
  readonly glyphAdvances?: boolean;
  readonly maxReadBytes?: number;
}

/** Opens a second renderer document from bytes, for pictures that the first can't draw. It leaves the bytes alone. */
export type DeriveDocument = (bytes: Uint8Array) => Promise<RendererDocument>;

/** What a document over the renderer is made with, besides the renderer's own document. */
export interface DocumentOptions {
  /** The whole file, when it was opened from memory. */
  readonly bytes?: Uint8Array;
  /** Of the whole file, when they were read ahead. */
  readonly objects?: PdfObjects;
  readonly blob?: BlobLike;
  /** Reads the file piece by piece. */
  readonly ranged?: ByteRangeReader;
  /** Pages are read when they are looked at. Until then they are taken to be like the first ones. */
  readonly staysRanged?: boolean;
  readonly fileLength?: number;
  /** The one that opened the file. */
  readonly password?: string;
  readonly derive?: DeriveDocument;
  readonly cMapUrl?: string;
  /** Whether widgets tell their scripts. */
  readonly reportScripts?: boolean;
  /** Whether text runs carry an advance for each character. */
  readonly glyphAdvances?: boolean;
  /** The most that is read to have the whole file. */
  readonly maxReadBytes?: number;
}

/** What opening asks of the document that it makes. */
export interface OpenedDocument {
  adoptWorker(worker: MainWorker): void;
  useRendererRecycling(makeWorker: (oldWorker: RendererWorker) => RendererWorker | null, plan: RecyclePlan): void;
  drawingListPages(): unknown;
  listTransferStats(): unknown;
  destroy(): Promise<void>;
}

export type CreateDocument<Opened extends OpenedDocument> = (
  document: RendererDocument,
  options: DocumentOptions,
) => Promise<Opened>;

import { readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import type { BlobLike, ByteRangeReader } from "@quorvel/pdf/files/byte-ranges/ranges";
import { RangedPdfReader } from "@quorvel/pdf/files/ranged-reader/rangedPdfReader";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { wholeReadAllowed } from "../../rendering/memoryBudget";
import { unlessAborted } from "../unlessAborted";
import type { DeriveDocument, DocumentOptions } from "./openingOptions";

/** What further renderer documents of the same file are made from. */
export interface FurtherSource {
  readonly derive: DeriveDocument;
  /** The whole file; null when it is read by ranges. */
  readonly bytes: Uint8Array | null;
}

/**
 * What an open drawing knows of its file beside the renderer: its objects, or else a way to read them, which may come
 * later than the drawing itself.
 */
export class DocumentFile {
  #objects: PdfObjects | null;
  #derivation: FurtherSource | null = null;
  readonly #derive: DeriveDocument | null;
  #ranged: ByteRangeReader | null = null;
  #rangedReader: Promise<RangedPdfReader | null> | null = null;
  #blob: BlobLike | null = null;
  #blobBytes: Promise<Uint8Array> | null = null;
  #blobObjects: Promise<PdfObjects | null> | null = null;
  #password: string | undefined;
  #waiting: (() => void)[] = [];
  #destroyed = false;

  /** `bytes` are the whole file that the objects were read from. */
  constructor(objects: PdfObjects | null, bytes: Uint8Array | null, options: DocumentOptions) {
    const { derive = null, ranged = null, blob, password } = options;
    this.#objects = objects;
    this.#derive = derive;
    if (objects) {
      if (derive) this.#derivation = { derive, bytes };
      return;
    }
    this.#password = password;
    if (ranged && derive) {
      this.#ranged = ranged;
      this.#derivation = { derive, bytes: null };
    }
    if (blob && !this.#ranged && wholeReadAllowed(blob.size)) this.#blob = blob;
  }

  get objects(): PdfObjects | null {
    return this.#objects;
  }

  get derivation(): FurtherSource | null {
    return this.#derivation;
  }

  get ranged(): ByteRangeReader | null {
    return this.#ranged;
  }

  /** The bytes of a picked file that is kept until its objects are known; null without one. */
  wholeFileBytes(): Promise<Uint8Array> | null {
    const blob = this.#blob;
    if (blob) this.#blobBytes ??= readByteRange(blob, 0, blob.size);
    return this.#blobBytes;
  }

  /** A reader of the file's objects by ranges; null without a source for them, or when it can't read them. */
  async rangedObjects(): Promise<RangedPdfReader | null> {
    const source = this.#ranged;
    if (source) this.#rangedReader ??= RangedPdfReader.open(source, {}, { password: this.#password });
    return this.#rangedReader;
  }

  /** The file's objects as soon as there are any; null when there will be none, or when the signal aborts. */
  async whenObjects(signal?: AbortSignal): Promise<PdfObjects | null> {
    if (this.#objects || this.#destroyed || signal?.aborted) return this.#objects;
    if (this.#blob) this.#blobObjects ??= this.#readBlobObjects();
    return unlessAborted(this.#blobObjects ?? this.#untilAdopted(), signal);
  }

  /** Takes the objects of the whole file, which replace every other way to it. */
  adoptObjects(objects: PdfObjects, bytes: Uint8Array): void {
    this.#objects = objects;
    if (this.#derive) this.#derivation = { derive: this.#derive, bytes };
    this.#ranged = null;
    this.#rangedReader = null;
    this.#forgetBlob();
    this.#wake();
  }

  /** Takes a way to read the file by ranges. False when there is a way already. */
  adoptRanged(source: ByteRangeReader, password?: string): boolean {
    if (this.#destroyed || this.#objects || this.#ranged || !this.#derive) return false;
    this.#ranged = source;
    this.#password = password;
    this.#rangedReader = null;
    this.#derivation = { derive: this.#derive, bytes: null };
    this.#forgetBlob();
    this.#wake();
    return true;
  }

  destroy(): void {
    this.#destroyed = true;
    this.#forgetBlob();
    this.#wake();
  }

  async #readBlobObjects(): Promise<PdfObjects | null> {
    try {
      const bytes = await this.wholeFileBytes();
      if (!bytes || this.#destroyed) return null;
      const objects = PdfObjects.open(bytes, { password: this.#password });
      return objects.trailer ? objects : null;
    } catch {
      return null; // the file was moved or taken away
    }
  }

  async #untilAdopted(): Promise<PdfObjects | null> {
    await new Promise<void>((resolve) => this.#waiting.push(resolve));
    return this.#objects;
  }

  #forgetBlob(): void {
    this.#blob = null;
    this.#blobBytes = null;
    this.#blobObjects = null;
  }

  #wake(): void {
    for (const wake of this.#waiting.splice(0)) wake();
  }
}

import type { ImagePlace } from "./drawnPictures";
import type { PictureKind, Reason } from "./pictureFacts";

export interface DownsampleOptions {
  /** 150 unless it is given; taken between 36 and 1200. */
  readonly targetDpi?: number;
  /** 1 to 100; 75 unless it is given. */
  readonly jpegQuality?: number;
  /** Whether colour pictures may become JPEG. They may unless this is exactly false. */
  readonly lossy?: boolean;
  /** How many times the target a resolution must be before a picture is made smaller: 1.5 unless it is given. */
  readonly threshold?: number;
  /** Smaller pictures are left alone. */
  readonly minBytes?: number;
  /** In milliseconds. What comes later is left alone. */
  readonly budgetMs?: number;
  readonly decodeBudgetBytes?: number;
  /** Whether to tell what became of each picture. */
  readonly details?: boolean;
  /** Whether pictures written into the content of a page are handled as well. */
  readonly inline?: boolean;
  readonly onProgress?: (done: number, total: number) => void;
}

/** What became of one picture. */
export interface ImageDetail {
  /** Its object, "12 0", or "inline". */
  readonly id: string;
  readonly inline?: boolean;
  readonly at?: ImagePlace;
  readonly width: number;
  readonly height: number;
  readonly newWidth: number;
  readonly newHeight: number;
  /** Stored lengths in bytes. */
  readonly before: number;
  readonly after: number;
  readonly status: "changed" | "skipped";
  readonly reason?: Reason;
  readonly colour?: "grey" | "colour";
  readonly kind?: PictureKind;
  /** How like the old picture the new one is, in dB. */
  readonly psnr?: number;
}

export type LargestImage = Pick<ImageDetail, "id" | "before" | "after" | "at">;

export interface ImageResult {
  /** How many pictures were met. */
  readonly images: number;
  readonly downsampled: number;
  readonly recompressed: number;
  /** Stored lengths of the pictures that were decoded. */
  readonly bytesBefore: number;
  readonly bytesAfter: number;
  /** How often each reason occurred. */
  readonly skipped: Readonly<Record<Reason, number>>;
  readonly details?: readonly ImageDetail[];
  readonly largest?: LargestImage;
}

const MAX_DETAILS = 500;

/** Adds up what became of the pictures of a document. */
export class PictureReport {
  images = 0;
  #downsampled = 0;
  #recompressed = 0;
  #bytesBefore = 0;
  #bytesAfter = 0;
  readonly #skipped = new Map<Reason, number>();
  readonly #details: ImageDetail[] = [];
  #largest: LargestImage | undefined;

  /** `wasDecoded`: only those pictures count for the bytes. */
  add(detail: ImageDetail, wasDecoded: boolean): void {
    const { id, before, after, at, status, reason, width, height, newWidth, newHeight } = detail;
    if (wasDecoded) {
      this.#bytesBefore += before;
      this.#bytesAfter += after;
    }
    if (status === "changed") {
      this.#recompressed++;
      if (newWidth !== width || newHeight !== height) this.#downsampled++;
    } else if (reason) this.#skipped.set(reason, (this.#skipped.get(reason) ?? 0) + 1);
    if (this.#details.length < MAX_DETAILS) this.#details.push(detail);
    if (!this.#largest || before > this.#largest.before) this.#largest = { id, before, after, ...(at && { at }) };
  }

  result(withDetails: boolean): ImageResult {
    return {
      images: this.images,
      downsampled: this.#downsampled,
      recompressed: this.#recompressed,
      bytesBefore: this.#bytesBefore,
      bytesAfter: this.#bytesAfter,
      skipped: Object.fromEntries(this.#skipped),
      ...(withDetails && { details: this.#details, ...(this.#largest && { largest: this.#largest }) }),
    };
  }
}

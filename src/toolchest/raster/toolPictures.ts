import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { BtxItem } from "../btx/file";

/** A resource that is a JPEG file too large for a tool. */
export interface LargeJpeg {
  /** Its place among the tool's resources. */
  readonly index: number;
  readonly bytes: Uint8Array;
  readonly width: number;
  readonly height: number;
}

/** The picture of a stamp tool; null when it has none that can be used. */
export const stampToolPicture: (item: BtxItem, maxBytes?: number) => MarkupPicture | null = notBuilt;
/** The first one among the tool's resources. */
export const largeJpegResource: (item: BtxItem) => LargeJpeg | null = notBuilt;

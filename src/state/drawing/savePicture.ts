import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { MarkupWriteOptions } from "@quorvel/annotations/pdf/writing/markupWriteOptions";
import type { FileToken } from "@quorvel/core/bridge/files";
import type { BlobLike } from "@quorvel/pdf/files/byte-ranges/ranges";
import type { Drawing } from "./drawing";

/**
 * All that a save may look at once it has begun, beside the file members of its drawing. The person goes on drawing, or
 * changes the tab, while it is being written.
 */
export interface SavePicture {
  readonly drawing: Drawing;
  readonly token: FileToken | null;
  /** With the values typed into form fields; a `BlobLike` for a drawing that is read by ranges. */
  readonly bytes: Uint8Array | BlobLike;
  readonly markups: readonly Annotation[];
  /** The ids of the markups that a layer or a filter kept off the sheet. */
  readonly unseen?: ReadonlySet<string>;
  /** Worked out when the picture was taken: nothing in them may ask the engine. */
  readonly options: MarkupWriteOptions;
  /** The drawing's count of changes when the picture was taken. */
  readonly changes: number;
}

import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** Where something is pasted. */
export interface PastePosition {
  readonly page: PageIndex;
  readonly point: Point;
  /** What is pasted begins there; otherwise it is centred there. */
  readonly atPointer: boolean;
}

/** Copying and pasting markups, texts and pictures. Without a position the pointer's counts, or the middle of the view. */
export interface ClipboardOperations {
  /** Listens to the page's copy and paste events until the function that it gives is called. */
  installClipboard(): () => void;
  copyMarkups(): void;
  pasteFromClipboard(position?: PastePosition | null): void;
  /** For the press of the paste key. */
  pasteByKey(event: KeyboardEvent): void;
  placeImageAsStamp(picture: Blob, position?: PastePosition | null): Promise<void>;
  pasteText(text: string, position?: PastePosition | null): void;
}

import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import type { KeptAppearance } from "@quorvel/annotations/pdf/reading/keptAppearance";
import type { OwnLook } from "@quorvel/viewer/layers/markup-and-highlight/markupSource";

/** Pictures of markups as the file itself draws them, made when a page first needs them. */
export interface OwnLookPictures {
  readonly size: number;
  readonly heldPixels: number;
  /** The markup looks as it did when it was read. */
  unedited(markup: Annotation): boolean;
  drawsOwnLook(markup: Annotation): boolean;
  /** As `MarkupPictures` says. With `onlyWhenNone` a picture of another size will do. */
  pictureFor(markup: Annotation, zoom: number, onlyWhenNone?: boolean): OwnLook | null | undefined;
  /** The pages moved. */
  remap(appearances: readonly KeptAppearance[]): void;
  dispose(): void;
}

import type { PageView } from "@quorvel/core/geometry/geometry";
import type { PictureSlot } from "./pictureSlot";

/** A page that has an element. */
export interface BuiltPage {
  index: number;
  view: PageView;
  readonly root: HTMLElement;
  /** The picture at the shown zoom, whole or of the part near the window. */
  readonly main: PictureSlot;
  /** A coarser one of the whole page beneath it. */
  readonly backdrop: PictureSlot;
  /** Whether the page was just turned, and shows its old pictures turned until the new one is drawn. */
  isTurning: boolean;
}

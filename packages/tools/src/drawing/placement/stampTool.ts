/*
 * Builds a stamp annotation from the two points of a press, keeping the proportions of the stamp.
 * The usual size is settled once in the constructor, from the given size, the picture or a plain
 * default. For each pair of points buildShape reads the rotation of the page view, and the box is
 * then worked out in page units for that rotation. The same rotation is stored beside the box, so
 * the two have to be changed together.
 */
import { rectAbout } from "@quorvel/annotations/geometry/bounds/boxKinds";
import type { Annotation, MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import type { PageRotation, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { rotatedSize } from "@quorvel/core/geometry/page";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { pageViewFor } from "../defaults/pagePoints";
import { CLICK_SIZE } from "../pointerDrag";
import { turnedBox } from "../turnedBox";
import { TwoPointTool, type TwoPointToolOptions } from "../two-point/twoPointTool";

export interface StampToolOptions extends TwoPointToolOptions {
  readonly stampName: string;
  readonly image?: MarkupPicture | null;
  /** Points of paper; by default the picture's shape says it. */
  readonly size?: Size | null;
}

const PLAIN_SIZE: Size = Object.freeze({ width: 150, height: 50 });
const LONGER_SIDE = 200;

/** Places a stamp: a click in its own size, a drag as large as fits. */
export class StampTool extends TwoPointTool {
  readonly #name: string;
  readonly #image: MarkupPicture | null;
  readonly #size: Size;

  constructor({ stampName, image = null, size = null, ...options }: StampToolOptions) {
    super({ name: "stamp", snap: false }, options);
    this.#name = stampName;
    this.#image = image;
    this.#size = size ?? sizeOfPicture(image);
  }

  /**
   * A click without any drag still gets a box of the usual size, so no pair of points is turned
   * down.
   */
  protected override isTooSmall(): boolean {
    return false;
  }

  protected override buildShape(page: number, start: Point, end: Point, pointer: ViewerPointer): Annotation | null {
    const rotation = pageViewFor(this.requireContext(), page, pointer)?.rotation ?? 0;
    return this.upsert("stamp", {
      ...this.styleFields(page),
      page,
      box: this.#boxFor(page, start, end, rotation),
      rotation,
      name: this.#name,
      image: this.#image,
    });
  }

  /** The largest box of the stamp's shape between the points; a click, or a drag without room, takes the usual size. */
  #boxFor(page: number, start: Point, end: Point, rotation: PageRotation): Rect {
    const size = { width: this.unitsOn(page, this.#size.width), height: this.unitsOn(page, this.#size.height) };
    const { width, height } = rotatedSize(size, rotation);
    const [dx, dy] = [end.x - start.x, end.y - start.y];
    // The tighter side limits the scale. A 150 by 50 stamp dragged over 300 by 200 units gets
    // min(2, 4) = 2 and becomes 300 by 100. A purely level or upright drag gets 0.
    const scale = Math.min(Math.abs(dx) / width, Math.abs(dy) / height);
    // Tests the fitted box, not the length of the drag: 300 by 0 units has scale 0 and counts as a
    // click. The box then takes the unrotated size, about the start.
    if (Math.max(width, height) * scale <= this.unitsOn(page, CLICK_SIZE))
      return rectAbout(start, size.width, size.height);
    // The start stays a corner of the box, which grows towards the pointer. With scale 2, a drag
    // to the left puts the far corner of that stamp at start.x - 300.
    const corner = {
      x: start.x + (dx < 0 ? -width : width) * scale,
      y: start.y + (dy < 0 ? -height : height) * scale,
    };
    return turnedBox(rectFromTwoPoints(start, corner), rotation);
  }
}

function sizeOfPicture(image: MarkupPicture | null): Size {
  // Written as a negated test so that NaN fails it as well as zero, which would make the division
  // below useless.
  if (!image || !(image.pixelWidth > 0 && image.pixelHeight > 0)) return PLAIN_SIZE;
  // The longer side always becomes 200, so small pictures are enlarged: 800 by 400 pixels gives
  // 200 by 100, and 50 by 100 gives 100 by 200.
  const scale = LONGER_SIDE / Math.max(image.pixelWidth, image.pixelHeight);
  return { width: image.pixelWidth * scale, height: image.pixelHeight * scale };
}

import type { GreyPicture } from "@app/state/engine-access/operations/pagePictures";
import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { GreyImage } from "./symbolMatch";

/** In whole pixels of a picture. */
interface PixelBox {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** A direction on the colour wheel: red is 1, 0. */
type Hue = Point;

/** A symbol that was cut out, with the colour by which its copies can be told: null for one that is black or has several. */
export interface CutSymbol {
  readonly image: GreyImage;
  readonly hue: Hue | null;
}

/** How many hues are told apart, as steps around the wheel. Pixels that have none follow them. */
const HUES = 24;
const BLACK = HUES;
const PAPER = HUES + 1;
/** Pixels whose hues are no more steps apart are drawn in one colour: their edges mix with what lies beside them. */
const NEAR = 2;
/** Paler pixels are paper. */
const LEAST_INK = 32;
/** Pixels with less colour in their ink are black. */
const LEAST_COLOUR = 1 / 3;
/** In pixels: how far beside its box a symbol is looked at. The gaps in dashed lines are shorter. */
const BESIDE = 5;
/** So much may be drawn in other colours, as a part of what has the symbol's own: more is a letter that tells it from others. */
const MOST_OTHERS = 0.2;

export function cutSymbol(picture: GreyPicture, box: PixelBox): CutSymbol {
  const hue = hueOf(picture, box);
  return { image: withHue(partOf(picture, box), hue), hue };
}

/** The picture in grey, with what is drawn in the colour beside it. */
export function withHue({ width, height, data, colours }: GreyPicture, hue: Hue | null): GreyImage {
  if (!hue) return { width, height, data };
  const coloured = new Uint8Array(width * height);
  for (let pixel = 0; pixel < coloured.length; pixel++) coloured[pixel] = 255 - inkOf(hue, colours, pixel);
  return { width, height, data, coloured };
}

function partOf(picture: GreyPicture, { left, top, width, height }: PixelBox): GreyPicture {
  const data = new Uint8Array(width * height);
  const colours = new Uint8ClampedArray(4 * data.length);
  for (let row = 0; row < height; row++) {
    const first = picture.width * (top + row) + left;
    data.set(picture.data.subarray(first, first + width), width * row);
    colours.set(picture.colours.subarray(4 * first, 4 * (first + width)), 4 * width * row);
  }
  return { width, height, data, colours };
}

/** Where a pixel lies on the colour wheel: greys in its middle, pure colours 255 away from it. */
function placeOf(colours: Uint8ClampedArray, pixel: number): Point {
  const first = 4 * pixel;
  const [red, green, blue] = [colours[first]!, colours[first + 1]!, colours[first + 2]!];
  const seen = colours[first + 3]! / 255;
  return { x: seen * (red - (green + blue) / 2), y: (seen * (green - blue) * Math.sqrt(3)) / 2 };
}

/** How much of a hue a pixel holds, up to 255: none where it is black, or a sixth of the wheel away. */
function inkOf(hue: Hue, colours: Uint8ClampedArray, pixel: number): number {
  const { x, y } = placeOf(colours, pixel);
  return clamp(x * hue.x + y * hue.y - Math.abs(x * hue.y - y * hue.x) / Math.sqrt(3), 0, 255);
}

/** The hue of a pixel, in steps around the wheel. */
function stepOf(colours: Uint8ClampedArray, pixel: number): number {
  const first = 4 * pixel;
  const palest = Math.min(colours[first]!, colours[first + 1]!, colours[first + 2]!);
  const ink = ((255 - palest) * colours[first + 3]!) / 255;
  if (ink < LEAST_INK) return PAPER;
  const { x, y } = placeOf(colours, pixel);
  if (Math.hypot(x, y) < LEAST_COLOUR * ink) return BLACK;
  return (Math.round((Math.atan2(y, x) * HUES) / 2 / Math.PI) + HUES) % HUES;
}

/** The colour of a symbol among the wiring, walls and filled rooms around it. Null where it is black, or has several. */
function hueOf(picture: GreyPicture, { left, top, width, height }: PixelBox): Hue | null {
  const [inBox, beside] = [new Uint32Array(HUES + 2), new Uint32Array(HUES + 2)];
  for (let y = Math.max(0, top - BESIDE); y < Math.min(picture.height, top + height + BESIDE); y++) {
    for (let x = Math.max(0, left - BESIDE); x < Math.min(picture.width, left + width + BESIDE); x++) {
      const isInBox = x >= left && x < left + width && y >= top && y < top + height;
      (isInBox ? inBox : beside)[stepOf(picture.colours, picture.width * y + x)]!++;
    }
  }
  const line = (width + height) / 2;
  // What runs out of the box isn't the symbol's: each end beside it takes away as much as a line through the box has.
  const amounts = Array.from(inBox, (count, step) => Math.max(0, count - (beside[step]! * line) / BESIDE));
  const most = Math.max(...amounts.slice(0, HUES));
  const hue = amounts.indexOf(most);
  let [own, others] = [0, 0];
  for (const [step, amount] of amounts.entries()) {
    const away = Math.abs(step - hue);
    if (step < HUES && Math.min(away, HUES - away) <= NEAR) own += inBox[step]!;
    else others += amount;
  }
  // Less than half a line is a speck beside the symbol, or the rest of what runs out.
  if (most < line / 2 || others > MOST_OTHERS * own) return null;
  const angle = (hue * 2 * Math.PI) / HUES;
  return { x: Math.cos(angle), y: Math.sin(angle) };
}

import { latin1Bytes } from "@quorvel/pdf/objects/syntax/text";
import { type Entries, onFirstDocument, type PictureStream } from "../parsedDocument";
import { letGo, PackedScan, type Pixel } from "./packedScan";

/** The renderer decodes smaller pictures whole, on every device. */
const MIN_PIXELS = 2 ** 25;
/** A sheet of A0 has less at 600 dpi. */
const MAX_PIXELS = 600_000_000;
/** Of a picture in colours whose data is all there, more wouldn't be unpacked: this many samples fill a gigabyte. */
const MAX_COLOURED_PIXELS = 2 ** 30 / 3;

const BLACK = grey(0);
const WHITE = grey(255);
const CLEAR: Pixel = [0, 0, 0, 0];

/** What samples of 0 and 1 stand for. */
type Colours = readonly [Pixel, Pixel];

interface Name {
  readonly name: string;
  readonly constructor: { get(name: string): Name };
}

/**
 * Has the renderer's parsing side hand over large pictures in black and white as packed scans, which `drawScans` draws.
 * `tellTooLarge` hears of those that are left out.
 */
export function handOverScans(tellTooLarge: () => void): void {
  onFirstDocument((stream, trailer) => {
    const colours = new WeakMap<Entries, Colours>();
    takeForGrey(Object.getPrototypeOf(trailer), colours);
    packScans(ownerOf(stream, "getTransferableImage"), colours, tellTooLarge);
  });
}

function ownerOf<Kind extends object>(value: Kind, method: keyof Kind): Kind {
  return Object.hasOwn(value, method) ? value : ownerOf(Object.getPrototypeOf(value), method);
}

/** Only of pictures in plain grey does the renderer ask whether somebody else has decoded them. */
function takeForGrey(prototype: Entries, colours: WeakMap<Entries, Colours>): void {
  const { has } = prototype;
  prototype.has = function (key) {
    // With this it begins a picture.
    if (key === "OC" && isLarge(this) && !has.call(this, "SMask") && !has.call(this, "Mask")) {
      const own = coloursOf(this);
      if (own) {
        colours.set(this, own);
        this.set("ImageMask", false);
        this.set("BitsPerComponent", 1);
        this.set("ColorSpace", (this.get("Subtype") as Name).constructor.get("DeviceGray"));
      }
    }
    return has.call(this, key);
  };
}

function isLarge(dict: Entries): boolean {
  return Number(dict.get("Width")) * Number(dict.get("Height")) > MIN_PIXELS && dict.get("Subtype") !== undefined;
}

/** Undefined for colours that the renderer has to work out. */
function coloursOf(dict: Entries): Colours | undefined {
  if (dict.get("ImageMask") === true) return [BLACK, CLEAR];
  if (dict.get("BitsPerComponent") !== 1) return undefined;
  const space = dict.getArray("ColorSpace");
  if (!Array.isArray(space)) return undefined;
  const [family, base, last, table] = space as [Name?, unknown?, unknown?, (string | PictureStream)?];
  if (family?.name === "CalGray") return [BLACK, WHITE];
  if (family?.name === "ICCBased") {
    return (base as Partial<PictureStream> | undefined)?.dict?.get("N") === 1 ? [BLACK, WHITE] : undefined;
  }
  if (family?.name !== "Indexed" || last !== 1 || !table || !isLight(base)) return undefined;
  const values = typeof table === "string" ? latin1Bytes(table) : table.getBytes();
  if (values.length === 2) return [grey(values[0]), grey(values[1])];
  if (values.length !== 6) return undefined;
  const [red, green, blue, otherRed, otherGreen, otherBlue] = values;
  return [
    [red, green, blue, 255],
    [otherRed, otherGreen, otherBlue, 255],
  ];
}

/** Whether higher values are lighter, as on the screen: those of inks are darker. */
function isLight(space: unknown): boolean {
  const [family] = (Array.isArray(space) ? space : [space]) as [Name?];
  return ["DeviceGray", "CalGray", "DeviceRGB", "CalRGB", "ICCBased"].includes(family?.name ?? "");
}

function grey(value: number): Pixel {
  return [value, value, value, 255];
}

function packScans(prototype: PictureStream, colours: WeakMap<Entries, Colours>, tellTooLarge: () => void): void {
  prototype.getTransferableImage = async function (width, height) {
    const { dict } = this;
    const isTwoColoured = dict.get("BitsPerComponent") === 1;
    // Also where little data is there: the renderer would fill up all that is missing, and hear nobody meanwhile.
    if (width * height > (isTwoColoured ? MAX_PIXELS : MAX_COLOURED_PIXELS)) {
      tellTooLarge();
      throw new RangeError("A picture is too large to be shown");
    }
    if (!isTwoColoured || width * height <= MIN_PIXELS) return null;
    this.reset();
    const rows = await this.getImageData(Math.ceil(width / 8) * height);
    const [zero, one] = colours.get(dict) ?? [BLACK, WHITE];
    const decode = dict.getArray("Decode") as readonly number[] | undefined;
    const scan = PackedScan.pack(rows, { width, height }, decode && decode[0] > 0 ? [one, zero] : [zero, one]);
    // Else it would stay until the next sheet is decoded, too. Of a picture that isn't packed, it is the whole file's.
    if (rows.length > 0 && rows.buffer === this.buffer?.buffer) letGo(rows.buffer);
    return scan.buffer;
  };
}

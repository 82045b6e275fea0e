/**
 * A PNG file holds its pixels as a PDF may: packed, each row behind its filter. Those of a large picture are taken over as
 * they are. The library unpacks and packs them anew, at a second for 15 million pixels, while the page stands still.
 */

import { type PDFContext, PDFHexString, type PDFRef } from "@cantoo/pdf-lib";
import { viewBytes } from "@quorvel/core/bytes";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { hexText } from "@quorvel/core/hexText";
import { latin1Text } from "../objects/syntax/text";

/** In pixels. Smaller pictures are no work, and the library leaves out a mask that hides nothing. */
const LEAST_SIZE = 4_000_000;
const SLICE_MS = 12;
const HEAD_BYTES = 8;
const [GREY, COLOURS, PALETTE, GREY_AND_ALPHA, COLOURS_AND_ALPHA] = [0, 2, 3, 4, 6];
/** How many values a pixel has, without its opacity. */
const COMPONENTS = new Map([
  [GREY, 1],
  [COLOURS, 3],
  [PALETTE, 1],
  [GREY_AND_ALPHA, 1],
  [COLOURS_AND_ALPHA, 3],
]);

type Part = Uint8Array<ArrayBuffer>;

interface Png {
  readonly width: number;
  readonly height: number;
  readonly bits: number;
  readonly kind: number;
  readonly palette: Uint8Array | null;
  readonly pixels: Blob;
}

/** Null for a picture that is small, damaged, or written in another order than a PDF knows: the library embeds those. */
export async function embedPackedPng(context: PDFContext, bytes: Uint8Array): Promise<PDFRef | null> {
  const png = readPng(bytes);
  if (!png) return null;
  const { width, height, bits, kind, palette, pixels } = png;
  const components = COMPONENTS.get(kind)!;
  const hasAlpha = kind === GREY_AND_ALPHA || kind === COLOURS_AND_ALPHA;
  const colourBits = components * bits;
  const rowBytes = 1 + Math.ceil((width * (colourBits + (hasAlpha ? bits : 0))) / 8);
  const rows = pixels.stream().pipeThrough(new DecompressionStream("deflate"));
  const split = hasAlpha ? new SplitRows(rowBytes, colourBits / 8, bits / 8) : null;
  const pause = pauseEvery(SLICE_MS); // browsers pack and unpack in the page itself
  let left = rowBytes * height;
  for await (const part of partsOf(rows)) {
    left -= part.length;
    if (left < 0) return null;
    await split?.add(part);
    await pause();
  }
  if (left > 0) return null;

  const picture = (data: Uint8Array, colours: number, entries: object) => {
    const DecodeParms = { Predictor: 15, Colors: colours, BitsPerComponent: bits, Columns: width };
    const size = { Width: width, Height: height, BitsPerComponent: bits };
    const all = { Type: "XObject", Subtype: "Image", ...size, Filter: "FlateDecode", DecodeParms, ...entries };
    return context.register(context.stream(data, all));
  };
  const SMask = split ? picture(await split.alpha.done(), 1, { ColorSpace: "DeviceGray" }) : undefined;
  const ColorSpace = palette
    ? ["Indexed", "DeviceRGB", palette.length / 3 - 1, PDFHexString.of(hexText(palette))]
    : components === 1
      ? "DeviceGray"
      : "DeviceRGB";
  const data = split ? await split.colours.done() : new Uint8Array(await pixels.arrayBuffer());
  return picture(data, components, { ColorSpace, SMask });
}

function readPng(bytes: Uint8Array): Png | null {
  const view = viewBytes(bytes);
  const pixels: Part[] = [];
  let palette: Uint8Array | null = null;
  for (let at = HEAD_BYTES; at + 12 <= bytes.length; ) {
    const data = bytes.subarray(at + 8, at + 8 + view.getUint32(at)) as Part;
    const type = latin1Text(bytes.subarray(at + 4, at + 8));
    if (type === "tRNS" || type === "acTL") return null;
    if (type === "PLTE") palette = data;
    if (type === "IDAT") pixels.push(data);
    at += 12 + data.length;
  }
  const [width, height] = [view.getUint32(HEAD_BYTES + 8), view.getUint32(HEAD_BYTES + 12)];
  const [bits, kind, , , interlacing] = bytes.subarray(HEAD_BYTES + 16);
  const isKnown = COMPONENTS.has(kind) && (kind !== PALETTE || (palette && palette.length % 3 === 0));
  if (!isKnown || interlacing !== 0 || width * height < LEAST_SIZE) return null;
  return { width, height, bits, kind, palette: kind === PALETTE ? palette : null, pixels: new Blob(pixels) };
}

/** What a filter does to a value depends on nothing but the same value of the pixels beside it. */
class SplitRows {
  readonly colours = new Packer();
  readonly alpha = new Packer();
  /** In the row, and in the pixel. */
  #at = 0;
  #inPixel = 0;

  constructor(
    private readonly rowBytes: number,
    private readonly colourBytes: number,
    private readonly alphaBytes: number,
  ) {}

  async add(part: Uint8Array): Promise<void> {
    const { rowBytes, colourBytes, alphaBytes } = this;
    const [colours, alpha] = [new Uint8Array(part.length), new Uint8Array(part.length)];
    let [colourEnd, alphaEnd] = [0, 0];
    let [at, inPixel] = [this.#at, this.#inPixel];
    for (let index = 0; index < part.length; index++) {
      const byte = part[index];
      if (at === 0) {
        colours[colourEnd++] = byte;
        alpha[alphaEnd++] = byte;
      } else if (inPixel++ < colourBytes) {
        colours[colourEnd++] = byte;
      } else {
        alpha[alphaEnd++] = byte;
        if (inPixel === colourBytes + alphaBytes) inPixel = 0;
      }
      if (++at === rowBytes) at = 0;
    }
    [this.#at, this.#inPixel] = [at, inPixel];
    await Promise.all([this.colours.add(colours.subarray(0, colourEnd)), this.alpha.add(alpha.subarray(0, alphaEnd))]);
  }
}

class Packer {
  readonly #stream = new CompressionStream("deflate");
  readonly #writer = this.#stream.writable.getWriter();
  readonly #packed = new Response(this.#stream.readable).arrayBuffer();

  add(part: Part): Promise<void> {
    return this.#writer.write(part);
  }

  async done(): Promise<Uint8Array> {
    await this.#writer.close();
    return new Uint8Array(await this.#packed);
  }
}

/** Ends early where the data is damaged. */
async function* partsOf(stream: ReadableStream<Uint8Array>): AsyncGenerator<Uint8Array> {
  const reader = stream.getReader();
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) yield next.value;
  } catch {
    // What is missing tells it.
  } finally {
    void reader.cancel().catch(() => {});
  }
}

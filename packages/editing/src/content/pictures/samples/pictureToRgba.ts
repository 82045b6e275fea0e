/*
 * Turns the stored samples of a decoded picture into rows of RGBA bytes. Colour space and Decode
 * entry come from the stream's dictionary, size, bits and data from the decoded picture, so both
 * arguments have to belong to the same picture. The checks run first, and each can end the work
 * with a sentence in place of pixels. After them every sample serves as an index into a table of
 * decoded numbers, and a reader built once for the picture turns those numbers into a colour.
 */
import type { PDFDocument, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { lookupEntry, resolvedNumbers } from "../../../pages/frame/resolvedValues";
import { type DecodedPicture, isStencilMask } from "./decodedPicture";
import { isTintSpace, type PaletteColours, pictureColourOf, type SampleConverter, toRgb } from "./sampleColourSpaces";

const SAMPLE_BITS: readonly number[] = [1, 2, 4, 8, 16];
const MAX_KNOWN_TINTS = 200_000;

type Rgb = readonly [number, number, number];

/** The pixels in red, green, blue and alpha, or the sentence that tells why there are none. */
export function pictureToRgba(document: PDFDocument, stream: PDFStream, picture: DecodedPicture): Uint8Array | string {
  const { dict } = stream;
  if (isStencilMask(dict)) return "A stencil mask has no colours of its own, so it is not saved as a picture.";
  const space = lookupEntry(dict, "ColorSpace");
  const colour = pictureColourOf(document, space);
  if (!colour) {
    return isTintSpace(document, space)
      ? "This picture's Separation or DeviceN colour has a tint function (or an alternate colour space) that is not read here, so it is not saved as a file."
      : "This picture's colour space (Lab or one that is not read) is not saved as a file here.";
  }
  const { bpc, width, height, data } = picture;
  if (!SAMPLE_BITS.includes(bpc)) return `A picture with ${bpc} bits to a sample is not saved as a file here.`;
  const isIndexed = "indexed" in colour;
  if (isIndexed && bpc === 16) return "An indexed picture cannot have 16 bit samples.";
  const components = isIndexed ? 1 : colour.plain.n;
  const rowBytes = Math.ceil((width * components * bpc) / 8);
  // Rows start on whole bytes, so 3 grey pixels of 1 bit still take a full byte each row. Without
  // this check the reads below could run past the end of the data.
  if (data.length < rowBytes * height) return "The picture's data is shorter than its size says.";
  const tables = decodeTables(resolvedNumbers(document, lookupEntry(dict, "Decode")), components, bpc, isIndexed);
  const colourOf = isIndexed ? paletteReader(colour.indexed, tables[0]) : plainReader(colour.plain, tables);
  if (!colourOf) return "The picture's palette is empty.";
  // The loop writes only three bytes of each pixel; the fourth keeps this 255 and makes the
  // picture opaque.
  const pixels = new Uint8Array(width * height * 4).fill(255);
  // One array serves all pixels, so a reader must not hold on to it.
  const samples = new Array<number>(components).fill(0);
  for (let row = 0, to = 0; row < height; row++) {
    for (let column = 0; column < width; column++, to += 4) {
      for (let component = 0; component < components; component++) {
        samples[component] = sampleAt(data, row * rowBytes, column * components + component, bpc);
      }
      const [red, green, blue] = colourOf(samples);
      pixels[to] = red;
      pixels[to + 1] = green;
      pixels[to + 2] = blue;
    }
  }
  return pixels;
}

/** Of samples with 16 bits only the upper 8. */
function sampleAt(data: Uint8Array, rowStart: number, index: number, bits: number): number {
  if (bits >= 8) return data[rowStart + (index * bits) / 8];
  const place = index * bits;
  // Works for 1, 2 and 4 bits, where no sample crosses a byte. With 2 bits, index 5 has place 10:
  // byte 1, shifted right by 8 - 2 - 2 = 4, then masked with 3.
  return (data[rowStart + (place >> 3)] >> (8 - bits - (place & 7))) & (2 ** bits - 1);
}

/** For each component, the number that each value of a sample stands for. */
function decodeTables(
  decode: readonly number[],
  components: number,
  bits: number,
  isIndexed: boolean,
): readonly Float64Array[] {
  // Samples of 16 bits arrive cut to their upper 8, so 256 entries are the most a table needs.
  const largest = 2 ** Math.min(bits, 8) - 1;
  return Array.from({ length: components }, (_, component) => {
    const usual = [0, isIndexed ? largest : 1];
    // A Decode entry of the wrong length is ignored as a whole. With [1 0] and 1 bit, sample 0
    // becomes 1 and sample 1 becomes 0; an indexed picture without one keeps its values as entry
    // numbers.
    const [low, high] = decode.length === 2 * components ? decode.slice(2 * component, 2 * component + 2) : usual;
    return Float64Array.from({ length: largest + 1 }, (_, value) => low + (value * (high - low)) / largest);
  });
}

function paletteReader({ base, hival, palette }: PaletteColours, table: Float64Array) {
  // The palette may hold fewer entries than hival promises: 6 bytes over an RGB base make 2, even
  // if hival is 255.
  const count = Math.min(hival + 1, Math.floor(palette.length / base.n));
  if (count === 0) return null;
  const entries = Array.from({ length: count }, (_, entry) =>
    toRgb(
      base,
      Array.from(palette.subarray(entry * base.n, (entry + 1) * base.n), (byte) => byte / 255),
    ),
  );
  // Samples beyond the last entry take the last one, and a Decode entry that leads below 0 takes
  // the first.
  return ([sample]: readonly number[]): Rgb => entries[Math.min(Math.max(Math.round(table[sample]), 0), count - 1)];
}

function plainReader(converter: SampleConverter, tables: readonly Float64Array[]) {
  const convert = (samples: readonly number[]): Rgb =>
    toRgb(
      converter,
      samples.map((sample, component) => tables[component][sample]),
    );
  if (converter.kind !== "tint") return convert;
  const known = new Map<string, Rgb>();
  return (samples: readonly number[]): Rgb => {
    const key = samples.join(",");
    // Running a tint function for each pixel would be slow, so colours are kept by their raw
    // samples. Once the map is full, new ones are still worked out but no longer stored.
    const colour = known.get(key) ?? convert(samples);
    if (known.size < MAX_KNOWN_TINTS) known.set(key, colour);
    return colour;
  };
}

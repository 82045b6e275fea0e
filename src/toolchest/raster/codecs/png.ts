/*
 * Writes eight-bit pictures as PNG files and reads PNG files back into samples of one byte each.
 * Encoding filters the rows, deflates them and wraps the result in chunks. Decoding gathers the
 * chunks, checks the header and the size limits before it inflates anything, then undoes the row
 * filters and unpacks the samples pass by pass. Indexed pictures are turned into RGBA at the very
 * end, so until then their samples are palette numbers. A step that throws on damaged data makes
 * the decoder return null.
 */
import { joinBytes, viewBytes } from "@quorvel/core/bytes";
import { crc32 } from "@quorvel/core/zip/crc32";
import { inflate } from "@quorvel/pdf/objects/stream-decoding/inflate";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { deflateFixed } from "../../btx/file/zlibWriter";
import { isPictureSize, type RasterPicture } from "../picture";
import { rowLength, type SampleLayout, unfilterPngRows, unpackSamples } from "./samples";

export const PNG_SIGNATURE = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a);
const MAX_FILE = 8_388_608;
export const MAX_SAMPLE_BYTES = 67_108_864;

/**
 * From the number of channels to the colour type of PNG: grey, grey with alpha, RGB and RGBA.
 */
const COLOUR_TYPES = { 1: 0, 2: 4, 3: 2, 4: 6 } as const;

export function encodePng({ width, height, channels, data }: RasterPicture): Uint8Array {
  const header = new Uint8Array(13);
  const view = new DataView(header.buffer);
  view.setUint32(0, width);
  view.setUint32(4, height);
  // Eight bits for each sample. Bytes 10 to 12 stay 0, which means deflate, the standard row
  // filters and no interlacing.
  header.set([8, COLOUR_TYPES[channels]], 8);
  const rows = filterRows(data, width * channels, height, channels);
  const parts = [
    ...[PNG_SIGNATURE, chunk("IHDR", header), chunk("IDAT", deflateFixed(rows)), chunk("IEND", new Uint8Array())],
  ];
  const file = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0));
  let at = 0;
  for (const part of parts) {
    file.set(part, at);
    at += part.length;
  }
  return file;
}

/**
 * The 12 extra bytes are the length, the type and the checksum, four each.
 */
function chunk(type: string, data: Uint8Array): Uint8Array {
  const bytes = new Uint8Array(data.length + 12);
  const view = new DataView(bytes.buffer);
  view.setUint32(0, data.length);
  for (let i = 0; i < 4; i++) bytes[4 + i] = type.charCodeAt(i);
  bytes.set(data, 8);
  // The checksum covers type and data but not the length, so it starts at byte 4 and must come
  // after both are written.
  view.setUint32(data.length + 8, crc32(bytes.subarray(4, data.length + 8)));
  return bytes;
}

/** The byte to the left, above or in the corner between them, whichever comes closest to what they suggest together. */
function paeth(left: number, above: number, corner: number): number {
  // Distances from the estimate left + above - corner, simplified. With left 10, above 20 and
  // corner 15 the estimate is 15, the distances are 5, 5 and 0, and the corner wins. Ties must go
  // to left, then above, because a PNG decoder resolves them in that order.
  const toLeft = Math.abs(above - corner);
  const toAbove = Math.abs(left - corner);
  const toCorner = Math.abs(left + above - 2 * corner);
  if (toLeft <= toAbove && toLeft <= toCorner) return left;
  return toAbove <= toCorner ? above : corner;
}

/** Every row gets the filter that leaves the smallest differences; of equal ones the first. */
function filterRows(data: Uint8Array, length: number, height: number, pixelBytes: number): Uint8Array {
  // One byte more for each row, for the number of its filter.
  const out = new Uint8Array((length + 1) * height);
  // The differences that each of the five filters leaves.
  const tried = Array.from({ length: 5 }, () => new Uint8Array(length));
  // The order is that of the PNG filter numbers 0 to 4, since the index of the best one is written
  // as the filter byte.
  const [plain, sub, up, average, nearest] = tried;
  // The row above the first one counts as zeros.
  let above = new Uint8Array(length);
  for (let row = 0; row < height; row++) {
    const line = data.slice(row * length, (row + 1) * length);
    for (let i = 0; i < length; i++) {
      const left = i < pixelBytes ? 0 : line[i - pixelBytes];
      const corner = i < pixelBytes ? 0 : above[i - pixelBytes];
      plain[i] = line[i];
      // Storing in a byte array wraps modulo 256, as PNG wants: 3 - 5 becomes 254.
      sub[i] = line[i] - left;
      up[i] = line[i] - above[i];
      average[i] = line[i] - ((left + above[i]) >> 1);
      nearest[i] = line[i] - paeth(left, above[i], corner);
    }
    const costs = tried.map(differenceSum);
    const best = costs.indexOf(Math.min(...costs));
    out[row * (length + 1)] = best;
    out.set(tried[best], row * (length + 1) + 1);
    // The next row is compared with the unfiltered bytes, which a decoder has restored by then.
    above = line;
  }
  return out;
}

/**
 * Takes each byte as a signed difference, so 254 costs 2, as much as 2 itself. Low sums usually
 * deflate better.
 */
function differenceSum(differences: Uint8Array): number {
  let sum = 0;
  for (let i = 0; i < differences.length; i++) sum += Math.min(differences[i], 256 - differences[i]);
  return sum;
}

/**
 * What decoding needs from the chunks. The palette has three bytes for each colour, `alphas` is
 * empty without a tRNS chunk, and `data` is the joined, still deflated content of the IDAT chunks.
 */
interface PngParts {
  readonly layout: SampleLayout;
  readonly colourType: number;
  readonly isInterlaced: boolean;
  readonly palette: Uint8Array;
  readonly alphas: Uint8Array;
  readonly data: Uint8Array;
}

/** Null for a file that is no PNG picture, is damaged or too large. */
export function decodePng(file: Uint8Array): RasterPicture | null {
  const parts = pngParts(file);
  if (!parts) return null;
  const { layout, colourType, palette, alphas } = parts;
  try {
    const samples = samplesOf(parts);
    const channels = layout.channels as RasterPicture["channels"];
    if (!samples) return null;
    const { width, height } = layout;
    if (colourType !== INDEXED) return { width, height, channels, data: samples };
    const data = new Uint8Array(4 * samples.length);
    for (const [place, index] of samples.entries()) {
      // A tRNS chunk may be shorter than the palette; colours beyond its end are opaque. A number
      // beyond the palette reads undefined, which is stored as 0 and gives black.
      data.set([palette[3 * index], palette[3 * index + 1], palette[3 * index + 2], alphas[index] ?? 255], 4 * place);
    }
    return { width, height, channels: 4, data };
  } catch {
    return null; // damaged data
  }
}

const INDEXED = 3;
/**
 * From colour type to samples for each pixel. An indexed pixel has one sample, its palette number.
 */
const CHANNELS: ReadonlyMap<number, number> = new Map([
  ...([
    [0, 1],
    [2, 3],
    [INDEXED, 1],
    [4, 2],
    [6, 4],
  ] as const),
]);

/**
 * The depths that PNG allows for a colour type; other pairs are refused before any row length is
 * computed from them.
 */
function bitDepths(colourType: number): readonly number[] {
  if (colourType === INDEXED) return [1, 2, 4, 8];
  return colourType === 0 ? [1, 2, 4, 8, 16] : [8, 16];
}

function pngParts(file: Uint8Array): PngParts | null {
  // 33 bytes are the signature of 8 and the header chunk of 13 + 12.
  if (file.length > MAX_FILE || file.length < 33 || latin1Text(file.subarray(1, 4)) !== "PNG") return null;
  const view = viewBytes(file);
  const chunks = new Map<string, Uint8Array[]>();
  for (let at = 8; at + 8 <= file.length; ) {
    const length = view.getUint32(at);
    const type = latin1Text(file.subarray(at + 4, at + 8));
    if (at + 8 + length > file.length) return null;
    if (type === "IEND") break;
    const data = file.subarray(at + 8, at + 8 + length);
    // One deflated stream may be split over several IDAT chunks, so these are kept in file order.
    // Of any other type the last chunk replaces earlier ones.
    if (type === "IDAT" && chunks.has(type)) chunks.get(type)!.push(data);
    else chunks.set(type, [data]);
    at += 12 + length;
  }
  const header = chunks.get("IHDR")?.[0];
  const data = chunks.get("IDAT");
  if (!header || header.length < 13 || !data) return null;
  const facts = viewBytes(header);
  const [bits, colourType, , , interlacing] = header.subarray(8);
  const channels = CHANNELS.get(colourType);
  if (!channels || !bitDepths(colourType).includes(bits) || interlacing > 1) return null;
  const layout = { width: facts.getUint32(0), height: facts.getUint32(4), channels, bits };
  const palette = chunks.get("PLTE")?.[0];
  // Indexed pictures grow to RGBA in the end, so four bytes for each pixel count towards the
  // limit.
  const bytesPerPixel = colourType === INDEXED ? 4 : channels;
  const isTooLarge = !isPictureSize(layout) || layout.width * layout.height * bytesPerPixel > MAX_SAMPLE_BYTES;
  if (isTooLarge || (colourType === INDEXED && !palette)) return null;
  return {
    ...{ layout, colourType, isInterlaced: interlacing === 1, palette: palette ?? new Uint8Array() },
    ...{ alphas: chunks.get("tRNS")?.[0] ?? new Uint8Array(), data: joinBytes(data) },
  };
}

/** The pixels of each pass of an interlaced picture: first column and row, and the steps between them. */
const PASSES = [
  ...[
    [0, 0, 8, 8],
    [4, 0, 8, 8],
    [0, 4, 4, 8],
    [2, 0, 4, 4],
    [0, 2, 2, 4],
    [1, 0, 2, 2],
    [0, 1, 1, 2],
  ],
];

function samplesOf({ layout, isInterlaced, data, colourType }: PngParts): Uint8Array | null {
  const { width, height, channels } = layout;
  // A picture without interlacing is one pass over every pixel. Small pictures leave some passes
  // empty: at width 4 the second pass has ceil((4 - 4) / 8) = 0 columns. Such passes have no bytes
  // in the data, not even filter bytes, so they must be dropped before sizes are added up.
  const passes = (isInterlaced ? PASSES : [[0, 0, 1, 1]])
    .map(([left, top, across, down]) => ({
      ...{ left, top, across, down },
      layout: { ...layout, width: Math.ceil((width - left) / across), height: Math.ceil((height - top) / down) },
    }))
    .filter((pass) => pass.layout.width > 0 && pass.layout.height > 0);
  const sizes = passes.map((pass) => (rowLength(pass.layout) + 1) * pass.layout.height);
  const size = sizes.reduce((sum, length) => sum + length, 0);
  // The exact length follows from the layout, so too large a picture is refused before inflating,
  // and a shorter result means that data is missing.
  const filtered = size <= MAX_SAMPLE_BYTES ? inflate(data, size) : null;
  if (!filtered || filtered.length < size) return null;

  const out = isInterlaced ? new Uint8Array(width * height * channels) : null;
  let start = 0;
  for (const [index, pass] of passes.entries()) {
    const rows = unfilterPngRows(filtered.subarray(start, start + sizes[index]), pass.layout);
    if (!rows) return null;
    const samples = unpackSamples(rows, pass.layout, colourType === INDEXED);
    // Without interlacing the only pass is already the whole picture.
    if (!out) return samples;
    start += sizes[index];
    for (let row = 0; row < pass.layout.height; row++) {
      for (let column = 0; column < pass.layout.width; column++) {
        const from = (row * pass.layout.width + column) * channels;
        // In the second pass, with left 4 and across 8, column 1 lands in column 12 of the
        // picture.
        const to = ((pass.top + row * pass.down) * width + pass.left + column * pass.across) * channels;
        for (let channel = 0; channel < channels; channel++) out[to + channel] = samples[from + channel];
      }
    }
  }
  return out;
}

/*
 * Turns a PDF image stream into a picture of grey or RGB samples. The dictionary is judged first:
 * colour space, layout, filters, predictor and size must all be usable before any image data is
 * decoded. Then the filters are undone, the row prediction is removed and the samples are
 * unpacked, and palette numbers, inverted grey or CMYK are turned into the final colours. What
 * can't be read gives null, not an exception.
 */
import {
  dictionaryOf,
  entryList,
  entryName,
  entryNumber,
  entryNumbers,
  type MarkupDictionary,
} from "../../btx/dictionary/markupDictionary";
import { filterNames, readStoredStream } from "../content/streamObject";
import { isPictureSize, type RasterPicture } from "../picture";
import { type ColourSpace, type FindResource, readColourSpace } from "./colourSpaces";
import { decodeFilters, undoableFilters } from "./decodeFilters";
import { MAX_SAMPLE_BYTES } from "./png";
import { rowLength, type SampleLayout, unfilterPngRows, unpackSamples } from "./samples";

const BITS = [1, 2, 4, 8, 16];
/** A colour space in a resource, and a profile or a palette in another. */
const MAX_FOLLOWED = 2;

/** The grey or RGB picture of an image in PDF's own form; null for one that can't be read, JPEG among them. */
export function decodeImageXObject(bytes: Uint8Array, find: FindResource): RasterPicture | null {
  const stored = readStoredStream(bytes);
  if (!stored?.data) return null;
  const { dictionary, data } = stored;
  // An image without a Subtype is still accepted if it has a Width.
  const isImage = entryName(dictionary.get("Subtype")) === "Image" || dictionary.has("Width");
  const filters = undoableFilters(filterNames(dictionary) ?? ["unknown"]);
  const space = readColourSpace(dictionary.get("ColorSpace"), find, MAX_FOLLOWED);
  const layout = space && layoutOf(dictionary, space);
  if (!isImage || dictionary.get("ImageMask") === true || !filters?.length || !layout) return null;
  const parameters = parametersOf(dictionary);
  const predictor = entryNumber(parameters?.get("Predictor")) ?? 1;
  // 10 to 15 all mean PNG prediction, where each row tells its own filter in a leading byte, so
  // they are read alike.
  const isPredicted = predictor >= 10 && predictor <= 15;
  if (predictor !== 1 && !isPredicted) return null;
  // Two RGB pixels of eight bits make a row of 6 bytes, or 7 with the filter byte.
  const size = (rowLength(layout) + (isPredicted ? 1 : 0)) * layout.height;
  const pixels = layout.width * layout.height;
  // The second bound is for the finished picture: an indexed row of one bit per pixel grows to
  // three bytes per pixel, so a small `size` alone says too little.
  if (size > MAX_SAMPLE_BYTES || pixels * Math.max(3, space.components) > MAX_SAMPLE_BYTES) return null;
  try {
    // `size` is also the limit, so data that is too long throws and gives null, while data that is
    // too short is refused below. Only an EarlyChange of 0 turns the early widening of LZW codes
    // off.
    const decoded = decodeFilters(data, filters, size, parameters?.get("EarlyChange") !== 0);
    const rows = isPredicted ? unfilterPngRows(decoded, layout) : decoded;
    if (!rows || decoded.length < size) return null;
    // Palette numbers must stay as they are; other samples are spread over 0 to 255, so that a
    // single bit gives 0 or 255.
    const samples = unpackSamples(rows, layout, space.palette !== undefined);
    const isInverted = !space.palette && isInvertedGrey(dictionary, space);
    const colours = space.palette ? colouredByNumber(samples, space) : samples;
    return pictureOf(layout, space.components, isInverted ? colours.map((sample) => 255 - sample) : colours);
  } catch {
    return null; // damaged data
  }
}

function layoutOf(dictionary: MarkupDictionary, space: ColourSpace): SampleLayout | null {
  // A missing entry counts as 0, which for the bits is not among BITS.
  const read = (key: string) => entryNumber(dictionary.get(key)) ?? 0;
  const layout = {
    ...{ width: read("Width"), height: read("Height"), bits: read("BitsPerComponent") },
    channels: space.palette ? 1 : space.components,
  };
  return BITS.includes(layout.bits) && isPictureSize(layout) ? layout : null;
}

/** Those of the last filter, which alone has any that matter. */
function parametersOf(dictionary: MarkupDictionary): MarkupDictionary | null {
  const parameters = dictionary.get("DecodeParms") ?? dictionary.get("DP");
  return dictionaryOf(entryList(parameters)?.findLast((item) => dictionaryOf(item) !== null) ?? parameters);
}

function isInvertedGrey(dictionary: MarkupDictionary, { components }: ColourSpace): boolean {
  const decode = entryNumbers(dictionary.get("Decode"));
  return components === 1 && decode?.length === 2 && decode[0] === 1 && decode[1] === 0;
}

function colouredByNumber(numbers: Uint8Array, { components, palette }: ColourSpace): Uint8Array {
  const { colours, last } = palette!;
  const out = new Uint8Array(numbers.length * components);
  for (const [place, number] of numbers.entries()) {
    // Numbers above the last take the last colour, which keeps the reading inside the table. With
    // a last of 1 over RGB, number 3 starts at byte 3.
    const start = Math.min(number, last) * components;
    for (let i = 0; i < components; i++) out[place * components + i] = colours[start + i];
  }
  return out;
}

function pictureOf({ width, height }: SampleLayout, components: number, samples: Uint8Array): RasterPicture {
  if (components !== 4) return { width, height, channels: components === 1 ? 1 : 3, data: samples };
  const data = new Uint8Array(3 * width * height);
  for (let place = 0; place < width * height; place++) {
    // Black dims what the other inks leave. With cyan 55 and black 155, red is 200 * 100 / 255,
    // cut to 78; full black gives 0 in all three.
    const rest = 255 - samples[4 * place + 3];
    for (let i = 0; i < 3; i++) data[3 * place + i] = Math.trunc(((255 - samples[4 * place + i]) * rest) / 255);
  }
  return { width, height, channels: 3, data };
}

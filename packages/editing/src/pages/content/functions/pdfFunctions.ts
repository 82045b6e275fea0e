/*
 * Turns a PDF function object into a closure from a list of numbers to a list of numbers.
 * `readPdfFunction` resolves the object and passes a FunctionSource to the builder for its
 * FunctionType: a table of samples, a power curve, stitched parts or a calculator program.
 * Builders check and unpack their entries up front and give null for what they can't use, so the
 * closures no longer look anything up in the document. Inputs are clamped to Domain before a
 * builder's closure runs and results to Range after it. Stitching calls `readPdfFunction` again
 * for its parts, one level deeper.
 */
import { PDFDict, type PDFDocument, type PDFObject, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { readCalculator } from "@quorvel/pdf/objects/calculator";
import { lookupEntry, resolvedItems, resolvedNumbers, resolveNumber, resolveObject } from "../../frame/resolvedValues";
import { readStreamBytes } from "../streams/streamBytes";

export type PdfFunction = (inputs: readonly number[]) => number[];

/**
 * Levels 0 to 5 are read. This also ends the recursion for a stitching function that contains
 * itself.
 */
const MAX_DEPTH = 6;
/**
 * Each further input doubles the corners that `mixNeighbours` visits: 4 inputs take 16.
 */
const MAX_INPUTS = 4;
/**
 * Counts values over all outputs. Each is unpacked into eight bytes, so a table takes at most 32
 * MB.
 */
const MAX_SAMPLES = 4_000_000;
const SAMPLE_BITS: readonly number[] = [1, 2, 4, 8, 12, 16, 24, 32];

interface FunctionSource {
  readonly document: PDFDocument;
  readonly dict: PDFDict;
  /** Null for a function that is a dictionary alone. */
  readonly stream: PDFStream | null;
  /**
   * Flat pairs of low and high, one pair per input.
   */
  readonly domain: readonly number[];
  /**
   * Flat pairs too, one per output. May be empty for types 2 and 3, while types 0 and 4 learn
   * their number of outputs from it.
   */
  readonly range: readonly number[];
  readonly depth: number;
}

/** Null for a function that can't be read. */
export function readPdfFunction(document: PDFDocument, object: PDFObject | undefined, depth = 0): PdfFunction | null {
  const value = resolveObject(document, object);
  const stream = value instanceof PDFStream ? value : null;
  const dict = stream?.dict ?? value;
  if (!(dict instanceof PDFDict) || depth >= MAX_DEPTH) return null;
  const domain = resolvedNumbers(document, lookupEntry(dict, "Domain"));
  const range = resolvedNumbers(document, lookupEntry(dict, "Range"));
  if (domain.length < 2) return null;
  const source: FunctionSource = { document, dict, stream, domain, range, depth };
  const run = readBody(source, resolveNumber(document, lookupEntry(dict, "FunctionType")));
  return run && ((inputs) => clampToPairs(run(clampInputs(inputs, domain)), range));
}

function readBody(source: FunctionSource, type: number | undefined): PdfFunction | null {
  if (type === 0) return sampledFunction(source);
  if (type === 2) return exponentialFunction(source);
  if (type === 3) return stitchingFunction(source);
  return type === 4 ? calculatorFunction(source) : null;
}

/** Only where each output has its pair. */
function clampToPairs(values: number[], pairs: readonly number[]): number[] {
  // With 3 outputs and only 4 range numbers nothing is clamped, not even the first two outputs.
  return pairs.length < 2 * values.length ? values : clampInputs(values, pairs);
}

function clampInputs(values: readonly number[], pairs: readonly number[]): number[] {
  return values.map((value, index) => {
    const [low, high] = [pairs[2 * index], pairs[2 * index + 1]];
    // A value beyond the last pair passes through unchanged.
    return high === undefined ? value : clamp(value, low, high);
  });
}

const clamp = (value: number, low: number, high: number) => (value < low ? low : Math.min(value, high));

function interpolate(value: number, [from, to]: readonly number[], [low, high]: readonly number[]): number {
  // Moves a value from one interval to another: 3 in [2, 4] becomes 5 in [0, 10]. An interval
  // without width gives `low` instead of a division by zero.
  return to === from ? low : low + ((value - from) * (high - low)) / (to - from);
}

function exponentialFunction({ document, dict }: FunctionSource): PdfFunction | null {
  const exponent = resolveNumber(document, lookupEntry(dict, "N"));
  const numbers = (key: string, fallback: number) => {
    const list = resolvedNumbers(document, lookupEntry(dict, key));
    return list.length > 0 ? list : [fallback];
  };
  const [start, end] = [numbers("C0", 0), numbers("C1", 1)];
  if (exponent === undefined || start.length !== end.length) return null;
  return ([input = 0]) => {
    // With C0 0.2, C1 1 and N 2, an input of 0.5 gives a share of 0.25 and the result 0.4.
    const share = exponent === 1 ? input : input ** exponent;
    return start.map((value, index) => value + share * (end[index] - value));
  };
}

function stitchingFunction({ document, dict, domain, depth }: FunctionSource): PdfFunction | null {
  const parts = resolvedItems(document, lookupEntry(dict, "Functions")).map((part) =>
    readPdfFunction(document, part, depth + 1),
  );
  const bounds = resolvedNumbers(document, lookupEntry(dict, "Bounds"));
  const encode = resolvedNumbers(document, lookupEntry(dict, "Encode"));
  // One unreadable part makes the whole function unreadable.
  if (parts.length === 0 || parts.includes(null)) return null;
  // The bounds lie between the parts, so there is one fewer of them, and each part needs its own
  // pair in Encode.
  if (bounds.length !== parts.length - 1 || encode.length < 2 * parts.length) return null;
  const edges = [domain[0], ...bounds, domain[1]];
  return ([input = 0]) => {
    // An input equal to a bound belongs to the part above it. With domain [0, 1], bound 0.5 and
    // Encode [0, 1, 1, 0], an input of 0.75 finds no bound above it, takes the last part and
    // reaches it as 0.5.
    const above = bounds.findIndex((bound) => input < bound);
    const part = above < 0 ? parts.length - 1 : above;
    const place = interpolate(input, edges.slice(part, part + 2), encode.slice(2 * part, 2 * part + 2));
    return parts[part]!([place]);
  };
}

function sampledFunction({ document, dict, stream, domain, range }: FunctionSource): PdfFunction | null {
  const inputs = domain.length / 2;
  const outputs = range.length / 2;
  const size = resolvedNumbers(document, lookupEntry(dict, "Size"));
  const bits = resolveNumber(document, lookupEntry(dict, "BitsPerSample")) ?? 0;
  // A Domain or Range of odd length gives a fraction here and is refused.
  const isWhole = Number.isInteger(inputs) && Number.isInteger(outputs) && SAMPLE_BITS.includes(bits);
  if (!stream || !isWhole || inputs > MAX_INPUTS || outputs < 1) return null;
  if (size.length !== inputs || !size.every((count) => Number.isInteger(count) && count >= 1)) return null;
  // Sides 4 and 3 with 3 outputs make 36 values.
  const count = size.reduce((product, side) => product * side, outputs);
  // The limit is checked first, so the stream of an oversized table isn't read.
  const bytes = count <= MAX_SAMPLES ? readStreamBytes(stream) : null;
  if (!bytes || bytes.length * 8 < count * bits) return null;
  const samples = unpackSamples(bytes, count, bits);
  // A list of the wrong length is replaced by the default rather than making the function
  // unreadable.
  const listOr = (key: string, fallback: readonly number[]) => {
    const list = resolvedNumbers(document, lookupEntry(dict, key));
    return list.length === fallback.length ? list : fallback;
  };
  const encode = listOr(
    "Encode",
    size.flatMap((side) => [0, side - 1]),
  );
  const decode = listOr("Decode", range);
  return (values) => {
    const places = size.map((side, axis) => {
      const [from, to] = [domain.slice(2 * axis, 2 * axis + 2), encode.slice(2 * axis, 2 * axis + 2)];
      // Encode may point outside the table; the clamp keeps each place between the first and the
      // last sample of its axis.
      return clamp(interpolate(values[axis] ?? 0, from, to), 0, side - 1);
    });
    const sums = mixNeighbours(samples, size, places, outputs);
    const largest = 2 ** bits - 1;
    // Samples run from 0 to `largest`: at 8 bits, 51 with a Decode of [0, 1] becomes 0.2.
    return sums.map((sum, output) => interpolate(sum, [0, largest], decode.slice(2 * output, 2 * output + 2)));
  };
}

/** The mean of the samples around a place, weighted by how near they are. */
function mixNeighbours(
  samples: Float64Array,
  size: readonly number[],
  places: readonly number[],
  outputs: number,
): number[] {
  const sums = new Array<number>(outputs).fill(0);
  // Each bit of `corner` picks the lower or upper neighbour on one axis. On a single axis, place
  // 1.25 takes 0.75 of sample 1 and 0.25 of sample 2.
  for (let corner = 0; corner < 2 ** size.length; corner++) {
    let [weight, at, stride] = [1, 0, 1];
    for (const [axis, side] of size.entries()) {
      const below = Math.min(Math.floor(places[axis]), side - 1);
      const fraction = places[axis] - below;
      const isUpper = ((corner >> axis) & 1) === 1;
      weight *= isUpper ? fraction : 1 - fraction;
      // The first axis varies fastest: with sides 4 and 3, place (1, 2) is entry 9. At the end of
      // an axis the upper neighbour is the last sample again, with weight 0.
      at += stride * (isUpper ? Math.min(below + 1, side - 1) : below);
      stride *= side;
    }
    if (weight === 0) continue;
    for (let output = 0; output < outputs; output++) sums[output] += weight * samples[at * outputs + output];
  }
  return sums;
}

/**
 * Samples follow each other without padding, high bits first. At 12 bits the bytes AB CD EF give
 * ABC and DEF. The caller has made sure that there are enough bytes.
 */
function unpackSamples(bytes: Uint8Array, count: number, bits: number): Float64Array {
  const samples = new Float64Array(count);
  let [held, heldBits, at] = [0, 0, 0];
  for (let index = 0; index < count; index++) {
    // Up to 39 bits are held at a time, more than bit operators can handle.
    while (heldBits < bits) {
      held = held * 256 + bytes[at++];
      heldBits += 8;
    }
    const rest = 2 ** (heldBits - bits);
    samples[index] = Math.floor(held / rest);
    held %= rest;
    heldBits -= bits;
  }
  return samples;
}

function calculatorFunction({ stream, range }: FunctionSource): PdfFunction | null {
  const outputs = range.length / 2;
  const program = stream && readStreamBytes(stream);
  // The program alone doesn't tell how many results to take, so a Range is required.
  const calculator = program && Number.isInteger(outputs) && outputs > 0 ? readCalculator(program) : null;
  if (!calculator) return null;
  return (inputs) => {
    const results = calculator.run(inputs, outputs) ?? [];
    // Missing results become 0, and so do all of them when the run gives none: [0.5] for 3 outputs
    // turns into [0.5, 0, 0].
    return [...results, ...new Array<number>(outputs - results.length).fill(0)];
  };
}

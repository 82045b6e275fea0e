/*
 * Turns the function dictionaries of a PDF into closures that map one or two inputs to a few
 * numbers. Each reader checks its entries once and gives null for what it can't use, so that the
 * closures can run without checking them again. Lists and stitched functions read their parts
 * through readFunction, one level deeper. The count of functions lives in the context and is
 * shared by all reads made with it.
 */
import { clamp } from "@quorvel/core/geometry/numbers";
import { type Calculator, readCalculator } from "@quorvel/pdf/objects/calculator";
import { entryList, entryNumber, entryNumbers, type MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { MarkupDictValue } from "../../btx/dictionary/markupDictValue";
import type { RasterContext, StreamObject } from "../content/context";

const MAX_FUNCTIONS = 16_384;
/**
 * The outermost function has depth 0, so parts may be nested three levels below it. This also ends
 * the reading of a stitched function that names itself as a part.
 */
const MAX_DEPTH = 3;
const MAX_OUTPUTS = 4;
const MAX_PARTS = 64;
/**
 * Counts single numbers, so a place with three outputs takes three.
 */
const MAX_SAMPLES = 65_536;
/** It may run for every pixel. */
const MAX_PROGRAM = 512;
/** What reading between four samples costs. */
const SAMPLED_COST = 16;

export type OneInputFunction = (input: number) => readonly number[];

export interface TwoInputFunction {
  /** Null where it fails. */
  readonly at: (x: number, y: number) => readonly number[] | null;
  /** In steps of drawing, for each call. */
  readonly cost: number;
}

/**
 * A function, or a list of them that give one output each. Null for one that can't be read. What a small picture of a tool
 * shows may be a little off: unlike `readPdfFunction`, which colours of whole files are converted with, this one fills in
 * what a function lacks.
 */
export function readFunction(
  context: RasterContext,
  value: MarkupDictValue | undefined,
  depth = 0,
): OneInputFunction | null {
  if (depth > MAX_DEPTH) return null;
  const list = entryList(value);
  if (list) {
    // A list that is too long becomes an empty one, and both are refused below.
    const parts = list.length <= MAX_OUTPUTS ? list.map((item) => readFunction(context, item, depth + 1)) : [];
    if (parts.length === 0 || !parts.every((part) => part !== null)) return null;
    // Only the first output of each part is used, and a part without one gives 0.
    return (input) => parts.map((part) => part(input)[0] ?? 0);
  }
  const stored = context.object(value);
  if (!stored || ++context.functions > MAX_FUNCTIONS) return null;
  const [first, second] = entryList(stored.dictionary.get("Domain")) ?? [0, 1];
  const from = entryNumber(first) ?? 0;
  const to = entryNumber(second) ?? 1;
  // The ends are sorted because clamp gets them as its lower and upper limit.
  const domain = { low: Math.min(from, to), high: Math.max(from, to) };
  const made = functionIn(context, stored, domain, depth);
  // Inputs are held to the domain here, so the functions made below don't do it themselves: with a
  // domain of 0 to 1, an input of 1.2 is read as 1.
  return made && ((input) => made(clamp(input, domain.low, domain.high)));
}

/**
 * In spans read from Range, Decode or Encode, `low` is merely the first number and may be the
 * larger one.
 */
interface Span {
  readonly low: number;
  readonly high: number;
}

function functionIn(context: RasterContext, stored: StreamObject, domain: Span, depth: number) {
  switch (stored.dictionary.get("FunctionType")) {
    case 0:
      return sampledFunction(stored, domain);
    case 2:
      return exponentialFunction(stored.dictionary);
    case 3:
      return stitchedFunction(context, stored.dictionary, domain, depth);
    // Calculator functions, type 4, end here as well; readFunction2 is what takes them.
    default:
      return null;
  }
}

function exponentialFunction(dictionary: MarkupDictionary): OneInputFunction | null {
  const from = entryNumbers(dictionary.get("C0")) ?? [0];
  const to = entryNumbers(dictionary.get("C1")) ?? [1];
  const power = entryNumber(dictionary.get("N")) ?? 1;
  // The shorter of the two lists decides how many outputs there are.
  const count = Math.min(from.length, to.length, MAX_OUTPUTS);
  if (count === 0) return null;
  return (input) => {
    // A negative input with a fractional power would give NaN, so it counts as 0. With C0 at 0, C1
    // at 1 and a power of 2, an input of 0.5 gives 0.25.
    const part = power === 1 ? input : Math.max(0, input) ** power;
    return from.slice(0, count).map((start, i) => start + part * (to[i] - start));
  };
}

function stitchedFunction(context: RasterContext, dictionary: MarkupDictionary, domain: Span, depth: number) {
  const list = entryList(dictionary.get("Functions")) ?? [];
  const bounds = entryNumbers(dictionary.get("Bounds"));
  // Bounds holds the inner borders alone, one fewer than there are parts.
  if (list.length === 0 || list.length > MAX_PARTS || bounds?.length !== list.length - 1) return null;
  const parts = list.map((item) => readFunction(context, item, depth + 1));
  if (!parts.every((part) => part !== null)) return null;
  const encode = entryList(dictionary.get("Encode")) ?? [];
  return (input: number) => {
    // An input on a bound belongs to the part after it.
    const place = bounds.filter((bound) => bound <= input).length;
    // The first and last part reach to the ends of the domain. With a domain of 0 to 1 and one
    // bound at 0.5, an input of 0.75 lies in the second part, from 0.5 to 1, and by default
    // reaches it as 0.5.
    const low = place === 0 ? domain.low : bounds[place - 1];
    const high = place === bounds.length ? domain.high : bounds[place];
    const start = entryNumber(encode[2 * place]) ?? 0;
    const end = entryNumber(encode[2 * place + 1]) ?? 1;
    return parts[place](high === low ? start : mapped(input, { low, high }, { low: start, high: end }));
  };
}

/**
 * Linear and not clamped: 5 from 0 to 10 becomes 2 in 0 to 4. A span without width gives the start
 * instead of a division by 0.
 */
function mapped(value: number, from: Span, to: Span): number {
  return from.high === from.low ? to.low : to.low + ((value - from.low) * (to.high - to.low)) / (from.high - from.low);
}

interface Samples {
  /** The decoded output `channel` of the sample at `place`. */
  readonly at: (place: number, channel: number) => number;
  readonly ranges: readonly Span[];
}

/** Null unless the body holds as many samples as it should. */
function samplesIn({ dictionary, body }: StreamObject, size: number): Samples | null {
  const bits = entryNumber(dictionary.get("BitsPerSample"));
  const ranges = spansOf(dictionary.get("Range"));
  if (!body || !ranges || (bits !== 8 && bits !== 16)) return null;
  const count = size * ranges.length;
  // 256 places with three outputs of 16 bits need 1536 bytes. A longer body is accepted and its
  // rest ignored.
  if (count > MAX_SAMPLES || body.length < (count * bits) / 8) return null;
  const decode = spansOf(dictionary.get("Decode")) ?? ranges;
  if (decode.length < ranges.length) return null;
  return {
    ranges,
    at(place, channel) {
      // The outputs of one place lie side by side.
      const index = place * ranges.length + channel;
      // Scaled so that the largest stored value becomes exactly 1; values of 16 bits have their
      // high byte first.
      const value = bits === 8 ? body[index] / 255 : (body[2 * index] * 256 + body[2 * index + 1]) / 65_535;
      return decode[channel].low + value * (decode[channel].high - decode[channel].low);
    },
  };
}

/** One to four pairs of numbers. */
function spansOf(value: MarkupDictValue | undefined): readonly Span[] | null {
  const numbers = entryNumbers(value);
  if (!numbers || numbers.length < 2 || numbers.length > 2 * MAX_OUTPUTS || numbers.length % 2 === 1) return null;
  return Array.from({ length: numbers.length / 2 }, (_, i) => ({ low: numbers[2 * i], high: numbers[2 * i + 1] }));
}

/**
 * Sorts the ends first, since a span may run downwards.
 */
function within(value: number, { low, high }: Span): number {
  return clamp(value, Math.min(low, high), Math.max(low, high));
}

function sampledFunction(stored: StreamObject, domain: Span): OneInputFunction | null {
  // Size may be a list or a bare number. Without it the size is 0, which is refused, as reading
  // between neighbours takes at least two samples.
  const sizes = entryNumbers(stored.dictionary.get("Size")) ?? [entryNumber(stored.dictionary.get("Size")) ?? 0];
  const [size] = sizes;
  const samples = sizes.length === 1 && Number.isInteger(size) && size >= 2 ? samplesIn(stored, size) : null;
  if (!samples) return null;
  return (input) => {
    const position = mapped(input, domain, { low: 0, high: size - 1 });
    // At the end of the domain the place stays one before the last, so that place + 1 still
    // exists: with 4 samples the position is 3, the place 2 and the part 1.
    const place = Math.min(Math.floor(position), size - 2);
    const part = position - place;
    return samples.ranges.map((range, channel) => {
      const value = samples.at(place, channel) * (1 - part) + samples.at(place + 1, channel) * part;
      // Decode may reach beyond Range, so the result is held to Range last.
      return within(value, range);
    });
  };
}

/** Null for a function of another type. */
export function programOf({ dictionary, body }: StreamObject): Calculator | null {
  return dictionary.get("FunctionType") === 4 && body ? readCalculator(body, MAX_PROGRAM) : null;
}

/** A function of two inputs, as shadings over an area have them. */
export function readFunction2(context: RasterContext, value: MarkupDictValue | undefined): TwoInputFunction | null {
  const stored = context.object(value);
  const domain = spansOf(stored?.dictionary.get("Domain"));
  const ranges = spansOf(stored?.dictionary.get("Range"));
  // Range is required because its pairs tell how many outputs a program has to leave. The count
  // comes last, so functions refused before it aren't counted.
  if (!stored?.body || domain?.length !== 2 || !ranges || ++context.functions > MAX_FUNCTIONS) return null;
  if (stored.dictionary.get("FunctionType") === 0) return sampledFunction2(stored, domain);
  const program = programOf(stored);
  if (!program) return null;
  return {
    cost: program.length,
    at(x, y) {
      const results = program.run([within(x, domain[0]), within(y, domain[1])], ranges.length);
      // One output that isn't finite makes the whole call fail, rather than giving a colour with a
      // wrong part.
      const isWhole = results?.length === ranges.length && results.every(Number.isFinite);
      return isWhole ? results.map((result, i) => within(result, ranges[i])) : null;
    },
  };
}

function sampledFunction2(stored: StreamObject, domain: readonly Span[]): TwoInputFunction | null {
  const sizes = entryNumbers(stored.dictionary.get("Size"));
  if (sizes?.length !== 2 || !sizes.every((size) => Number.isInteger(size) && size >= 2)) return null;
  const [width, height] = sizes;
  const samples = samplesIn(stored, width * height);
  if (!samples) return null;
  // Unlike in readFunction, nothing around this function holds the inputs to the domain, so it is
  // done here.
  const placeOf = (value: number, span: Span, size: number) => {
    const position = mapped(within(value, span), span, { low: 0, high: size - 1 });
    const place = Math.min(Math.floor(position), size - 2);
    return { place, part: position - place };
  };
  return {
    cost: SAMPLED_COST,
    at(x, y) {
      const across = placeOf(x, domain[0], width);
      const down = placeOf(y, domain[1], height);
      const rowValue = (row: number, channel: number) => {
        // The first input varies fastest: with a width of 4, place 1 in row 2 is sample 9.
        const start = row * width + across.place;
        return samples.at(start, channel) * (1 - across.part) + samples.at(start + 1, channel) * across.part;
      };
      return samples.ranges.map((range, channel) => {
        // Blends along the two nearest rows first and then between them; with both parts at 0.5
        // this is the mean of four samples.
        const value = rowValue(down.place, channel) * (1 - down.part) + rowValue(down.place + 1, channel) * down.part;
        return within(value, range);
      });
    },
  };
}

import { clamp } from "@quorvel/core/geometry/numbers";
import { isParsingTask, OperationLimit } from "./operationLimit";
import { type Entries, onFirstDocument } from "./parsedDocument";

/** The renderer lets the character map of one font grow to 16 million codes: half a minute, and more than a gigabyte. */
const MAX_CODES = 1_048_576;

/** Composite glyphs that name one another can ask for billions of parts. */
const MAX_GLYPH_PARTS = 1024;

/** The highest code that a glyph can have. */
const MAX_CODE = 65_535;
/** The widths and places of glyphs: runs of codes, each with its first and its last one. */
const METRICS: ReadonlySet<string> = new Set(["W", "W2"]);

/** Of a font that breaks off within the names of its glyphs, the renderer reads the end over and over. */
const MAX_REREADS = 1000;

/** A file of a thousand bytes can unpack to many gigabytes. Pictures, whose size is known, may be larger. */
const MAX_UNPACKED = 256 * 2 ** 20;
/** For the samples of a picture, in bytes. */
const MAX_SAMPLES = 2 ** 30;
/** For a stencil of 600 million pixels, which a sheet of A0 has at 600 dpi. */
const MAX_PIXEL_BYTES = 2_400_000_000;
/** Unpacks to 64 MB at most. */
const SLICE_BYTES = 65_536;

/**
 * Has the renderer's parsing end within seconds for fonts made to stall it. It goes on without a character map or a
 * glyph that fails, and leaves out content that is too large, of which `tellTooLarge` hears.
 */
export function limitParsing(tellTooLarge: () => void): void {
  const setEntry = Map.prototype.set;
  Map.prototype.set = function (key, value) {
    if (this.size >= MAX_CODES && typeof value === "string") throw new RangeError("Too many codes in a character map");
    return setEntry.call(this, key, value);
  };

  // While it builds an outline, the renderer adds the data of each part to the set of those that it is in.
  const addValue = Set.prototype.add;
  const parts = new WeakMap<Set<unknown>, number>();
  const operations = new OperationLimit(tellTooLarge);
  Set.prototype.add = function (value) {
    if (typeof value === "string") operations.noteForm(value, this.size);
    else if (isParsingTask(value)) operations.watch(value);
    if (value instanceof Uint8Array) {
      const count = (parts.get(this) ?? 0) + 1;
      if (count > MAX_GLYPH_PARTS) throw new RangeError("Too many parts in a glyph");
      parts.set(this, count);
    }
    return addValue.call(this, value);
  };
  limitRereading();
  limitRuns();
  limitUnpacking(() => {
    tellTooLarge();
    return new RangeError("A stream is too large to be unpacked");
  });
  const isOpen = () => operations.hasBegun; // before that, the renderer makes room for the file itself
  globalThis.Uint8Array = boundedArray(Uint8Array, (length) => {
    if (length <= MAX_SAMPLES || !isOpen()) return;
    // It grows its buffers to powers of two. For anything else it makes do with less.
    if (Number.isInteger(Math.log2(length))) tellTooLarge();
    throw new RangeError("A picture is too large to be unpacked");
  });
  globalThis.Uint8ClampedArray = boundedArray(Uint8ClampedArray, (length) => {
    if (length <= MAX_PIXEL_BYTES) return;
    tellTooLarge();
    throw new RangeError("A picture is too large to be shown");
  });
}

/** The renderer notes something for each code of a run, and one that ends at thousands of millions fills the memory. */
function limitRuns(): void {
  onFirstDocument((_, trailer) => {
    const prototype: Entries = Object.getPrototypeOf(trailer);
    const { get } = prototype;
    prototype.get = function (name, otherName) {
      const value = get.call(this, name, otherName);
      return METRICS.has(name) && Array.isArray(value) ? withinCodes(this.getArray(name) as unknown[]) : value;
    };
  });
}

function withinCodes(members: readonly unknown[]): unknown[] {
  return members.map((member) => (typeof member === "number" ? clamp(member, -MAX_CODE, MAX_CODE) : member));
}

/** Past the end of a font the renderer takes the length of a name for -1, and steps back. */
function limitRereading(): void {
  const { subarray } = Uint8Array.prototype;
  let place = 0;
  let times = 0;
  Uint8Array.prototype.subarray = function (begin = 0, end) {
    if (end === begin - 1) {
      times = begin === place ? times + 1 : 0;
      place = begin;
      if (times > MAX_REREADS) throw new RangeError("A font breaks off");
    }
    return subarray.call(this, begin, end);
  };
}

type ByteArray = Uint8ArrayConstructor | Uint8ClampedArrayConstructor;

/** Makes arrays of the same kind, after `check` allowed their length. */
function boundedArray<Kind extends ByteArray>(Kind: Kind, check: (length: number) => void): Kind {
  function Bounded(content: number, offset?: number, length?: number) {
    if (typeof content === "number") check(content);
    return new (Kind as new (...values: readonly unknown[]) => object)(content, offset, length);
  }
  Object.setPrototypeOf(Bounded, Kind); // for `from` and `of`
  Bounded.prototype = Kind.prototype;
  return Bounded as unknown as Kind;
}

/** The renderer unpacks into a buffer that it copies into one of twice the size whenever it is full, or has the browser do it. */
function limitUnpacking(refusal: () => RangeError): void {
  const { set } = Uint8Array.prototype;
  Uint8Array.prototype.set = function (values, offset) {
    const isGrowing = this.length > MAX_UNPACKED && offset === undefined && values instanceof Uint8Array;
    if (isGrowing && values.length > 0 && values.length <= this.length / 2) throw refusal();
    set.call(this, values, offset);
  };

  const Unpacker = globalThis.DecompressionStream;
  if (!Unpacker) return;
  globalThis.DecompressionStream = class {
    readonly readable: ReadableStream<Part>;
    readonly writable: WritableStream<Part>;

    constructor(format: CompressionFormat) {
      const unpacker = new Unpacker(format) as TransformStream<Part, Part>;
      const slices = new TransformStream<Part, Part>({ transform: passInSlices });
      slices.readable.pipeTo(unpacker.writable).catch(() => {}); // the reader hears of it
      this.readable = unpacker.readable.pipeThrough(boundedStream());
      this.writable = slices.writable;
    }
  };
}

type Part = Uint8Array<ArrayBuffer>;

/** The browser unpacks all that it is given at once, before anybody can stop it. */
function passInSlices(part: Part, controller: TransformStreamDefaultController<Part>): void {
  for (let at = 0; at < part.length; at += SLICE_BYTES) controller.enqueue(part.subarray(at, at + SLICE_BYTES));
}

/** Ends with an error, after which the renderer unpacks by itself, into a buffer. */
function boundedStream(): TransformStream<Part, Part> {
  let length = 0;
  return new TransformStream({
    transform(part, controller) {
      length += part.length;
      if (length > MAX_UNPACKED) controller.error(new RangeError("too large"));
      else controller.enqueue(part);
    },
  });
}

/**
 * Finds out how much a content stream draws, and where it can be cut into a first part to work on and a rest to carry along,
 * without building any operations. Where an inline image ends is judged more simply than by the reader of `operations`:
 * this scan only counts.
 */
import { hexValue, isDigit, isRegular, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";

const MEGABYTE = 1024 * 1024;

export interface ScanLimits {
  /** A stream with more drawing items or more bytes is `bounded`. */
  readonly items: number;
  readonly bytes: number;
  /** A stream is cut before it passes either of these. */
  readonly windowItems: number;
  readonly windowBytes: number;
}

export interface ScanResult {
  /** Painted paths, shown texts, pictures, forms and shadings. */
  readonly items: number;
  readonly bounded: boolean;
  /** The first part's length, and how many of the items it has. */
  readonly cut: number;
  readonly cutItems: number;
  /** Whether the scan gave up. The cut holds even so. */
  readonly broken: boolean;
}

const LIMITS: ScanLimits = {
  items: 2_000_000,
  bytes: 64 * MEGABYTE,
  windowItems: 500_000,
  windowBytes: 16 * MEGABYTE,
};

const MAX_NESTING = 64;
const MAX_TOKEN_BYTES = MEGABYTE;
const FIRST_ROOM = 64 * 1024;
const MAX_NAME_BYTES = 4096;
const MAX_OPERATOR_BYTES = 3;

const [PERCENT, SLASH, BACKSLASH, HASH] = [0x25, 0x2f, 0x5c, 0x23];
const [OPEN_STRING, CLOSE_STRING, LESS, GREATER] = [0x28, 0x29, 0x3c, 0x3e];
const [OPEN_ARRAY, CLOSE_ARRAY, OPEN_BRACE, CLOSE_BRACE] = [0x5b, 0x5d, 0x7b, 0x7d];
const [PLUS, MINUS, POINT] = [0x2b, 0x2d, 0x2e];
const [LINE_FEED, CARRIAGE_RETURN] = [10, 13];
const [LETTER_E, LETTER_I] = [0x45, 0x49];

/** An operator's bytes as one number, its length on top. */
function codeOf(operator: string): number {
  return (
    Array.from(operator).reduce((code, letter) => code * 256 + letter.charCodeAt(0), 0) + operator.length * 2 ** 24
  );
}

const codesOf = (operators: string): ReadonlySet<number> => new Set(operators.split(" ").map(codeOf));
const BUILDING = codesOf("m l c v y h re W W*");
const PAINTING = codesOf("S s f F f* B B* b b* n");
const SHOWING = codesOf("Tj TJ ' \" Do sh");
const [SAVE, RESTORE, BEGIN_TEXT, END_TEXT] = ["q", "Q", "BT", "ET"].map(codeOf);
const [BEGIN_IMAGE, IMAGE_DATA] = ["BI", "ID"].map(codeOf);

/** Scans a stream piece by piece. */
class ContentScan {
  /** The place of the next piece in the whole stream. */
  base = 0;
  broken = false;
  #items = 0;
  #depth = 0;
  #nesting = 0;
  #inText = false;
  #isBuilding = false;
  #inWindow = true;
  /** The last places to cut at: outside of all saved states, and anywhere. */
  #outerCut = { at: 0, items: 0 };
  #anyCut = { at: 0, items: 0 };

  constructor(readonly limits: ScanLimits) {}

  result(length: number): ScanResult {
    const { at, items } = this.#outerCut.items * 2 >= this.#anyCut.items ? this.#outerCut : this.#anyCut;
    const bounded = this.#items > this.limits.items || length > this.limits.bytes;
    return { items: this.#items, bounded, cut: at, cutItems: items, broken: this.broken };
  }

  /** Gives how many bytes were used. A token that may go on in the next piece isn't: hand it in again with that piece. */
  read(bytes: Uint8Array, isLast: boolean): number {
    let at = 0;
    while (at < bytes.length) {
      if (isWhitespace(bytes[at])) {
        at++;
        continue;
      }
      const end = isRegular(bytes[at]) ? this.#readWord(bytes, at, isLast) : this.#readDelimited(bytes, at);
      const isOpen = end > bytes.length || (end === bytes.length && !isLast && mayGoOn(bytes, at));
      if (isOpen) {
        this.broken ||= isLast;
        return at;
      }
      if (this.broken) return bytes.length;
      at = end;
    }
    return at;
  }

  /** The end of what starts with a delimiter, beyond the bytes when they don't hold it. */
  #readDelimited(bytes: Uint8Array, at: number): number {
    const isDouble = bytes[at + 1] === bytes[at];
    switch (bytes[at]) {
      case PERCENT:
        return endOf(bytes, at, (byte) => byte === LINE_FEED || byte === CARRIAGE_RETURN);
      case OPEN_STRING:
        return stringEnd(bytes, at);
      case SLASH:
        return endOf(bytes, at + 1, (byte) => !isRegular(byte));
      case LESS: {
        if (isDouble) this.#nest(1);
        if (isDouble) return at + 2;
        const close = bytes.indexOf(GREATER, at);
        return close < 0 ? bytes.length + 1 : close + 1;
      }
      case GREATER:
        if (isDouble) this.#nest(-1);
        return at + (isDouble ? 2 : 1);
      case OPEN_ARRAY:
      case OPEN_BRACE:
        this.#nest(1);
        return at + 1;
      case CLOSE_ARRAY:
      case CLOSE_BRACE:
        this.#nest(-1);
        return at + 1;
      default:
        return at + 1;
    }
  }

  #nest(change: number): void {
    this.#nesting = Math.max(0, this.#nesting + change);
    if (this.#nesting > MAX_NESTING) this.broken = true;
  }

  #readWord(bytes: Uint8Array, at: number, isLast: boolean): number {
    let end = at + 1;
    while (end < bytes.length && isRegular(bytes[end])) end++;
    const isWhole = end < bytes.length || isLast;
    if (!isWhole || this.#nesting > 0 || end - at > MAX_OPERATOR_BYTES || startsNumber(bytes[at])) return end;
    let code = (end - at) * 2 ** 24;
    for (let index = at, place = 256 ** (end - at - 1); index < end; index++, place /= 256)
      code += bytes[index] * place;
    if (code === BEGIN_IMAGE) return end;
    if (code === IMAGE_DATA) {
      const dataEnd = imageEnd(bytes, end);
      if (dataEnd > bytes.length || (dataEnd === bytes.length && !isLast)) return bytes.length + 1;
      end = dataEnd;
      this.#items++;
    } else this.#follow(code);
    if (this.#inWindow) this.#noteCut(this.base + end);
    return end;
  }

  #follow(code: number): void {
    if (BUILDING.has(code)) this.#isBuilding = true;
    else if (PAINTING.has(code)) {
      this.#isBuilding = false;
      this.#items++;
    } else if (SHOWING.has(code)) this.#items++;
    else if (code === SAVE) this.#depth++;
    else if (code === RESTORE) this.#depth = Math.max(0, this.#depth - 1);
    else if (code === BEGIN_TEXT) this.#inText = true;
    else if (code === END_TEXT) this.#inText = false;
  }

  #noteCut(at: number): void {
    const items = this.#items;
    this.#inWindow = items <= this.limits.windowItems && at <= this.limits.windowBytes;
    if (!this.#inWindow || this.#inText || this.#isBuilding) return;
    this.#anyCut = { at, items };
    if (this.#depth === 0) this.#outerCut = this.#anyCut;
  }
}

/** Whether more bytes could belong to the token that starts here and ends with the bytes. */
function mayGoOn(bytes: Uint8Array, at: number): boolean {
  const first = bytes[at];
  if (first === LESS || first === GREATER) return at === bytes.length - 1;
  return isRegular(first) || first === SLASH || first === PERCENT;
}

function startsNumber(byte: number): boolean {
  return isDigit(byte) || byte === PLUS || byte === MINUS || byte === POINT;
}

function endOf(bytes: Uint8Array, from: number, isEnd: (byte: number) => boolean): number {
  let at = from;
  while (at < bytes.length && !isEnd(bytes[at])) at++;
  return at;
}

function stringEnd(bytes: Uint8Array, start: number): number {
  let open = 0;
  for (let at = start; at < bytes.length; at++) {
    if (bytes[at] === BACKSLASH) at++;
    else if (bytes[at] === OPEN_STRING) open++;
    else if (bytes[at] === CLOSE_STRING && --open === 0) return at + 1;
  }
  return bytes.length + 1;
}

/** The place behind the "EI" that ends an inline image's data. */
function imageEnd(bytes: Uint8Array, from: number): number {
  for (let at = bytes.indexOf(LETTER_E, from); at >= 0; at = bytes.indexOf(LETTER_E, at + 1)) {
    const isWord = bytes[at + 1] === LETTER_I && isWhitespace(bytes[at - 1]) && !isRegular(bytes[at + 2]);
    if (isWord) return at + 2;
  }
  return bytes.length + 1;
}

/** Limits can only be lowered. */
function limitsOf(wanted: Partial<ScanLimits>): ScanLimits {
  const lowered = Object.entries(wanted).filter(
    ([key, value]) => value >= 0 && value < LIMITS[key as keyof ScanLimits],
  );
  return { ...LIMITS, ...Object.fromEntries(lowered) };
}

export function scanContentBounds(bytes: Uint8Array, limits: Partial<ScanLimits> = {}): ScanResult {
  const scan = new ContentScan(limitsOf(limits));
  scan.read(bytes, true);
  return scan.result(bytes.length);
}

/** For a stream that comes in pieces, of which `next` gives null or an empty one at the end. Also gives the first part. */
export function scanContentChunks(
  next: () => Uint8Array | null,
  limits: Partial<ScanLimits> = {},
): ScanResult & { readonly prefix: Uint8Array } {
  const scan = new ContentScan(limitsOf(limits));
  const start = new StreamStart(scan.limits.windowBytes);
  let left: Uint8Array = new Uint8Array();
  let length = 0;
  for (let isLast = false; !isLast && !scan.broken; ) {
    const chunk = next() ?? new Uint8Array();
    isLast = chunk.length === 0;
    length += chunk.length;
    start.add(chunk);
    const bytes = joined(left, chunk);
    const used = scan.read(bytes, isLast);
    scan.base += used;
    left = bytes.subarray(used);
    if (left.length > MAX_TOKEN_BYTES) scan.broken = true;
  }
  const result = scan.result(length);
  return { ...result, prefix: start.first(result.cut) };
}

function joined(first: Uint8Array, second: Uint8Array): Uint8Array {
  if (first.length === 0) return second;
  const bytes = new Uint8Array(first.length + second.length);
  bytes.set(first);
  bytes.set(second, first.length);
  return bytes;
}

/** Keeps the first bytes of a stream, up to a limit. */
class StreamStart {
  #bytes: Uint8Array;
  #length = 0;

  constructor(private readonly limit: number) {
    this.#bytes = new Uint8Array(Math.min(limit, FIRST_ROOM));
  }

  add(chunk: Uint8Array): void {
    const kept = chunk.subarray(0, this.limit - this.#length);
    const needed = this.#length + kept.length;
    if (needed > this.#bytes.length) {
      const larger = new Uint8Array(Math.min(this.limit, Math.max(needed, 2 * this.#bytes.length)));
      larger.set(this.#bytes);
      this.#bytes = larger;
    }
    this.#bytes.set(kept, this.#length);
    this.#length = needed;
  }

  first(length: number): Uint8Array {
    return this.#bytes.slice(0, Math.min(length, this.#length));
  }
}

/** Whatever looks like a name, each once: for content that isn't read, to keep all that it may draw with. */
export function namesInBytes(bytes: Uint8Array): string[] {
  const names = new Set<string>();
  for (let at = bytes.indexOf(SLASH); at >= 0; at = bytes.indexOf(SLASH, at + 1)) {
    const end = endOf(bytes, at + 1, (byte) => !isRegular(byte));
    const length = end - at - 1;
    if (length > 0 && length <= MAX_NAME_BYTES) names.add(decodedName(bytes.subarray(at + 1, end)));
  }
  return [...names];
}

function decodedName(bytes: Uint8Array): string {
  let name = "";
  for (let at = 0; at < bytes.length; at++) {
    const isEscape = bytes[at] === HASH && at + 2 < bytes.length;
    const [high, low] = isEscape ? [hexValue(bytes[at + 1]), hexValue(bytes[at + 2])] : [-1, -1];
    const isWritten = high >= 0 && low >= 0;
    name += String.fromCharCode(isWritten ? 16 * high + low : bytes[at]);
    if (isWritten) at += 2;
  }
  return name;
}

/**
 * The library keeps an object that it can't parse as closed bytes, though one bad byte may be all that is wrong with it:
 * the list of a page's annotations, or the page itself, would be gone. Here such an object is read again, as far as it
 * makes sense. What doesn't stays in its place as it was written.
 */

import {
  PDFArray,
  PDFCatalog,
  type PDFContext,
  PDFDict,
  type PDFDocument,
  PDFHeader,
  PDFHexString,
  PDFInvalidObject,
  PDFName,
  PDFNull,
  PDFNumber,
  type PDFObject,
  PDFObjectParser,
  PDFPageLeaf,
  PDFPageTree,
  PDFParser,
  PDFRef,
} from "@cantoo/pdf-lib";
import { sameBytes } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import type { PdfObjects } from "../objects/reader/pdfObjects";
import { holdsAt, indexOf } from "../objects/syntax/byteSearch";
import { Lexer } from "../objects/syntax/lexer";
import { Parser as SyntaxParser } from "../objects/syntax/parser";
import { isRegular } from "../objects/syntax/pdfCharacters";
import { isRefValue } from "../objects/syntax/pdfValue";
import { latin1Bytes } from "../objects/syntax/text";
import { pdfValueText } from "../security/document-security/pdfValueText";
import { objectBytes } from "./objectBytes";
import { readerOf, startsSomeObject } from "./wholeFileReading";

/** What the library's parser keeps to itself. */
interface Parser {
  readonly context: PDFContext;
  readonly bytes: {
    readonly bytes: Uint8Array;
    offset(): number;
    moveTo(offset: number): void;
    next(): number;
  };
  parseHeader(): PDFHeader;
  maybeParseTrailerDict(): void;
  maybeParseTrailer(): unknown;
  skipJibberish(): void;
  parseIndirectObjectHeader(): PDFRef;
  skipWhitespaceAndComments(): void;
  parseName(): PDFName;
  parseObject(object?: PDFRef): PDFObject;
  parseDict(object?: PDFRef): PDFDict;
  parseDictOrStream(object?: PDFRef): PDFObject;
}

interface DamagedObject {
  readonly ref: PDFRef;
  /** As it stands in the file. */
  readonly stored: PDFInvalidObject;
  readonly object: PDFObject;
  /** As it would be written when nobody changes it. */
  read: Uint8Array;
}

/** In a dictionary that was damaged and is written anew: values whose keys are lost. */
export const UNREAD_KEY = "QuorvelUnread";

const END = "endobj";
const START = "startxref";
const [SLASH, OPEN_SQUARE, CLOSE_SQUARE, LESS, GREATER] = [0x2f, 0x5b, 0x5d, 0x3c, 0x3e];

const ODD_NUMBER = /^[-+.\d]+$/;

const damagedObjects = new WeakMap<PDFContext, DamagedObject[]>();

function readDamagedObjects(): void {
  Object.assign(PDFParser.prototype, {
    tryToParseInvalidIndirectObject(this: Parser): PDFRef | undefined {
      const { bytes, context } = this;
      const ref = headerOf(this);
      if (!ref) return undefined;
      this.skipWhitespaceAndComments();
      const start = bytes.offset();
      const end = endOfObject(bytes.bytes, start);
      if (end === null) {
        bytes.moveTo(start); // it broke off: the library looks for what follows
        return undefined;
      }
      const text = bytes.bytes.slice(start, end);
      const stored = PDFInvalidObject.of(text);
      const object = readAgain(this, ref, end) ?? stored;
      context.assign(ref, object);
      const known = damagedObjects.get(context) ?? [];
      known.push({ ref, stored, object, read: text });
      damagedObjects.set(context, known);
      bytes.moveTo(holdsAt(bytes.bytes, END, end) ? end + END.length : end);
      return ref;
    },
  });
}

/** Null where a number is no object's: the library goes on to the next one. */
function headerOf(parser: Parser): PDFRef | null {
  try {
    return parser.parseIndirectObjectHeader();
  } catch {
    return null;
  }
}

/** A damaged header or trailer tells little that isn't known otherwise. */
function passOverDamagedEnds(): void {
  const { parseHeader, maybeParseTrailerDict, maybeParseTrailer } = PDFParser.prototype as unknown as Parser;
  Object.assign(PDFParser.prototype, {
    parseHeader(this: Parser): PDFHeader {
      try {
        return parseHeader.call(this);
      } catch {
        this.bytes.moveTo(0);
        this.skipJibberish();
        return PDFHeader.forVersion(1, 7);
      }
    },
    /** Where the file once broke off, the next object's number is none of the trailer's. */
    maybeParseTrailer(this: Parser): unknown {
      this.skipWhitespaceAndComments();
      const { bytes } = this.bytes;
      const end = this.bytes.offset() + START.length;
      const isCut = holdsAt(bytes, START, this.bytes.offset()) && startsSomeObject(bytes, end);
      return isCut ? this.bytes.moveTo(end) : maybeParseTrailer.call(this);
    },
    maybeParseTrailerDict(this: Parser): void {
      const start = this.bytes.offset();
      try {
        maybeParseTrailerDict.call(this);
      } catch {
        this.bytes.moveTo(start + "trailer".length);
      }
      const root = readerOf(this.bytes.bytes).trailer?.entries.get("Root");
      if (isRefValue(root)) this.context.trailerInfo.Root ??= PDFRef.of(root.num, root.gen);
    },
  });
}

/** An object whose own end is damaged ends where the next one begins; null for one that breaks off with the file. */
function endOfObject(bytes: Uint8Array, start: number): number | null {
  const found = indexOf(bytes, END, start);
  const next = readerOf(bytes).startBehind(start);
  if (startsSomeObject(bytes, next) && (found < 0 || next < found)) return next;
  return found < 0 ? null : found;
}

function readAgain(parser: Parser, ref: PDFRef, end: number): PDFObject | null {
  const lenient = new LenientReading(parser, end);
  const { parseObject, parseDict } = lenient;
  // The library's own methods call these two for whatever stands within an object.
  Object.assign(parser, { parseObject: parseObject.bind(lenient), parseDict: parseDict.bind(lenient) });
  try {
    return parser.parseObject(ref);
  } catch {
    return null;
  } finally {
    Reflect.deleteProperty(parser, "parseObject");
    Reflect.deleteProperty(parser, "parseDict");
  }
}

/** Reads up to the end of one object, and never fails at a value within it. */
class LenientReading {
  constructor(
    private readonly parser: Parser,
    private readonly end: number,
  ) {}

  parseObject(object?: PDFRef): PDFObject {
    const { parser } = this;
    parser.skipWhitespaceAndComments();
    if (this.#byte() === OPEN_SQUARE) return this.#array(object);
    if (this.#byte() === LESS && this.#byte(1) === LESS) return parser.parseDictOrStream(object);
    const start = parser.bytes.offset();
    try {
      const value: PDFObject = PDFParser.prototype.parseObject.call(parser, object);
      if (!(value instanceof PDFRef) || !isRegular(this.#byte())) return value;
      // "6 0 Rx" is no reference: other programs read it as two numbers, and then something unknown.
      parser.bytes.moveTo(start);
      return PDFNumber.of(Number.parseInt(this.#word(), 10));
    } catch {
      parser.bytes.moveTo(start);
      const word = this.#word();
      // Other programs read odd numbers, but not the object around a word without a meaning.
      return ODD_NUMBER.test(word) ? PDFInvalidObject.of(latin1Bytes(word)) : PDFNull;
    }
  }

  parseDict(object?: PDFRef): PDFDict {
    const { parser } = this;
    const { context, bytes } = parser;
    const entries = new Map<PDFName, PDFObject>();
    const unread = PDFArray.withContext(context);
    bytes.moveTo(bytes.offset() + 2);
    parser.skipWhitespaceAndComments();
    while (this.#isInside() && !(this.#byte() === GREATER && this.#byte(1) === GREATER)) {
      const start = bytes.offset();
      if (this.#byte() === SLASH) {
        const key = parser.parseName();
        parser.skipWhitespaceAndComments();
        const hasValue = this.#isInside() && this.#byte() !== GREATER;
        entries.set(key, hasValue ? this.parseObject(object) : PDFNull);
      } else {
        const stray = this.#startsOpenArray() ? this.#bracket() : this.parseObject(object);
        // Other programs would take the end of a stray dictionary for that of the one around it, or refuse the whole.
        const isContainer = stray instanceof PDFDict || stray instanceof PDFArray;
        unread.push(isContainer ? stray : rawText(bytes.bytes.subarray(start, bytes.offset())));
      }
      parser.skipWhitespaceAndComments();
    }
    bytes.moveTo(Math.min(bytes.offset() + 2, this.end));
    if (unread.size() > 0) entries.set(PDFName.of(UNREAD_KEY), unread);
    return typedDict(entries, context);
  }

  #array(object?: PDFRef): PDFArray {
    const { parser } = this;
    const array = PDFArray.withContext(parser.context);
    parser.bytes.next();
    parser.skipWhitespaceAndComments();
    while (this.#isInside() && this.#byte() !== CLOSE_SQUARE) {
      array.push(this.parseObject(object));
      parser.skipWhitespaceAndComments();
    }
    if (this.#isInside()) parser.bytes.next();
    return array;
  }

  /** One that would take the rest of the dictionary with it. */
  #startsOpenArray(): boolean {
    const { bytes } = this.parser.bytes;
    if (this.#byte() !== OPEN_SQUARE) return false;
    return !new SyntaxParser(new Lexer(bytes, this.parser.bytes.offset() + 1, this.end)).isArrayClosed();
  }

  #bracket(): PDFObject {
    this.parser.bytes.next();
    return PDFNull;
  }

  #isInside(): boolean {
    return this.parser.bytes.offset() < this.end;
  }

  #byte(ahead = 0): number {
    const { bytes } = this.parser;
    return bytes.bytes[bytes.offset() + ahead];
  }

  /** A run of characters without a meaning; a bracket that stands alone is one of its own. */
  #word(): string {
    const { bytes } = this.parser;
    let text = String.fromCharCode(bytes.next());
    while (isRegular(text.charCodeAt(0)) && this.#isInside() && isRegular(this.#byte())) {
      text += String.fromCharCode(bytes.next());
    }
    return text;
  }
}

/** What stands in a dictionary where a key should be, as a value that every program reads. */
function rawText(text: Uint8Array): PDFHexString {
  return PDFHexString.of(hexText(text));
}

function typedDict(entries: Map<PDFName, PDFObject>, context: PDFContext): PDFDict {
  switch (entries.get(PDFName.of("Type"))) {
    case PDFName.of("Catalog"):
      return PDFCatalog.fromMapWithContext(entries, context);
    case PDFName.of("Pages"):
      return PDFPageTree.fromMapWithContext(entries, context);
    case PDFName.of("Page"):
      return PDFPageLeaf.fromMapWithContext(entries, context);
    default:
      return PDFDict.fromMapWithContext(entries, context);
  }
}

/** Documents whose files hold more than could be read. */
const incomplete = new WeakSet<PDFContext>();

/** One bad byte in an object stream takes all along that it holds. Our own reader finds the others. */
export function readPackedObjects({ context }: PDFDocument, reader: PdfObjects): void {
  for (const num of reader.packedNumbers()) {
    const ref = PDFRef.of(num);
    if (context.lookup(ref) !== undefined) continue;
    const value = reader.get(num);
    if (value === undefined) incomplete.add(context);
    else {
      const text = new TextEncoder().encode(pdfValueText(value));
      context.assign(ref, PDFObjectParser.forBytes(text, context).parseObject());
    }
  }
}

/** One that stands in the file again, further on or where that leads to, was only a former state. To be called first. */
export function forgetFormerDamage({ context }: PDFDocument): void {
  const known = damagedObjects.get(context) ?? [];
  const current = known.filter(({ ref, object }) => context.lookup(ref) === object);
  damagedObjects.set(context, current);
}

/** To be told once a document was read: what changes from now on is somebody's edit. */
export function noteDamagedObjects({ context }: PDFDocument): void {
  for (const damaged of damagedObjects.get(context) ?? []) {
    const object = context.lookup(damaged.ref);
    if (object) damaged.read = objectBytes(object);
  }
}

export function noteLosses({ context }: PDFDocument): void {
  incomplete.add(context);
}

/** A file that is written anew has only what was read. */
export function refuseLosses({ context }: PDFDocument): void {
  if (incomplete.has(context)) throw new Error("The PDF is damaged, and parts of it would be lost");
}

/** From now on damaged objects are written as they were read: a file that says to keep to a standard has none. */
export function mendDamagedObjects({ context }: PDFDocument): void {
  damagedObjects.delete(context);
}

/** Writes a document with the damaged objects that nobody changed as they stood in its file. */
export async function withStoredDamage<Result>(
  { context }: PDFDocument,
  write: () => Promise<Result>,
): Promise<Result> {
  const known = damagedObjects.get(context) ?? [];
  const unchanged = known.flatMap(({ ref, stored, read }) => {
    const object = context.lookup(ref);
    return object && sameBytes(objectBytes(object), read) ? [{ ref, stored, object }] : [];
  });
  for (const { ref, stored } of unchanged) context.assign(ref, stored);
  try {
    return await write();
  } finally {
    for (const { ref, object } of unchanged) context.assign(ref, object);
  }
}

readDamagedObjects();
passOverDamagedEnds();

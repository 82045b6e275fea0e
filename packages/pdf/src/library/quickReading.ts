/**
 * The library puts each number and name together as a text, letter by letter, and pauses by a timer, which browsers hold
 * back. A drawing with thousands of annotations is read twice as fast without that. What is unusual is left to the library.
 */
import { type PDFContext, PDFName, type PDFObject, PDFObjectParser, PDFParser, type PDFRef } from "@cantoo/pdf-lib";
import { pauseEvery } from "@quorvel/core/events/yieldToLoop";
import { holdsAt } from "../objects/syntax/byteSearch";
import { isDigit, isRegular, isWhitespace } from "../objects/syntax/pdfCharacters";
import { latin1Text } from "../objects/syntax/text";
import { putBack, strayObjectAt } from "./wholeFileReading";

/** What the library's parser keeps to itself. */
interface Parser {
  readonly context: PDFContext;
  readonly bytes: { readonly bytes: Uint8Array; offset(): number; moveTo(offset: number): void };
  skipWhitespaceAndComments(): void;
  skipJibberish(): void;
  parseRawNumber(): number;
  parseName(): PDFName;
  parseNumberOrRef(): PDFObject;
  parseObject(object?: PDFRef): PDFObject;
  parseIndirectObject(): Promise<PDFRef>;
  tryToParseInvalidIndirectObject(): PDFRef | undefined;
}

interface KnownName {
  /** As it stands in a file, with its slash. */
  readonly text: string;
  readonly name: PDFName;
}

/** How long the library reads before other work may run. */
const SLICE_MS = 12;
/** So many digits are exact. */
const MOST_DIGITS = 15;
/** Files use the same few names again and again; one that has more has made them up. */
const MOST_NAMES = 5000;
const [PERCENT, PLUS, MINUS, PERIOD, SLASH, ZERO] = [0x25, 0x2b, 0x2d, 0x2e, 0x2f, 0x30];

function readNumbersAtOnce(): void {
  const { parseRawNumber } = PDFObjectParser.prototype as unknown as Parser;
  Object.assign(PDFObjectParser.prototype, {
    parseRawNumber(this: Parser): number {
      const { bytes } = this.bytes;
      const start = this.bytes.offset();
      const first = bytes[start] === MINUS ? start + 1 : start;
      let at = first;
      let digits = 0;
      for (; isDigit(bytes[at]); at++) digits = 10 * digits + bytes[at] - ZERO;
      let count = at - first;
      let divisor = 1;
      if (bytes[at] === PERIOD) {
        for (at++; isDigit(bytes[at]); at++) {
          digits = 10 * digits + bytes[at] - ZERO;
          divisor *= 10;
          count++;
        }
      } else if (bytes[at] === PLUS || bytes[at] === MINUS) count = 0;
      if (count === 0 || count > MOST_DIGITS) return parseRawNumber.call(this);
      this.bytes.moveTo(at);
      return (first > start ? -digits : digits) / divisor;
    },
  });
}

function findNames(): void {
  const decoded = PDFName.of;
  const byText = new Map<string, PDFName>();
  PDFName.of = (text) => {
    const known = byText.get(text);
    if (known) return known;
    const name = decoded(text);
    if (byText.size < MOST_NAMES) byText.set(text, name);
    return name;
  };

  const { parseName } = PDFObjectParser.prototype as unknown as Parser;
  const byHash = new Map<number, KnownName>();
  Object.assign(PDFObjectParser.prototype, {
    parseName(this: Parser): PDFName {
      const { bytes } = this.bytes;
      const slash = this.bytes.offset();
      let end = slash + 1;
      let hash = 0;
      for (; isRegular(bytes[end]); end++) hash = (Math.imul(hash, 31) + bytes[end]) | 0;
      const known = byHash.get(hash);
      if (known?.text.length === end - slash && holdsAt(bytes, known.text, slash)) {
        this.bytes.moveTo(end);
        return known.name;
      }
      const name = parseName.call(this);
      const text = latin1Text(bytes.subarray(slash, end));
      if (!known && byHash.size < MOST_NAMES) byHash.set(hash, { text, name });
      return name;
    },
  });
}

/** What begins with its first byte needn't be compared with any word. */
function tellByFirstByte(): void {
  const { parseObject, skipWhitespaceAndComments } = PDFObjectParser.prototype as unknown as Parser;
  Object.assign(PDFObjectParser.prototype, {
    skipWhitespaceAndComments(this: Parser): void {
      const { bytes } = this.bytes;
      let at = this.bytes.offset();
      while (isWhitespace(bytes[at])) at++;
      this.bytes.moveTo(at);
      if (bytes[at] === PERCENT) skipWhitespaceAndComments.call(this);
    },
    parseObject(this: Parser, object?: PDFRef): PDFObject {
      this.skipWhitespaceAndComments();
      const byte = this.bytes.bytes[this.bytes.offset()];
      if (isDigit(byte) || byte === MINUS) return this.parseNumberOrRef();
      return byte === SLASH ? this.parseName() : parseObject.call(this, object);
    },
  });
}

function pauseByTime(): void {
  Object.assign(PDFParser.prototype, {
    async parseIndirectObjects(this: Parser): Promise<void> {
      const pause = pauseEvery(SLICE_MS);
      this.skipWhitespaceAndComments();
      while (isDigit(this.bytes.bytes[this.bytes.offset()])) {
        const start = this.bytes.offset();
        const stray = strayObjectAt(this.context, this.bytes.bytes, start);
        try {
          await this.parseIndirectObject();
        } catch {
          this.bytes.moveTo(start);
          this.tryToParseInvalidIndirectObject();
        }
        if (stray) putBack(this.context, stray);
        this.skipJibberish();
        await pause();
      }
    },
  });
}

readNumbersAtOnce();
findNames();
tellByFirstByte();
pauseByTime();

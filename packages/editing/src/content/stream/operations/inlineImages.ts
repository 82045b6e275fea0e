import { isRegular, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { inlineImageEnds } from "../../../pages/content/streams/contentOps";
import { type ContentLexer, entriesOf } from "./contentLexer";
import type { DictOperand, Operand } from "./contentOp";
import { imageDataEnd } from "./imageDataEnd";

export interface InlineImage {
  readonly dict: DictOperand;
  readonly data: Uint8Array;
  /** Its "EI" was found: without one the image takes all that is left. */
  readonly isEnded: boolean;
}

const [E, I] = [69, 73];

/** White space that may stand between an image's data and its end. */
const MAX_BLANKS = 8;

/** How much of the content behind an "EI" is examined. */
const EXAMINED_BYTES = 64;

/** Each search may lead to the end of the content, so damaged files get only so many of them. */
const MAX_FAILED_SEARCHES = 100;

/**
 * Reads the inline images of one content stream. The place where one ends is told by its own entries where they can be
 * trusted. Other readers of content in this project go by other rules, each made for what it does: keep them apart.
 */
export class InlineImageReader {
  #failedSearches = 0;
  #sureEnd = -1;

  constructor(private readonly lexer: ContentLexer) {}

  /** Called behind "BI"; leaves the lexer behind "EI". */
  read(): InlineImage {
    const { lexer } = this;
    const { bytes } = lexer;
    const values: Operand[] = [];
    for (let token = lexer.next(); token !== undefined && token !== "ID"; token = lexer.next()) {
      if (typeof token !== "string") values.push(token);
    }
    const entries = entriesOf(values);
    const start = Math.min(lexer.pos + (isWhitespace(bytes[lexer.pos]) ? 1 : 0), bytes.length);
    const { end, next } = this.#toldEnd(start, entries) ?? this.#foundEnd(start);
    lexer.pos = next ?? bytes.length;
    return { dict: { kind: "dict", entries }, data: bytes.subarray(start, end), isEnded: next !== null };
  }

  #toldEnd(start: number, entries: ReadonlyMap<string, Operand>): ImageEnd | null {
    if (this.#failedSearches >= MAX_FAILED_SEARCHES) return null;
    const end = imageDataEnd(this.lexer.bytes, start, entries, (at) => this.#endNear(at) !== null);
    const next = end === null ? null : this.#endNear(end);
    if (end !== null && next !== null) return { end, next };
    this.#failedSearches++;
    return null;
  }

  /** The place behind an "EI" that stands here. */
  #endNear(from: number): number | null {
    let at = from;
    while (at < from + MAX_BLANKS && isWhitespace(this.lexer.bytes[at])) at++;
    return this.#isEnd(at) ? at + 2 : null;
  }

  #isEnd(at: number): boolean {
    const { bytes } = this.lexer;
    return bytes[at] === E && bytes[at + 1] === I && !isRegular(bytes[at + 2]);
  }

  #foundEnd(start: number): ImageEnd {
    const { bytes } = this.lexer;
    const first = this.#nextEnd(start, () => true);
    // Images are read in order, so an end that was found holds until it is passed.
    if (first !== null && this.#sureEnd < start) {
      this.#sureEnd = this.#nextEnd(first, (at) => this.#hasContentBehind(at)) ?? Number.POSITIVE_INFINITY;
    }
    const at = this.#sureEnd < bytes.length && this.#sureEnd >= start ? this.#sureEnd : first;
    return at === null ? { end: bytes.length, next: null } : { end: Math.max(start, at - 1), next: at + 2 };
  }

  #nextEnd(from: number, isRight: (at: number) => boolean): number | null {
    const { bytes } = this.lexer;
    for (let at = bytes.indexOf(E, from); at >= 0; at = bytes.indexOf(E, at + 1)) {
      if (this.#isEnd(at) && (at === 0 || isWhitespace(bytes[at - 1])) && isRight(at)) return at;
    }
    return null;
  }

  #hasContentBehind(at: number): boolean {
    return inlineImageEnds(latin1Text(this.lexer.bytes.subarray(at, at + EXAMINED_BYTES)), 0);
  }
}

interface ImageEnd {
  /** Of the data. */
  readonly end: number;
  /** Behind the "EI", null when there is none. */
  readonly next: number | null;
}

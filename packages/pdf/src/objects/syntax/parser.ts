import type { Lexer, Token } from "./lexer";
import { isNameValue, MAX_OBJECT_NUMBER, type PdfDict, type PdfName, type PdfValue } from "./pdfValue";

const MAX_DEPTH = 64;
/** The tokens that are looked at for the end of an array that stands where a key should be. */
const MAX_STRAY = 1000;
export const MAX_MEMBERS = 65_536;

/** Reads one value at a time. What is too deep, too long or out of place is dropped and marks the work lossy. */
export class Parser {
  private readonly ahead: Token[] = [];
  /** A keyword that ends the whole object was met inside a container, which closes every container around it too. */
  private cut = false;

  constructor(readonly lexer: Lexer) {}

  /** How many tokens are read ahead: raw bytes at the lexer's position follow the last token only when this is 0. */
  get pending(): number {
    return this.ahead.length;
  }

  next(): Token | undefined {
    return this.ahead.shift() ?? this.lexer.token();
  }

  /** The k-th token ahead, which stays unread. */
  peek(k: number): Token | undefined {
    while (this.ahead.length <= k) {
      const token = this.lexer.token();
      if (!token) return undefined;
      this.ahead.push(token);
    }
    return this.ahead[k];
  }

  /** The next whole value; undefined at the end of the input and at a stray closing bracket. */
  value(depth = 0): PdfValue | undefined {
    this.cut = false;
    const token = this.next();
    return token && this.valueFrom(token, depth);
  }

  private valueFrom(token: Token, depth: number): PdfValue | undefined {
    switch (token.kind) {
      case "value":
        return token.v;
      case "int":
        return this.integerOrReference(token.n);
      case "open":
        return token.c === "[" ? this.array(depth + 1) : this.dictionary(depth + 1);
      case "close":
        return undefined;
      case "word":
        this.markLossy();
        return null;
    }
  }

  private integerOrReference(integer: number): PdfValue {
    const generation = this.peek(0);
    if (generation?.kind !== "int") return integer;
    const keyword = this.peek(1);
    if (keyword?.kind !== "word" || keyword.w !== "R") return integer;
    this.ahead.splice(0, 2);
    return integer > MAX_OBJECT_NUMBER ? null : { kind: "ref", num: integer, gen: generation.n };
  }

  private array(depth: number): PdfValue[] {
    const members: PdfValue[] = [];
    for (let token = this.member("]"); token; token = this.member("]")) {
      if (depth > MAX_DEPTH) {
        this.drop(token);
        continue;
      }
      const value = this.valueFrom(token, depth);
      if (members.length >= MAX_MEMBERS) this.markLossy();
      else if (value !== undefined) members.push(value);
    }
    return members;
  }

  private dictionary(depth: number): PdfDict {
    const entries = new Map<string, PdfValue>();
    let utf8Keys: Set<string> | undefined;
    for (let token = this.member(">>"); token; token = this.member(">>")) {
      const name = this.keyFrom(token);
      if (!name) continue;
      const key = name.name;
      const first = this.member(">>");
      if (!first || (entries.has(key) && !isPanelChoice(key, entries.get(key)))) this.markAmbiguous();
      if (!first) break;
      if (depth > MAX_DEPTH) {
        this.drop(first);
        continue;
      }
      const value = this.valueFrom(first, depth);
      if (value === undefined) continue;
      // Of a key that is given twice the last value counts, as in other programs.
      if (entries.size >= MAX_MEMBERS && !entries.has(key)) {
        this.markLossy();
        continue;
      }
      const isUtf8 = hidesItsBytes(name);
      if (entries.has(key) && isUtf8 !== (utf8Keys?.has(key) ?? false)) this.markLossy(); // two keys of one text
      if (isUtf8) utf8Keys = (utf8Keys ?? new Set()).add(key);
      entries.set(key, value);
    }
    return utf8Keys ? { kind: "dict", entries, utf8Keys } : { kind: "dict", entries };
  }

  private keyFrom(token: Token): PdfName | undefined {
    if (token.kind === "open" && (token.c === "<<" || this.isArrayClosed())) this.skipContainer();
    if (token.kind !== "value" || !isNameValue(token.v)) {
      this.markAmbiguous();
      return undefined;
    }
    return token.v;
  }

  /** Whether an array that has just begun ends before the dictionary around it does. All behind it would be passed over. */
  isArrayClosed(): boolean {
    let [arrays, dictionaries] = [1, 0];
    for (let k = 0; k < MAX_STRAY; k++) {
      const token = this.peek(k);
      if (!token || isObjectEnd(token)) return false;
      if (token.kind !== "open" && token.kind !== "close") continue;
      const step = token.kind === "open" ? 1 : -1;
      if (token.c === "[" || token.c === "]") arrays += step;
      else dictionaries += step;
      if (arrays === 0) return true;
      if (dictionaries < 0) return false;
    }
    return false;
  }

  /** The next token of a container, or undefined once it has ended; the other kind's closing bracket is passed over. */
  private member(closing: "]" | ">>"): Token | undefined {
    while (!this.cut) {
      const token = this.next();
      if (!token || this.endsObject(token)) return undefined;
      if (token.kind !== "close") return token;
      if (token.c === closing) return undefined;
      this.markAmbiguous();
    }
    return undefined;
  }

  private endsObject(token: Token): boolean {
    this.cut = isObjectEnd(token);
    if (this.cut) this.markAmbiguous();
    return this.cut;
  }

  private drop(token: Token): void {
    this.markLossy();
    if (token.kind === "open") this.skipContainer();
  }

  private skipContainer(): void {
    for (let level = 1; level > 0; ) {
      const token = this.next();
      if (!token || this.endsObject(token)) return;
      if (token.kind === "open") level++;
      if (token.kind === "close") level--;
    }
  }

  private markLossy(): void {
    if (this.lexer.work) this.lexer.work.lossy = true;
  }

  private markAmbiguous(): void {
    if (this.lexer.work) this.lexer.work.ambiguous = true;
  }
}

/** Some drawing programs tell twice which panel opens beside the sheets. Whichever is taken, the document is the same. */
function isPanelChoice(key: string, value: PdfValue | undefined): boolean {
  return key === "PageMode" && isNameValue(value);
}

function isObjectEnd(token: Token): boolean {
  return token.kind === "word" && (token.w === "endobj" || token.w === "stream" || token.w === "obj");
}

/** The text of a UTF-8 name without characters above U+00FF is also that of other, Latin-1 bytes. */
function hidesItsBytes({ name, raw }: PdfName): boolean {
  return raw !== undefined && name.length < raw.length && !/[^\0-\xff]/.test(name);
}

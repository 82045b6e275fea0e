import { holdsAt, indexOf } from "../syntax/byteSearch";
import { Lexer } from "../syntax/lexer";
import { Parser } from "../syntax/parser";
import { isWhitespace } from "../syntax/pdfCharacters";
import { isDictValue, type PdfValue, type WorkBudget } from "../syntax/pdfValue";

/** An object as it stands in the file, strings and streams as stored. */
export interface IndirectObject {
  readonly num: number;
  readonly gen: number;
  readonly value: PdfValue;
}

/** The most whitespace between a stream's data and its end; a bound keeps many streams from crossing one gap each. */
const MAX_GAP = 1024;

const LF = 10;
const CR = 13;

/** Parses the object whose header stands at `offset`. `lengthOf` reads a stream's Length, which may be a reference. */
export function parseIndirectObject(
  bytes: Uint8Array,
  offset: number,
  work: WorkBudget,
  lengthOf: (length: PdfValue | undefined) => number | undefined,
): IndirectObject | undefined {
  if (!(offset >= 0 && offset < bytes.length)) return undefined;
  const parser = new Parser(new Lexer(bytes, offset, bytes.length, work));
  const header = parseHeader(parser);
  if (!header) return undefined;
  const value = nextIs(parser, "endobj") ? null : (parser.value() ?? null);
  const isStream = isDictValue(value) && parser.pending === 0 && nextIs(parser, "stream");
  if (!isStream) {
    if (!nextIs(parser, "endobj")) work.ambiguous = true;
    return { ...header, value };
  }
  const span = streamData(bytes, parser.lexer.pos, lengthOf(value.entries.get("Length")), work);
  return { ...header, value: { ...value, stream: { ...span, ...header } } };
}

/** The data of the stream whose keyword "stream" ends at `keywordEnd`. */
export function streamData(
  bytes: Uint8Array,
  keywordEnd: number,
  length: number | undefined,
  work: WorkBudget,
): { readonly start: number; readonly end: number } {
  const start = dataStart(bytes, keywordEnd);
  return { start, end: dataEnd(bytes, start, length, work) };
}

function parseHeader(parser: Parser): { readonly num: number; readonly gen: number } | undefined {
  const num = parser.next();
  if (num?.kind !== "int") return undefined;
  const gen = parser.next();
  if (gen?.kind !== "int" || !nextIs(parser, "obj")) return undefined;
  parser.next();
  return { num: num.n, gen: gen.n };
}

function nextIs(parser: Parser, word: string): boolean {
  const token = parser.peek(0);
  return token?.kind === "word" && token.w === word;
}

function dataStart(bytes: Uint8Array, keywordEnd: number): number {
  const afterCr = bytes[keywordEnd] === CR ? keywordEnd + 1 : keywordEnd;
  return bytes[afterCr] === LF ? afterCr + 1 : afterCr;
}

/** A wrong Length would cut or lengthen the data, so it is believed only where the stream does end there. */
function dataEnd(bytes: Uint8Array, start: number, length: number | undefined, work: WorkBudget): number {
  if (length !== undefined && endsAt(bytes, start + length)) return start + length;
  const found = find(bytes, "endstream", start, work);
  return found < 0 ? bytes.length : found;
}

function endsAt(bytes: Uint8Array, end: number): boolean {
  let at = end;
  while (at < end + MAX_GAP && isWhitespace(bytes[at])) at++;
  return holdsAt(bytes, "endstream", at) || holdsAt(bytes, "endobj", at);
}

/** Searches no further than the budget reaches. */
function find(bytes: Uint8Array, needle: string, from: number, work: WorkBudget): number {
  const reach = Math.min(bytes.length, from + Math.max(0, work.left));
  const at = indexOf(bytes.subarray(0, reach), needle, from);
  work.left -= Math.max(1, (at < 0 ? reach : at + 1) - from);
  if (at < 0 && reach < bytes.length) work.lossy = true;
  return at;
}

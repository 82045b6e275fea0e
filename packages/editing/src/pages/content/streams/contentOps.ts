/**
 * Cuts a content stream into its operations without knowing what they mean. Content is read as text with one character a
 * byte, so that offsets into the text are offsets into the stream.
 *
 * The readers of page content elsewhere in the project find the end of an inline image by other rules, each made for what
 * it does with the content: they are not to be merged.
 */
import { isDigit, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { hexStringEnd, isDelimiter, literalStringEnd, wordEnd } from "./streamTokens";

export interface RawContentOp {
  /** The operator, "Tf" for instance. */
  readonly op: string;
  /** Each as it is written: a name with its slash, a string with its brackets, a whole array or dictionary. */
  readonly operands: readonly string[];
  /** Where the first operand starts, or the operator when it has none. */
  readonly start: number;
  /** The place behind the operator; behind the data of an inline image for "BI". */
  readonly end: number;
}

/** A list that is as long as this was cut off: the content holds more. */
export const MAX_CONTENT_OPS = 5_000_000;

/** No operator takes as many; what comes on top is passed over. */
const MAX_OPERANDS = 1024;

/** How far behind an inline image its surroundings are examined. */
const EXAMINED_CHARACTERS = 15;
const LONGEST_OPERATOR = 4;

const CONTENT_OPERATORS: ReadonlySet<string> = new Set(
  (
    "b B b* B* BDC BI BMC BT BX c cm CS cs d d0 d1 Do DP EMC ET EX f F f* G g gs h i ID j J K k l m M MP n q Q re RG " +
    "rg ri s S SC sc SCN scn sh T* Tc Td TD Tf Tj TJ TL Tm Tr Ts Tw Tz v w W W* y ' \""
  ).split(" "),
);

/**
 * The operations of a content stream, one by one. Whatever can't be an operation is passed over; operands at the end without an
 * operator are dropped.
 */
export function* contentOps(text: string, maxOps = MAX_CONTENT_OPS): Generator<RawContentOp, void> {
  const imageEnd = inlineImageReader(text);
  let operands: string[] = [];
  let start = -1;
  let count = 0;
  for (let at = skipBlank(text, 0); at < text.length && count < maxOps; at = skipBlank(text, at)) {
    const tokenStart = at;
    at = tokenEnd(text, tokenStart);
    if (at === tokenStart) {
      at++; // a stray delimiter
      continue;
    }
    const token = text.slice(tokenStart, at);
    if (start < 0) start = tokenStart;
    if (isOperand(token)) {
      if (operands.length < MAX_OPERANDS) operands.push(token);
      continue;
    }
    if (token === "BI") at = imageEnd(at);
    yield { op: token, operands, start, end: at };
    count++;
    operands = [];
    start = -1;
  }
}

/** Passes over white space and comments. */
function skipBlank(text: string, from: number): number {
  let at = from;
  for (let inComment = false; at < text.length; at++) {
    const code = text.charCodeAt(at);
    if (inComment) inComment = code !== 10 && code !== 13;
    else if (text[at] === "%") inComment = true;
    else if (!isWhitespace(code)) break;
  }
  return at;
}

/** The place behind the token that starts here; the same place for a delimiter that starts none. */
function tokenEnd(text: string, at: number): number {
  switch (text[at]) {
    case "(":
      return literalStringEnd(text, at);
    case "<":
      return text[at + 1] === "<" ? nestedEnd(text, at, "<", ">", 2) : hexStringEnd(text, at);
    case "[":
      return nestedEnd(text, at, "[", "]", 1);
    case "/":
      return wordEnd(text, at + 1);
    default:
      return wordEnd(text, at);
  }
}

/** The end of a dictionary or an array, whose brackets are `width` characters long. What strings hold doesn't count. */
function nestedEnd(text: string, start: number, open: string, close: string, width: number): number {
  const isBracket = (at: number, bracket: string) => text[at] === bracket && (width === 1 || text[at + 1] === bracket);
  let depth = 0;
  for (let at = start; at < text.length; ) {
    if (isBracket(at, open)) {
      depth++;
      at += width;
    } else if (isBracket(at, close)) {
      at += width;
      if (--depth === 0) return at;
    } else if (text[at] === "(") at = literalStringEnd(text, at);
    else if (text[at] === "<" && text[at + 1] !== "<") at = hexStringEnd(text, at);
    else at++;
  }
  return text.length;
}

/** No operator starts like a number, so a misspelt number ("--5") is an operand as well. */
function isOperand(token: string): boolean {
  const code = token.charCodeAt(0);
  if (isDigit(code) || "+-.(<[/".includes(token[0])) return true;
  return token === "true" || token === "false" || token === "null";
}

/** Gives a function that finds the place behind an inline image from the one behind its "BI". */
function inlineImageReader(text: string): (from: number) => number {
  const isBlank = (at: number) => isWhitespace(text.charCodeAt(at));
  const isEnd = (at: number) => isBlank(at - 1) && (at + 2 >= text.length || isBlank(at + 2));
  const nextData = searcher(text, "ID", (at) => (isBlank(at - 1) || isDelimiter(text, at - 1)) && isBlank(at + 2));
  const nextEnd = searcher(text, "EI", isEnd);
  const nextSureEnd = searcher(text, "EI", (at) => isEnd(at) && inlineImageEnds(text, at));
  return (from) => {
    const data = nextData(from);
    if (data === Number.POSITIVE_INFINITY) return from; // no image at all
    const sure = nextSureEnd(data + 3);
    return Math.min(sure < text.length ? sure + 2 : nextEnd(data + 3) + 2, text.length);
  };
}

/**
 * Finds the next place of a word, or infinity. The places asked for only grow, so the last answer holds until they pass it:
 * otherwise each of many broken images would be searched for to the end of the text.
 */
function searcher(text: string, word: string, isRight: (at: number) => boolean): (from: number) => number {
  let found = -1;
  return (from) => {
    if (found >= from) return found;
    found = text.indexOf(word, from);
    while (found >= 0 && !isRight(found)) found = text.indexOf(word, found + 1);
    if (found < 0) found = Number.POSITIVE_INFINITY;
    return found;
  };
}

/** Whether the "EI" found at a place ends its image: picture data may hold these letters too, but no content behind them. */
export function inlineImageEnds(text: string, at: number): boolean {
  for (const character of text.slice(at + 2, at + 2 + EXAMINED_CHARACTERS)) {
    const code = character.charCodeAt(0);
    if (!isWhitespace(code) && (code < 32 || code > 126)) return false;
  }
  let next = at + 2;
  while (isWhitespace(text.charCodeAt(next))) next++;
  if (next >= text.length || "/([<%+-.0123456789".includes(text[next])) return true;
  const end = wordEnd(text, next);
  return end - next <= LONGEST_OPERATOR && CONTENT_OPERATORS.has(text.slice(next, end));
}

import { Lexer } from "@quorvel/pdf/objects/syntax/lexer";
import { isRegular, isWhitespace } from "@quorvel/pdf/objects/syntax/pdfCharacters";
import { latin1Bytes, latin1Text } from "@quorvel/pdf/objects/syntax/text";

/** The bytes of a content stream as text, one character a byte. */
export const contentText: (bytes: Uint8Array) => string = latin1Text;

/** Back to bytes. Characters that no content text holds lose their high bits. */
export const contentBytes: (text: string) => Uint8Array = latin1Bytes;

export function isDelimiter(text: string, at: number): boolean {
  const code = text.charCodeAt(at);
  return !isRegular(code) && !isWhitespace(code);
}

/** The end of a run of characters that are neither white space nor delimiters. */
export function wordEnd(text: string, from: number): number {
  let at = from;
  while (at < text.length && isRegular(text.charCodeAt(at) & 255)) at++;
  return at;
}

/** The place behind the bracket that closes the string starting here, or the end of the text. */
export function literalStringEnd(text: string, start: number): number {
  let depth = 0;
  for (let at = start; at < text.length; at++) {
    const character = text[at];
    if (character === "\\") at++;
    else if (character === "(") depth++;
    else if (character === ")" && --depth === 0) return at + 1;
  }
  return text.length;
}

export function hexStringEnd(text: string, start: number): number {
  const end = text.indexOf(">", start);
  return end < 0 ? text.length : end + 1;
}

/** The strings of an operand: itself, or those of the array that `TJ` takes. */
export function stringTokens(operand: string): string[] {
  const tokens: string[] = [];
  for (let at = 0; at < operand.length; ) {
    const start = at;
    if (operand[at] === "(") at = literalStringEnd(operand, at);
    else if (operand[at] === "<") at = hexStringEnd(operand, at);
    else at++;
    if (at - start > 1) tokens.push(operand.slice(start, at));
  }
  return tokens;
}

/** What a string token stands for. */
export function tokenBytes(token: string): Uint8Array {
  const lexer = new Lexer(contentBytes(token), 0);
  return (token.startsWith("<") ? lexer.hex() : lexer.literal()).bytes;
}

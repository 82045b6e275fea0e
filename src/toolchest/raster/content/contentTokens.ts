/*
 * Splits the text of a content stream, one token at a time, into strings and words. Words are
 * numbers, operators, names with their slash, and brackets; blanks and comments are skipped.
 */
import { readLiteralString, textOfDigits } from "../../btx/dictionary/syntax";

const MAX_STRING = 65_536;
const MAX_HEX_DIGITS = 131_072;
const BLANK = /[\0\t\n\f\r ]/;

type RasterToken = { readonly string: string } | { readonly word: string };

/** The tokens of a content stream. One that doesn't end is the last. */
export function* contentTokens(text: string): Generator<RasterToken> {
  // Sticky, so it matches just at `lastIndex`. It can match nothing at all, so it doesn't fail and
  // reset `lastIndex` to 0.
  const regular = /[^\0\t\n\f\r %()<>[\]{}/]*/y;
  const lineEnd = /[\r\n]/g;
  const wordFrom = (start: number, from: number) => {
    regular.lastIndex = from;
    regular.exec(text);
    return text.slice(start, regular.lastIndex);
  };
  for (let at = 0; at < text.length; ) {
    const character = text[at];
    if (BLANK.test(character)) at++;
    else if (character === "%") {
      lineEnd.lastIndex = at;
      at = lineEnd.exec(text)?.index ?? text.length;
    } else if (character === "(") {
      const read = readLiteralString(text, at);
      if (!read) return;
      yield { string: read.text.slice(0, MAX_STRING) };
      at = read.end;
    } else if (character === "<" && text[at + 1] !== "<") {
      const end = text.indexOf(">", at);
      if (end < 0) return;
      // The limit counts characters before blanks and other non-digits are removed.
      const digits = text.slice(at + 1, Math.min(end, at + 1 + MAX_HEX_DIGITS)).replace(/[^\da-f]/gi, "");
      yield { string: textOfDigits(digits) };
      at = end + 1;
    } else {
      const isDouble = (character === "<" || character === ">") && text[at + 1] === character;
      const isMark = "<>[]{})".includes(character);
      // The search starts behind the first character, which keeps the slash of a name and makes
      // every word at least one character long, so the loop moves on.
      const word = isDouble ? character + character : isMark ? character : wordFrom(at, at + 1);
      yield { word };
      at += word.length;
    }
  }
}

export { firstAbove, holdsAt, indexOf, lastIndexOf } from "./byteSearch";
export { hexValue, isDigit, isRegular, isWhitespace } from "./characters";
export { Lexer, type Token } from "./lexer";
export { Parser } from "./parser";
export { decodeTextString, latin1Bytes, latin1Text, utf8OrLatin1 } from "./text";
export * from "./values";

/*
 * Turns a rich text body into styled runs. A generator cuts the body into text, CDATA and tags on
 * demand, while the parser keeps a stack of open elements whose innermost entry says which style
 * text gets and whether it counts. The collected runs then go through the line break helper and
 * normaliseRuns, which cleans, joins and cuts them. The runs can also be asked for only if they
 * are styled and match the plain contents.
 */
import { normaliseLineBreaks, withPlainBreaks } from "../lineBreaks";
import {
  hasRunStyle,
  normaliseRuns,
  RICH_TEXT_LIMITS,
  type RichTextRun,
  type RichTextStyle,
  runsText,
} from "./richTextRun";
import { elementStyle } from "./runCss";
import { isBlockTag, isSkippedTag, tagName } from "./tags";

const NAMED_CHARACTERS: ReadonlyMap<string, string> = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
  ["nbsp", "\u00a0"],
]);

/** Replaces character references; an unknown name stays as written. */
export function decodeEntities(text: string): string {
  // Decoding is a single pass, so a decoded "&" never starts another reference: "&amp;lt;" gives
  // "&lt;" and not "<".
  return text.replace(
    /&(?:#x([0-9a-f]{1,6})|#(\d{1,7})|([a-z]{2,8}));/gi,
    (written, hexadecimal?: string, decimal?: string, name = "") => {
      if (hexadecimal) return referencedCharacter(Number.parseInt(hexadecimal, 16));
      if (decimal) return referencedCharacter(Number(decimal));
      return NAMED_CHARACTERS.get(name.toLowerCase()) ?? written;
    },
  );
}

function referencedCharacter(code: number): string {
  const isSurrogate = code >= 0xd800 && code <= 0xdfff;
  const isControl = code < 0x20 && code !== 0x09 && code !== 0x0a && code !== 0x0d;
  // String.fromCodePoint throws above 0x10ffff, so the range is checked first. Such codes,
  // surrogate halves and control characters other than tab, line feed and carriage return give no
  // text.
  return code > 0x10ffff || isSurrogate || isControl ? "" : String.fromCodePoint(code);
}

type Token =
  | { readonly kind: "text"; readonly text: string }
  | { readonly kind: "cdata"; readonly text: string }
  | { readonly kind: "open" | "close" | "empty"; readonly tag: string; readonly attributes: string };

/** A tag with its attributes. "<" never stands in them, so that a tag without an end is given up at the next one. */
const TAG = /<(\/?)([a-z_][^\s/<>"'=]*)(?![^\s/<>"'=])((?:[^<>"']|"[^"<]*"|'[^'<]*')*)>/iy;

/** Bodies come from many programs: this takes them apart without asking for well-formed XML. */
function* tokens(body: string): Generator<Token> {
  const endOf = (mark: string, from: number) => {
    const found = body.indexOf(mark, from);
    return found < 0 ? body.length : found;
  };

  for (let at = 0, next = 0; at < body.length; at = next) {
    if (body[at] !== "<") {
      next = endOf("<", at);
      yield { kind: "text", text: body.slice(at, next) };
    } else if (body.startsWith("<!--", at)) {
      // Without an end mark, endOf gives the body's length, so next lands beyond it and the loop
      // ends.
      next = endOf("-->", at + 4) + 3;
    } else if (body.startsWith("<![CDATA[", at)) {
      const end = endOf("]]>", at + 9);
      next = end + 3;
      yield { kind: "cdata", text: body.slice(at + 9, end) };
    } else if (/[!?]/.test(body[at + 1] ?? "") && body.includes(">", at)) {
      next = endOf(">", at) + 1;
    } else {
      // The sticky pattern matches only at lastIndex, so the position has to be set before each
      // try. A "<" that starts no tag becomes text and reading goes on right behind it, as in "a <
      // 3".
      TAG.lastIndex = at;
      const match = TAG.exec(body);
      next = match ? TAG.lastIndex : at + 1;
      if (!match) {
        yield { kind: "text", text: "<" };
        continue;
      }
      const [, slash, name, attributes] = match;
      const kind = slash ? "close" : attributes.endsWith("/") ? "empty" : "open";
      yield { kind, tag: tagName(name), attributes };
    }
  }
}

/**
 * The lookbehind lets a name start only at the beginning or after white space, a slash or a quote,
 * so the search doesn't try every suffix of a long name.
 */
const ATTRIBUTE = /(?<![^\s/"'])([^\s=/"']+)\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))/g;

function attributeValue(attributes: string, name: string): string | null {
  for (const [, key, double, single, bare] of attributes.matchAll(ATTRIBUTE)) {
    if (key.toLowerCase() === name) return decodeEntities(double ?? single ?? bare);
  }
  return null;
}

interface OpenTag {
  readonly tag: string;
  readonly style: RichTextStyle;
  /** Inside an element whose content isn't read, or one itself. */
  readonly skipped: boolean;
}

const OUTSIDE: OpenTag = { tag: "", style: {}, skipped: false };

/** The runs of a rich text body, or null when it has none or is beyond a limit. */
export function parseRichTextRuns(body: string | null): RichTextRun[] | null {
  if (!body || body.length > RICH_TEXT_LIMITS.input) return null;
  const runs: RichTextRun[] = [];
  const open: OpenTag[] = [];
  let breakPending = false;

  // A block's edge only sets breakPending; the "\n" is written once more text follows. Adjoining
  // edges as in "</p><p>" thus give one break, and a body neither starts nor ends with a break
  // from its blocks.
  const give = (text: string, style: RichTextStyle, breakStyle: RichTextStyle = {}) => {
    if (text === "") return;
    if (breakPending && runs.length > 0) runs.push({ text: "\n", ...breakStyle });
    breakPending = false;
    runs.push({ text, ...style });
  };

  for (const token of tokens(body)) {
    const inner = open.at(-1) ?? OUTSIDE;
    if (token.kind === "close") {
      // A closing tag without an opener is ignored. Otherwise all elements opened since are closed
      // with it, so that in "<b>a<i>b</b>c" the "c" has no style.
      const index = open.findLastIndex(({ tag }) => tag === token.tag);
      if (index < 0) continue;
      const closed = open.splice(index);
      if (closed.some(({ tag, skipped }) => isBlockTag(tag) && !skipped)) breakPending = true;
    } else if (token.kind === "text") {
      if (!inner.skipped && !isLayout(token.text, inner.tag)) {
        give(decodeEntities(token.text), inner.style);
      }
    } else if (token.kind === "cdata") {
      if (!inner.skipped) give(token.text, inner.style);
    } else if (token.tag === "br") {
      // The pending break takes the element's style as well, so that both breaks can join into one
      // run.
      if (!inner.skipped) give("\n", inner.style, inner.style);
    } else if (token.kind === "open") {
      // One element too many gives up the whole body, not just the text inside it.
      if (open.length === RICH_TEXT_LIMITS.depth) return null;
      const skipped = inner.skipped || isSkippedTag(token.tag);
      if (isBlockTag(token.tag) && !skipped) breakPending = true;
      const style = elementStyle(token.tag, (name) => attributeValue(token.attributes, name), inner.style);
      open.push({ tag: token.tag, style, skipped });
    }
  }
  const result = normaliseRuns(withPlainBreaks(runs));
  return result.length > 0 ? result : null;
}

/** Line breaks and indentation between paragraphs. */
function isLayout(text: string, tag: string): boolean {
  const betweenBlocks = tag === "" || tag === "body" || tag === "html" || isBlockTag(tag);
  return betweenBlocks && /[\r\n]/.test(text) && text.trim() === "";
}

/** The runs of the rich text when they carry a style and say the same as the plain contents. */
export function richRunsIfSame(contents: string | null, richText: string | null): RichTextRun[] | null {
  if (!contents || !richText) return null;
  const runs = parseRichTextRuns(richText);
  if (!runs || !hasRunStyle(runs)) return null;
  // The runs are returned as read: only the comparison treats no-break spaces as spaces and
  // ignores white space at the end.
  return comparableText(runsText(runs)) === comparableText(contents) ? runs : null;
}

function comparableText(text: string): string {
  return normaliseLineBreaks(text).replaceAll("\u00a0", " ").trimEnd();
}

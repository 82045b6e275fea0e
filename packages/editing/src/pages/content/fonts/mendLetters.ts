/**
 * Files for keeping state each letter as wide as its font program has it, and show no letter that the program lacks. Both
 * are mended in the texts, which stay where they are: programs are other people's work and may be shared.
 */

import { numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import { hexText } from "@quorvel/core/hexText";
import { toUnicodeMap } from "@quorvel/fonts/embedding/faces/faceParts";
import { namesOfCode } from "@quorvel/fonts/programs/glyph-programs/encodings";
import { PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { arrayEntry, nameObject } from "../../frame/dictionaryEntries";
import { cidWidths } from "../font-metrics/cidWidths";
import { fontFromDict } from "../font-metrics/fontFromDict";
import { type ContentPart, pageParts, streamParts } from "../rewriting/contentParts";
import { applyCuts, type Cut } from "../rewriting/cuts";
import { type CidReading, cidsOf } from "../rewriting/fontAdvances";
import { rewriteContent } from "../rewriting/rewriteContent";
import { TextFollower } from "../rewriting/textFollower";
import { contentOps } from "../streams/contentOps";
import { stringTokens, tokenBytes } from "../streams/streamTokens";
import { embeddedLetters, encodingOf, setSymbolic } from "./embeddedLetters";
import { findLetterFaults, type LetterFault } from "./letterFaults";
import { SHOWING } from "./shownTexts";

/** What becomes of the letters of a font, by their codes or CIDs. */
interface LetterChanges {
  /**
   * Null for a simple font, where each byte is a code of its own.
   */
  readonly cids: CidReading | null;
  /** The widths that were stated, and those of the program. */
  readonly widths: Map<number, { readonly former: number; readonly now: number }>;
  /** Blanks that go, with the room that they took. */
  readonly blanks: Map<number, number>;
}

/**
 * Gives the number of fonts that were mended. `standIns` are those that came in the place of fonts that weren't in the file,
 * and that showed nothing for codes without a letter.
 */
export function mendLetters(document: PDFDocument, standIns: ReadonlySet<PDFDict> = new Set()): number {
  const { faults, unread } = findLetterFaults(document, [...pageParts(document), ...streamParts(document)]);
  // A text that can't be read would move with the widths.
  if (faults.length === 0 || unread.length > 0) return 0;
  const fonts = new Map<PDFDict, LetterChanges>();
  // The former widths have to be noted before the fonts state new ones, because the texts are
  // moved by the difference between the two.
  for (const fault of faults) if (fault.kind !== "encoding") noteChanges(document, fault, fonts, standIns);
  if (fonts.size > 0) rewriteContent(document, (text, part) => settledText(text, part, fonts));
  for (const [font, { cids, widths }] of fonts) {
    if (widths.size === 0) continue;
    if (cids) stateCidWidths(document, font, widths);
    else stateWidths(font, widths);
  }
  const unclear = faults.filter((fault) => fault.kind === "encoding" && clearEncoding(document, fault));
  // A font that had both its widths and its encoding mended counts once.
  return new Set([...fonts.keys(), ...unclear.map(({ font }) => font)]).size;
}

/** Keeps the one way to the glyphs that readers take. False when neither gives them all. */
function clearEncoding(document: PDFDocument, { font, codes }: LetterFault): boolean {
  const letters = embeddedLetters(font);
  const ways = letters?.ways;
  if (!ways) return false;
  // Codes without a glyph are left out: they have no first glyph to compare with, so a single one
  // would rule out both ways.
  const shown = codes.filter((code) => letters.glyphsOf(code).length > 0);
  const leadsThere = (way: (code: number) => number) => shown.every((code) => way(code) === letters.glyphsOf(code)[0]);
  if (leadsThere(ways.bySymbol)) {
    // Has to come before the Encoding goes, since the texts are worked out from the font as it
    // stands.
    keepTexts(document, font);
    font.delete(PDFName.of("Encoding"));
    setSymbolic(font, true);
    return true;
  }
  if (!leadsThere(ways.byLetter)) return false;
  const { base, differences } = encodingOf(font);
  // The encoding that is written is based on WinAnsiEncoding, so each shown code that relied on
  // another base gets its name spelled out. Code 39, for example, is quoteright in
  // StandardEncoding but quotesingle in WinAnsiEncoding. A base of WinAnsiEncoding or
  // MacRomanEncoding is clear already, and its Encoding stays as it is.
  if (!base || base === "StandardEncoding") {
    for (const code of shown) if (!differences.has(code)) differences.set(code, namesOfCode(code, base)[0]);
    font.set(PDFName.of("Encoding"), writtenEncoding(document, differences));
  }
  setSymbolic(font, false);
  return true;
}

function writtenEncoding(document: PDFDocument, differences: ReadonlyMap<number, string>): PDFDict {
  const list = differencesOf(differences);
  return document.context.obj({ Type: "Encoding", BaseEncoding: "WinAnsiEncoding", Differences: list });
}

/**
 * Writes every code before its name, also for neighbours: A at 65 and B at 66 give 65 /A 66 /B.
 */
export function differencesOf(names: ReadonlyMap<number, string>): (number | PDFName)[] {
  return [...names].sort(([a], [b]) => a - b).flatMap(([code, name]) => [code, nameObject(name)]);
}

/** Without the names of its letters a text can't be found or copied any more, unless the file tells them all. */
export function keepTexts(document: PDFDocument, font: PDFDict): void {
  const { unicode } = fontFromDict(document, font);
  const texts = Array.from({ length: 256 }, (_, code) => [code, unicode(code) ?? ""] as const);
  const map = toUnicodeMap(
    texts.filter(([, text]) => text !== ""),
    2,
  );
  font.set(PDFName.of("ToUnicode"), document.context.register(document.context.flateStream(map)));
}

function noteChanges(
  document: PDFDocument,
  fault: LetterFault,
  fonts: Map<PDFDict, LetterChanges>,
  standIns: ReadonlySet<PDFDict>,
): void {
  const { font, kind, codes } = fault;
  const letters = kind === "unreadable" ? null : embeddedLetters(font);
  const cids = arrayEntry(font, "DescendantFonts") ? cidsOf(font) : null;
  if (!letters || cids?.vertical) return;
  // A font can come with a fault for missing letters and another for widths; both are gathered in
  // the same record.
  const changes = fonts.get(font) ?? { cids, widths: new Map(), blanks: new Map() };
  if (kind === "missing") {
    const { unicode } = fontFromDict(document, font);
    // A code counts as blank when its text is unknown, or holds nothing but white space, null
    // characters and replacement characters.
    const isBlank = (code: number) => (unicode(code) ?? "").replace(/[\0\ufffd]/g, "").trim() === "";
    // All or nothing: if one of the missing codes stands for a real letter, none of them is cut,
    // and the loss isn't hidden.
    if (!(letters.isMissingBlank || standIns.has(font)) || !codes.every(isBlank)) return;
    for (const code of codes) changes.blanks.set(code, letters.statedWidth(code));
  } else {
    for (const code of codes) {
      // Rounded to three decimals, as the moves in the texts are, so that the stated width and the
      // move that makes up for it agree.
      const now = Math.round(letters.advance(letters.glyphsOf(code)[0]) * 1000) / 1000;
      changes.widths.set(code, { former: letters.statedWidth(code), now });
    }
  }
  fonts.set(font, changes);
}

function settledText(
  text: string,
  { resources }: ContentPart,
  fonts: ReadonlyMap<PDFDict, LetterChanges>,
): string | null {
  const follower = new TextFollower(resources);
  const cuts: Cut[] = [];
  for (const operation of contentOps(text)) {
    follower.follow(operation);
    const { op, operands, start, end } = operation;
    const changes = follower.state.font && fonts.get(follower.state.font);
    if (!changes || !SHOWING.has(op)) continue;
    const operand = operands.at(-1) ?? "";
    const settled = settledStrings(operand, changes, follower.state);
    if (settled === null) continue;
    // `TJ` only shows text, so what the replaced operator did besides has to be written out: `'`
    // goes to the next line, and `"` sets word and character spacing before that. Thus 1 2 (a) "
    // becomes 1 Tw 2 Tc T* and then the list. The spacing has to be set for real, as it also holds
    // for the texts that follow.
    const spacing = op === '"' ? `${operands[0]} Tw ${operands[1]} Tc ` : "";
    const newLine = op === "'" || op === '"' ? `${spacing}T* ` : "";
    cuts.push({ start, end, text: ` ${newLine}${settled} TJ ` });
  }
  return applyCuts(text, cuts);
}

/** The list for `TJ` that shows the same at the same places; null when nothing in it changes. */
function settledStrings(operand: string, changes: LetterChanges, state: TextFollower["state"]): string | null {
  const pieces: string[] = [];
  let isChanged = false;
  // The opening bracket of a list is skipped here and put back at the end, while the closing one
  // comes along with the rest of the operand.
  let from = operand.startsWith("[") ? 1 : 0;
  for (const token of stringTokens(operand)) {
    // Searching on from the end of the last string finds the right place even when the same string
    // occurs twice. What lies between, such as the numbers of a list, is kept as written.
    const start = operand.indexOf(token, from);
    const settled = settledString(tokenBytes(token), changes, state);
    isChanged ||= settled !== null;
    pieces.push(operand.slice(from, start), settled ?? token);
    from = start + token.length;
  }
  if (!isChanged) return null;
  pieces.push(operand.slice(from));
  const list = pieces.join(" ");
  return operand.startsWith("[") ? `[${list}` : `[${list}]`;
}

const SPACE = 32;

function settledString(
  bytes: Uint8Array,
  { cids, widths, blanks }: LetterChanges,
  { size, characterSpacing, wordSpacing }: TextFollower["state"],
): string | null {
  const codes = cids?.read(bytes) ?? [...bytes];
  // A size of zero shows nothing and would be a division by zero below.
  if (size === 0 || !codes.some((code) => widths.has(code) || blanks.has(code))) return null;
  // Bytes for each code, taken to be the same throughout a string: 6 bytes that hold 3 CIDs give
  // 2.
  const length = Math.floor(bytes.length / codes.length);
  const pieces: string[] = [];
  let shown = "";
  // Ends the string gathered so far and puts a number after it. `TJ` subtracts such numbers, in
  // thousandths of the font size, so a positive one moves back. Rounding also keeps tiny values
  // from being written with an exponent, which PDF doesn't know.
  const move = (distance: number) => {
    if (shown) pieces.push(`<${shown}>`);
    shown = "";
    if (distance !== 0) pieces.push(String(Number(distance.toFixed(3))));
  };
  for (const [index, code] of codes.entries()) {
    const blank = blanks.get(code);
    if (blank !== undefined) {
      // Word spacing applies to the single-byte code 32 only, never to CIDs here.
      const spacing = characterSpacing + (!cids && code === SPACE ? wordSpacing : 0);
      // The move takes up the room of the blank and its spacing. A blank of 278 with a character
      // spacing of 0.5 at size 10 gives -278 - 50 = -328.
      move(-blank - (1000 * spacing) / size);
      continue;
    }
    const letter = bytes.subarray(index * length, (index + 1) * length);
    shown += hexText(letter);
    const width = widths.get(code);
    // Takes back what the new width adds, right after the letter: from 500 to 520 it writes 20,
    // and the next letter stays where it was.
    if (width) move(width.now - width.former);
  }
  // Writes out the letters after the last move, which would be lost otherwise.
  move(0);
  return pieces.join(" ");
}

function stateWidths(font: PDFDict, changes: LetterChanges["widths"]): void {
  const stated = arrayEntry(font, "Widths");
  const first = numberEntry(font, "FirstChar") ?? 0;
  // The new range covers the codes that had widths as well as the changed ones. With FirstChar 32,
  // three widths and a change at 40, it runs from 32 to 40 and has nine entries.
  const codes = [...changes.keys(), ...(stated ? [first, first + stated.size() - 1] : [])];
  const [low, high] = [Math.min(...codes), Math.max(...codes)];
  const letters = embeddedLetters(font);
  const widths = Array.from({ length: high - low + 1 }, (_, index) => {
    // Codes that didn't change keep the width that was stated, which is why this is read before
    // the entries below are replaced.
    const width = changes.get(low + index)?.now ?? letters?.statedWidth(low + index) ?? 0;
    return Number.isFinite(width) ? width : 0;
  });
  const { context } = font;
  font.set(PDFName.of("FirstChar"), context.obj(low));
  font.set(PDFName.of("LastChar"), context.obj(high));
  font.set(PDFName.of("Widths"), context.obj(widths));
}

function stateCidWidths(document: PDFDocument, font: PDFDict, changes: LetterChanges["widths"]): void {
  const descendant = arrayEntry(font, "DescendantFonts")?.lookup(0);
  if (!(descendant instanceof PDFDict)) return;
  const widths = new Map(cidWidths(document, descendant).own);
  for (const [cid, { now }] of changes) widths.set(cid, now);
  const runs: (number | number[])[] = [];
  // No CID follows -1, so the first one always opens a run, and the last item of `runs` is a list
  // whenever a width is added to it.
  let next = -1;
  for (const [cid, width] of [...widths].sort(([a], [b]) => a - b)) {
    // Neighbouring CIDs share a list: widths for 3, 4 and 7 are written as 3 [500 520] 7 [600].
    if (cid === next) (runs.at(-1) as number[]).push(width);
    else runs.push(cid, [width]);
    next = cid + 1;
  }
  descendant.set(PDFName.of("W"), document.context.obj(runs));
}

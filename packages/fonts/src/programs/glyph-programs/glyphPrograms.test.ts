/*
 * Checks how CFF, TrueType and Type 1 fonts are read, on tiny files built in memory. The helpers
 * lay out indexes, tables and encrypted parts; the tests hand the bytes to `readFontProgram` or
 * `ownGlyphNames` and compare path text, advances or the names of codes. Charstrings are written
 * as raw bytes, where 32 to 246 stand for a number 139 lower and small bytes such as 14 are
 * commands.
 */
import { expect, test } from "vitest";
import { joinBytes, makeTrueType, simpleGlyph, words } from "../truetype/testFonts";
import { ownGlyphNames, readFontProgram } from "./fontFiles";
import type { GlyphProgram } from "./glyphProgram";

const ascii = (text: string) => Uint8Array.from(text, (char) => char.charCodeAt(0));

function index(...elements: readonly Uint8Array[]): Uint8Array {
  // Offsets count from 1 and there is one more than elements, so that the last one tells the end:
  // lengths of 1 and 6 give 1, 2 and 8.
  const offsets = [1];
  for (const element of elements) offsets.push(offsets.at(-1)! + element.length);
  return joinBytes(words(elements.length), Uint8Array.of(2), words(...offsets), ...elements);
}

/** A font with glyphs of these standard string ids behind the one for missing letters, and with codes for them. */
function makeCff(glyphs: Readonly<Record<number, readonly number[]>>, codes: readonly number[] = []): Uint8Array {
  const end = [14];
  // Integer keys leave an object in ascending order, so ids and programs line up however a test
  // lists them.
  const charset = joinBytes(Uint8Array.of(0), words(...Object.keys(glyphs).map(Number)));
  const encoding = Uint8Array.of(0, codes.length, ...codes);
  const charstrings = index(...[end, ...Object.values(glyphs)].map((program) => Uint8Array.from(program)));
  const head = (start: number) => {
    // The five-byte form keeps the head equally long whatever the offsets are, which measuring it
    // by `head(0)` relies on. Offsets must stay below 65536, as the upper two bytes are 0.
    const offset = (value: number) => [29, 0, 0, value >> 8, value & 255];
    const places = [offset(start), 15, offset(start + charset.length), 17];
    const top = Uint8Array.from([...places, offset(start + charset.length + charstrings.length), 16].flat());
    return joinBytes(Uint8Array.of(1, 0, 4, 2), index(ascii("Face")), index(top), words(0), words(0));
  };
  return joinBytes(head(head(0).length), charset, charstrings, encoding);
}

test("letters with accents may be put together of two glyphs", () => {
  const number = (value: number) => value + 139;
  const lineFrom = (x: number, y: number) => [number(x), number(y), 21, number(10), 6, 14];
  // One byte reaches no further than 107, so the accent's code 194 takes two: 247, then 194 - 108
  // = 86.
  const [letter, accent] = [65, [247, 194 - 108]];
  const font = makeCff({
    34: lineFrom(1, 2),
    125: lineFrom(3, 4),
    171: [number(50), number(60), number(letter), ...accent, 14],
  });
  const program = readFontProgram(font).program as GlyphProgram;
  // Codes 65 and 194 lead to the string ids 34 and 125. The accent starts at 3 + 50 and 4 + 60.
  expect(program.outline(program.glyphByName("Aacute"))).toBe("1 2 m 11 2 l h 53 64 m 63 64 l h");
});

test("a font may give its glyphs codes of its own", () => {
  const names = ownGlyphNames(makeCff({ 34: [14], 109: [14] }, [7, 65]));
  expect(names).toEqual(
    new Map([
      [7, "A"],
      [65, "fi"],
    ]),
  );
  expect(ownGlyphNames(makeCff({ 34: [14] }))).toBeNull();
  expect(ownGlyphNames(ascii("%!PS"))).toBeNull();
});

test("glyphs may be stored in any order", () => {
  const [first, second] = [50, 90].map((side) =>
    simpleGlyph([
      [0, 0, true],
      [side, 0, true],
      [0, side, true],
    ]),
  );
  const even = (glyph: Uint8Array) => joinBytes(glyph, new Uint8Array(glyph.length % 2));
  const middle = even(second).length / 2;
  // Glyph 1 runs from `middle` back to 0, so the next entry can't tell its length. Entries hold
  // half the offset, hence the even lengths.
  const tables = { loca: words(0, middle, 0, middle), glyf: joinBytes(even(second), even(first)) };
  const { program } = readFontProgram(makeTrueType({ glyphs: [first, first, second], tables }));
  expect([1, 2].map((glyph) => program.outline(glyph).split("\n")[1])).toEqual(["50 0 l", "90 0 l"]);
});

/** As the parts of Type 1 fonts are, behind four bytes that don't count. */
function encrypted(bytes: Uint8Array, key: number): Uint8Array {
  let state = key;
  return joinBytes(new Uint8Array(4), bytes).map((byte) => {
    const written = byte ^ (state >> 8);
    // The written byte feeds the state, not the plain one, because that is what `decrypt` has at
    // hand.
    state = ((written + state) * 52_845 + 22_719) & 0xffff;
    return written;
  });
}

test("of two sets of subroutines the first one draws", () => {
  const program = (name: string, ...codes: readonly number[]) => {
    const stored = encrypted(Uint8Array.from(codes), 4330);
    return joinBytes(ascii(`${name} ${stored.length} RD `), stored, ascii(" NP "));
  };
  // Draws a line of 149 - 139 = 10 across and returns. If the second set replaced it, the outline
  // would have no line.
  const line = program("dup 0", 149, 6, 11);
  const nothing = program("dup 0", 11);
  const letter = program("/A", 139, 149, 13, 139, 139, 21, 139, 10, 14);
  const hidden = [ascii("/Subrs 1 array "), line, ascii("/Subrs 1 array "), nothing, ascii("/CharStrings 1 begin ")];
  const font = joinBytes(ascii("%!PS-AdobeFont eexec "), encrypted(joinBytes(...hidden, letter), 55_665));
  const { program: read } = readFontProgram(font) as { program: GlyphProgram };
  expect(read.outline(read.glyphByName("A"))).toBe("0 0 m 10 0 l h");
});

test("letters can be made narrow and slanted by the matrix of their font alone", () => {
  const letter = Uint8Array.of(139, 239, 13, 239, 7, 239, 6, 14);
  const stored = encrypted(letter, 4330);
  const hidden = joinBytes(ascii(`/CharStrings 1 begin /A ${stored.length} RD `), stored, ascii(" ND "));
  const matrix = "/FontMatrix [0.0008 0 0.0002 0.001 0 0] def eexec ";
  const { program } = readFontProgram(joinBytes(ascii(`%!PS-AdobeFont ${matrix}`), encrypted(hidden, 55_665)));
  // The point 0 100 leans to 0.2 * 100 = 20, the point 100 100 lands at 80 + 20 = 100, and the
  // advance shrinks to 0.8 * 100 = 80.
  expect([program.outline(1), program.advance(1)]).toEqual(["0 0 m 20 100 l 100 100 l h", 80]);
});

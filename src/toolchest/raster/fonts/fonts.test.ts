import { readFileSync } from "node:fs";
import { readFontProgram } from "@quorvel/fonts/programs/glyph-programs/fontFiles";
import { isStrictType1 } from "@quorvel/fonts/programs/glyph-programs/type1";
import { beforeEach, expect, test } from "vitest";
import { parseMarkupDictionary } from "../../btx/dictionary/syntax";
import { RasterContext } from "../content/context";
import { RasterCanvas, WorkMeter } from "../content/rasterCanvas";
import { fontForResource } from "./rasterFont";
import {
  loadStandardFonts,
  missingStandardFonts,
  resetStandardFontSource,
  standardCaptionGlyphs,
  standardFontKey,
} from "./standardFonts";

const FOLDER = "node_modules/pdfjs-dist";
/**
 * One byte for each character, of which only the low eight bits are kept; `number` relies on that.
 */
const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));
const text = (data: Uint8Array) => String.fromCharCode(...data);
/**
 * Works with the relative address that the loader uses where there is no `document`.
 */
const served: typeof fetch = async (address) => new Response(readFileSync(`${FOLDER}/${address}`));

/**
 * The cipher of Type 1 fonts, in which each coded byte changes the key for the next. With key
 * 4330, the first "r" (114) becomes 114 ^ 16 = 98. The same steps serve glyph programs (4330) and
 * the whole private part (55665).
 */
function encrypt(plain: string, key: number): string {
  let state = key;
  return text(
    bytes(plain).map((byte) => {
      const coded = byte ^ (state >> 8);
      state = ((coded + state) * 52_845 + 22_719) & 0xffff;
      return coded;
    }),
  );
}

/**
 * The long form of a number in a glyph program: 255, then four bytes with the highest first.
 * Characters above 255 are cut to bytes when they are encrypted, which also makes negative numbers
 * come out right.
 */
const number = (value: number) => String.fromCharCode(255, value >> 24, value >> 16, value >> 8, value);
const code = (...parts: (number | string)[]) =>
  parts.map((part) => (typeof part === "number" ? number(part) : part)).join("");
const [HSBW, LINE, MOVE, CLOSE, CALL, END] = ["\r", "\x05", "\x15", "\x09", "\x0a", "\x0e"];
const [SEAC, OTHER, POP, SET_POINT] = ["\x0c\x06", "\x0c\x10", "\x0c\x11", "\x0c!"];
/**
 * A move followed by a call that records the point for a flex instead of starting a new path.
 */
const flexPoint = (x: number, y: number) => code(x, y, MOVE, 0, 2, OTHER);

/** A Type 1 font whose letters show one command each. */
function type1Font(randomBytes = 4, stated = randomBytes) {
  // The length before RD counts the random bytes too, since they are encrypted with the program.
  const stored = (program: string) => {
    const coded = encrypt("r".repeat(randomBytes) + program, 4330);
    return `${coded.length} RD ${coded}`;
  };
  // Goes up, right and down from the current point, so each letter that calls it sets its own
  // place first.
  const square = code(0, 100, LINE, 100, 0, LINE, 0, -100, LINE, CLOSE);
  const glyphs = {
    A: code(10, 600, HSBW, 0, 0, MOVE, 0, CALL, END),
    acute: code(50, 300, HSBW, 0, 700, MOVE, 0, CALL, END),
    Aacute: code(10, 600, HSBW, 50, 200, 20, 65, 194, SEAC),
    S: code(
      ...[
        0,
        500,
        HSBW,
        0,
        0,
        MOVE,
        0,
        1,
        OTHER,
        flexPoint(50, 0),
        flexPoint(-40, 0),
        flexPoint(20, 5),
        flexPoint(20, 0),
      ],
      ...[
        flexPoint(20, 0),
        flexPoint(20, 0),
        flexPoint(10, -5),
        50,
        100,
        0,
        3,
        0,
        OTHER,
        POP,
        POP,
        SET_POINT,
        0,
        50,
        LINE,
      ],
      END,
    ),
  };
  const entries = Object.entries(glyphs).map(([name, program]) => `/${name} ${stored(program)} ND\n`);
  // The letters "rand" stand for the four bytes that a reader throws away at the start of the
  // encrypted part. `stated` can differ from the number of random bytes really used.
  const secret = `rand/lenIV ${stated} def /Subrs 1 array\ndup 0 ${stored(`${square}\x0b`)} NP\n
    /CharStrings 4 dict dup begin\n${entries.join("")}end`;
  return { clear: "%!PS\n/FontMatrix [0.002 0 0 0.002 0 0] def /Encoding StandardEncoding def eexec\n", secret };
}

test("a Type 1 font gives the same glyphs in each of its forms", () => {
  const { clear, secret } = type1Font();
  const coded = encrypt(secret, 55_665);
  // A segment of a PFB file: 128, its kind, then its length with the lowest byte first. The upper
  // two length bytes are fixed at 0, so the data must stay below 65,536 bytes.
  const part = (kind: number, data: string) =>
    `\x80${String.fromCharCode(kind, data.length, data.length >> 8, 0, 0)}${data}`;
  const hex = Buffer.from(coded, "latin1").toString("hex");
  for (const file of [
    clear + coded,
    clear + hex.replace(/.{64}/g, "$&\n"),
    `${part(1, clear)}${part(2, coded)}\x80\x03`,
  ]) {
    const { program } = readFontProgram(bytes(file));
    if (!("glyphByName" in program)) throw new Error("not a font of glyph programs");
    const outlineOf = (name: string) => program.outline(program.glyphByName(name));
    // Its matrix doubles everything.
    expect(outlineOf("A")).toBe("20 0 m 20 200 l 220 200 l 220 0 l h");
    // The accent starts at x = 50 + (10 - 50 + 200) = 210 and y = 700 + 20 = 720, which the matrix
    // doubles to 420 and 1440.
    expect(outlineOf("Aacute")).toBe(`${outlineOf("A")} 420 1440 m 420 1640 l 620 1640 l 620 1440 l h`);
    // The first flex point, at x = 50, is only a reference. The next move of -40 leads to x = 10,
    // the first control point, doubled to 20.
    expect(outlineOf("S")).toBe("0 0 m 20 0 60 10 100 10 c 140 10 180 10 200 0 c 200 100 l h");
    expect([program.advance(program.glyphByBuiltinCode(65)), program.glyphByName("B")]).toEqual([1200, 0]);
  }
});

test("a Type 1 font that only some readers can read is told from others", () => {
  const { clear, secret } = type1Font();
  // Each replacement changes one place before encryption: an empty glyph name, or another word
  // after the subroutine.
  const isStrict = (text: string) => isStrictType1(bytes(clear + encrypt(text, 55_665)));
  expect([secret, secret.replace("/acute", "/"), secret.replace(" NP", " xx")].map(isStrict)).toEqual([
    true,
    false,
    false,
  ]);
});

test("a wrong count of random bytes counts as four, and damaged files are refused", () => {
  // Skipping 17 bytes would cut off A's side bearing, so its outline starts at 20 only when four
  // are skipped.
  const { clear, secret } = type1Font(4, 17);
  expect(readFontProgram(bytes(clear + encrypt(secret, 55_665))).program.outline(1)).toMatch(/^20 0 m/);
  // Despite its ending, this file is read as CFF, as the message for its first 60 bytes shows.
  const cff = readFileSync(`${FOLDER}/standard_fonts/FoxitFixed.pfb`);
  const files: [Uint8Array, string][] = [
    [bytes("%!PS"), "type1: no eexec"],
    [bytes(`${clear}${"x".repeat(99)}`), "type1: no CharStrings"],
    [bytes("OTTO\0\0\0\0\0\0\0\0"), "otto: no CFF table"],
    [cff.subarray(0, 60), "cff: "],
    [bytes("\x01\0\x04\x02\0\0\0\0\0\0\0\0"), "cff: no top dict"],
    [new Uint8Array(4_194_305), "font too large"],
  ];
  // A string given to `toThrow` needs only to be part of the message, so "cff: " accepts any error
  // with that prefix.
  for (const [file, message] of files) expect(() => readFontProgram(file)).toThrow(message);
});

test.each([
  ["ABCDEF+Arial-BoldMT", "sans-bold"],
  ["Times New Roman,BoldItalic", "serif-bolditalic"],
  ["Courier_Oblique", "mono-italic"],
  ["ZapfDingbats", "dingbats"],
  ["Futura", null],
])("%s is drawn with %s", (name, key) => expect(standardFontKey(name)).toBe(key));

// Clears the parsed programs and the list of missing fonts, but not the files already fetched.
beforeEach(resetStandardFontSource);

test("fonts that a file only names are asked for, then fetched once", async () => {
  const dictionary = (more: string) => parseMarkupDictionary(`<</Subtype/Type1/BaseFont/Times-Roman${more}>>`);
  const meter = new WorkMeter();
  // A new context and dictionary each time, so no font kept by an earlier picture can answer.
  const fontOf = (more: string) =>
    fontForResource(new RasterContext(new RasterCanvas(1, 1, meter), meter, [], null), dictionary(more));
  expect(fontOf("")).toBeNull();
  expect(missingStandardFonts()).toEqual(["serif"]);
  // A failed load leaves nothing behind, so the next call can ask for the same font again.
  expect(await loadStandardFonts(["serif", "mono"], async () => new Response(null, { status: 404 }))).toBe(false);
  expect(await loadStandardFonts(["serif"], served)).toBe(true);
  expect(missingStandardFonts()).toEqual([]);

  // Code 65 becomes B and 66 a name without a glyph, while the only stated width belongs to code
  // 66.
  const font = fontOf("/Encoding<</BaseEncoding/WinAnsiEncoding/Differences[65/B/nothing]>>/FirstChar 66/Widths[123]")!;
  const plain = fontOf("/Encoding/WinAnsiEncoding")!;
  expect(font.glyph(65)).toBe(plain.glyph(66));
  // A stated width counts even for glyph 0; code 67 lies past the list and takes the font's own
  // 667.
  expect([font.glyph(66), font.width(66, 0), font.width(67, font.glyph(67))]).toEqual([0, 123, 667]);
  expect(plain.outline(plain.glyph(0xe4))).not.toBe("");
  // 0x8a in MacRoman and 0xe4 in WinAnsi are the same letter, ä.
  expect(fontOf("/Encoding/MacRomanEncoding")!.glyph(0x8a)).toBe(plain.glyph(0xe4));
});

test("captions in symbol fonts are drawn whole or not at all", async () => {
  expect(standardCaptionGlyphs("dingbats", "4")).toBeNull();
  await loadStandardFonts(["dingbats"], served);
  const [check, blank] = standardCaptionGlyphs("dingbats", "4 ")!;
  expect(check.path).toMatch(/^[-\d.]+ [-\d.]+ m .* h$/);
  expect([check.advance, blank]).toEqual([846, { path: "", advance: 278 }]);
  expect(standardCaptionGlyphs("dingbats", "4\x80")).not.toBeNull();
  // One character without a glyph is enough to refuse the whole text.
  expect(standardCaptionGlyphs("dingbats", "4é€")).toBeNull();
});

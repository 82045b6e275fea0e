/*
 * Checks where `markMoves` puts combining marks, with a made-up face whose ink boxes are round
 * numbers, so that places by ink can be worked out by hand. The face's PostScript name picks the
 * branch: one that starts with "NotoSansArabic" goes by the anchor tables, "Inter" by centring on
 * ink. `places` replays the returned moves as a pen would, and the face's list of taken codes
 * shows how two marks are exchanged for one glyph.
 */
import { describe, expect, test } from "vitest";
import { type MarkFace, markMoves } from "./markPlacement";
import { markToMarkMoves } from "./markToMark";

const [KASRATAN, FATHATAN, DAMMATAN, FATHA, KASRA, SHADDA] = [
  "\u064D",
  "\u064B",
  "\u064C",
  "\u064E",
  "\u0650",
  "\u0651",
];
const ALEF = "\u0627";

/** Letters are 400 wide with ink from 50 to 250; marks have no width, and ink from 0 to 100. */
function makeFace(postScriptName: string, missing: readonly number[] = []) {
  const taken: number[] = [];
  // The private codes of the joined glyphs are not `\p{Mn}`; without them here such a glyph would
  // be 400 wide and push the pen on.
  const isMark = (char: string) => /\p{Mn}|[\uE990\uE991]/u.test(char);
  const inkBox: MarkFace["inkBox"] = (char) => {
    if (char === KASRA || char === KASRATAN) return [0, -150, 100, -50];
    if (isMark(char)) return [0, 600, 100, 700];
    return char === " " ? null : [50, 0, 250, 500];
  };
  const face: MarkFace = {
    program: { postScriptName, unitsPerEm: 1000 },
    advance: (char) => (isMark(char) ? 0 : 400),
    inkBox,
    inkMiddle: (char) => {
      const box = inkBox(char);
      return box && (box[0] + box[2]) / 2;
    },
    take: (code) => !missing.includes(code) && taken.push(code) > 0,
    release: (code) => taken.splice(taken.indexOf(code), 1),
  };
  return { face, taken };
}

/** Where each character is drawn, from the end of the first one's advance. */
function places(face: MarkFace, text: string): [number, number, string][] {
  const placed = markMoves(face, [...text]);
  let pen = 0;
  return [...text].flatMap((char, i): [number, number, string][] => {
    // An empty text means that another glyph shows the character, so only a missing entry may fall
    // back to the character itself.
    const drawn = placed?.draw.get(i) ?? char;
    const x = pen;
    pen += (drawn ? face.advance(drawn) : 0) - (placed?.moves[i] ?? 0);
    return drawn ? [[x, placed?.rises[i] ?? 0, drawn]] : [];
  });
}

describe("with an ordinary face", () => {
  const { face } = makeFace("Inter");
  // Letter ink has its middle at 150 and mark ink at 50, hence x = 100; a space has no ink, so
  // half its advance gives 200 - 50 = 150. Above, the fatha clears the shadda's top by 15: 700 +
  // 15 - 600 = 115. Below, the kasratan goes to -150 - 15 + 50 = -115.
  test.each([
    [
      "centres a mark on its letter's ink",
      `b${FATHA}b`,
      [
        [0, 0],
        [100, 0],
        [400, 0],
      ],
    ],
    [
      "centres it on the advance of a letter without ink",
      ` ${FATHA}`,
      [
        [0, 0],
        [150, 0],
      ],
    ],
    [
      "stacks marks above, the shadda first",
      `b${FATHA}${SHADDA}`,
      [
        [0, 0],
        [100, 115],
        [100, 0],
      ],
    ],
    [
      "stacks marks below",
      `b${KASRA}${KASRATAN}${FATHA}`,
      [
        [0, 0],
        [100, 0],
        [100, -115],
        [100, 0],
      ],
    ],
    [
      "leaves a mark at the start alone",
      `${FATHA}b${FATHA}`,
      [
        [0, 0],
        [0, 0],
        [100, 0],
      ],
    ],
  ])("%s", (_, text, expected) => {
    expect(places(face, text).map(([x, rise]) => [x, rise])).toEqual(expected);
  });

  test("gives nothing when no mark moves", () => {
    expect(markMoves(face, ["b", "c"])).toBeNull();
    expect(markMoves({ ...face, inkMiddle: () => null }, ["b", FATHA])).toBeNull();
  });
});

describe("with Noto Sans Arabic", () => {
  const name = "NotoSansArabic-Regular";

  // At 1000 units per em the scale is 1, so a place is the letter's anchor less the mark's. The
  // last mark finds no anchor at the alef and stays at 0, where centring on ink would give 100.
  test.each([
    ["a mark above", ALEF + FATHA, [115 - 162, 714 - 458]],
    ["a mark below", ALEF + KASRA, [132 - 142, 0]],
    ["a vowel below a feh without its dot", `\u06A1${KASRA}`, [484 - 142, -31]],
    ["a small high mark without an anchor", `${ALEF}\u06D6`, [0, 0]],
  ])("places %s by the font's anchors", (_, text, [dx, rise]) => {
    expect(places(makeFace(name).face, text)[1]).toEqual([dx, rise, text[1]]);
  });

  test("draws a shadda and the kasra after it as one glyph", () => {
    const { face, taken } = makeFace(name);
    // Placing releases both marks before it takes the joined glyph, so the face must hold them
    // first.
    for (const char of SHADDA + KASRA) face.take(char.codePointAt(0)!);
    const drawn = places(face, `${ALEF}${SHADDA}${KASRA}b`);
    expect(drawn).toEqual([
      [0, 0, ALEF],
      [115 - 190, 714 - 658, "\uE990"],
      [400, 0, "b"],
    ]);
    expect(taken).toEqual([0xe990]);
    // The kasra is drawn as empty text, so the pen's way back belongs to the shadda before it.
    // This call exchanges glyphs once more, which is why `taken` is checked earlier.
    expect(markMoves(face, [ALEF, SHADDA, KASRA])?.moves[2]).toBe(0);
  });

  test("keeps both marks when the face lacks that glyph", () => {
    const { face, taken } = makeFace(name, [0xe990]);
    for (const char of SHADDA + KASRA) face.take(char.codePointAt(0)!);
    // Both marks share one x because their ink has the same middle in this face; only their
    // heights differ.
    const [dx, rise] = [115 - 171, 714 - 458];
    expect(places(face, ALEF + SHADDA + KASRA).slice(1)).toEqual([
      [dx, rise + 178, SHADDA],
      [dx, rise + 773, KASRA],
    ]);
    expect(taken).toEqual([0x651, 0x650]);
  });

  test("places marks on marks", () => {
    const move = (...chars: string[]) => markToMarkMoves(chars.map((char) => char.codePointAt(0)!)).at(-1);
    expect(move(FATHATAN, DAMMATAN)).toEqual({ from: 0, dx: -28, dy: 250 });
    expect(move(FATHA, FATHA)).toEqual({ from: 0, dx: 154 - 162, dy: 636 - 458 });
    expect(move(FATHA, KASRA)).toBeNull();
    // The letter's own anchor cancels out in the difference, which leaves the bare mark-to-mark
    // move of 154 - 162 and 636 - 458.
    const [, first, second] = places(makeFace(name).face, ALEF + FATHA + FATHA);
    expect([second![0] - first![0], second![1] - first![1]]).toEqual([-8, 178]);
  });
});

/*
 * Checks the PDF operators and resources that markups are drawn with, mostly by comparing the
 * written text exactly. The helpers for squares and free text build a markup with plain defaults
 * and pass it through the whole way from drawing list to stream, so a test names only the fields
 * it is about. Further down, the steps for text are called directly: splitting by face, showing
 * glyphs, ordering right-to-left pieces and writing the text to be copied.
 */
import { readFileSync } from "node:fs";
import { EmbeddedFace } from "@quorvel/fonts/embedding/faces/embeddedFace";
import { readTrueType } from "@quorvel/fonts/programs/truetype/readTrueType";
import { describe, expect, test } from "vitest";
import { createAnnotation, type NewMarkup } from "../../model/operations/createAndUpdate";
import type { AppearanceFaces } from "./appearance";
import { appearanceStream } from "./appearanceStream";
import { bidiPieces, visualSpanRuns } from "./bidiPieces";
import { splitByFace } from "./faceRuns";
import { showTextOperators } from "./showText";
import { actualTextHex } from "./textObject";

const BLACK = { r: 0, g: 0, b: 0, a: 1 };
const BOX = { x1: 0, y1: 0, x2: 100, y2: 50 };
const HELVETICA = { family: "Helvetica", size: 10 };

const square = (fields: Partial<NewMarkup<"square">>) =>
  appearanceStream(createAnnotation("square", { page: 0, box: BOX, rotation: 0, strokeWidth: 1, ...fields }));

/**
 * Without `fonts` only the standard fonts draw. A stroke width of 0 and no callout keep the
 * content down to the text itself.
 */
const freeText = (fields: Partial<NewMarkup<"freetext">>, fonts?: AppearanceFaces) => {
  const markup = createAnnotation("freetext", {
    page: 0,
    kind: "plain",
    box: BOX,
    rotation: 0,
    callout: null,
    font: { ...HELVETICA, colour: BLACK },
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    strokeWidth: 0,
    ...fields,
  });
  return appearanceStream(markup, { fonts });
};

/**
 * The path is relative to the working directory, so the tests have to be run from the folder that
 * holds `node_modules`.
 */
const interProgram = readTrueType(
  readFileSync("node_modules/@expo-google-fonts/inter/400Regular/Inter_400Regular.ttf"),
);

describe("shapes", () => {
  test("share graphics states, and need none when opaque", () => {
    expect(square({}).resources.extGStates.size).toBe(0);
    const stroke = [
      { x: 0, y: 0 },
      { x: 5, y: 5 },
    ];
    const ink = createAnnotation("ink", { page: 0, strokes: [stroke, stroke], highlighter: true, opacity: 0.5 });
    const { content, resources } = appearanceStream(ink);
    // Each stroke stands between its own q and Q, and Q drops the state, so the second one has to
    // name GS0 again.
    expect(content.match(/\/GS\d+ gs/g)).toEqual(["/GS0 gs", "/GS0 gs"]);
    expect([...resources.extGStates]).toEqual([["GS0", { opacity: 0.5, blend: "Multiply" }]]);
  });

  test("paint a translucent fill apart from its stroke", () => {
    const { content, resources } = square({ opacity: 0.8, fillColour: { r: 255, g: 85, b: 0, a: 0.5 } });
    const path = "0 0 m\n100 0 l\n100 50 l\n0 50 l\nh";
    // The path is written twice because painting it with f uses it up. The fill has 0.8 * 0.5 =
    // 0.4 as its opacity and the stroke 0.8, hence two graphics states; 85 / 255 gives the 0.3333.
    expect(content).toBe(
      `q\n/GS0 gs\n1 0.3333 0 rg\n${path}\nf\nQ\nq\n/GS1 gs\n0 0 0 RG 1 w 0 J 0 j [] 0 d\n${path}\nS\nQ`,
    );
    expect([...resources.extGStates.values()].map(({ opacity }) => opacity)).toEqual([0.4, 0.8]);
  });

  test("reach as far as their pointed corners", () => {
    const points = [
      { x: 0, y: 0 },
      { x: 40, y: 10 },
      { x: 0, y: 20 },
    ];
    const style = { page: 0, strokeWidth: 4 };
    const corner = createAnnotation("polyline", { ...style, points, startEnding: "None", endEnding: "None" });
    // Half the width over the sine of half the angle.
    expect(appearanceStream(corner).bbox.x2).toBeCloseTo(40 + 2 / Math.sin(Math.atan(10 / 40)), 9);
    const [start, end] = [
      { x: 0, y: 0 },
      { x: 100, y: 0 },
    ];
    const plain = { startEnding: "None", leader: null, caption: null } as const;
    const arrow = createAnnotation("line", { ...style, ...plain, start, end, endEnding: "ClosedArrow" });
    // The tip is mitred like the corner above: half the width, 2, over the sine of about 31
    // degrees reaches some 3.9 past the end of the line.
    expect(appearanceStream(arrow).bbox.x2).toBeCloseTo(100 + 2 / Math.sin(0.172 * Math.PI), 9);
  });

  test("clip their hatch", () => {
    const extras = { attributes: [{ name: "fill-pattern", value: "cross" }], children: [], raw: {} };
    const { content } = square({ fillColour: BLACK, extras });
    // The inner Q has to come before the outline: a stroke lies half outside its path, and the
    // clip would cut that half off.
    expect(content).toMatch(/^q\nq\n0 0 m\n[^W]*h\nW\nn\n0 0 0 RG 0.75 w[^S]*\nS\nQ\n0 0 0 RG 1 w[^S]*h\nS\nQ$/);
  });
});

test("a picture fills its turned box", () => {
  const image = { mimeType: "image/png", dataBase64: "", pixelWidth: 1, pixelHeight: 1 } as const;
  const stamp = createAnnotation("stamp", { page: 0, box: BOX, rotation: 90, name: "x", image });
  const { content, resources } = appearanceStream(stamp);
  // At 90 degrees the width of 100 runs up the page, (0, 100), and the height of 50 to the left,
  // (-50, 0). The centre (50, 25) less half their sum puts the corner at (75, -25).
  expect(content).toBe("q\n0 100 -50 0 75 -25 cm\n/Im0 Do\nQ");
  expect(resources.images.get("Im0")).toBe(image);
});

describe("text in standard fonts", () => {
  // Resource names come from the family without its blanks and signs. A family that leaves nothing
  // falls back to Helv, and so does one that is called TiRo, since that name belongs to Times.
  test.each([
    ["Arial", "Helv", "HeBo", "Helvetica"],
    ["Times New Roman", "TiRo", "TiBo", "Times"],
    ["My Sans!", "MySans", "HeBo", "Helvetica"],
    ["\u6e38\u30b4\u30b7\u30c3\u30af", "Helv", "HeBo", "Helvetica"],
    ["TiRo", "Helv", "HeBo", "Helvetica"],
  ])("names the regular and the bold font of %s", (family, regular, bold, baseFont) => {
    const richContents = "<body><p>one <b>bold</b></p></body>";
    const { resources } = freeText({
      contents: "one bold",
      richContents,
      font: { family, size: 10, colour: BLACK },
    });
    expect([...resources.fonts]).toEqual([
      [regular, baseFont === "Times" ? "Times-Roman" : baseFont],
      [bold, `${baseFont}-Bold`],
    ]);
  });

  test("widens the blanks of justified lines, but not their indent", () => {
    const { content } = freeText({ contents: "  a b ccccccccccc d e", align: "justify", box: { ...BOX, x2: 60 } });
    const lines = content.split("\n").filter((line) => /T[jw]$/.test(line));
    // In Helvetica at 10 points the indent and "a b" take 19.46 of the 60, and the one blank
    // between the letters gets the other 40.54. The indent is shown before Tw is set. The last
    // line of the paragraph isn't widened.
    expect(lines).toEqual(["(  ) Tj", "40.54 Tw", "(a b) Tj", "0 Tw", "(ccccccccccc) Tj", "(d e) Tj"]);
  });

  test("turns with its box, which it may grow", () => {
    const { content, bbox } = freeText({ contents: "W".repeat(20), autoSize: "auto", rotation: 90, align: "centre" });
    expect(content).toMatch(/\n0 1 -1 0 \S+ \S+ Tm\n/);
    // Twenty letters W are about 189 long, and turned they lie along y, where the box itself has
    // only 50.
    expect(bbox.y2 - bbox.y1).toBeGreaterThan(150);
  });

  test("has room for marks over its first line", () => {
    // The usual margin of 1 round the corners of text would not make up the 3.
    expect(freeText({ contents: "\u0644\u0651\u0650" }).bbox.y2).toBeGreaterThan(BOX.y2 + 3);
  });

  test("is underlined and struck out run by run", () => {
    const richContents = '<body><p>a<span style="text-decoration:underline line-through">b</span></p></body>';
    const { content } = freeText({ contents: "ab", richContents });
    expect(content.match(/^0 0 0 RG .* S$/gm)).toHaveLength(2);
  });
});

describe("text in embedded faces", () => {
  const face = new EmbeddedFace(interProgram, "InterR", "inter", "type3");

  test("goes to the first face that draws it", () => {
    const runs = (text: string, own: EmbeddedFace | null) =>
      splitByFace(text, own, [face]).map((run) => [run.face?.resourceName ?? null, run.text]);
    // A null face stands for the standard font. It lacks the arrow, which goes to the fallback,
    // and the soft hyphen is dropped.
    expect(runs("a\u00ad\u2192b", null)).toEqual([
      [null, "a"],
      ["InterR", "\u2192"],
      [null, "b"],
    ]);
    // What no face can draw becomes a question mark in an embedded face, while a standard font's
    // run keeps the character until it is written out.
    expect(runs("a\u{1f600}", face)).toEqual([["InterR", "a?"]]);
    expect(runs("a\u{1f600}", null)).toEqual([[null, "a\u{1f600}"]]);
  });

  test("carries kerning and the widening of each blank", () => {
    const [first, blank] = [face.encode("a"), face.encode(" ")];
    // TJ subtracts its numbers, in thousandths of the font size, so -250 widens a blank and the 70
    // below draws the V closer to the A.
    expect(showTextOperators({ face, text: "a a " }, HELVETICA, 250)).toBe(
      `[<${first}${blank}> -250 <${first}${blank}> -250] TJ`,
    );
    // No -250 here: the blanks of standard fonts are widened by Tw, as in the justified lines
    // above.
    expect(showTextOperators({ face: null, text: "AV (\u215c)" }, HELVETICA, 250)).toBe("[(A) 70 (V \\(3/8\\))] TJ");
    expect(showTextOperators({ face: null, text: "" }, HELVETICA)).toBe("() Tj");
  });

  test("shows a letter and its marks as one glyph before silent ones, in a composite face as raised ones", () => {
    const run = { text: "a\u0301\u0302b" };
    // Eight digits are four codes of one byte, as many as the run has characters: the joined
    // glyph, two silent ones and the b.
    expect(showTextOperators({ ...run, face }, HELVETICA, 0, 10)).toMatch(/^<\w{8}> Tj$/);
    const composite = new EmbeddedFace(interProgram, "Inter0", "inter");
    // The rise set by Ts lasts until it is changed, so it has to go back to 0 or the text after
    // the mark would stand too high.
    expect(showTextOperators({ ...run, face: composite }, HELVETICA, 0, 10)).toMatch(/\n\S+ Ts\n.*T[jJ]\n0 Ts\n/);
  });

  test("leans only where its italic is missing", () => {
    const fonts = (italicAngle: number): AppearanceFaces => ({
      face: () => new EmbeddedFace({ ...interProgram, italicAngle }, "F"),
    });
    const font = { family: "Inter", size: 10, colour: BLACK, italic: true };
    // The third number of Tm is the slant. A face whose own angle isn't 0 leans already and would
    // lean twice with it.
    expect(freeText({ contents: "x", font }, fonts(0)).content).toContain("\n1 0 0.25 1 0 41 Tm\n");
    expect(freeText({ contents: "x", font }, fonts(-10)).content).toContain("\n1 0 0 1 0 41 Tm\n");
  });
});

describe("right-to-left lines", () => {
  const HEBREW = "\u05d0\u05d1";
  const MARK = "\u200f";

  test("are cut into words, blanks and signs in the order of the text", () => {
    const pieces = bidiPieces([`${HEBREW} (12) `, HEBREW], true);
    // Level 1 runs from right to left, and level 2 is a number within it, read from left to right.
    // Brackets have no direction of their own, so their copied text carries marks that hold them
    // in place; null means that the text is copied as it is.
    expect(pieces.map(({ run, level, text, copied }) => [run, level, text, copied])).toEqual([
      [0, 1, HEBREW, null],
      [0, 1, " ", null],
      [0, 1, "(", `${MARK}(`],
      [0, 2, "12", null],
      [0, 1, ")", `${MARK})${MARK}`],
      [0, 1, " ", null],
      [1, 1, HEBREW, null],
    ]);
    expect(pieces[2].marked).toBe("\u202b(\u202c");
  });

  test("keep Arabic letters joined across runs", () => {
    // The joiner stands on the inner edge of both pieces. Without it each letter would take the
    // shape it has when alone.
    expect(bidiPieces(["\u0628", "\u0628"], true).map(({ marked }) => marked)).toEqual([
      "\u0628\u200d",
      "\u200d\u0628",
    ]);
  });

  test("are shown from left to right on a canvas", () => {
    const texts = visualSpanRuns([{ text: `a ${HEBREW} ` }, { text: `${HEBREW} b` }], "ltr").map(({ text }) => text);
    // The two Hebrew words change places: the second entry is from the second span, the third from
    // the first. Within each the letters keep their reading order.
    expect(texts).toEqual(["a ", HEBREW, `${HEBREW} `, " b"]);
    // The letters of a word stay joined where its style changes.
    const word = visualSpanRuns([{ text: "\u0645\u0633" }, { text: "\u0642\u0637" }], "rtl").map(({ text }) => text);
    expect(word).toEqual(["\u200d\u0642\u0637", "\u0645\u0633\u200d"]);
  });
});

// One character stands for one byte, so the euro sign is written as the byte 0x80. Signs outside
// the encoding are spelled out, as 3/8, or become a question mark.
test.each([
  ["(a\\b)\t", "\\(a\\\\b\\) "],
  ["3\u215c \u20ac \u6f22", "3 3/8 \u0080 ?"],
  ["\u00e9\u00bd", "\u00e9\u00bd"],
])("writes %j as a literal string", (text, written) => {
  expect(showTextOperators({ face: null, text }, { family: "Courier", size: 10 })).toBe(`(${written}) Tj`);
});

test("an actual text has no controls and a limit", () => {
  // The emoji takes two UTF-16 units, D83D and DE00, after the byte order mark FEFF and the
  // bracket.
  expect(actualTextHex("\u202b)\u202c\u{1f600}")).toBe("FEFF0029D83DDE00");
  // A lone joiner leaves nothing once the controls are gone, and 257 is one unit over the limit.
  expect([actualTextHex("\u200d"), actualTextHex("x".repeat(257))]).toEqual([null, null]);
});

/*
 * Checks the way of a rich text body from XML to styled runs, and from there onto the lines that
 * wrapping made. Reading, restyling, merging with the base font and laying out are tested apart,
 * with small bodies whose results can be worked out by hand. The last test covers the order of
 * words and the base direction, which work on levels and text alone.
 */
import { visualOrder } from "@quorvel/core/bidi/text-order/order";
import { baseDirectionOf } from "@quorvel/core/bidi/text-order/textDirection";
import { BLACK, makeColour } from "@quorvel/core/geometry/colour";
import { describe, expect, test } from "vitest";
import type { MarkupFont } from "../model/markupRecord";
import { parseRichText } from "./styled/parseRichText";
import { restyleRichText } from "./styled/restyle";
import { hasOwnStyling, mergeFontStyle, type RunStyle } from "./styled/runStyle";
import { lineSizes, runsOnLines, styledWidth } from "./styled/styledLines";

/**
 * Bold and half opaque, so that a run which turns bold off or brings an opaque colour shows
 * whether merging treats it rightly.
 */
const FONT: MarkupFont = { family: "Helvetica", size: 12, colour: { ...BLACK, a: 0.5 }, bold: true };
const RED = makeColour(255, 0, 0);

describe("reading a body", () => {
  test("joins paragraphs into the plain contents", () => {
    const body = '<?xml version="1.0"?><body style="color:#f00"><p>One</p>\n<p>Two</p></body>';
    // The colour on the body element is ignored, the line break between the paragraphs is dropped
    // as a blank, and the contents' two-character line end counts as one break.
    expect(parseRichText(body, "One\r\nTwo")).toEqual([{ text: "One\nTwo", style: {} }]);
    expect(parseRichText(body, "One Two")).toBeNull();
    // The blank between paragraphs goes, but the one between the i elements stays. The runs are
    // "One" with its break, "Two", the blank and "3".
    expect(parseRichText("<p>One</p> <p><i>Two</i> <i>3</i></p>", "One\nTwo 3")).toHaveLength(4);
    expect(parseRichText("<p>One&#160; Two</p>", "One  Two")).toEqual([{ text: "One  Two", style: {} }]);
    // The carriage return that ends the first paragraph and the break before the second make one
    // break, which falls to the second run.
    expect(parseRichText("<p><i>One&#13;</i></p><p>Two</p>", "One\rTwo")?.map(({ text }) => text)).toEqual([
      "One",
      "\nTwo",
    ]);
    expect(parseRichText("<p>One<br/></p>", "One")).toEqual([{ text: "One", style: {} }]);
    // The bold break lies past the end of the contents, so its run comes out empty and is left
    // out.
    expect(parseRichText("<p><i>One</i><b><br/></b></p>", "One")).toEqual([{ text: "One", style: { italic: true } }]);
  });

  test.each<[string, RunStyle]>([
    ["font-size:200pt", { size: 144 }],
    ["FONT-SIZE: 16PX", { size: 12 }],
    ["font-size:0pt;font-weight:600", { bold: true }],
    ["color:#f00;font-weight:normal", { colour: RED, bold: false }],
    ["color:rgb(300, 0 ,0)", { colour: RED }],
    ["text-decoration:underline line-through", { underline: true, strikeout: true }],
    ["font-family:'Gill Sans', sans-serif", {}],
    ["font-family:&quot;Book Antiqua&quot;", { family: "Times New Roman" }],
    ["font-family:Roboto Mono;font-style:oblique", { family: "Roboto Mono", italic: true }],
    ["font-family:DejaVu Mono", { family: "Courier New" }],
  ])("reads the style %s", (css, style) => {
    expect(parseRichText(`<span style="${css}">a</span>`, "a")).toEqual([{ text: "a", style }]);
  });

  test("gives nothing beyond its limits", () => {
    // Bold and italic alternate, so no two neighbours join: 400 gives 200 pairs and exactly 400
    // runs, 402 goes over the limit.
    const spans = (count: number) => "<b>a</b><i>a</i>".repeat(count / 2);
    expect(parseRichText(spans(400), "a".repeat(400))).toHaveLength(400);
    expect(parseRichText(spans(402), "a".repeat(402))).toBeNull();
    const nested = (depth: number) => `${"<b>".repeat(depth)}a${"</b>".repeat(depth)}`;
    // The innermost element is at level 64. Its text is one deeper, but text is taken before the
    // level is checked.
    expect(parseRichText(nested(64), "a")).toHaveLength(1);
    expect(parseRichText(nested(65), "a")).toBeNull();
    expect(parseRichText("<b>a", "a")).toBeNull();
    // The p tags add 7 characters to the 64,000, which makes the body too long even though its
    // text alone would fit.
    expect(parseRichText(`<p>${"a".repeat(64_000)}</p>`, "a".repeat(64_000))).toBeNull();
  });
});

test("restyling drops only what would hide the change", () => {
  const body =
    '<body style="font-weight:bold"><p><b style="font-weight:bold; color:#f00;">a &lt; b</b><i>c</i></p></body>';
  const unchanged = { weight: false, slant: false, decoration: false, colour: false };
  expect(restyleRichText(body, unchanged)).toBe(body);
  // The b element turns into a span because its tag alone would keep the text bold. The blank
  // before color stays, the empty piece after the last semicolon goes, and the body element keeps
  // its weight.
  expect(restyleRichText(body, { ...unchanged, weight: true })).toBe(
    '<body style="font-weight:bold"><p><span style=" color:#f00">a &lt; b</span><i>c</i></p></body>',
  );
  expect(restyleRichText("<b>a", { ...unchanged, weight: true })).toBeNull();
});

test("a run's style lies over the font, whose opacity stays", () => {
  expect(mergeFontStyle(FONT, { colour: RED, bold: false })).toEqual({
    ...FONT,
    bold: false,
    colour: { ...RED, a: 0.5 },
  });
  // Italic set to false equals italic not set, and the differing alpha of the colour doesn't
  // count, so nothing here looks different from the font.
  expect(hasOwnStyling([{ text: "a", style: { bold: true, italic: false, colour: BLACK, size: 12 } }], FONT)).toBe(
    false,
  );
  expect(hasOwnStyling([{ text: "a", style: { bold: false } }], FONT)).toBe(true);
});

test("styles follow their characters onto wrapped lines", () => {
  const big = { size: 20 };
  const runs = [
    { text: "well-kn", style: {} },
    { text: "own\u00ad 😀", style: big },
    { text: "\nx", style: {} },
  ];
  // Wrapping put other characters in place of the hyphen and the soft hyphen, and these must still
  // use up the one they stand for. The emoji takes two 16-bit units, so the cursor has to move by
  // two.
  const lines = runsOnLines(["well\u2011", "known\u2060", "😀", "x"], "well-known\u00ad 😀\r\nx", runs);
  expect(lines).toEqual([
    [{ text: "well\u2011", style: {} }],
    [
      { text: "kn", style: {} },
      { text: "own\u2060", style: big },
    ],
    [{ text: "😀", style: big }],
    [{ text: "x", style: {} }],
  ]);
  expect(lineSizes(lines, FONT)).toEqual([12, 20, 20, 12]);

  const width = styledWidth(runs, FONT, (text, font) => text.length * font.size);
  // Offset 5 is just after "well-", so "kn" is measured at size 12 and "own" at size 20, 84 in
  // all.
  expect(width("known", 5)).toBe(2 * 12 + 3 * 20);
});

test("shows the words of a right-to-left line from the right", () => {
  expect(visualOrder([1, 2, 1])).toEqual([2, 1, 0]);
  // One letter in each direction is a tie and gives left to right, as does a text without letters.
  expect([baseDirectionOf("\u05d0\u05d1 1"), baseDirectionOf("\u05d0a"), baseDirectionOf("-")]).toEqual([
    "rtl",
    "ltr",
    "ltr",
  ]);
});

/*
 * Checks edits of text blocks on small pages whose content is written out as PDF operators. A test
 * reads the blocks of a page, changes one and then looks at the result in up to three ways: as
 * blocks read back, as a list of what is drawn and where, or as the raw content. A block describes
 * the page as it was when read, so the tests read the blocks again after a change before they make
 * the next one. Expected positions are in page units, with y going up.
 */
import { contentOf, shownOn, testDrawing } from "@quorvel/editing/content/objects/testDrawings";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { blocksOn, testLines, testText } from "../testTexts";
import type { BlockEdit } from "../text-blocks/textBlock";
import { newTextPlace } from "../textWriter/layoutText";
import { addTextToPage } from "../textWriter/textWriter";
import { removeWordLinks } from "../textWriter/uriLinks";
import { deleteTextBlock, editTextBlock, moveTextBlock } from "./blockEdits";
import { textEditRefusal } from "./refusal";

/**
 * Drawn first, so it is also the first block read back, and the test below takes the second one
 * for its edits.
 */
const OTHER = testText(10, 20, "other");

test("a changed word leaves the rest of the page as it is", async () => {
  // A filled bar 42 wide and 0.6 high, just under the baseline at 90. It counts as the underline
  // of the text, which is why it moves and goes with it below, while the stroked line at 0 0
  // stays.
  const rule = "10 88 42 0.6 re f\n";
  const document = await testDrawing(`${OTHER}${testText(10, 90, "one two")}${rule}0 0 m 9 9 l S`);
  const [, block] = blocksOn(document);
  const written = editTextBlock(document, block, { text: "one three" });
  expect(written).toMatchObject({ substituted: false, face: null });
  expect(shownOn(document)).toEqual(["other 10 20", "one three 10 90", "f 10 88", "S 0 0"]);
  // The style has to come back the same, underline included, although the word is another.
  const [, edited] = blocksOn(document);
  expect(edited.style).toEqual(block.style);
  // Text and underline shift alike: 10 90 becomes 15 80, and 10 88 becomes 15 78.
  moveTextBlock(document, edited, { x: 5, y: -10 });
  expect(shownOn(document)).toEqual(["other 10 20", "one three 15 80", "f 15 78", "S 0 0"]);
  deleteTextBlock(document, blocksOn(document)[1]);
  expect(shownOn(document)).toEqual(["other 10 20", "S 0 0"]);
});

test("pasted blanks, hyphens and joined letters are written as the common ones", async () => {
  const document = await testLines("one");
  // The tab and the thin space become plain blanks, the zero-width space vanishes, the
  // non-breaking hyphen becomes a common one, the accent joins its e, and the single character for
  // fi becomes two letters.
  editTextBlock(document, blocksOn(document)[0], { text: "a\tb\u2009c\u200b non\u2011fire e\u0301 \ufb01" });
  expect(blocksOn(document)[0].text).toBe("a b c non-fire é fi");
});

test("a paragraph wraps at its width, or at a new one", async () => {
  const document = await testLines("one two three", "four five");
  // No width is given, so the lines wrap at the width that the paragraph had.
  editTextBlock(document, blocksOn(document)[0], { text: "one two three and four" });
  expect(blocksOn(document)[0].lines).toEqual(["one two three", "and four"]);
  // With a width alone the text stays, and the words flow across the old line ends: "three" now
  // shares a line with "and".
  editTextBlock(document, blocksOn(document)[0], { width: 55 });
  expect(blocksOn(document)[0].lines).toEqual(["one two", "three and", "four"]);
});

/** A room's label in the middle of its room. */
const LABEL = [testText(10, 90, "LIVING ROOM"), testText(34, 78, "Oak"), testText(16, 66, "A: 9.04 m")].join("");

test("the lines of a label stay its lines, whatever changes", async () => {
  const document = await testDrawing(LABEL);
  // Gives the lines and the middle of the block after an edit. A centred label may grow or shrink,
  // but its middle has to stay.
  const change = (edit: BlockEdit) => {
    editTextBlock(document, blocksOn(document)[0], edit);
    const [{ lines, bounds }] = blocksOn(document);
    return [lines, (bounds.x1 + bounds.x2) / 2];
  };
  // With 0 digits, `closeTo` allows a difference of less than 0.5, so the middle may lie between
  // 42.5 and 43.5.
  const middle = expect.closeTo(43, 0);
  // The line ends are part of the text here, unlike in a paragraph, where they come from wrapping.
  expect(blocksOn(document)[0].text).toBe("LIVING ROOM\nOak\nA: 9.04 m");
  expect(change({ style: { size: 12 } })).toEqual([["LIVING ROOM", "Oak", "A: 9.04 m"], middle]);
  // The second line is now longer than before and still isn't wrapped.
  expect(change({ text: "LIVING ROOM\nOak, oiled twice\nA: 9.04 m" })).toEqual([
    ["LIVING ROOM", "Oak, oiled twice", "A: 9.04 m"],
    middle,
  ]);
  expect(change({ style: { size: 11 } })).toEqual([["LIVING ROOM", "Oak, oiled twice", "A: 9.04 m"], middle]);
  expect(change({ text: "LIVING ROOM\nA: 9.04 m" })).toEqual([["LIVING ROOM", "A: 9.04 m"], middle]);
});

test("a small figure over the line goes with its text", async () => {
  // Size 6, and 3 units above the baseline of the last line at 66, which makes it read as an
  // exponent.
  const figure = "BT /F 6 Tf 1 0 0 1 70 69 Tm (2) Tj ET\n";
  const document = await testDrawing(LABEL + figure);
  // The first two runs are the upper two lines, so what is left after `slice(2)` is the last line
  // with its figure. The numbers are the left and lower edges, rounded.
  const lastLine = () =>
    blocksOn(document)[0]
      .runs.slice(2)
      .map(({ text, bounds }) => `${text} ${bounds.x1.toFixed()} ${bounds.y1.toFixed()}`);
  const change = (from: string, to: string) => {
    const [block] = blocksOn(document);
    editTextBlock(document, block, { text: block.text.replace(from, to) });
    return lastLine();
  };
  // In the text of the block the raised 2 appears as the character ², though it is drawn as a
  // small 2.
  expect(blocksOn(document).map(({ lines }) => lines[2])).toEqual(["A: 9.04 m²"]);
  moveTextBlock(document, blocksOn(document)[0], { x: 5, y: -10 });
  expect(lastLine()).toEqual(["A: 9.04 m 21 54", "2 75 58"]);
  // One more digit widens the line by about 6 units. Being centred, it grows by half of that on
  // either side: its start goes from 21 to 18 and the figure from 75 to 78.
  expect(change("9.04", "19.04")).toEqual(["A: 19.04 m 18 54", "2 78 58"]);
  // A changed figure is no longer drawn apart: ³ is written as a character of the line, and one
  // run is left.
  expect(change("²", "³")).toEqual(["A: 19.04 m³ 17 54"]);
  deleteTextBlock(document, blocksOn(document)[0]);
  expect(shownOn(document)).toEqual([]);
});

test("the upper figure of a fraction is no exponent", async () => {
  // Both figures start at x 34, one 4 above the baseline at 50 and the other 3 below it. The upper
  // one alone would look like the exponent of the test before; the lower one under it makes the
  // pair a fraction.
  const figure = (text: string, y: number) => `BT /F 6 Tf 1 0 0 1 34 ${y} Tm (${text}) Tj ET\n`;
  const document = await testDrawing(testText(10, 50, "5'-6") + figure("1", 54) + figure("2", 47));
  expect(blocksOn(document).map(({ text }) => text)).toEqual(["5'-6", "1", "2"]);
});

test("an edited text keeps its exact colour and its layer", async () => {
  // The colour is given in CMYK, which a style of red, green and blue can't hold exactly. It
  // survives a change of text only if the original operator is written again.
  const text = `/OC /Notes BDC 0 0 0 0.5 k ${testText(10, 50, "one")}EMC`;
  const layer = "/Properties << /Notes << /Type /OCG /Name (Notes) >> >>";
  const document = await testDrawing(text, layer);
  editTextBlock(document, blocksOn(document)[0], { text: "two" });
  // The codes 74 77 6f are "two". They have to stand between the BDC and the EMC of the layer,
  // after the untouched `k` operator.
  expect(contentOf(document)).toMatch(/^\/OC \/Notes BDC 0 0 0 0.5 k BT .*<74776f> Tj ET EMC$/);
  // A chosen colour replaces the exact one: 255 0 0 is written as `1 0 0 rg`, still within the
  // layer.
  editTextBlock(document, blocksOn(document)[0], { style: { colour: { r: 255, g: 0, b: 0, a: 1 } } });
  expect(contentOf(document)).toMatch(/^\/OC \/Notes BDC .* q BT 1 0 0 rg .* <74776f> Tj ET Q BT .* EMC$/);
});

test.each([
  ["transparent", "/Clear gs BT /F 10 Tf 10 50 Td (one) Tj ET", /\/Clear gs q BT .* <74776f> Tj/],
  ["plain again", "/Clear gs /Plain gs BT /F 10 Tf 10 50 Td (one) Tj ET", /Q +q BT .* <74776f> Tj/],
  ["narrow", "BT 60 Tz /F 10 Tf 10 50 Td (one) Tj ET", / 60 Tz /],
  ["narrowed by its matrix", "BT /F 10 Tf 0.6 0 0 1 10 50 Tm (one) Tj ET", /0\.77\d+ 0 0 1\.29\d+ 10 50 Tm/],
])("a text that is %s stays so in another style", async (_, content, written) => {
  // `Clear` sets an opacity of 0.2 and the blend mode Multiply, and `Plain` sets both back. Text
  // after both must therefore not be written under `Clear`.
  const states = "/ExtGState << /Clear << /ca 0.2 /BM /Multiply >> /Plain << /ca 1 /BM /Normal >> >>";
  const document = await testDrawing(content, states);
  const [block] = blocksOn(document);
  editTextBlock(document, block, { text: "two", style: { bold: true } });
  expect(contentOf(document)).toMatch(written);
  const [edited] = blocksOn(document);
  // One digit means that the right edges may differ by less than 0.05.
  expect(edited.bounds.x2).toBeCloseTo(block.bounds.x2, 1);
  expect(edited.style.size).toBe(block.style.size);
});

test("a text keeps its tag in another style, unless others share it", async () => {
  // An MCID ties marked content to the structure of the document and may occur only once in a
  // content stream, so a text written anew has to take it over from the old one.
  const document = await testDrawing(`/P << /MCID 3 >> BDC ${testText(10, 50, "one")}EMC`);
  editTextBlock(document, blocksOn(document)[0], { style: { bold: true } });
  // The old place keeps the tag `P` without its number, and the new text "one" carries the number
  // 3.
  expect(contentOf(document)).toMatch(/\/P BMC .*EMC .*\/P <<\/MCID 3>> BDC q BT .* <6f6e65> Tj ET Q EMC/);
  editTextBlock(document, blocksOn(document)[0], { text: "文", style: { vertical: true } });
  // The second edit starts from text that is already vertical, so the tag must also outlast a
  // rewriting of vertical text. 5b57 is the code of the new character.
  editTextBlock(document, blocksOn(document)[0], { text: "字" });
  expect(contentOf(document).match(/\/P <<\/MCID 3>> BDC \/Quorvel .* <5b57> Tj ET Q EMC EMC EMC/g)).toHaveLength(1);
  // Two texts stand in one tagged section here. The number can't go with the first, since the
  // second still needs it, so the section stays where it was.
  const shared = await testDrawing(`/P << /MCID 3 >> BDC ${testText(10, 50, "one")}${testText(10, 9, "two")}EMC`);
  editTextBlock(shared, blocksOn(shared)[0], { style: { bold: true } });
  expect(contentOf(shared)).toMatch(/^q +\/P << \/MCID 3 >> BDC /);
});

test("spacing and outlines stay, however often the text is changed", async () => {
  // The page is scaled by 2, so all measures double when they are written without that scale: size
  // 5 becomes 10, letter spacing 1 becomes 2, the outline 0.5 becomes 1, and word spacing 2
  // becomes 4. At size 10 those 4 units are the -400 in the TJ array.
  const document = await testDrawing("2 0 0 2 0 0 cm 0.5 w 1 0 0 RG BT 1 Tr 1 Tc 2 Tw /F 5 Tf 5 25 Td (a b) Tj ET");
  const [{ bounds }] = blocksOn(document);
  const edit = (change: BlockEdit) => editTextBlock(document, blocksOn(document)[0], change);
  edit({ text: "c d", style: { bold: true } });
  // Two edits in a row show that spacing and outline aren't scaled again each time.
  edit({ text: "e f", style: { bold: false } });
  expect(contentOf(document)).toMatch(/ 10 Tf 2 Tc 1 Tr 1 w 1 0 0 RG .*\[<6520> -400 <66>\] TJ/);
  expect(blocksOn(document)[0].bounds).toEqual(bounds);
  // Twice the size also doubles spacing and outline, to 4 and 2, and the outline takes the new
  // colour.
  edit({ style: { colour: { r: 0, g: 0, b: 255, a: 1 }, size: 20 } });
  expect(contentOf(document)).toMatch(/ 20 Tf 4 Tc 1 Tr 2 w 0 0 1 RG /);
});

test("only links to addresses are replaced", async () => {
  const link = (action: string) => `<< /Subtype /Link /Rect [10 48 28 58] /A << ${action} >> >>`;
  // Both links cover the same rectangle, but one opens an address and the other a page of the
  // document. Only the first may be touched.
  const annotations = `/Annots [${link("/S /URI /URI (http://a.b)")} ${link("/S /GoTo /D [3 0 R /Fit]")}]`;
  const document = await testDrawing(testText(10, 50, "one"), "", {}, annotations);
  const [block] = blocksOn(document);
  // Lists the kinds of the actions that are left on the page, such as URI or GoTo.
  const actions = () => String(document.getPage(0).node.Annots()).match(/(?<=\/S \/)\w+/g);
  expect(block.style.link).toBe("http://a.b");
  editTextBlock(document, block, { style: { link: "mailto:a@b.c" } });
  expect(blocksOn(document)[0].style.link).toBe("mailto:a@b.c");
  // An edit that doesn't name the link keeps it, whereas null, as further down, removes it.
  editTextBlock(document, blocksOn(document)[0], { text: "two" });
  expect(blocksOn(document)[0].style.link).toBe("mailto:a@b.c");
  editTextBlock(document, blocksOn(document)[0], { style: { link: null } });
  expect(blocksOn(document)[0].style.link).toBeNull();
  expect(actions()).toEqual(["GoTo"]);
});

test("links of single words, and those of a part of the sheet, outlast a correction", async () => {
  const link = (rect: string, to: string) =>
    `<< /Subtype /Link /Rect [${rect}] /A << /S /URI /URI (http://${to}) >> >>`;
  // The first two cover one word each at the baseline 50; the third covers the lower part of the
  // sheet, far larger than any text in it.
  const links = [link("10 48 28 58", "a.b"), link("52 48 70 58", "c.d"), link("0 0 100 40", "sheet.e")];
  const document = await testDrawing(testText(10, 50, "a.b or c.d"), "", {}, `/Annots [${links.join(" ")}]`);
  const rects = () => String(document.getPage(0).node.Annots()).match(/(?<=\/Rect \[ )[\d ]+(?= \])/g);
  // No link spans the whole text, so the block has none of its own.
  expect(blocksOn(document)[0].style.link).toBeNull();
  editTextBlock(document, blocksOn(document)[0], { text: "a.b OR c.d", style: { bold: true } });
  // This text lies inside the large link without belonging to it.
  addTextToPage(document, 0, { origin: { x: 10, y: 20 }, width: 50, text: "new", style: { size: 10 } });
  expect(rects()).toEqual(["10 48 28 58", "52 48 70 58", "0 0 100 40"]);
  // The links of the words shift by 1 and 30 along with the text, and the one of the sheet stays.
  moveTextBlock(document, blocksOn(document)[0], { x: 1, y: 30 });
  expect(rects()).toEqual(["11 78 29 88", "53 78 71 88", "0 0 100 40"]);
  const within = blocksOn(document).find(({ text }) => text === "new")!;
  expect(within.style.link).toBeNull();
  editTextBlock(document, within, { text: "newer", style: { bold: true } });
  expect(rects()).toContain("0 0 100 40");
  const [moved] = blocksOn(document);
  // Only the two word links lie within these bounds and go.
  removeWordLinks(document, document.getPage(0).node, moved.bounds);
  expect(rects()).toEqual(["0 0 100 40"]);
});

test.each([
  ["BT 3 Tr /F 10 Tf 10 50 Td (scan) Tj ET", { text: "new" }, "A scan edit needs OCR runs of one word each."],
  ["BT 3 Tr /F 10 Tf 10 50 Td (scan) Tj ET", { style: { vertical: true } }, "Scanned text cannot be made vertical."],
  [
    "BT /F 10 Tf 0.6 0.8 -0.8 0.6 50 10 Tm (up) Tj ET",
    { style: { vertical: true } },
    "A box turned at an angle cannot be made",
  ],
  [testText(10, 50, "one"), { text: "Ω", style: { vertical: true } }, "Vertical text takes Chinese"],
  [testText(10, 50, "one"), { text: "\u0634\u200d" }, "The mark U+200D has no glyph"],
  [testText(10, 50, "one"), { text: "שלום" }, "Right-to-left text"],
  [testText(10, 50, "one"), { text: "≥ 5 ⌀" }, "No font here can draw ≥, ⌀. It was left"],
  [testText(10, 50, "one"), { text: "漏電" }, "Chinese, Japanese and Korean text cannot be set across"],
] as const)("%s with %j is refused", async (content, edit, refusal) => {
  const document = await testDrawing(content);
  const [block] = blocksOn(document);
  // The refusal has to be the same whether it is asked for beforehand or thrown by the edit, and
  // the block must be unchanged afterwards.
  expect(textEditRefusal(document, block, edit)).toContain(refusal);
  expect(() => editTextBlock(document, block, edit)).toThrow(refusal);
  expect(blocksOn(document)).toEqual([block]);
});

test("letters that only the font's own program names stay; a text with some that nothing names isn't written anew", async () => {
  // The font's encoding stands in the readable part of its program, before `eexec`. It names code
  // 11 `ff`, which stands for known letters, and code 1 `odd`, which stands for none.
  const own = testStream("%!PS-AdobeFont /Encoding 256 array dup 11 /ff put dup 1 /odd put readonly def eexec");
  const widths = `/FirstChar 0 /Widths [${"500 ".repeat(128)}] /FontDescriptor << /FontFile 6 0 R >>`;
  const font = `<< /Type /Font /Subtype /Type1 /BaseFont /Own ${widths} >>`;
  const page = testPage("/Contents 4 0 R /Resources << /Font << /F 5 0 R >> >>");
  // The octal escapes give code 11, so that the first text reads "staff", and code 1, which can't
  // be read as a letter.
  const content = testStream(testText(10, 90, "sta\\013") + testText(10, 50, "no\\001"));
  const document = await loadPdf(testPdf({ 3: page, 4: content, 5: font, 6: own }));
  const [named, unnamed] = blocksOn(document);
  // The text becomes "stuff" in the same font: the codes are 73, 74, 75 and again 0b for the
  // joined letters.
  expect(editTextBlock(document, named, { text: named.text.replace("a", "u") }).substituted).toBe(false);
  expect(contentOf(document)).toContain("<7374750b> Tj");
  // Even a text that replaces all the letters is refused, as is a change of style alone.
  for (const edit of [{ text: "yes" }, { style: { vertical: true } }] satisfies BlockEdit[]) {
    expect(() => editTextBlock(document, unnamed, edit)).toThrow("Some letters of this text can't be told");
  }
  expect(contentOf(document)).toContain("(no\\001) Tj");
});

test("new text stands upright on a turned page, and where the page's own content ends in another place", async () => {
  // The content ends with an open `q` and a scaled, shifted matrix. New text must not inherit it.
  const document = await testDrawing("q 2 0 0 2 50 50 cm", "", {}, "/Rotate 90");
  // On a page turned by 90 the text runs up the sheet, so the width of a line is the height of the
  // box, 90 - 10 = 80.
  const place = newTextPlace({ x1: 20, y1: 10, x2: 60, y2: 90 }, 10, 90);
  expect(place.width).toBeCloseTo(80);
  addTextToPage(document, 0, { ...place, text: "one", style: { size: 10, underline: true } });
  const [block] = blocksOn(document);
  // The baseline lies 0.8 of the size in from the edge where the letters have their tops: 20 + 0.8
  // * 10 = 28.
  expect([block.angle, Math.round(block.origin.x), Math.round(block.origin.y)]).toEqual([90, 28, 10]);
  expect(block.style.underline).toBe(true);
});

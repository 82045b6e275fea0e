/*
 * Checks the path of a button's look from the widget's dictionary through caption cleaning, layout
 * and content stream to the finished form, along with the limits for scale and cache and the
 * operator filter. Most expected values are exact strings or numbers, so a change to a constant of
 * the layout shows up here. `LOOK` is the plain base that tests spread and vary, and `lookOf`
 * reads a look from a small generated drawing.
 */
import { pdfNumber as widgetNumber } from "@quorvel/annotations/drawing/appearance-stream/operators";
import type { DocumentFont } from "@quorvel/fonts/pdf-fonts/document-fonts/documentFont";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { afterEach, expect, test } from "vitest";
import { buttonDrawing, ICON, YELLOW_FORM } from "../testButtons";
import type { IconLook } from "../widgetLook";
import { trimAppearanceCache, widgetCanvasCount, widgetRenderScale } from "./appearanceSlots";
import { captionLayout, DEFAULT_CAPTION_FONT } from "./captionLayout";
import { captionOperand, cleanCaption, pdfLiteralText } from "./captionText";
import { iconLookContent } from "./iconLookContent";
import { iconLookForm } from "./iconLookForm";
import { needAppearancesSet } from "./iconValues";
import { annotationOperatorFilter } from "./operatorFilter";
import { readWidgetLook } from "./readWidgetLook";
import { loadSymbolFaces, setSymbolGlyphSource } from "./symbolGlyphs";

// The glyph source is shared by the whole module; one left in place would turn symbol captions of
// later tests into outlines.
afterEach(() => setSymbolGlyphSource(null));

const ICON_REF = { num: ICON, gen: 0 };
/**
 * An icon twice as high as wide, so that proportional and stretched fits give different scales in
 * a square box.
 */
const LOOK: IconLook = {
  caption: null,
  captionSize: 10,
  captionFont: DEFAULT_CAPTION_FONT,
  captionColour: null,
  icon: ICON_REF,
  bbox: { x1: 0, y1: 0, x2: 10, y2: 20 },
  layout: 1,
  background: null,
  border: null,
  borderWidth: 1,
  fit: { when: "A", how: "P", at: [0.5, 0.5] },
};

/**
 * The entries must describe a button that yields a look, as the result is taken to be non-null.
 */
function lookOf(entries: string) {
  const objects = PdfObjects.open(buttonDrawing([`/FT /Btn /Ff 65536 ${entries}`]));
  return readWidgetLook(objects, { num: 100, gen: 0 })!;
}

test("reads a button's looks from its characteristics", () => {
  // The caption holds an escaped tab and newline, which must come out as single spaces.
  const look = lookOf(`/DA (/Helv 0 Tf 1 0 0 rg) /BS << /W 2 >> /MK << /I ${ICON} 0 R /TP 2 /CA (Go\\tto\\nplan)
    /BG [1] /BC [0 0 1] /IF << /SW /B /S /A /A [0 7] >> /RC (Over) /IX ${YELLOW_FORM} 0 R >>`);
  expect(look).toMatchObject({ rollover: null, down: null, hasAppearance: false });
  expect(look.icon).toEqual({
    ...LOOK,
    layout: 2,
    caption: "Go to plan",
    captionSize: 0,
    captionFont: { ...DEFAULT_CAPTION_FONT, embedded: undefined },
    captionColour: [1, 0, 0],
    background: [1],
    border: [0, 0, 1],
    borderWidth: 2,
    fit: { when: "B", how: "A", at: [0, 1] },
  });
  // Only the caption is given for this state, so everything else comes from the normal look.
  expect(look.rolloverIcon).toEqual({ ...look.icon, caption: "Over" });
  // Here just the icon is replaced, and the `bbox` has to follow the new form. The caption stays
  // the normal one.
  expect(look.downIcon).toEqual({
    ...look.icon,
    icon: { num: YELLOW_FORM, gen: 0 },
    bbox: { x1: 0, y1: 0, x2: 20, y2: 20 },
  });
});

test.each([
  [
    "an appearance of its own",
    `/AP << /N ${ICON} 0 R /R ${YELLOW_FORM} 0 R /D 3 0 R >> /MK << /I ${ICON} 0 R /TP 1 >>`,
  ],
  ["no text position", `/MK << /I ${ICON} 0 R >>`],
  ["an unknown text position", `/MK << /I ${ICON} 0 R /TP 7 >>`],
  ["a broken text position", `/MK << /I ${ICON} 0 R /TP 2.5 >>`],
  ["an icon without a box", "/MK << /I 5 0 R /TP 1 >>"],
])("a button with %s gets no look of an icon", (_, entries) => {
  const look = lookOf(entries);
  expect(look).toMatchObject({ icon: null, rolloverIcon: null, downIcon: null });
  // The button with its own appearance still reports its rollover form, while its `/D` entry
  // yields no picture.
  expect([look.rollover, look.down]).toEqual(
    entries.includes("/AP") ? [{ num: YELLOW_FORM, gen: 0 }, null] : [null, null],
  );
});

test("takes size and colour from the default appearance only where they make sense", () => {
  const icon = (appearance: string) => lookOf(`/DA (${appearance}) /MK << /I ${ICON} 0 R /TP 1 >>`).icon!;
  // The size is cut from 100 to 72, and the colour is dropped because `g` takes one operand, not
  // two.
  expect(icon("/TiBo 100 Tf 0.5 0.5 g")).toMatchObject({
    captionSize: 72,
    captionColour: null,
    captionFont: { base: "Times-Bold", bold: true },
  });
  // The colour may stand before the font. The unreadable size becomes 0, which means automatic.
  expect(icon("0 0 0 1 k /ZaDb 1.2.3 Tf")).toMatchObject({
    captionSize: 0,
    captionColour: [0, 0, 0, 1],
    captionFont: { symbolic: "ZapfDingbats" },
  });
  expect(needAppearancesSet(PdfObjects.open(buttonDrawing([], { formEntries: "/NeedAppearances true" })))).toBe(true);
  expect(needAppearancesSet(PdfObjects.open(buttonDrawing([])))).toBe(false);
});

test("captions become one line that their font can write", () => {
  // The tab, the newline and U+0085 shrink to spaces. é is within Latin-1 and stays, but € isn't
  // and becomes a question mark.
  expect(cleanCaption(" a\t\n b\u0085é€ ")).toBe("a b é?");
  expect(cleanCaption("€", true)).toBe("€");
  expect(cleanCaption("x".repeat(200))).toHaveLength(120);
  // A caption with nothing left after cleaning is null, not an empty string.
  expect([cleanCaption("\u0007 "), cleanCaption(null)]).toEqual([null, null]);
  // é is written as octal 351; € has no single byte here and becomes 077, the code of a question
  // mark.
  expect(pdfLiteralText("(a\\é€)")).toBe(String.raw`(\(a\\\351\077\))`);

  const codes = new Map([
    [0x41, 0x1f],
    [0x42, 0x1234],
  ]);
  const face = { ref: ICON_REF, firstChar: 0, widths: [], missing: 0, codes };
  const operand = (more: Partial<DocumentFont>) =>
    captionOperand("AB?", { ...DEFAULT_CAPTION_FONT, embedded: { ...face, ...more } });
  // A has the code 1F and B 1234. With two bytes a code, A is padded to 001F; with mixed lengths
  // it takes one byte and B two. The question mark has no code and is written as zero in both.
  expect([operand({ codeBytes: 2 }), operand({ mixedCodes: true })]).toEqual(["<001F12340000>", "<1F123400>"]);
});

/** "HHHH" is 28.88 wide at size 10. */
test.each([
  [1, { x: 10, y: 20, w: 100, h: 40 }, null],
  [2, { x: 10, y: 33.5, w: 100, h: 26.5 }, { x: 45.56, y: 22.2 }],
  [3, { x: 10, y: 20, w: 100, h: 26.5 }, { x: 45.56, y: 50.7 }],
  [4, { x: 10, y: 20, w: 68.12, h: 40 }, { x: 80.12, y: 36.45 }],
  [5, { x: 41.88, y: 20, w: 68.12, h: 40 }, { x: 11, y: 36.45 }],
  [6, { x: 10, y: 20, w: 100, h: 40 }, { x: 45.56, y: 36.45 }],
])("text position %i shares the box out", (mode, icon, caption) => {
  // At size 10 a line is 11.5 high. In position 2 the icon therefore starts at 20 + 11.5 + 2 =
  // 33.5 and keeps 26.5 of the height, and the baseline lies at 20 + 2.2 = 22.2.
  const layout = captionLayout(mode, { x: 10, y: 20, w: 100, h: 40 }, "HHHH", 10);
  // Passing the values through the number writer removes floating-point noise before they are
  // compared.
  const rounded = (values: object | null) =>
    values && Object.fromEntries(Object.entries(values).map(([key, value]) => [key, Number(widgetNumber(value))]));
  expect(rounded(layout.icon)).toEqual(icon);
  expect(rounded(layout.caption)).toEqual(caption && { ...caption, size: 10, width: 28.88 });
});

test("a caption's size follows its box within bounds", () => {
  const size = (w: number, h: number, wanted: number) =>
    captionLayout(2, { x: 0, y: 0, w, h }, "HHHH", wanted).caption?.size;
  expect(size(1000, 1000, 100)).toBe(72);
  expect(size(1000, 1000, 0)).toBe(12);
  // An automatic size is the height over 3.2, so 32 gives 10.
  expect(size(1000, 32, 0)).toBeCloseTo(10);
  // Width and height would both ask for less than 2, but the least size of 4 wins.
  expect(size(5, 5, 0)).toBe(4);
  // The box is just wider than 8, so an inset of 1 on each side comes off the room before the size
  // is worked out.
  expect(size(8.01 * 2.888, 50, 40)).toBeCloseTo((8.01 * 2.888 - 2) / 2.888);
  expect(size(0, 50, 10)).toBeUndefined();
});

test("a font that writes downwards sets the caption in a column and cuts it at the end of the box", () => {
  // Gives the four characters the codes 1 to 4.
  const codes = new Map([..."図面目録"].map((character, i) => [character.codePointAt(0)!, i + 1]));
  const each = (value: number) => new Map([...codes.values()].map((code) => [code, value]));
  const face = { ref: ICON_REF, firstChar: 0, widths: [], missing: 0, codes };
  const embedded = { ...face, codeWidths: each(1000), verticalAdvances: each(1000) };
  const layout = (h: number) =>
    captionLayout(4, { x: 0, y: 0, w: 60, h }, "図面目録", 10, { ...DEFAULT_CAPTION_FONT, embedded });
  // Four characters of size 10 make a column 40 high, centred in 60, so its top is at 50. It is 10
  // wide with an inset of 1 at the right, which puts its centre at 54 and leaves 60 - 11 - 2 = 47
  // for the icon.
  expect(layout(60)).toEqual({
    icon: { x: 0, y: 0, w: 47, h: 60 },
    caption: { x: 54, y: 50, size: 10, width: 10, height: 40 },
  });
  // At the least size of 4, three characters take 12 of the 14 points; a fourth would need 16.
  expect(layout(14).caption).toMatchObject({ size: 4, text: "図面目", height: 12 });
  expect(layout(4).caption).toBeNull();
});

test("draws background, border, icon and caption in this order", () => {
  const look: IconLook = {
    ...LOOK,
    layout: 6,
    caption: "Hi",
    captionColour: [0, 0, 1],
    background: [0.5],
    border: [1, 0, 0],
    borderWidth: 2,
  };
  // The border of 2 leaves 40 by 20 inside. The icon fits there at scale 1, with (40 - 10) / 2 + 2
  // = 17 as its left edge, and the baseline is 2 + (20 - 11.5) / 2 + 2.2 = 8.45.
  expect(iconLookContent(look, 44, 24).split("\n")).toEqual([
    "0.5 g 0 0 44 24 re f",
    "2 w 1 0 0 RG 1 1 42 22 re S",
    "q 2 2 40 20 re W n 1 0 0 1 17 2 cm /QvIcon Do Q",
    "q 2 2 40 20 re W n BT /QvCap 10 Tf 0 0 1 rg 17.28 8.45 Td (Hi) Tj ET Q",
  ]);
});

test.each([
  ["A", "P", "2 0 0 2 10 0"],
  ["A", "A", "4 0 0 2 0 0"],
  ["B", "P", "1 0 0 1 15 10"],
  ["S", "P", "2 0 0 2 10 0"],
  ["N", "A", "1 0 0 1 15 10"],
] as const)("fits an icon that is smaller than its box (%s, %s)", (when, how, matrix) => {
  // The icon of 10 by 20 has the ratios 4 and 2 to this box. Scaled by 2 it is 20 wide and moves
  // 10 to the right; left at its own size it is moved by 15 and 10.
  const content = iconLookContent({ ...LOOK, fit: { when, how, at: [0.5, 0.5] } }, 40, 40);
  expect(content).toBe(`q 0 0 40 40 re W n ${matrix} cm /QvIcon Do Q`);
});

test("captions in a symbol font are drawn from outlines when a source has sound ones", async () => {
  const captionFont = { ...DEFAULT_CAPTION_FONT, symbolic: "ZapfDingbats" } as const;
  const look: IconLook = { ...LOOK, layout: 6, caption: "4 4", captionFont };
  // Without background and border the icon's line comes first and the caption's second.
  const captionLine = () => iconLookContent(look, 100, 20).split("\n")[1];
  const loaded: string[] = [];
  const install = (advance: number, path = "0 0 m 500 0 l 0 500 l h") =>
    setSymbolGlyphSource({
      // The space has a blank path but a full advance, to show that it moves the pen without
      // drawing.
      glyphs: (_, text) => [...text].map((character) => ({ path: character === " " ? " " : path, advance })),
      load: async (name) => loaded.push(name),
    });
  // No source is set yet, so the caption is written as ordinary text.
  expect(captionLine()).toContain("(4 4) Tj");
  install(1000);
  // Three advances of 10 are centred in 100, so the glyphs start at 35, 45 and 55, and the one at
  // 45 is the space.
  expect(captionLine()).toBe(
    "q 0 0 100 20 re W n 0 g q 0.01 0 0 0.01 35 6.45 cm 0 0 m 500 0 l 0 500 l h f Q " +
      "q 0.01 0 0 0.01 55 6.45 cm 0 0 m 500 0 l 0 500 l h f Q Q",
  );
  // The same look twice and one without a caption must lead to a single load of the symbol font.
  const swap = { ref: ICON_REF, rect: look.bbox, rotation: 0, look: { icon: look } } as const;
  await loadSymbolFaces([swap, swap, { ...swap, look: { icon: LOOK } }]);
  expect(loaded).toEqual(["ZapfDingbats"]);
  // Glyphs with too great an advance, one that isn't a number, or overlong paths are refused, and
  // the caption falls back to text.
  for (const [advance, path] of [[5001], [Number.NaN], [1, "h ".repeat(10_001)], [1, "h ".repeat(9000)]] as const) {
    install(advance, path);
    expect(captionLine()).toContain("(4 4) Tj");
  }
});

test("a turned widget gets a form of its upright size and the matrix that turns it", () => {
  const rect = { x1: 10, y1: 10, x2: 110, y2: 30 };
  const form = new TextDecoder().decode(iconLookForm(LOOK, rect, 90, 7, null));
  // The widget is 100 by 20 on the page, so the upright box is 20 by 100. The icon is doubled to
  // 20 by 40, and half of the 60 left over gives the offset of 30.
  expect(form).toBe(
    `<< /Type /XObject /Subtype /Form /BBox [0 0 20 100] /Matrix [0 1 -1 0 100 0] /Resources << /XObject << /QvIcon ` +
      `300 0 R >> /Font << /QvCap << /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >> >> ` +
      `>> /Length 48 >>\nstream\nq 0 0 20 100 re W n 2 0 0 2 0 30 cm /QvIcon Do Q\nendstream`,
  );
});

test("scales widget pictures down to what a canvas and a page may hold", () => {
  expect(widgetRenderScale(Number.NaN, [100], [1])).toBe(1);
  // Requests are held between 0.25 and 8, also when there is nothing to draw.
  expect([widgetRenderScale(100, [100], [1]), widgetRenderScale(0, [], [])]).toEqual([8, 0.25]);
  // Scale 2 turns an area of a million into four million pixels, the most for one canvas.
  expect(widgetRenderScale(8, [1e6], [1])).toBe(2);
  expect(widgetRenderScale(8, [1e6, 1e6], [2, 4])).toBe(2);
  // The areas count once for each canvas: 20 + 4 million makes 24 million, which the page's limit
  // allows at scale 1 only.
  expect(widgetRenderScale(8, [1e6, 1e6], [20, 4])).toBe(1);
  // The normal picture of a button counts twice, for on and off, and the other two once each.
  expect(widgetCanvasCount("Btn", { normal: true, rollover: true, icon: true })).toBe(4);
  expect([widgetCanvasCount("Tx", { normal: true }), widgetCanvasCount("Btn", undefined)]).toEqual([1, 0]);
});

test("a cache gives up its oldest entries but never the last", () => {
  const trimmed = (entries: number, pixels: number) => {
    const cache = new Map([..."abc"].map((key) => [key, key]));
    // "gone" has a size but no cache entry. If its 99 pixels were counted, the first case below
    // would lose entries.
    const sizes = new Map([["gone", 99], ...[..."abc"].map((key) => [key, 10] as const)]);
    trimAppearanceCache(cache, sizes, { entries, pixels });
    expect([...sizes.keys()]).toEqual([...cache.keys()]);
    return [...cache.keys()].join("");
  };
  // The second case goes over the number of entries and the third over the pixels, and dropping
  // "a" cures both. Limits of zero still leave "c".
  expect([trimmed(3, 30), trimmed(2, 30), trimmed(3, 25), trimmed(0, 0)]).toEqual(["abc", "bc", "bc", "c"]);
});

test("the operator filter keeps the wanted annotations and marks them for a canvas of their own", () => {
  // The last argument is the flag for a canvas of its own, which starts out false.
  const begin = (id: string, rect: number[] | null) => [id, rect, [], [], false];
  const argsArray = [null, begin("1R", [0]), null, null, begin("2R", [0]), null, null, begin("3R", null), null, null];
  const fnArray = [10, 80, 10, 81, 80, 10, 81, 80, 10, 81];
  const filter = annotationOperatorFilter(new Set(["2R", "3R"]));
  // The indices are asked out of order, so a verdict can't depend on the calls before it.
  const verdicts = [5, 0, 4, 9, 6, 3, 7].map((index) => filter(index, { fnArray, argsArray }));
  // Indices 4 to 6 span the wanted "2R". "3R" is wanted as well but has no rectangle, so it is
  // left out, as is index 0, which lies in no annotation.
  expect(verdicts).toEqual([true, false, true, false, true, false, false]);
  // The filter writes the flag into the arguments it is given, and only for the annotation that it
  // keeps.
  expect([1, 4, 7].map((index) => argsArray[index]?.[4])).toEqual([false, true, false]);
});

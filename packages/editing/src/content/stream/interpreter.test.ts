/*
 * Interprets short content streams and checks which items come out, where they stand and which
 * operation they point to. The tests share one resource scope, built when the module loads:
 * `interpret` parses a string and reads it with that scope, and `text` puts text operators into a
 * text object at 100, 700 and takes the first item.
 */
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { expect, test } from "vitest";
import { ResourceScope } from "../../pages/content/font-metrics/resourceScope";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../pages/testPdfs";
import { type ContentItem, interpretContent, type PlacedText } from "./interpreter";
import { parseContentStream } from "./operations/parseContentStream";
import { pageByIndex, pageResources } from "./pageContents";

/**
 * Each glyph of F1 is 500 wide, which makes 6 at size 12.
 */
const RESOURCES = `/Resources << /Font << /F1 << /Subtype /Type1 /BaseFont /Own /FirstChar 0 /Widths [${"500 ".repeat(256)}] >>
  /V << /Subtype /Type0 /Encoding /Identity-V /DescendantFonts [<< >>] >> >> /ExtGState << /G << /LW 7 >> >>
  /XObject << /Im1 4 0 R /Fm1 5 0 R /Fm2 6 0 R >> >>`;
const document = await loadPdf(
  testPdf({
    3: testPage(RESOURCES),
    4: testStream("", "/Subtype /Image"),
    5: testStream("", "/Subtype /Form /Matrix [2 0 0 2 0 0] /BBox [0 0 10 10]"),
    6: testStream("", "/Subtype /Form"),
  }),
);
const scope = new ResourceScope(document, pageResources(pageByIndex(document, 0)));

function interpret(content: string, deadline?: number): ContentItem[] {
  return interpretContent(parseContentStream(new TextEncoder().encode(content)), scope, { deadline });
}

const text = (content: string) => interpret(`BT /F1 12 Tf 100 700 Td ${content} ET`)[0] as PlacedText;
const lefts = (item: PlacedText) => item.glyphs.map(({ quad }) => Math.round(quad[0].x * 1000) / 1000);

// With "1 Tc 2 Tw", "a" moves by 6 + 1 to 107, the space by 6 + 1 + 2 to 116 and "b" by 7 to 123.
// A number in an array is taken off in thousandths of the size: -500 adds 6.
test.each([
  ["(Hi) Tj", [100, 106], 112],
  ["[(H) -500 (i)] TJ", [100, 112], 118],
  ["50 Tz (Hi) Tj", [100, 103], 106],
  ["1 Tc 2 Tw (a b) Tj", [100, 107, 116], 123],
  ['2 1 (a b) "', [100, 107, 116], 123],
  ["10 TL (x) ' (y) Tj", [100], 106],
  ["Tj", [], 100],
])("places the glyphs of %s", (content, expected, end) => {
  const item = text(content);
  expect(lefts(item)).toEqual(expected);
  expect(item.tmAfter[4]).toBeCloseTo(end);
  expect(item).toMatchObject({ bt: 0, fillOp: "g" });
});

test("a glyph tells its string, and how high it stands", () => {
  const { glyphs } = text("3 Ts [(H) -500 (i)] TJ");
  // The number between the strings is an element too, so the second string is part 2.
  expect(glyphs.map(({ part, unicode, advance }) => [part, unicode, advance])).toEqual([
    [0, "H", 6],
    [2, "i", 6],
  ]);
  expect(glyphs[0].quad[0].y).toBeCloseTo(700 + 3 - 0.2 * 12);
});

test("vertical writing runs downwards", () => {
  const item = text("/V 10 Tf [<0020> 500 <0041>] TJ");
  // At size 10 a glyph stands half its size left of 100 and moves the text down by 10; the 500
  // takes 5 more, hence 685. A code of two bytes is no space, even with the value 32.
  expect(item.glyphs.map(({ quad, isSpace }) => [quad[0].x, Math.round(quad[3].y), isSpace])).toEqual([
    [95, 700, false],
    [95, 685, false],
  ]);
  expect(item.tmAfter[5]).toBeCloseTo(675);
});

test("paths, pictures, forms and shadings are placed by their matrices", () => {
  const box = rectFromCoords(50, 50, 250, 150);
  const content = `q 200 0 0 100 50 50 cm /Im1 Do BI ID x EI Q
    1 0 0 1 5 5 cm /Fm1 Do /Fm2 Do /Odd Do /S sh /G gs 0 0 10 10 re W n 1 2 m 3 4 5 6 v h S h f`;
  // An inline image is one operation, so "sh" has index 9. "/Odd" isn't among the resources and
  // gives no item, nor does the last "h f", which has no path begun. "v" takes the current point,
  // 1 2, as its first control point.
  expect(interpret(content)).toMatchObject([
    { kind: "image", index: 2, name: "Im1", quad: quadFromRect(box), bounds: box },
    { kind: "image", index: 3, name: null, stream: null },
    { kind: "form", ctm: [2, 0, 0, 2, 5, 5], bounds: rectFromCoords(5, 5, 25, 25) },
    { kind: "form", bounds: { x1: Number.NEGATIVE_INFINITY, y2: Number.POSITIVE_INFINITY } },
    { kind: "shading", index: 9 },
    { kind: "path", start: 11, index: 13, clip: "W", paint: "n", bounds: rectFromCoords(5, 5, 15, 15), lineWidth: 7 },
    {
      kind: "path",
      start: 14,
      index: 17,
      clip: null,
      segments: [{ op: "M" }, { op: "C", c1: { x: 1, y: 2 }, c2: { x: 3, y: 4 }, p: { x: 5, y: 6 } }, { op: "Z" }],
    },
  ]);
});

test("the state is restored from any depth", () => {
  // 300 saves and 299 restores leave the first shift, 1, in force until the next "Q". The "Q" at
  // the very start finds nothing saved and changes nothing.
  const nested = `${"q 1 0 0 1 1 0 cm ".repeat(300)}${"Q ".repeat(299)}`;
  expect(interpret(`Q ${nested} 0 0 m S Q 0 0 m S`)).toMatchObject([{ bounds: { x1: 1 } }, { bounds: { x1: 0 } }]);
});

test("stops when its time is over", () => {
  // The clock is looked at before every 1024th operation, so 1023 are still drawn although the
  // time was over from the start.
  expect(interpret("/S sh ".repeat(5000), Date.now() - 1)).toHaveLength(1023);
});

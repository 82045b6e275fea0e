/*
 * Runs the reader over small pieces of XFDF, most of them in the form that other programs write.
 * Tables pair a fragment with the properties or the warning expected from it, and a shared helper
 * builds a fresh reader for each fragment and collects its warnings. The tests of dates and
 * picture sizes call their functions directly.
 */
import { BLACK, BLUE, RED, TRANSPARENT } from "@quorvel/core/geometry/colour";
import { parseXml } from "@quorvel/core/guardedXml";
import { describe, expect, test } from "vitest";
import type { Annotation } from "../../model/markupRecord";
import { imagePixelSize } from "../../model/moves-and-reactions/stampPictures";
import { readPdfDate } from "./dates";
import type { XfdfReaderOptions, XfdfWarning } from "./readerOptions";
import { XfdfReader } from "./xfdfReader";

/**
 * Returns the warnings with the markup, so that a test can also show that a fallback was silent.
 */
function read(xml: string, options: XfdfReaderOptions = {}): { markup: Annotation | null; warnings: XfdfWarning[] } {
  const warnings: XfdfWarning[] = [];
  // The fixed id makes results predictable for elements without a name. The options come last, so
  // a test can replace either callback.
  const reader = new XfdfReader({
    idGenerator: () => "new",
    onWarning: (warning) => warnings.push(warning),
    ...options,
  });
  return { markup: reader.read(parseXml(xml)), warnings };
}

test.each([
  ["D:2024", Date.UTC(2024, 0, 1)],
  ["D:20240102030405+05'30'", Date.UTC(2024, 0, 1, 21, 34, 5)],
  ["20240102030405-0800", Date.UTC(2024, 0, 2, 11, 4, 5)],
  ["D:20240230Z00'00' ", Date.UTC(2024, 2, 1)],
  ["D:00240101", Date.parse("0024-01-01")],
  ["2024-01-02", Date.UTC(2024, 0, 2)],
  ["2024-01-02T03:04:05+01:00", Date.UTC(2024, 0, 2, 2, 4, 5)],
  ["D:20241301", null],
  ["D:20240101240000", null],
  ["D:20240101000000+2400", null],
  ["yesterday", null],
  [" ", null],
])("reads the date %j", (text, time) => expect(readPdfDate(text)).toBe(time));

describe("what other programs write", () => {
  // The keys of the expected objects are property paths, so "flags.print" looks inside flags and
  // "quads.length" counts the quads. Properties that aren't named go unchecked. The arc with two
  // vertices shows the fallback to the stroke: of its five points the first, third and fifth are
  // expected.
  test.each<[string, string, object]>([
    [
      "a missing flags attribute",
      '<text page="0"/>',
      { id: "new", "flags.print": false, colour: BLACK, icon: "Comment" },
    ],
    [
      "names in any case",
      '<x:SQUARE page="1" Color="#0000ff" WIDTH="2pt"/>',
      { colour: BLUE, strokeWidth: 2, page: 1 },
    ],
    [
      "a box inside its fringe",
      '<square page="0" rect="10,20,110,120" fringe="1,2,3,4"/>',
      {
        box: { x1: 11.5, y1: 24.5, x2: 106.5, y2: 117.5 },
      },
    ],
    ["a short list of quads", '<highlight page="0" coords="0,10,5,10,0,0,5,0,1,1,1,1"/>', { "quads.length": 1 }],
    ["too few numbers for a quad", '<highlight page="0" coords="0,10,5,10,0,0,5"/>', { quads: [] }],
    ["an arc as ink", '<ink page="0" subject="Arc"><vertices>0,0;5,5;10,0</vertices></ink>', { type: "arc" }],
    [
      "an arc by its longest stroke",
      '<ink page="0" subject="Arc"><vertices>0,0;9,9</vertices><inklist><gesture>1,1;2,3;3,4;4,3;5,1</gesture></inklist></ink>',
      {
        type: "arc",
        points: [
          { x: 1, y: 1 },
          { x: 3, y: 4 },
          { x: 5, y: 1 },
        ],
      },
    ],
    [
      "free text by its default appearance",
      '<freetext page="0" rect="0,0,50,20"><defaultappearance>0 0 1 rg/HeBo 14 Tf</defaultappearance></freetext>',
      { font: { family: "Helvetica", size: 14, colour: BLUE, bold: true }, colour: BLUE, fillColour: TRANSPARENT },
    ],
    [
      "free text by its default style",
      `<freetext page="0" justification="right"><defaultappearance>toString rg 1 0 0 rg /TiRo 9 Tf</defaultappearance><defaultstyle>
        font: bold 'Fira Sans Bold', serif 11.5pt; color: rgb(0, 0, 255); text-decoration: underline</defaultstyle></freetext>`,
      {
        font: { family: "Fira Sans Bold", size: 11.5, colour: BLUE, bold: true, underline: true },
        colour: RED,
        align: "right",
      },
    ],
    [
      "justified rich text",
      '<freetext page="0"><contents-richtext><p style="text-align:justify">a</p></contents-richtext></freetext>',
      {
        align: "justify",
        contents: "a",
      },
    ],
    [
      "a comment that is rich text alone",
      `<text page="0"><contents/><contents-richtext><x:body><p><b>Check</b> <i>wall</i></p> <p/><ul><li>B2<br/>B3</li></ul>
        </x:body></contents-richtext></text>`,
      { contents: "Check wall\n\nB2\nB3" },
    ],
    [
      "a stamp's picture that can't be shown",
      '<stamp page="0"><imagedata>data:image/gif;base64,AAAA</imagedata></stamp>',
      { image: null, "extras.children.0.name": "imagedata" },
    ],
    [
      "leader and caption parts",
      '<line page="0" start="1 2" end="9,2" leaderOffset="3" caption="TRUE" caption-offset-h="x"/>',
      {
        start: { x: 1, y: 2 },
        leader: { length: 0, extension: 0, offset: 3 },
        caption: { show: true, position: "inline", offset: { x: 0, y: 0 } },
      },
    ],
    [
      "a turned area caption",
      `<polygon page="0"><vertices>0,0;9,0;9,9</vertices><measure scale="1:100"/>
      <trn-custom-data bytes='{"trn-measurement-caption-options":"{}","trn-caption-rotation":"-90"}'/></polygon>`,
      {
        "measure.captionTurn": 270,
        "measure.kind": "area",
      },
    ],
  ])("%s", (_, xml, expected) => {
    const { markup, warnings } = read(xml);
    for (const [path, value] of Object.entries(expected)) expect(markup).toHaveProperty(path, value);
    // These inputs are odd but acceptable, so none of them may warn, not even the picture that
    // can't be shown or the caption offset "x".
    expect(warnings).toEqual([]);
  });

  // Each fragment has a single fault. The circle's unknown style and the unreadable scale warn
  // here, while the private data that holds an array is valid JSON and still refused, because an
  // object is needed.
  test.each([
    ['<text page="x"/>', "bad-attribute", 'Bad or missing page "x"; using 0'],
    ["<text/>", "bad-attribute", 'Bad or missing page ""; using 0'],
    ['<text page="0" date="D:20241301"/>', "bad-attribute", 'Unreadable date "D:20241301"'],
    ['<circle page="0" style="groove"/>', "bad-attribute", 'Unknown border style "groove"'],
    [
      '<text page="0"><quorvel-data>[]</quorvel-data></text>',
      "bad-json",
      "Ignoring malformed private data: not an object",
    ],
    ['<line page="0"><measure scale="far"/></line>', "bad-measure", 'Unreadable measure (scale "far"); kept as is'],
    ['<pdf-info a="1"/>', "unsupported-element", "<pdf-info> is not an annotation element"],
  ])("%s warns", (xml, code, message) => {
    // The pattern takes the first name in the fragment, which is the annotation's: a bad measure
    // inside a line is reported under "line". Comparing the whole list also proves that there is
    // exactly one warning.
    expect(read(xml).warnings).toEqual([{ code, message, elementName: xml.match(/[\w-]+/)![0] }]);
  });
});

test("a measure follows the page's user unit, and the element when another program changed its scale", () => {
  // The private settings say that 1 in on the page is 10 ft in the world; the empty precision
  // object is needed for them to be considered.
  const own =
    '{"v":1,"measure":{"scale":{"page":{"value":1,"unit":"in"},"world":{"value":10,"unit":"ft"}},"precision":{}}}';
  const line = (scale: string) =>
    read(`<line page="2"><measure scale="${scale}"/><quorvel-data>${own}</quorvel-data></line>`, {
      // Gives each page another unit, so page 2 has 3 and the test can tell the page's unit from
      // the default of 1.
      userUnitOf: (page) => page + 1,
    }).markup?.measure?.settings;
  // 120 in is 10 ft, so the scale is unchanged and the private settings, with their feet, are
  // used.
  expect(line("1 in = 120 in")).toMatchObject({ userUnit: 3, scale: { world: { value: 10, unit: "ft" } } });
  // 20 ft contradicts the private 10 ft, so the element's scale wins. The user unit is 3 either
  // way.
  expect(line("1 in = 20 ft")).toMatchObject({ userUnit: 3, scale: { world: { value: 20, unit: "ft" } } });
});

test("the size of a JPEG picture stands behind its other segments", () => {
  // The data holds more than one segment, so a reader that takes the first likely bytes for the
  // size would get it wrong.
  const segments = [0xff, 0xd8, 0xff, 0xe0, 0, 4, 0xff, 0xc0, 0xff, 0xff, 0xc2, 0, 17, 8, 1, 2, 3, 4, 0, 0, 0, 0, 0];
  const base64 = btoa(String.fromCharCode(...segments));
  expect(imagePixelSize(base64, "image/jpeg")).toEqual({ width: 0x304, height: 0x102 });
  // The same bytes under the wrong type give a size of zero, as does text that isn't base64;
  // neither may throw.
  expect(imagePixelSize(base64, "image/png")).toEqual({ width: 0, height: 0 });
  expect(imagePixelSize("not base64!", "image/jpeg")).toEqual({ width: 0, height: 0 });
});

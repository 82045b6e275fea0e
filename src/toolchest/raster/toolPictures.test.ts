/*
 * Draws small made-up stamp tools and checks the pixels, the choice between a drawn and a carried
 * picture, the shrinking and the limits on cost. Most tests build their tool with `toolOf`, whose
 * content becomes the stamp's normal appearance, and then read single places back with `colourAt`
 * or ask for the size of the result. Places are given in points with y upwards, while the
 * picture's rows run downwards at 4 pixels a point, which makes it 80 by 40 pixels.
 */
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { BtxItem } from "../btx/file/btxToolSet";
import { decodePng, encodePng } from "./codecs/png";
import { makeRasterBudget, withRasterBudget } from "./content/budget";
import { loadStandardFonts } from "./fonts/standardFonts";
import { appearancePicture, largeJpegResource, shrinkPicture, stampToolPicture } from "./toolPictures";

const bytes = (text: string) => Uint8Array.from(text, (character) => character.charCodeAt(0));

/** A tool of 20 by 10 points, drawn at 4 pixels a point. */
function toolOf(content: string, resources: Readonly<Record<string, string | Uint8Array>> = {}, entries = "") {
  const form = `<</BBox[0 0 20 10]${entries}>>stream\n${content}\nendstream`;
  // `look` is spread last, so the form follows the given resources and keeps their indexes
  // unchanged.
  const list = Object.entries({ ...resources, look: form }).map(([id, data]) => ({
    id,
    data: typeof data === "string" ? bytes(data) : data,
  }));
  const raw = "<</Rect[0 0 20 10]/AP<</N/BBObjPtr_look>>>>";
  return { type: "AnnotationBRXStamp", raw, resources: list } as unknown as BtxItem;
}

/** The colour at a place in points; the fourth value is its alpha. */
function colourAt(item: BtxItem, x: number, y: number): readonly number[] {
  const picture = appearancePicture(item)!;
  // Turns the y axis over: the point (1, 1) is row 36, column 4 of the picture.
  const at = 4 * (Math.floor((10 - y) * 4) * picture.width + Math.floor(x * 4));
  return [...picture.data.subarray(at, at + 4)];
}

const [RED, BLACK, BLUE, CLEAR] = [
  [255, 0, 0, 255],
  [0, 0, 0, 255],
  [0, 0, 255, 255],
  [0, 0, 0, 0],
];

// Each row has a name, page content and the colours expected at some places; no places means that
// nothing may be drawn. The thin line at y = 5.125 runs through the middle of pixel row 19, so the
// rows beside it stay clear. The clip is a triangle, yet (9, 9) is painted, because a clip counts
// as its bounding box. The form paints black although red was set before it, and half-transparent
// blue over red gives 128 of each.
test.each<[string, string, [number, number, readonly number[]][]]>([
  [
    "fills run up from the bottom left",
    "1 0 0 rg 0 0 5 5 re f",
    [
      [1, 1, RED],
      [1, 9, CLEAR],
    ],
  ],
  [
    "a hole stays open by the even-odd rule",
    "0 0 9 9 re 3 3 3 3 re f*",
    [
      [1, 1, BLACK],
      [4.5, 4.5, CLEAR],
    ],
  ],
  [
    "a thin line is one pixel wide",
    "0 w 0 5.125 m 20 5.125 l S",
    [
      [9, 5.1, BLACK],
      [9, 5.3, CLEAR],
      [9, 4.9, CLEAR],
    ],
  ],
  [
    "corners are pointed, or cut off",
    "2 w 3 3 6 4 re S 2 j 13 3 5 4 re S",
    [
      [2.1, 2.1, BLACK],
      [9.9, 7.9, BLACK],
      [12.1, 2.1, CLEAR],
      [18.9, 7.9, CLEAR],
      [12.1, 5, BLACK],
    ],
  ],
  [
    "clips are boxes",
    "0 0 m 10 0 l 0 10 l W n 0 0 20 10 re f",
    [
      [9, 9, BLACK],
      [11, 1, CLEAR],
    ],
  ],
  [
    "a state comes back",
    "q 1 0 0 rg 2 0 0 2 0 0 cm Q 0 0 5 5 re f",
    [
      [4, 4, BLACK],
      [6, 6, CLEAR],
    ],
  ],
  [
    "a curve bulges",
    "0 0 m 0 10 20 10 20 0 c f",
    [
      [10, 7, BLACK],
      [1, 9, CLEAR],
    ],
  ],
  ["paint shines through", "1 0 0 rg 0 0 9 9 re f /G gs 0 0 1 rg 0 0 9 9 re f", [[1, 1, [128, 0, 128, 255]]]],
  [
    "a form starts afresh",
    "1 0 0 rg 1 0 0 1 9 0 cm /F Do",
    [
      [10, 1, BLACK],
      [1, 1, CLEAR],
    ],
  ],
  ["a form inside itself ends", "/look Do 0 0 9 9 re f", [[1, 1, BLACK]]],
  [
    "tiles repeat",
    "/Pattern cs /T scn 0 0 20 10 re f",
    [
      [0.5, 0.5, BLUE],
      [1.5, 0.5, CLEAR],
      [4.5, 4.5, BLUE],
    ],
  ],
  [
    "pictures stand upright",
    "q 10 0 0 10 0 0 cm /P Do Q",
    [
      [2, 8, RED],
      [2, 2, BLUE],
    ],
  ],
  [
    "a mask hides",
    "/M gs 0 0 20 10 re f",
    [
      [2, 2, BLACK],
      [12, 2, CLEAR],
    ],
  ],
  [
    "inks have the colours that they stand for",
    "/Ink cs 1 scn 0 0 5 10 re f /Table cs 1 sc 5 0 5 10 re f /Mixed cs 1 scn 10 0 5 10 re f 0 g 15 0 5 10 re f",
    [
      [1, 1, RED],
      [6, 1, BLUE],
      [11, 1, RED],
      [16, 1, BLACK],
    ],
  ],
  ["damaged content is passed over", "1 0 rg ] >> /X Do /Y gs (a Tj", []],
])("%s: %s", (_, content, expected) => {
  // Red above blue, which shows whether a picture is drawn upside down.
  const picture = encodePng({ width: 1, height: 2, channels: 3, data: Uint8Array.of(255, 0, 0, 0, 0, 255) });
  const resources = {
    ...{ P: picture, F: "<</BBox[0 0 2 2]>>stream\n0 0 9 9 re f", G: "<</ca 0.5>>" },
    T: "<</PatternType 1/PaintType 1/BBox[0 0 2 2]/XStep 2/YStep 2>>stream\n0 0 1 rg 0 0 1 1 re f",
    M: "<</SMask<</S/Alpha/G/BBObjPtr_half>>>>",
    half: "<</BBox[0 0 10 10]>>stream\n0 0 10 10 re f",
    mix: "<</FunctionType 4/Domain[0 1]/Range[0 1 0 1 0 1]>>stream\n{0 0}",
  };
  const red = "<</FunctionType 2/Domain[0 1]/N 1/C0[1 1 1]/C1[1 0 0]>>";
  // Entry 1 of the indexed space is its second colour, 0000FF, hence the blue.
  const spaces = `/Ink[/Separation/Spot/DeviceRGB ${red}]/Table[/Indexed/DeviceRGB 1<FF00000000FF>]`;
  // The program pushes two zeros after the ink's own amount, so a full ink gives 1 0 0, which is
  // red.
  const mixed = "/Mixed[/Separation/Spot/DeviceRGB/BBObjPtr_mix]";
  const named = "/XObject<</P/BBObjPtr_P/F/BBObjPtr_F/look/BBObjPtr_look>>/Pattern<</T/BBObjPtr_T>>";
  const item = toolOf(
    content,
    resources,
    `/Resources<<${named}/ColorSpace<<${spaces}${mixed}>>/ExtGState<</G/BBObjPtr_G/M/BBObjPtr_M>>>>`,
  );
  for (const [x, y, colour] of expected) expect(colourAt(item, x, y)).toEqual(colour);
  if (expected.length === 0) expect(appearancePicture(item)).toBeNull();
});

test("texts are drawn where they stand, and only move on where they are hidden", async () => {
  // The path is relative, so the test has to run in the folder that holds `node_modules`.
  await loadStandardFonts(["sans"], async (file) => new Response(readFileSync(`node_modules/pdfjs-dist/${file}`)));
  const font = "/Resources<</Font<</F<</Subtype/TrueType/BaseFont/Helvetica>>>>>>";
  // Gives the first and last inked column, in whole points, or null where there is no ink. It
  // looks at the alpha values only and leaves out faint edge pixels of 99 or less.
  const widthOf = (content: string) => {
    const picture = appearancePicture(toolOf(`BT /F 10 Tf ${content} ET`, {}, font));
    const columns = [...(picture?.data ?? [])].flatMap((value, i) =>
      i % 4 === 3 && value > 99 ? [(i >> 2) % 80] : [],
    );
    return columns.length > 0
      ? [Math.min(...columns), Math.max(...columns)].map((column) => Math.round(column / 4))
      : null;
  };
  expect(widthOf("(l) Tj")).toEqual([1, 1]);
  expect(widthOf("(lll) Tj")).toEqual([1, 6]);
  // An `l` advances about 2.2 points at size 10, and -1000 adds a full 10 points, so the second
  // one ends near 14.
  expect(widthOf("[(l) -1000 (l)] TJ")).toEqual([1, 14]);
  // Mode 3 paints nothing but still advances: three hidden letters take about 6.7 points before
  // the visible one.
  expect(widthOf("3 Tr (lll) Tj 0 Tr (l) Tj")).toEqual([7, 8]);
  expect(widthOf("7 Tr (lll) Tj")).toBeNull();
});

test("a stamp takes the picture that it carries, and is drawn where it is more than one", () => {
  let seed = 1;
  const noise = Uint8Array.from({ length: 400 * 400 * 3 }, () => {
    // `Math.imul` keeps the product within 32 bits, so the noise is the same in every run. Noise
    // hardly compresses, which keeps the PNG file near its raw 480,000 bytes.
    seed = (Math.imul(seed, 1_103_515_245) + 12_345) >>> 0;
    return seed >>> 24;
  });
  const large = encodePng({ width: 400, height: 400, channels: 3, data: noise });
  const small = encodePng({ width: 3, height: 2, channels: 1, data: new Uint8Array(6) });
  const sizeOf = (item: BtxItem) => {
    const picture = stampToolPicture(item);
    return picture && [picture.pixelWidth, picture.pixelHeight];
  };
  // An empty appearance draws nothing, so the carried file is taken at its own size.
  expect(sizeOf(toolOf("", { small }))).toEqual([3, 2]);
  expect(sizeOf(toolOf("0 0 9 9 re f", { small }))).toEqual([80, 40]);
  // Only a stamp type puts its drawing first; another type takes its carried picture even though
  // it has shapes.
  expect(sizeOf({ ...toolOf("0 0 9 9 re f", { small }), type: "AnnotationBBImage" })).toEqual([3, 2]);
  // Makes sure that the file really is too large; otherwise the next check would not test the
  // shrinking to half its sides.
  expect(large.length).toBeGreaterThan(280_000);
  expect(sizeOf(toolOf("", { large }))).toEqual([200, 200]);
  expect(sizeOf(toolOf(""))).toBeNull();
  // One channel shows that the file was passed on as it is, since a drawn picture has four.
  expect(decodePng(Buffer.from(stampToolPicture(toolOf("", { small }))!.dataBase64, "base64"))?.channels).toBe(1);
});

test("shrinking takes the mean of what lies in the picture", () => {
  const picture = { width: 3, height: 2, channels: 1, data: Uint8Array.of(0, 10, 99, 20, 30, 99) } as const;
  // The block holds 0, 10, 20 and 30, with the mean 15; the third column doesn't fill a block and
  // is dropped.
  expect(shrinkPicture(picture, 2)).toEqual({ width: 1, height: 1, channels: 1, data: Uint8Array.of(15) });
  expect(shrinkPicture(picture, 1)).toBe(picture);
});

test("large JPEG files are found for shrinking, inside image objects too", () => {
  const jpeg = new Uint8Array(900_001);
  // A start marker and a frame header that gives a height of 20 and a width of 30; the rest of the
  // file stays zero.
  jpeg.set([0xff, 0xd8, 0xff, 0xc0, 0, 11, 8, 0, 20, 0, 30]);
  jpeg.set([0xff, 0xd9], jpeg.length - 2);
  const object = Buffer.concat([bytes("<</Filter/DCTDecode>>stream\r\n"), jpeg, bytes("\nendstream")]);
  const found = { index: 1, width: 30, height: 20 };
  expect(largeJpegResource(toolOf("", { a: "", b: jpeg }))).toMatchObject(found);
  expect(largeJpegResource(toolOf("", { a: "", b: new Uint8Array(object) }))).toMatchObject(found);
  // The same head in a small file isn't reported, since it needs no shrinking.
  expect(largeJpegResource(toolOf("", { a: "", b: jpeg.subarray(0, 5000) }))).toBeNull();
});

test.each([
  [
    "0 0 20 10 re f",
    { maxWork: 4e6 },
    "draws too much to import safely (more than 4 million drawing steps over 1 stamps)",
  ],
  ["q", { maxBytes: 5 }, "holds too much picture data to import safely (more than 0 MB of stamps and pictures)"],
  ["q", { maxMs: 3000 }, "took too long to read (more than 3 seconds drawing 1 stamps)"],
])("an import that costs too much ends: %s %o", (operator, limits, trouble) => {
  // A made-up clock that moves on 20 ms at each reading, so 150 readings make 3 seconds and the
  // test doesn't depend on the speed of the machine.
  let time = 0;
  const now = () => {
    time += 20;
    return time;
  };
  // About 50,000 characters of content for each operator; `repeat` drops the fraction of the
  // count.
  const item = toolOf(`${operator} `.repeat(50_000 / operator.length));
  const message = `This tool set ${trouble}. Split it into smaller sets.`;
  const run = () => withRasterBudget(makeRasterBudget({ ...limits, now }), () => appearancePicture(item));
  expect(run).toThrow(expect.objectContaining({ name: "BtxError", message }));
});

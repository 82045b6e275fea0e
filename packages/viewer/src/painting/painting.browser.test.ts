/*
 * Paints drawing items onto real canvases and judges them by their pixels: single colours through
 * `pixel`, the extent of what is drawn through `ink`. Most tests share `VIEW`, which doubles page
 * units and turns y round, so a page point (x, y) lies at canvas pixel (2x, 200 - 2y), and the
 * expected numbers follow from that. The tests of pictures and fonts also wait for the browser to
 * load something, and compare what comes out before and after.
 */
import type { DrawingItem, PathItem, TextItem } from "@quorvel/annotations/drawing/drawing-lists/drawingList";
import type { Colour, Matrix, Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { standardTextWidth } from "@quorvel/fonts/measuring/text-width/standardWidth";
import { describe, expect, test, vi } from "vitest";
import { paintDrawingList } from "./paintDrawingList";
import { DataImageCache, drawPagePicture, type PictureSource } from "./paintImage";
import { quadsDrawingList } from "./quads";
import { canvasTextMeasurer, fontLoadsAsked } from "./textMeasurer";

const BLACK: Colour = { r: 0, g: 0, b: 0, a: 1 };
const RED: Colour = { r: 255, g: 0, b: 0, a: 1 };
const YELLOW: Colour = { r: 255, g: 255, b: 0, a: 1 };
const SIZE = 200;
/** A page of 100 units at two pixels each. */
const VIEW: Matrix = [2, 0, 0, -2, 0, SIZE];

const box = (x1: number, y1: number, x2: number, y2: number): Rect => ({ x1, y1, x2, y2 });

/**
 * `Object.assign` goes through the element's setters, so the canvas has its size before anything
 * is drawn; resizing it later would clear it.
 */
function canvas(width = SIZE, height = SIZE): CanvasRenderingContext2D {
  return Object.assign(document.createElement("canvas"), { width, height }).getContext("2d")!;
}

function painted(items: readonly DrawingItem[], matrix = VIEW, pictures?: PictureSource): CanvasRenderingContext2D {
  const context = canvas();
  paintDrawingList(context, items, matrix, pictures);
  return context;
}

/**
 * Red, green, blue and alpha, each from 0 to 255. An untouched pixel reads as four zeros.
 */
const pixel = (context: CanvasRenderingContext2D, x: number, y: number) => [...context.getImageData(x, y, 1, 1).data];

/** The columns and rows, in canvas pixels, that hold clearly visible ink; a red one tells red ink alone. */
function ink(context: CanvasRenderingContext2D, isRed = false): { columns: number[]; rows: number[] } {
  const { data } = context.getImageData(0, 0, SIZE, SIZE);
  const columns = new Set<number>();
  const rows = new Set<number>();
  for (let i = 0; i < SIZE * SIZE; i++) {
    // Faint pixels at the edges of shapes are left out, so that smoothing doesn't widen the
    // measured extent.
    if (data[i * 4 + 3] < 100 || (isRed && data[i * 4] < 128)) continue;
    columns.add(i % SIZE);
    rows.add(Math.floor(i / SIZE));
  }
  const sorted = (values: Set<number>) => [...values].sort((a, b) => a - b);
  return { columns: sorted(columns), rows: sorted(rows) };
}

const line = (stroke: Partial<NonNullable<PathItem["stroke"]>>): PathItem => ({
  kind: "path",
  path: [
    { op: "M", x: 10, y: 50.25 },
    { op: "L", x: 90, y: 50.25 },
  ],
  fill: null,
  fillRule: "nonzero",
  stroke: { colour: BLACK, width: 1, dashes: null, cap: "butt", join: "miter", ...stroke },
  opacity: 1,
  blend: "normal",
});

const text = (content: string, changes: Partial<TextItem> = {}): TextItem => ({
  kind: "text",
  text: content,
  box: box(10, 10, 90, 90),
  rotation: 0,
  font: { family: "Helvetica", size: 10, colour: BLACK },
  align: "left",
  verticalAlign: "top",
  opacity: 1,
  ...changes,
});

describe("paths", () => {
  const highlight = quadsDrawingList([quadFromRect(box(10, 10, 90, 90))], YELLOW, "fill");
  const blueSheet = (context: CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D) => {
    context.fillStyle = "rgb(0 128 255)";
    context.fillRect(0, 0, SIZE, SIZE);
  };

  test("a highlight darkens the page under the canvas, and only there", () => {
    const context = canvas();
    // Yellow multiplied with the blue sheet keeps the 128 of green and loses red and blue, hence
    // [0, 128, 0]. Pixel (5, 5) lies outside the highlight, which covers pixels 20 to 180, and
    // must stay clear: the backdrop may be brought in only where the shape is.
    paintDrawingList(context, highlight, VIEW, null, blueSheet);
    expect(pixel(context, 100, 100)).toEqual([0, 128, 0, 255]);
    expect(pixel(context, 5, 5)).toEqual([0, 0, 0, 0]);
    // The whole 200-pixel picture shrinks into 10 by 10 pixels at the bottom left. Pixel (5, 195)
    // is its middle, so it shows the highlight and not the empty margin.
    drawPagePicture(context, painted(highlight).canvas, box(0, 0, 5, 5), VIEW, { backdrop: blueSheet });
    expect(pixel(context, 5, SIZE - 5)).toEqual([0, 128, 0, 255]);
  });

  test("without a backdrop it is blended with what the canvas holds", () => {
    const context = canvas();
    // Here the sheet is on the canvas itself, so blending gives the same colour with no backdrop
    // passed.
    blueSheet(context);
    paintDrawingList(context, highlight, VIEW);
    expect(pixel(context, 100, 100)).toEqual([0, 128, 0, 255]);
  });

  test("a line without width is one pixel wide at any zoom, and dashes of nothing draw it whole", () => {
    for (const zoom of [0.5, 1, 2]) {
      // The matrix takes the line to y - 50.25 * zoom, which is 100.5 at each zoom, so exactly row
      // 100 should be inked. The 80 units of length give 40, 80 and 160 columns.
      const y = 100.5 + 50.25 * zoom; // the middle of a pixel
      const { rows, columns } = ink(painted([line({ width: 0, dashes: [0, 0] })], [zoom, 0, 0, -zoom, 0, y]));
      expect(rows).toEqual([100]);
      expect(columns).toHaveLength(80 * zoom);
    }
  });

  test("a line that crosses itself a thousand times is painted whole", () => {
    const there = { op: "L", x: 900, y: 10 } as const;
    const back = { op: "L", x: -900, y: 10 } as const;
    // A thousand strokes run to and fro along y 10, far past both sides of the page. A second part
    // follows with a flat curve, a straight side and a closing line, to show that what comes after
    // the crossings is painted too.
    const path: PathItem["path"] = [
      { op: "M", x: 30, y: 80 },
      ...Array.from({ length: 1000 }, (_, index) => (index % 2 ? back : there)),
      { op: "M", x: 50, y: 50 },
      { op: "C", x1: 60, y1: 50, x2: 70, y2: 50, x: 80, y: 50 },
      { op: "L", x: 80, y: 30 },
      { op: "Z" },
    ];
    const context = painted([{ ...line({ width: 2 }), path }]);
    const places = [
      [65, 50],
      [80, 40],
      [65, 40],
      [10, 10],
    ];
    // In order: on the curve, on the side at x 80, halfway along the closing line from (80, 30) to
    // (50, 50), and on the crossing strokes. Pixel (120, 20) is the page point (60, 90), which no
    // line touches.
    expect(places.map(([x, y]) => pixel(context, 2 * x, SIZE - 2 * y)[3])).toEqual([255, 255, 255, 255]);
    expect(pixel(context, 120, 20)[3]).toBe(0);
  });

  test("a hatch stays inside its shape", () => {
    const [shape] = quadsDrawingList([quadFromRect(box(20, 20, 40, 40))], BLACK, "outline");
    const hatch = { pattern: "cross", colour: RED, spacing: 4, width: 1, angle: 45 } as const;
    const { columns, rows } = ink(painted([{ ...shape, stroke: null, hatch }]), true);
    // The box from 20 to 40 covers columns 40 to 79 and rows 120 to 159. The hatch has to reach
    // all four edges and pass none of them.
    expect([columns[0], columns.at(-1), rows[0], rows.at(-1)]).toEqual([40, 79, 120, 159]);
  });
});

describe("text", () => {
  /** Where the ink of the text's line ends, in page units from the left. */
  const reach = (item: TextItem) => ink(painted([item])).columns.at(-1)! / 2;

  test.each<[string, TextItem, number, number]>([
    ["to both edges", text("in in in", { align: "justify", paragraphEnds: [false] }), 88, 90],
    ["not where a paragraph ends", text("in in in", { align: "justify", paragraphEnds: [true] }), 30, 50],
    ["to the right where an Arabic paragraph ends", text("م م م", { align: "justify", paragraphEnds: [true] }), 88, 90],
    ["not without blanks", text("ininin", { align: "justify", paragraphEnds: [false] }), 30, 50],
    ["also with an indent", text("  in in", { align: "justify", paragraphEnds: [false] }), 88, 90],
    [
      "also with spans",
      text("in in", {
        align: "justify",
        paragraphEnds: [false],
        lineSpans: [
          [
            { text: "in ", style: { bold: true } },
            { text: "in ", style: {} },
          ],
        ],
      }),
      88,
      90,
    ],
  ])("is justified %s", (_, item, from, to) => {
    // The box ends at 90, so a stretched line ends just before it, and an unstretched one between
    // 30 and 50. The Arabic line reaches the right edge unstretched, since it starts there.
    expect(reach(item)).toBeGreaterThan(from);
    expect(reach(item)).toBeLessThanOrEqual(to);
  });

  test("of a right-to-left line runs to the left, span after span", () => {
    const spans = [
      { text: "שלום ", style: { colour: RED } },
      { text: "עולם", style: {} },
    ];
    const context = painted([text("שלום עולם", { lineSpans: [spans] })]);
    const all = ink(context).columns;
    const red = ink(context, true).columns;
    // The red span comes first in reading order, so it has to end at the right edge of the ink,
    // with the black one to its left.
    expect(red[0] - all[0]).toBeGreaterThan(20);
    expect(red.at(-1)).toBe(all.at(-1));
  });

  test("turns counter-clockwise about the centre of its box", () => {
    // After a quarter turn counter-clockwise the top of the text lies along the left edge of the
    // box and its right end at the top, both at pixel 20. A turn the other way would put the ink
    // at the right and the bottom.
    const { columns, rows } = ink(painted([text("XXXX", { rotation: 90, align: "right", verticalAlign: "top" })]));
    expect(columns[0]).toBeLessThan(30);
    expect(rows[0]).toBeLessThan(25);
    expect(rows.length).toBeGreaterThan(2 * columns.length);
  });

  test("that its box has no room for shows all the same", () => {
    // The box ends at row 80 and column 40, so ink beyond 80 in both directions shows that the
    // text is neither cut off nor broken to fit.
    const { rows, columns } = ink(painted([text("nnnnnn\nn\nn", { box: box(10, 60, 20, 90) })]));
    expect(rows.at(-1)).toBeGreaterThan(80);
    expect(columns.at(-1)).toBeGreaterThan(80);
  });

  test("has a white halo, and nothing of the copies that stand for it elsewhere", () => {
    const [plain, haloed] = [text("I"), text("I", { halo: 5 })].map((item) => painted([item]));
    const [left, right] = [ink(plain).columns[0], ink(plain).columns.at(-1)!];
    // A halo of 5 units is 10 pixels on each side, so 20 columns more. The precision of -0.5
    // allows a difference of about 1.6 columns.
    expect(ink(haloed).columns.length).toBeCloseTo(right - left + 1 + 20, -0.5);
    expect(pixel(haloed, left - 5, ink(plain).rows[5])).toEqual([255, 255, 255, 255]);
    expect(ink(painted([text("I", { isHaloCopy: true })])).columns).toEqual([]);
  });

  test("keeps its size in a font whose name isn't plain CSS", () => {
    const rows = (family: string) =>
      ink(painted([text("X", { font: { family, size: 40, colour: BLACK } })])).rows.length;
    // At size 40 an X is over 50 pixels high in this view. A canvas that refused the font text
    // would stay with its small default font and fall far short.
    for (const family of ["3ds", '"A+B"', "It's"]) expect(rows(family)).toBeGreaterThan(50);
  });
});

test.each([
  ["ArialMT", "Helvetica"],
  ["TimesNewRomanPS-Nowhere", "Times"],
  ["Courier Nowhere", "Courier"],
])("text in %s, which this machine lacks, is drawn in %s", (family, standIn) => {
  const measure = canvasTextMeasurer(document)!;
  expect(measure("Willow 1", { family, size: 20 })).toBe(measure("Willow 1", { family: standIn, size: 20 }));
});

test("a picture is drawn once it has loaded", async () => {
  const source = canvas(2, 2);
  source.fillStyle = "red";
  // Just the upper row is red and the lower one stays transparent. The item is turned by 180
  // degrees, so red has to appear in the lower half, at row 150, and nothing at row 50.
  source.fillRect(0, 0, 2, 1);
  const dataBase64 = source.canvas.toDataURL().split(",")[1];
  const image = { mimeType: "image/png", dataBase64, pixelWidth: 2, pixelHeight: 2 } as const;
  const item: DrawingItem = { kind: "image", image, box: box(20, 20, 80, 80), rotation: 180, opacity: 1 };
  const onLoaded = vi.fn();
  const pictures = new DataImageCache(onLoaded);
  // The first painting finds no picture but starts its loading; `onLoaded` then tells when
  // painting again will show it.
  expect(ink(painted([item], VIEW, pictures)).rows).toEqual([]);
  await vi.waitFor(() => expect(onLoaded).toHaveBeenCalledTimes(1));
  const drawn = painted([item], VIEW, pictures);
  expect(pixel(drawn, 100, 150)).toEqual([255, 0, 0, 255]);
  expect(pixel(drawn, 100, 50)).toEqual([0, 0, 0, 0]);
});

test("of many huge pictures only the first of each drawing are decoded in full", async () => {
  const onLoaded = vi.fn();
  const pictures = new DataImageCache(onLoaded);
  const widthOf = (width: number) => {
    const dataBase64 = canvas(width, 4000).canvas.toDataURL().split(",")[1];
    const picture = { mimeType: "image/png", dataBase64 } as const;
    pictures.get(picture);
    // The first `get` gives null while the picture loads, so the width is read later through this
    // function. Each call is another `get`, which also marks the picture as in use.
    return () => (pictures.get(picture) as HTMLImageElement | ImageBitmap).width;
  };
  // The widths differ so that the cache takes them for two pictures. Each has about 32 million
  // pixels, and two pass the limit of 60 million, so the one that loads second is reduced to 2
  // million, a quarter of its width: 2000. Either may come second, hence the sorting.
  const widths = [8000, 7999].map(widthOf);
  await vi.waitFor(() => expect(onLoaded).toHaveBeenCalledTimes(2));
  expect(widths.map((width) => width()).sort()).toEqual([2000, expect.toSatisfy((width) => width > 7000)]);

  // Both pictures now count as left, and the next large one drops them to make room for itself in
  // full. Reading their widths after this line would mark them as in use again and keep them.
  pictures.leaveDrawing();
  const next = widthOf(7998);
  await vi.waitFor(() => expect(onLoaded).toHaveBeenCalledTimes(3));
  expect(next()).toBe(7998);
});

test("text in a font that isn't there yet is never measured too narrow", async () => {
  const measure = canvasTextMeasurer(document)!;
  const font = { family: "Slow Font", size: 20 };
  // The face is added but not loaded, and its file is a bold one, which is why the width is
  // compared with bold Liberation Sans in the end.
  document.fonts.add(new FontFace("Slow Font", "url(/standard_fonts/LiberationSans-Bold.ttf)"));
  // The count goes on across tests, so only its growth tells anything: one load for the first
  // measuring, and none for the one after the font has arrived.
  const asked = fontLoadsAsked();
  expect(measure("Wide", font)).toBeGreaterThanOrEqual(standardTextWidth("Wide", font));
  expect(fontLoadsAsked()).toBe(asked + 1);
  await document.fonts.load("20px 'Slow Font'", "Wide");
  expect(measure("Wide", font)).toBeCloseTo(measure("Wide", { family: "Liberation Sans", size: 20, bold: true }), 1);
  expect(fontLoadsAsked()).toBe(asked + 1);
});

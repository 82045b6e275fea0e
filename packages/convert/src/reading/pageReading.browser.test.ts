/*
 * Checks in a browser how drawings are read into lines, rules, fills and pictures, and how pages
 * are saved as image files. Small PDF files are built from content streams written out here, so
 * expected places can be worked out by hand. PDF counts y from the bottom and the reading counts
 * from the top: on a page 100 high, a baseline at y 70 has the top 30.
 */
import { readPictureHeader } from "@quorvel/core/pictures/pictureHeader";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { withOpenFile } from "../pictures/openFile";
import { type PageImageOptions, renderPagesToImages } from "../pictures/pageImages";
import { writeInBackground } from "../writers/fileWriting";
import { readPagesForWriting, renderScale } from "./pageReading";
import { recordedLineText } from "./paragraphsAndTables/cells";

/**
 * Object 100 exists only in files made by drawing(). Tests that use these entries elsewhere must
 * keep to F1.
 */
const BOLD = "/Resources << /Font << /F1 3 0 R /F2 100 0 R >> >>";
/**
 * The code \002 between 900 and mm has to be read as a space. The slanted line must not turn up
 * among the rules, nor the last rectangle, which covers the whole page, among the fills.
 */
const CONTENT = `BT /F1 10 Tf 20 70 Td (Door) Tj /F2 10 Tf 60 0 Td (Width) Tj 0 -30 Td (900\\002mm) Tj ET
  1 0 0 RG 2 w 10 60 m 190 60 l S 10 10 m 90 50 l S 0.5 g 100 20 50 10 re f 0 0 200 100 re f`;

const drawing = (rotate = 0) =>
  testDrawing([CONTENT], {
    pageEntries: `${BOLD} /Rotate ${rotate} /Annots [101 0 R]`,
    more(file) {
      file.object(100, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica-Bold >>");
      const look = "/Subtype /Square /Rect [0 0 200 4] /F 4 /AP << /N 102 0 R >>";
      // A blue strip along the bottom edge, 4 units high. The picture tests tell by its colour
      // whether markups were drawn.
      file.object(101, `<< /Type /Annot ${look} >>`);
      file.stream(102, "/Type /XObject /Subtype /Form /BBox [0 0 200 4]", "0 0 1 rg 0 0 200 4 re f");
    },
  });

test("a page is read as it is shown, with the looks of its texts and its lines", async () => {
  const [page] = await readPagesForWriting(drawing());
  expect(page.lines.map((line) => [recordedLineText(line), line.x, line.top, line.size, line.bold])).toEqual([
    ["Door Width", 20, 30, 10, false],
    ["900 mm", 80, 60, 10, true],
  ]);
  // A line with mixed looks isn't bold as a whole, so the bold word is known only from its own
  // item.
  expect(page.lines[0].items.map(({ bold }) => bold)).toEqual([undefined, true]);
  expect(page.rules).toEqual([{ x1: 10, y1: 40, x2: 190, y2: 40, w: 2, color: "ff0000" }]);
  // Half gray lies between two byte values, 127 and 128, and either will do.
  expect(page.fills).toEqual([{ x1: 100, y1: 70, x2: 150, y2: 80, color: expect.stringMatching(/^(7f|80){3}$/) }]);

  // Turned by 90, the level rule at y 60 stands upright at x 60, and its ends at 10 and 190 now
  // count downwards.
  const [turned] = await readPagesForWriting(drawing(90));
  expect([turned.width, turned.height, turned.rules]).toEqual([
    100,
    200,
    [{ x1: 60, y1: 10, x2: 60, y2: 190, w: 2, color: "ff0000" }],
  ]);
  const file = await writeInBackground({ pages: [page], format: "txt", title: "" });
  expect(file).toContain("Door Width");
});

test.each([0, 0.02, -0.02])("the rows of a scan whose lines lean by %d stay together", async (lean) => {
  const rows = [0, 1, 2, 3].map((row) => ["Pipe", "laid", "to", "falls", `${row}.50`]);
  const texts = rows.flatMap((words, row) =>
    words.map((word, index) => {
      // The last word stands far to the right, where the lean tells most. With 0.02 the first row
      // ends at 80 - 11.2 = 68.8, which is 11 below its own start at 79.8 but only 5 above the
      // start of the next row at 63.8. Sorting by height alone would mix the rows.
      const [x, y] = [index < 4 ? 10 + 24 * index : 560, 80 - 16 * row];
      // The read words of a scan have sizes of their own.
      return `/F1 ${10 + index / 10} Tf 1 0 0 1 ${x + lean * y} ${y - lean * x} Tm (${word}) Tj`;
    }),
  );
  const [{ lines }] = await readPagesForWriting(testDrawing([`BT ${texts.join(" ")} ET`], { width: 600 }));
  expect(lines.map(recordedLineText)).toEqual(rows.map((words) => words.join(" ")));
});

test("ruled lines part texts that stand close together, those outside a clip don't", async () => {
  const show = (x: number, y: number, text: string) => `1 0 0 1 ${x} ${y} Tm (${text}) Tj`;
  const texts = [show(83, 50, "100"), show(100.5, 50, "25"), show(20, 20, "far 12"), show(88, 60, "a b")];
  // The rule at x 100 stands just before 25, which starts at 100.5. The second line, at x 33.5,
  // would run through "far 12", but the clip begins at x 150 and hides it.
  const content = `BT /F1 10 Tf ${texts.join(" ")} ET 0.5 w 100 40 m 100 70 l S q 150 0 50 100 re W n 33.5 0 m 33.5 100 l S Q`;
  const [{ lines, rules }] = await readPagesForWriting(testDrawing([content], { pageEntries: BOLD }));
  expect(lines.map(({ items }) => items.map(({ text }) => text))).toEqual([["100", "25"], ["far 12"], ["a b"]]);
  expect(rules).toHaveLength(1);
});

test.each([
  ["up", "0 1 -1 0 50 20", "0 1 -1 0 61 20"],
  ["down", "0 -1 1 0 61 80", "0 -1 1 0 50 80"],
])("lines of a text that runs %s the page are words apart", async (_, first, second) => {
  const content = `BT /F1 10 Tf ${first} Tm (Shelves) Tj ${second} Tm (Designs) Tj ET`;
  const [{ lines }] = await readPagesForWriting(testDrawing([content], { pageEntries: BOLD }));
  // Join puts a comma between lines and split looks for spaces, so this passes only if both words
  // are in one line with a space between them. Sorting leaves their order open.
  expect(lines.map(recordedLineText).join().split(" ").sort()).toEqual(["Designs", "Shelves"]);
});

test("pictures are as large as they may be", async () => {
  const [{ picture }] = await readPagesForWriting(drawing(), { text: false, looks: false, render: "jpeg" });
  // 417 by 208 is 200 by 100 at 150 dpi, rounded. The two bytes are the start of a JPEG file.
  expect([picture!.width, picture!.height, ...picture!.bytes.slice(0, 2)]).toEqual([417, 208, 0xff, 0xd8]);
  // Large pages are held to 16 million pixels: a side of 10,000 gets the scale 0.4 and becomes
  // 4,000.
  expect(renderScale(10_000, 10_000) ** 2 * 1e8).toBeCloseTo(16e6);
});

test("pages are saved as pictures, with their markups or without", async () => {
  const asked = { format: "png", dpi: 72, range: "1", markups: true, quality: 90, oneTiff: true } as const;
  const save = async (options: Partial<PageImageOptions>) => {
    const all: PageImageOptions = { ...asked, tiffCompression: "none", ...options };
    return withOpenFile(drawing(), undefined, (document) => renderPagesToImages(document, all, "plan"));
  };
  const cornerOf = async (options: Partial<PageImageOptions>) => {
    const [{ bytes, name }] = await save(options);
    const picture = await createImageBitmap(new Blob([bytes as BlobPart]));
    const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    // At 72 dpi a pixel is one unit, so row 98 from the top lies within the 4 units of the blue
    // strip.
    return [name, picture.width, ...context.getImageData(100, 98, 1, 1).data.slice(0, 3)];
  };
  expect(await cornerOf({})).toEqual(["plan-p01.png", 200, 0, 0, 255]);
  // Entry 4 is the blue value. Without markups the gray of the page-wide rectangle shows there.
  expect((await cornerOf({ markups: false }))[4]).not.toBe(255);

  for (const format of ["png", "jpeg"] as const) {
    const [{ bytes }] = await save({ format, dpi: 200 });
    const { resolution } = readPictureHeader(bytes)!;
    // PNG stores whole pixels per metre, so 200 dpi becomes 7874 and comes back as slightly less
    // than 200.
    expect([Math.round(resolution!.x), Math.round(resolution!.y)]).toEqual([200, 200]);
  }

  const [tiff] = await save({ format: "tiff" });
  expect([tiff.name, tiff.width, tiff.height]).toEqual(["plan.tif", 200, 100]);
  // Without packing the last bytes are those of the last pixel, in the markup.
  expect([...tiff.bytes.slice(-3)]).toEqual([0, 0, 255]);
  await expect(save({ range: "2" })).rejects.toThrow("The page range is not valid for this drawing");
});

test("who stops an export hears nothing more of it", async () => {
  const control = new AbortController();
  // Stops at the first report of progress, when the reading has already begun. Without such a
  // report the promise would be fulfilled and the test would fail.
  const pages = readPagesForWriting(drawing(), { signal: control.signal, onProgress: () => control.abort() });
  await expect(pages).rejects.toThrow();
});

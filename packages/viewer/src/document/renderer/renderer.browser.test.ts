/*
 * Draws small made-up PDF files in a browser and compares pixels, lists and messages with what the
 * viewer's own helpers rely on. `beforeAll` loads the library once and points it at a renderer
 * worker that starts with the preludes; every test then shares that `library`. Files go through
 * `open`, which notes them in `opened` so that `afterEach` can destroy them. `drawInWorker` and a
 * render with a context of its own take the two drawing paths, worker and page's thread, and
 * several tests hold one against the other.
 */
import { zlibSync } from "fflate";
import { afterEach, beforeAll, expect, test } from "vitest";
import { testDrawing } from "../testDrawings";
import {
  builtOperatorLists,
  buttonStateOf,
  pageProxyId,
  rendererWorkerOf,
  renderProgress,
  transportOf,
} from "./innerState";
import { withPackedPaths } from "./listPacking";
import { loadRenderer, RENDERER_PRELUDES, RENDERER_WORKER_SCRIPT } from "./loadRenderer";
import { sendChunkBudget, sendImageArea } from "./memoryHints";
import { followStreams } from "./openStreams";
import { LINE_OPERATION, OPERATION, PATH_PAINTING } from "./operations";
import {
  ANNOTATION_MODE,
  type AnnotationCanvas,
  CANCELLED_ERROR_NAME,
  type RendererDocument,
  type RendererLibrary,
  type RendererPage,
} from "./rendererLibrary";
import { newWorkerLike, swapRendererWorker } from "./workerSwap";

const RED_BOX = "1 0 0 rg 0 0 100 100 re f";
const TEXT = "BT /F1 40 Tf 20 30 Td (Plan) Tj ET";
/**
 * The box stands at Off, and its two pictures are objects 101 and 102, which the test has to add
 * to the file.
 */
const CHECK_BOX = `<< /Type /Annot /Subtype /Widget /FT /Btn /T (Seen) /F 4 /Rect [10 10 30 30] /AS /Off
  /AP << /N << /Yes 101 0 R /Off 102 0 R >> >> >>`;

let library: RendererLibrary;
const opened: RendererDocument[] = [];

beforeAll(async () => {
  library = await loadRenderer();
  // Imports run in the order they are written, so the preludes have changed the worker's globals
  // before the renderer's script looks at them. The addresses must be absolute, because a relative
  // one can't be resolved from a blob URL.
  const script = `import "${new URL(RENDERER_PRELUDES, location.href)}";
    import "${new URL(RENDERER_WORKER_SCRIPT, location.href)}";`;
  library.GlobalWorkerOptions.rendererSrc = URL.createObjectURL(new Blob([script], { type: "text/javascript" }));
});

// `splice(0)` empties the list while handing it over, so no document is carried into the next
// test. Some tests destroy their document themselves, so `destroy` is called a second time here
// and has to bear that.
afterEach(async () => {
  await Promise.all(opened.splice(0).map((document) => document.loadingTask.destroy()));
});

/**
 * The library takes the buffer of `bytes` away, so each call needs bytes of its own. The test of
 * packed paths therefore builds the same file twice.
 */
async function open(bytes: Uint8Array): Promise<RendererDocument> {
  const document = await library.getDocument({ data: bytes, standardFontDataUrl: "/standard_fonts/" }).promise;
  opened.push(document);
  return document;
}

/** Draws a page in the renderer worker and gives its canvas. */
async function drawInWorker(page: RendererPage): Promise<HTMLCanvasElement> {
  // At scale 1 the page of 200 by 100 units fills this canvas exactly, one unit to a pixel.
  const canvas = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
  const task = page.render({ canvas, viewport: page.getViewport({ scale: 1 }) });
  await task.promise;
  // Without this check a fall back to the page's thread would go unnoticed, and the comparisons
  // below would compare that thread with itself.
  expect(task.isWorkerRendering).toBe(true);
  return canvas;
}

/**
 * Gives red, green, blue and alpha from 0 to 255. Here y counts from the top, while the content of
 * a PDF page counts from the bottom: y 90 on the canvas is about 10 on the page.
 */
function pixel(canvas: HTMLCanvasElement, x: number, y: number): number[] {
  return [...canvas.getContext("2d")!.getImageData(x, y, 1, 1).data];
}

test("the library still uses the numbers and names that we rely on", async () => {
  // `OPS` is not among the members that `RendererLibrary` declares, hence the cast. A name that
  // the library dropped would read as undefined and fail against our number.
  const { OPS } = library as unknown as { OPS: Record<string, number> };
  expect(OPERATION).toEqual({
    dependency: OPS.dependency,
    setGraphicsState: OPS.setGState,
    save: OPS.save,
    restore: OPS.restore,
    transform: OPS.transform,
    clip: OPS.clip,
    clipEvenOdd: OPS.eoClip,
    setFont: OPS.setFont,
    showText: OPS.showText,
    beginMarkedContent: OPS.beginMarkedContent,
    beginMarkedContentWithProperties: OPS.beginMarkedContentProps,
    endMarkedContent: OPS.endMarkedContent,
    beginForm: OPS.paintFormXObjectBegin,
    endForm: OPS.paintFormXObjectEnd,
    beginGroup: OPS.beginGroup,
    endGroup: OPS.endGroup,
    beginAnnotation: OPS.beginAnnotation,
    endAnnotation: OPS.endAnnotation,
    paintPicture: OPS.paintImageXObject,
    paintPictureRepeatedly: OPS.paintImageXObjectRepeat,
    paintStencil: OPS.paintImageMaskXObject,
    paintInlinePicture: OPS.paintInlineImageXObject,
    constructPath: OPS.constructPath,
  });
  expect(LINE_OPERATION).toEqual({
    setWidth: OPS.setLineWidth,
    setDash: OPS.setDash,
    setStrokeColour: OPS.setStrokeRGBColor,
    setFillColour: OPS.setFillRGBColor,
  });
  expect(PATH_PAINTING).toEqual({
    stroke: OPS.stroke,
    closeAndStroke: OPS.closeStroke,
    fill: OPS.fill,
    fillEvenOdd: OPS.eoFill,
    fillAndStroke: OPS.fillStroke,
    fillEvenOddAndStroke: OPS.eoFillStroke,
    closeFillAndStroke: OPS.closeFillStroke,
    closeFillEvenOddAndStroke: OPS.closeEOFillStroke,
  });
  // From here on it is the inner state that is checked: the page's id, the list it built and how
  // far a render has come.
  const page = await (await open(testDrawing([RED_BOX + TEXT]))).getPage(1);
  expect(pageProxyId(page)).toEqual(expect.any(Number));

  const context = new OffscreenCanvas(200, 100).getContext("2d")!;
  const task = page.render({
    canvasContext: context,
    viewport: page.getViewport({ scale: 1 }),
    recordOperations: true,
  });
  await task.promise;
  expect(task.isWorkerRendering).toBe(false);
  const [list] = builtOperatorLists(page);
  // A finished render stands just behind the last operation, so its position equals the length of
  // the list.
  expect(renderProgress(task)).toEqual({ operatorList: list, position: list.fnArray.length, overlay: null });
  expect(page.recordedBBoxes).toHaveLength(list.fnArray.length);

  // Cancelled before anything is awaited, so the promise must reject. The name is compared because
  // that is how a cancelled render is told from one that failed.
  const cancelled = page.render({ canvasContext: context, viewport: page.getViewport({ scale: 2 }) });
  cancelled.cancel();
  await expect(cancelled.promise).rejects.toHaveProperty("name", CANCELLED_ERROR_NAME);
});

test("the on and off pictures of a check box come apart", async () => {
  // Each picture is a form of 20 by 20 units filled with one colour, green for Yes and blue for
  // Off, so that a single pixel tells which one was drawn.
  const look = (file: { stream(num: number, dict: string, data: string): unknown }, num: number, content: string) =>
    file.stream(num, "/Type /XObject /Subtype /Form /BBox [0 0 20 20]", content);
  const bytes = testDrawing([RED_BOX], {
    pageEntries: "/Annots [100 0 R]",
    more(file) {
      file.object(100, CHECK_BOX);
      look(file, 101, "0 1 0 rg 0 0 20 20 re f");
      look(file, 102, "0 0 1 rg 0 0 20 20 re f");
    },
  });
  const page = await (await open(bytes)).getPage(1);
  const [widget] = await page.getAnnotations({ intent: "any" });
  // The id is the object number followed by "R", and the same id is the key in the canvas map
  // below.
  expect(widget).toMatchObject({ id: "100R", fieldType: "Btn", fieldName: "Seen", checkBox: true, exportValue: "Yes" });

  const annotationCanvasMap = new Map<string, AnnotationCanvas | AnnotationCanvas[]>();
  await page.render({
    canvas: document.createElement("canvas"),
    viewport: page.getViewport({ scale: 1 }),
    annotationMode: ANNOTATION_MODE.separateButtonStates,
    annotationCanvasMap,
  }).promise;
  const canvases = annotationCanvasMap.get("100R") as AnnotationCanvas[];
  const colours = canvases.map((canvas) => [buttonStateOf(canvas), pixel(canvas, 5, 5)]);
  // Made into an object by state, so the order of the two canvases doesn't matter. Two canvases
  // with the same state would fall together and fail the comparison.
  expect(Object.fromEntries(colours)).toEqual({ checked: [0, 255, 0, 255], unchecked: [0, 0, 255, 255] });
});

test("of markups the page only hears what they are, and of links all", async () => {
  const more = (file: { object(num: number, value: string): unknown }) => {
    file.object(100, "<< /Type /Annot /Subtype /Square /Rect [0 0 9 9] /Contents (Long) /Popup 101 0 R >>");
    file.object(101, "<< /Type /Annot /Subtype /Popup /Rect [0 0 9 9] /Parent 100 0 R >>");
    file.object(102, "<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /A << /S /URI /URI (https://a.example/) >> >>");
  };
  const bytes = testDrawing([RED_BOX], { pageEntries: "/Annots [100 0 R 101 0 R 102 0 R]", more });
  const page = await (await open(bytes)).getPage(1);
  for (const intent of ["any", "display"]) {
    const found = await page.getAnnotations({ intent });
    // `toEqual` refuses further members that have a value, so an id, a rectangle or the text
    // "Long" coming through would fail here. Code that needs the `rect` of an annotation can't
    // count on it for markups, although the type declares it.
    expect(found.filter(({ subtype }) => subtype !== "Link")).toEqual([{ subtype: "Square" }, { subtype: "Popup" }]);
    expect(found.find(({ subtype }) => subtype === "Link")).toMatchObject({ id: "102R", url: "https://a.example/" });
  }
});

test("a page whose paths come packed looks the same, each time that it is drawn", async () => {
  // Each line is a path with a stroke of its own, which makes thousands of small path operations.
  // For i = 30 it runs from (30, 0) to (10, 100), as 210 % 200 is 10.
  const lines = Array.from({ length: 2500 }, (_, i) => `${i % 200} 0 m ${(i * 7) % 200} 100 l S`).join(" ");
  // Covers the other ways a path is used: as a clip, filled, closed with even-odd fill and stroke,
  // and closed with stroke. The `Q` ends the `q` that opens the content, so the clip holds for the
  // red box alone, of which 20 to 80 shows.
  const shapes = `n 20 20 60 60 re W n ${RED_BOX} Q 0 0 1 rg 120 50 m 130 90 170 90 180 50 c b* 0 1 0 RG 4 w 150 20 20 9 re s`;
  const content = `q 0.1 w ${lines} ${shapes}`;
  const [plain, packed] = await Promise.all([open(testDrawing([content])), open(testDrawing([content]))]);
  const expected = (await drawInWorker(await plain.getPage(1))).toDataURL();
  const page = await packed.getPage(1);
  // The first drawing gets its list while paths are packed; the second comes after that has ended
  // and must do with the list the page already has.
  const pictures = [await withPackedPaths(packed, () => drawInWorker(page)), await drawInWorker(page)];
  expect(pictures.map((picture) => picture.toDataURL())).toEqual([expected, expected]);
  const [list] = builtOperatorLists(page);
  expect(list.fnArray.length).toBeGreaterThan(2500);
  // Over 2500 operations, yet fewer than 50 still have operands on this side: the others are null
  // because the renderer worker holds the only copy.
  expect(list.argsArray.filter((operands) => operands !== null).length).toBeLessThan(50);
});

test("the worker paints patterns as the page's thread does", async () => {
  const resources = "/Font << /F1 3 0 R >> /Pattern << /Tiles 100 0 R /Fade 101 0 R >>";
  // Fills a rectangle with tiles, strokes a thick line with a colour gradient, and uses both for
  // text that is filled and outlined. The slanted `cm` brings out mistakes in the transforms,
  // since a pattern's own matrix counts from the page and not from the `cm`.
  const content = `0.9 0.1 -0.1 0.9 8 2 cm /Pattern cs /Tiles scn 5 5 70 70 re f /Pattern CS /Fade SCN 12 w 90 10 m 180 40 l S
    BT /F1 50 Tf 2 Tr 1 w 90 45 Td (Bay) Tj ET`;
  const bytes = testDrawing([content], {
    pageEntries: `/Resources << ${resources} >>`,
    more(file) {
      const tiles = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 10 10] /XStep 10 /YStep 10 /Resources << >>";
      file.stream(100, `${tiles} /Matrix [1 0.2 0 1 3 0]`, "1 0 0 rg 0 0 5 5 re f 0 0 1 rg 5 5 5 5 re f");
      const colours = "/Function << /FunctionType 2 /Domain [0 1] /C0 [0 1 0] /C1 [1 0 1] /N 1 >>";
      const fade = `/ShadingType 2 /ColorSpace /DeviceRGB /Coords [90 0 180 0] /Extend [true true] ${colours}`;
      file.object(101, `<< /PatternType 2 /Shading << ${fade} >> >>`);
    },
  });
  const page = await (await open(bytes)).getPage(1);
  const onPage = Object.assign(document.createElement("canvas"), { width: 200, height: 100 });
  const context = onPage.getContext("2d", { willReadFrequently: true })!;
  await page.render({ canvasContext: context, viewport: page.getViewport({ scale: 1 }) }).promise;
  const inWorker = await drawInWorker(page);
  const pixels = (canvas: HTMLCanvasElement) => canvas.getContext("2d")!.getImageData(0, 0, 200, 100).data;
  const expected = pixels(onPage);
  // Compares single channel values, 200 × 100 × 4 = 80000 of them. Edges may be smoothed a little
  // differently, so steps up to 8 are let pass, and fewer than 40 larger ones.
  const differing = pixels(inWorker).filter((value, index) => Math.abs(value - expected[index]) > 8);
  // Two empty canvases would match as well; more than 50 distinct values prove that something with
  // a gradient was drawn.
  expect(new Set(expected).size).toBeGreaterThan(50);
  expect(differing.length).toBeLessThan(40);
});

/** So large that it is never unpacked as a whole. */
const SCAN = { width: 8000, height: 4200 };
/**
 * Written as `shown` gives colours: red, green and blue with a space between.
 */
const [BLACK, WHITE] = ["0 0 0", "255 255 255"];

// Each row holds a name, the entries of the picture, the colours of a 0 and a 1 bit, and the mean
// from afar. Two of five samples are 0, so grey gives 255 × 3/5 = 153, and the inverted one 255 ×
// 2/5 = 102. In the stencil 0 paints red and 1 leaves the white page, which gives 255 153 153.
test.each([
  ["grey", "/ColorSpace /DeviceGray /BitsPerComponent 1", [BLACK, WHITE], "153 153 153"],
  [
    "inverted grey",
    "/ColorSpace [/CalGray << /WhitePoint [1 1 1] >>] /BitsPerComponent 1 /Decode [1 0] /Filter /FlateDecode",
    [WHITE, BLACK],
    "102 102 102",
  ],
  [
    "two colours",
    "/ColorSpace [/Indexed /DeviceRGB 1 <0000C8FFFF00>] /BitsPerComponent 1",
    ["0 0 200", "255 255 0"],
    "153 153 80",
  ],
  ["a stencil", "/ImageMask true /Filter /FlateDecode", ["255 0 0", WHITE], "255 153 153"],
  [
    "amounts of ink",
    `/ColorSpace [/Indexed [/Separation /Black /DeviceGray << /FunctionType 2 /Domain [0 1] /C0 [1] /C1 [0] /N 1 >>]
      1 <00FF>] /BitsPerComponent 1 /Filter /FlateDecode`,
    [WHITE, BLACK],
    null, // the renderer decodes this one itself
  ],
])("a large scan in %s is sharp when seen closely, and even from afar", async (_, entries, [zero, one], mean) => {
  // In the middle of the sheet every other column is 0, all over it two of five.
  const stripes = [0, 0xff, 0b01010101, 0xff, 0b01010101];
  // A row takes 1000 bytes, a multiple of five, so all rows are alike and scaling in height can't
  // mix columns. One round of five bytes is 40 samples, of which 8 + 4 + 4 = 16 are 0.
  const samples = Uint8Array.from({ length: (SCAN.width / 8) * SCAN.height }, (_, at) => stripes[at % 5]);
  // The `cm` stretches the picture over the whole page. The red set before it matters to the
  // stencil alone, which is painted in the fill colour.
  const bytes = testDrawing(["1 0 0 rg 200 0 0 100 0 0 cm /X Do"], {
    pageEntries: "/Resources << /XObject << /X 100 0 R >> >>",
    more: (file) => {
      // Flate data is expected in the zlib format, so the samples are compressed just for those
      // rows whose entries name a filter.
      const size = `/Width ${SCAN.width} /Height ${SCAN.height}`;
      file.stream(
        100,
        `/Type /XObject /Subtype /Image ${size} ${entries}`,
        entries.includes("/Filter") ? zlibSync(samples) : samples,
      );
    },
  });
  const page = await (await open(bytes)).getPage(1);
  /** The colours of three points beside each other in the middle of the sheet. */
  const shown = async (scale: number, rotation: number, isOnPage = false) => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 40, height: 40 });
    // Moves the middle of the sheet to the canvas's corner. Turned by 90 degrees, the page is 100
    // units wide and 200 high, so the two halves change places, and the columns of the scan are
    // read downwards.
    const [offsetX, offsetY] = rotation ? [-50 * scale, -100 * scale] : [-100 * scale, -50 * scale];
    const viewport = page.getViewport({ scale, rotation, offsetX, offsetY });
    await page.render({ ...(isOnPage ? { canvasContext: canvas.getContext("2d")! } : { canvas }), viewport }).promise;
    const { data } = canvas.getContext("2d")!.getImageData(20, 20, rotation ? 1 : 3, rotation ? 3 : 1);
    return [0, 4, 8].map((at) => data.slice(at, at + 3).join(" "));
  };
  // 8000 / 200 = 40, one sample to a pixel across. The first point is then sample 4000 + 20 =
  // 4020, bit 4 of byte 502; 502 % 5 = 2 picks the stripe 01010101, whose bits 4 to 6 are 0, 1, 0.
  const closely = SCAN.width / 200;
  expect(await shown(closely, 0)).toEqual([zero, one, zero]);
  expect(await shown(closely, 90, true)).toEqual([zero, one, zero]);
  page.cleanup(); // it is read from the file again
  // At scale 1 a pixel covers 40 samples, just one round of the stripes, so neighbouring pixels
  // must all show the same mean. Skipping samples instead of averaging them would give other
  // colours.
  if (mean) expect(await shown(1, 0)).toEqual([mean, mean, mean]);
});

test("a fresh worker takes over and draws what the old one drew, text included", async () => {
  const document = await open(testDrawing([RED_BOX + TEXT, RED_BOX]));
  const page = await document.getPage(1);
  const before = await drawInWorker(page);
  // A point of the box below the baseline of the text, which proves that the first drawing isn't
  // empty before the second is compared with it.
  expect(pixel(before, 50, 90)).toEqual([255, 0, 0, 255]);

  // Kept before the swap, since afterwards `rendererWorkerOf` gives the new worker.
  const oldWorker = rendererWorkerOf(document)!;
  expect(await swapRendererWorker(document, newWorkerLike)).toBe(true);
  expect(oldWorker.destroyed).toBe(true);
  expect(rendererWorkerOf(document)).not.toBe(oldWorker);

  const after = await drawInWorker(page);
  // The page object is the same, so what it had loaded for the old worker, the font above all,
  // must reach the new one for the pictures to be equal.
  expect(after.toDataURL()).toBe(before.toDataURL());
  await document.loadingTask.destroy();
  expect(await swapRendererWorker(document, newWorkerLike)).toBe(false);
});

test("memory hints reach the parsing worker without an error", async () => {
  const errors: string[] = [];
  addEventListener("error", ({ message }) => errors.push(message));
  const document = await open(testDrawing([RED_BOX]));
  expect(sendChunkBudget(document, 64 << 20)).toBe(true);
  expect(sendImageArea(document, 4 << 20)).toBe(true);
  // A page that still opens shows that the parsing worker goes on answering after both hints.
  expect((await document.getPage(1)).view).toEqual([0, 0, 200, 100]);
  await document.loadingTask.destroy();
  // Once the document is destroyed there is no one to send to, and the answer is false rather than
  // an error.
  expect(sendImageArea(document, 8 << 20)).toBe(false);
  expect(errors).toEqual([]);
});

test("what a document is asked for after its worker has gone ends with it", async () => {
  const document = await open(testDrawing([TEXT]));
  // Has to follow the document before the stream below is opened, as that is the one it must end.
  const endStreams = followStreams(document);
  const page = await document.getPage(1);
  expect((await page.getTextContent()).items).toHaveLength(1);
  // Taken while the document is alive, so that something can still be asked through it after the
  // end.
  const handler = transportOf(document)?.messageHandler;
  await document.loadingTask.destroy();
  // Not awaited yet: the worker that would answer is gone, and only `endStreams` lets the read
  // finish. Waiting here would hang the test.
  const piece = handler!.sendWithStream!("GetTextContent", { pageIndex: 0 }).getReader().read();
  endStreams();
  expect(await piece).toEqual({ done: true, value: undefined });
});

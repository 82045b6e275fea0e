/*
 * Builds prints of a small generated drawing in a browser and reads the resulting PDFs back to see
 * what they hold. Before each test a new screen becomes the current adapter, opens the six pages
 * and gets one square markup on the second of them, which several tests count on. Tests of
 * buildPrint look at pages, annotations and drawn content. Those of print put a fake window in the
 * frame, so that no dialog opens and calls can be counted. Mocks, the hiding hook and the screen
 * are undone after each test, so that none reaches the next.
 */
import { TestScreen } from "@app/adapter/engine/testScreen";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { hiddenMarkupHooks } from "@app/state/engine-access/hooks/commandHooks";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { drawnContents } from "@quorvel/editing/pages/output/testContent";
import { readPageInfo } from "@quorvel/editing/pages/sequence/pageGeometry";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildPrint, type PrintOptions } from "./buildPrint";
import { print } from "./print";
import { pageImages } from "./printedPictures";

/** Six sheets with a red square, and a small one at the top. The last one lies on its side. */
function plan(filter = "", catalog = ""): Uint8Array {
  // These are object numbers, not page numbers: 1 and 2 are the catalog and the page tree, 3 to 8
  // the pages, and 9 the content stream that all six share.
  const pages = [3, 4, 5, 6, 7, 8];
  const file = new TestFile();
  file.object(1, `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`);
  file.object(2, `<< /Type /Pages /Kids [${pages.map((page) => `${page} 0 R`).join(" ")}] /Count 6 >>`);
  for (const page of pages) {
    const box = page === 8 ? "1191 842" : "842 1191";
    file.object(page, `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${box}] /Contents 9 0 R >>`);
  }
  // The small square spans 1180 to 1189, just below the top edge at 1191, so a part that ends
  // lower has to lose it. A filter given here goes into the stream's dictionary while the data
  // stays plain text.
  file.stream(9, filter, "1 0 0 rg 0 0 400 400 re f 1 1180 9 9 re f");
  return file.table([...file.offsets.keys()], "/Size 10 /Root 1 0 R").bytes();
}

/**
 * Tests spread this and override only what they are about.
 */
const PLAIN: PrintOptions = {
  ...{ range: "all", markups: true, comments: false, watermark: "", grayscale: false, quality: "normal" },
  ...{ layout: null, download: false },
};

let screen: TestScreen;
beforeEach(async () => {
  screen = await TestScreen.start();
  setCurrentAdapter(screen.adapter);
  await screen.open(plan());
  // Markups count pages from zero, print options from one: this square is on what the options call
  // page 2.
  const place = { page: 1, box: { x1: 10, y1: 10, x2: 90, y2: 90 }, rotation: 0 } as const;
  screen.adapter.annotationStore()!.add([createAnnotation("square", place)]);
});
afterEach(async () => {
  vi.restoreAllMocks();
  // The hook is assigned by hand and is no mock, so restoreAllMocks would leave it in place.
  delete hiddenMarkupHooks.hideMarkups;
  await screen.end();
});

async function markupsIn(bytes: Uint8Array): Promise<number> {
  const { xfdf } = await readPdfAnnotations(bytes);
  return xfdf ? readXfdf(xfdf).annotations.length : 0;
}

test("a print has the chosen pages, with markups and comments unless all are hidden", async () => {
  const options: PrintOptions = { ...PLAIN, range: "pages", pages: [2, 3], comments: true };
  const { bytes } = await buildPrint(options);
  // Two chosen pages and one with the list of comments make three.
  expect([(await readPageInfo(bytes)).length, await markupsIn(bytes)]).toEqual([3, 1]);
  hiddenMarkupHooks.hideMarkups = () => true;
  const hidden = (await buildPrint(options)).bytes;
  // With all markups hidden, buildPrint drops the summary too, although comments is still true:
  // two pages remain.
  expect([(await readPageInfo(hidden)).length, await markupsIn(hidden)]).toEqual([2, 0]);
  await expect(buildPrint({ ...PLAIN, range: "pages", pages: [] })).rejects.toThrow("no pages are chosen");
});

test("sheets of a saved print measure as they did, and say nothing of markups that it lacks", async () => {
  const scale = (page: number, worldValue: number) => ({
    page,
    pageValue: 1,
    pageUnit: "mm",
    worldValue,
    worldUnit: "mm",
  });
  // Page 2 has a scale of its own, so the result shows whether the right one came along.
  const scales = JSON.stringify([scale(1, 50), scale(2, 100)]);
  const columns = JSON.stringify({ columns: [{ id: "r", name: "Rate", type: "number" }], constants: [], filters: [] });
  const beside = `<quorvel-page-scales>${scales}</quorvel-page-scales><quorvel-columns>${columns}</quorvel-columns>`;
  await screen.open(plan("", `/QuorvelXFDFOther (${beside})`));
  const saved = async (markups: boolean) => {
    const { bytes } = await buildPrint({ ...PLAIN, range: "pages", pages: [2], download: true, markups });
    const { xfdf } = await readPdfAnnotations(bytes);
    // With the g flag, match gives the finds in order, so the page, its scale and the column name
    // can be compared as one list.
    return xfdf!.match(/"page":\d+|"worldValue":\d+|Rate/g);
  };
  // The saved file has one page, so the scale of page 2 is now that of page 1, still with its 100.
  expect(await saved(true)).toEqual(['"page":1', '"worldValue":100', "Rate"]);
  // The column belongs to the markups and goes with them; the scale stays, as the sheet can still
  // be measured.
  expect(await saved(false)).toEqual(['"page":1', '"worldValue":100']);
});

test("what is on screen is all that is printed of a page", async () => {
  const { viewer } = screen.adapter.engineHandles()!;
  viewer.element.scrollTop += 100;
  await vi.waitFor(() => expect(viewer.element.scrollTop).toBeGreaterThan(0));
  const acrossTheEdge = { page: 0, box: { x1: 10, y1: 10, x2: 800, y2: 1000 }, rotation: 0 } as const;
  // At 1170 to 1180 this one is scrolled out above the window, while the other reaches from the
  // visible part across its edge.
  const beside = { ...acrossTheEdge, box: { x1: 10, y1: 1170, x2: 20, y2: 1180 } };
  const markups = [acrossTheEdge, beside].map((fields) => createAnnotation("square", fields));
  screen.adapter.annotationStore()!.add(markups);
  const { bytes } = await buildPrint({ ...PLAIN, range: "view", comments: true, download: true });
  const [page, ...others] = await readPageInfo(bytes);
  expect(others).toHaveLength(1);
  expect(page.height).toBeLessThan(1190);
  // The crop box has to end below the small markup, or its absence would prove nothing about the
  // cut.
  expect(page.cropBox.y2).toBeLessThan(1160);
  // The rest would go out with the file.
  expect(await markupsIn(bytes)).toBe(1);
  const [part, comments] = await drawnContents(bytes);
  // The number is an operand of the small red square, so its absence shows that the drawing
  // operators were taken out and not just cropped from sight.
  expect(part).not.toContain("1180");
  expect(comments).toContain("(1 comment) Tj");
});

test("a part whose rest can't be taken out is printed as a picture of the part", async () => {
  // The unknown filter makes withoutRest fail; noteUncut then gives null, and buildPrint falls
  // back to pictures.
  await screen.open(plan("/Filter /NoSuchFilter"));
  const { bytes } = await buildPrint({ ...PLAIN, range: "view", download: true });
  // Do is the PDF operator that paints an external object, here the picture of the page.
  expect((await drawnContents(bytes)).join()).toContain(" Do");
  expect(appStore.get().toast?.text).toContain("was saved as a picture");
});

test("a booklet takes a sheet for four pages, the list of comments included", async () => {
  const booklet: PrintOptions = { ...PLAIN, layout: { kind: "booklet", binding: "left" } };
  const four = { ...booklet, range: "pages", pages: [1, 2, 3, 4] } as const;
  const sheets = await Promise.all([four, { ...four, comments: true }, booklet].map(buildPrint));
  // A sheet has two sides with two pages each: four pages fill one, the comments make a fifth page
  // and so a second sheet, and all six pages take two as well.
  expect(sheets.map((built) => built.sheets)).toEqual([1, 2, 2]);
});

test("the sheets of a poster tell which page of the drawing they show", async () => {
  const options = { ...PLAIN, range: "pages", pages: [2], comments: true } as const;
  const { bytes } = await buildPrint({ ...options, layout: { kind: "poster", paper: "A3", scale: 1 } });
  const labels = (await drawnContents(bytes)).map((content) => /\((.+?) {2}row/.exec(content)?.[1]);
  // A page can spread over several sheets with the same name, so the set keeps each name once. The
  // comments lie behind the chosen pages, where impose has no page number for them.
  expect([...new Set(labels)]).toEqual(["Page 2", "Comments"]);
});

test("grey pages are as large as the paper and have no colour", async () => {
  // At 72 dpi a pixel is a point, so the sizes equal those of the media box.
  const [first, ...others] = await pageImages(plan(), 72, true);
  expect([others.length, Math.round(first.width), Math.round(first.height)]).toEqual([5, 842, 1191]);
  const picture = await createImageBitmap(new Blob([first.data as BlobPart]));
  const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
  context.drawImage(picture, 0, 0);
  // Canvas rows count from the top: 100 above the bottom is inside the large red square, which is
  // 400 high.
  const [red, green, blue] = context.getImageData(100, picture.height - 100, 1, 1).data;
  // Pure red has a brightness of 0.299 × 255, about 76, and grey has the same value in all three
  // channels.
  expect([red, green, blue].every((part) => Math.abs(part - 76) < 4)).toBe(true);
});

function fakePrinter() {
  const printed = vi.fn();
  // The fake focus really moves the focus to the frame, as a browser would; otherwise the test
  // that it returns to the drawing would pass without any work done.
  vi.spyOn(HTMLIFrameElement.prototype, "contentWindow", "get").mockReturnValue({
    ...{ focus: () => document.querySelector<HTMLElement>("iframe[title=Print]")!.focus(), print: printed },
  } as unknown as Window);
  return printed;
}

test("a browser that shows no PDFs prints pictures of the pages", async () => {
  const printed = fakePrinter();
  vi.spyOn(navigator, "pdfViewerEnabled", "get").mockReturnValue(false);
  const poster: PrintOptions = { ...PLAIN, layout: { kind: "poster", paper: "A3", scale: 1 } };
  // A single page has just one size, so only the missing PDF viewer leads to pictures here, for a
  // poster as well.
  for (const options of [PLAIN, poster]) {
    expect(await print({ ...options, range: "pages", pages: [2] })).toBe(true);
    // Only printOnOwnPaper sets this attribute, so finding it tells pictures from a PDF in a
    // frame.
    const frame = document.querySelector("iframe[data-print-sheets]");
    expect(frame).not.toBeNull();
    // The frame prints on its load event, which can come after print has resolved.
    await vi.waitFor(() => expect(printed).toHaveBeenCalledTimes(1));
    expect(document.activeElement).not.toBe(frame); // the next key is meant for the drawing
    printed.mockClear();
    // A frame stays for at least a minute, and the next round would find this one first.
    frame?.remove();
  }
});

test("pages of several sizes go to the printer on paper of their own", async () => {
  const printed = fakePrinter();
  // An open print dialog is needed to see that a successful print closes it.
  pagePanelStore.set({ dialog: { kind: "print", pages: [] } });
  expect(await print(PLAIN)).toBe(true);
  await vi.waitFor(() => expect(printed).toHaveBeenCalledTimes(1));
  const frame = document.querySelector<HTMLIFrameElement>("iframe[data-print-sheets]");
  // Five pages share a size and the last is turned, so each of the two sizes is listed once.
  expect([frame?.dataset.printSheets, pagePanelStore.get().dialog]).toEqual(["842x1191,1191x842", null]);
  frame?.remove();
  // The error thrown in buildPrint doesn't reach the caller: op turns it into false and a toast.
  expect(await print({ ...PLAIN, range: "pages", pages: [] })).toBe(false);
  expect(appStore.get().toast?.text).toBe("Print failed: no pages are chosen");
});

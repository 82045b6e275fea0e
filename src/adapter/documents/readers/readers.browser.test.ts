/*
 * Runs the preview readers in a browser on a PDF of 12 pages that is put together in memory. The
 * first test goes the whole way, from opening a preview through the adapter to the markups and
 * labels in the store. The others call the readers for labels, layers and text widths directly.
 * Each test gets a started adapter mounted in a fresh host element, and both are taken down
 * afterwards.
 */
import { appStore } from "@app/state/app-store/appStore";
import { inTurn } from "@app/state/drawing/turns";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { PageTextCache } from "@quorvel/text/page-text/pageTextCache";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Adapter } from "../../engine/adapter";
import { makeAdapter } from "../../engine/makeAdapter";
import { startEngine } from "../../engine/startUp";
import { readPageLabelRanges } from "./pageLabelRanges";
import { searchPreviewPages } from "./previewMarkupLister";
import { loadTextFonts, strictCanvasMeasurer } from "./textMeasuring";
import { widgetLayerMemberships } from "./widgetLayers";

const PAGES = 12;
/**
 * Object numbers go by page: page 3 is object 103, its square 203, its link 303 and its content
 * 403. With 12 pages the groups don't overlap and stay below the table's size of 500.
 */
const pageNum = (page: number) => 100 + page;

/** Each page has a square of another program and a link on a layer, and says its number. */
function plan(labels = "/Nums [0 << /S /r >> 2 << /P (A-) /S /D /St 0 >>]"): Uint8Array {
  const file = new TestFile();
  const pages = Array.from({ length: PAGES }, (_, page) => page);
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /PageLabels 5 0 R >>");
  file.object(2, `<< /Type /Pages /Kids [${pages.map((page) => `${pageNum(page)} 0 R`).join(" ")}] /Count ${PAGES} >>`);
  file.object(3, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  file.object(4, "<< /Type /OCG /Name (Links) >>");
  file.object(5, `<< ${labels} >>`);
  // One red form serves as the appearance of every square.
  file.stream(6, "/Type /XObject /Subtype /Form /BBox [0 0 50 30]", "1 0 0 rg 0 0 50 30 re f");
  for (const page of pages) {
    const [num, square, link, content] = [pageNum(page), 200 + page, 300 + page, 400 + page];
    const resources = "/Resources << /Font << /F 3 0 R >> >> /MediaBox [0 0 400 300]";
    const own = `/Annots [${square} 0 R ${link} 0 R] /Contents ${content} 0 R`;
    file.object(num, `<< /Type /Page /Parent 2 0 R ${resources} ${own} >>`);
    // The `/NM` name, such as s3, is the id by which the tests find the markup in the list.
    file.object(
      square,
      `<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (s${page}) /F 4 /AP << /N 6 0 R >> >>`,
    );
    file.object(link, "<< /Type /Annot /Subtype /Link /Rect [90 10 99 20] /OC 4 0 R >>");
    file.stream(content, "", `BT /F 20 Tf 100 100 Td (Sheet ${page}) Tj ET`);
  }
  return file.table([...file.offsets.keys()], "/Size 500 /Root 1 0 R").bytes();
}

let adapter: Adapter;
let host: HTMLElement;
beforeEach(async () => {
  host = document.createElement("div");
  host.style.cssText = "width:800px;height:300px;position:relative";
  document.body.append(host);
  adapter = makeAdapter();
  await startEngine(adapter);
  adapter.mount(host);
});
afterEach(async () => {
  // Closing takes its turn and is awaited, so the host element is still there while the adapter
  // closes.
  await inTurn((turn) => adapter.close(turn));
  host.remove();
});

test("a preview lists and shows the markups of the pages that are looked at", async () => {
  const file = new File([plan() as Uint8Array<ArrayBuffer>], "plan.pdf");
  const { pages } = await inTurn((turn) => adapter.openFilePreview(file, "plan.pdf", turn));
  const { preview, viewer } = adapter.state;
  appStore.set({ doc: { phase: "preview", name: "plan.pdf", error: null, pages } });
  preview!.stop = adapter.listPreviewMarkups(preview!, PAGES);
  const listed = () => [...preview!.listed.keys()].join(" ");
  // The lister begins with the first four pages, without any page change.
  await vi.waitFor(() => expect(listed()).toBe("s0 s1 s2 s3"));
  expect(appStore.get().markups).toHaveLength(4);
  // The labels are read after the first markups, so they need a wait of their own. Pages 0 and 1
  // fall in the roman range, and page 2 starts the one with the prefix A-.
  await vi.waitFor(() =>
    expect(
      appStore
        .get()
        .doc.pages.map(({ label }) => label)
        .slice(0, 4),
    ).toEqual(["i", "ii", "A-1", "A-2"]),
  );
  viewer!.goToPage(9);
  // Page 9 brings in 8 to 11. Pages 4 to 7 were never near the view and stay out of the list.
  await vi.waitFor(() => expect(listed()).toBe("s0 s1 s2 s3 s8 s9 s10 s11"));

  const texts = new PageTextCache(preview!.backend);
  // The pages are handed in here, so gaps between them show that each hit carries its real page
  // and not its place in the list.
  const hits = await searchPreviewPages(texts, [1, 4, 7], "Sheet", {}, () => true);
  expect(hits.map(({ page, text }) => [page, text])).toEqual([
    [1, "Sheet"],
    [4, "Sheet"],
    [7, "Sheet"],
  ]);
  // `alive` is asked before the first page too, so nothing is searched.
  expect(await searchPreviewPages(texts, [1], "Sheet", {}, () => false)).toEqual([]);
});

test("page labels are read from trees of any form", async () => {
  // The second range has `/St 0` in the file and is still expected to count from 1.
  expect(await readPageLabelRanges(plan())).toEqual([
    { start: 0, style: "roman-lower", prefix: "", first: 1 },
    { start: 2, style: "decimal", prefix: "A-", first: 1 },
  ]);
  // Object 5 is the label root itself, so the tree names itself twice as its own kid. The walk
  // must end, and without `/Nums` it finds nothing.
  expect(await readPageLabelRanges(plan("/Kids [5 0 R 5 0 R]"))).toEqual([]);
  // Nine zero bytes are no PDF; the reader answers with an empty list and doesn't reject.
  expect(await readPageLabelRanges(new Uint8Array(9))).toEqual([]);
});

test("the layers of links are told by their objects", async () => {
  const memberships = widgetLayerMemberships(await loadPdfAsIs(plan()));
  // Only the links are on a layer, so there is one entry for each page; object 300 is the link of
  // page 0.
  expect([memberships.size, memberships.get("300R")]).toEqual([PAGES, { type: "OCG", id: "4R" }]);
});

test("texts are measured as the page draws them, once their fonts are there", async () => {
  const measure = strictCanvasMeasurer(document)!;
  const font = { family: "Helvetica", size: 20 };
  // Width grows with the font size. A precision of 0 allows a difference of less than half a
  // pixel.
  expect(measure("Sheet", font)).toBeCloseTo(measure("Sheet", { ...font, size: 10 }) * 2, 0);
  const face = new FontFace("Not Yet", "url(/nowhere.woff2)");
  document.fonts.add(face);
  // The face is registered but not loaded, so the measurer gives NaN and not the width of a
  // fallback font.
  expect(measure("Sheet", { family: '"Not Yet"', size: 20 })).toBeNaN();
  // The font can't be fetched, so this passes only if a failed load doesn't reject.
  await loadTextFonts([{ family: "Not Yet", size: 20 }], 200);
  document.fonts.delete(face);
});

/*
 * Runs PdfViewer on real layout, scrolling and drawing, and checks what a reader would see: zoom,
 * current page, scroll position and the canvases on each page. A test gets a viewer from viewerOn,
 * acts on it through its methods or by restyling the host element, then compares positions before
 * and after. Content points are scroll offset plus position in the window; pageAtViewer turns them
 * into a point of a page, and pageToView leads back. Resizes, scroll events and drawing take
 * effect later, so the tests wait for a condition, for some frames or for a fixed time before they
 * look.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { pageToView } from "@quorvel/core/geometry/page";
import { pointDistance } from "@quorvel/core/geometry/point";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { A4, drawn, recorded, testViewers } from "../testViewer";
import type { PdfViewer } from "./pdfViewer";

const { host, drawing, viewerOn } = testViewers();

/**
 * Tells a page's main canvas from others in the same page element by its z-index. The result is
 * the element itself, so tests can compare it with toBe to prove that a canvas was kept and not
 * made again. With no match it is undefined at run time, despite the type.
 */
const mainCanvas = (viewer: PdfViewer, page: number) =>
  [...viewer.element.querySelectorAll<HTMLCanvasElement>(`[data-page="${page}"] canvas`)].find(
    ({ style }) => style.zIndex === "20",
  )!;

test("fits the first page, takes zooms within bounds, and keeps fitting the width until it is told a zoom", async () => {
  const viewer = await viewerOn(3);
  const { clientWidth, clientHeight } = viewer.element;
  // Ten pixels stay free above and below the page, hence the 20. Height decides here, as the first
  // page is fitted whole.
  expect(viewer.zoom).toBeCloseTo((clientHeight - 20) / A4.height);
  await viewer.whenFirstPainted;
  expect(viewer.bitmapOf(0)?.main).toMatch(/^0\|/);

  // Bars show for what can be scrolled, and take no other room when they do.
  const bars = () => [viewer.element.style.overflow, viewer.element.clientWidth, viewer.element.clientHeight];
  expect(bars()).toEqual(["hidden scroll", clientWidth, clientHeight]);
  viewer.setZoom(1000);
  expect(bars()).toEqual(["scroll", clientWidth, clientHeight]);
  expect(viewer.zoom).toBe(100);
  viewer.setZoom(0.001);
  expect(viewer.zoom).toBe(0.05);
  // Finite zooms out of range are pulled to 0.05 or 100, but NaN has no nearest bound and has to
  // throw.
  expect(() => viewer.setZoom(Number.NaN)).toThrow(new RangeError("zoom must be finite, got NaN"));

  viewer.fit("width");
  expect(viewer.zoom).toBeCloseTo((clientWidth - 20) / A4.width);
  host().style.width = "700px";
  // The new width reaches the viewer through its ResizeObserver, after this code has moved on, so
  // the zoom has to be waited for.
  await vi.waitFor(() => expect(viewer.zoom).toBeCloseTo((viewer.element.clientWidth - 20) / A4.width));
  expect(viewer.element.clientWidth).toBeLessThan(701);
  viewer.setZoom(1);
  host().style.width = "900px";
  // Nothing is expected to change, so waiting for a condition would succeed at once. The fixed
  // pause gives the resize time to arrive and, if setZoom had not ended the fitting, to alter the
  // zoom.
  await new Promise((done) => setTimeout(done, 100));
  expect(viewer.zoom).toBe(1);
});

test("keeps the point under the pointer while zooming and turning", async () => {
  const viewer = await viewerOn(5, { zoom: 1 });
  viewer.goToPage(2, { at: { x: 0, y: 841.5 } }); // half a pixel that the browser can't scroll
  // The anchor is a content point: the scroll offset is added to a place 620 right and 310 down in
  // the window. After a zoom the same place in the window has other content coordinates.
  const anchor: Point = { x: viewer.element.scrollLeft + 620, y: viewer.element.scrollTop + 310 };
  const found = viewer.pageAtViewer(anchor)!;
  const onScreen = () => {
    const point = pageToView(viewer.pageView(found.page)!, found.pdf);
    return { x: point.x - viewer.element.scrollLeft, y: point.y - viewer.element.scrollTop };
  };
  const zooms = recorded(viewer, "zoom-changed");
  viewer.setZoom(3.3, anchor);
  // A precision of -0.5 allows a difference of 10^0.5 / 2, about 1.58 pixels, which leaves room
  // for scroll offsets that the browser rounds.
  expect(onScreen().x).toBeCloseTo(620, -0.5);
  expect(onScreen().y).toBeCloseTo(310, -0.5);
  expect(zooms).toEqual([{ zoom: 3.3, previous: 1 }]);
  // Twelve steps of 1.3 multiply the zoom by about 23.3, from 3.3 to about 77, still below the
  // bound of 100. Each step takes its anchor from the current scroll offset, so rounding errors
  // that added up would push the point more than a pixel away.
  for (let step = 0; step < 12; step++) {
    viewer.setZoom(viewer.zoom * 1.3, { x: viewer.element.scrollLeft + 620, y: viewer.element.scrollTop + 310 });
  }
  expect(Math.abs(onScreen().x - 620)).toBeLessThan(1);
  expect(Math.abs(onScreen().y - 310)).toBeLessThan(1);
  viewer.setZoom(3.3);

  const centre = { x: viewer.element.clientWidth / 2, y: viewer.element.clientHeight / 2 };
  const middle = viewer.pageAtViewer({
    x: viewer.element.scrollLeft + centre.x,
    y: viewer.element.scrollTop + centre.y,
  })!;
  // Turning takes no anchor; the window's centre is what has to stay in place, so the point found
  // there beforehand is looked up again afterwards.
  viewer.setRotation(90);
  const moved = pageToView(viewer.pageView(middle.page)!, middle.pdf);
  expect(moved.x - viewer.element.scrollLeft).toBeCloseTo(centre.x, -0.5);
  expect(moved.y - viewer.element.scrollTop).toBeCloseTo(centre.y, -0.5);
  expect(() => viewer.setRotation(45)).toThrow(RangeError);
});

test("zooming on from a page that the window shows whole leads to the point where it began", async () => {
  const viewer = await viewerOn(1);
  const { element } = viewer;
  const inWindow = (x: number, y: number): Point => ({ x: element.scrollLeft + x, y: element.scrollTop + y });
  const from = { x: element.clientWidth / 2 - 100, y: 150 };
  const found = viewer.pageAtViewer(inWindow(from.x, from.y))!;
  // Each step names the same place in the window, whatever content lies there by then. The zoom
  // grows about 8.9 times in all, and the point found before the first step must still end up
  // within a pixel of that place.
  for (let step = 0; step < 12; step++) viewer.setZoom(viewer.zoom * 1.2, inWindow(from.x, from.y));
  const shown = pageToView(viewer.pageView(0)!, found.pdf);
  expect(pointDistance(shown, inWindow(from.x, from.y))).toBeLessThan(1);
});

test("comes back to the same page from an overview", async () => {
  const viewer = await viewerOn(12);
  viewer.goToPage(5);
  // The listener has to be in place before the zoom changes, or the scroll event could be missed.
  // The animation frame after it gives the update that the viewer's own scroll listener asks for
  // time to run.
  const isScrolled = new Promise((resolve) => viewer.element.addEventListener("scroll", resolve));
  viewer.setZoom(0.2);
  await isScrolled;
  await new Promise(requestAnimationFrame);
  // At this zoom several pages are in sight. Page 5 stays current because it was asked for,
  // although the point 200 pixels below the window's top lies on page 4; only a scroll that the
  // reader makes moves the current page on.
  expect([viewer.currentPage, viewer.pageAtViewer({ x: 500, y: viewer.element.scrollTop + 200 })?.page]).toEqual([
    5, 4,
  ]);
  viewer.element.scrollTop -= 200;
  await vi.waitFor(() => expect(viewer.currentPage).toBe(3));
});

test("fits each row that it goes to, where it shows one at a time", async () => {
  const viewer = await viewerOn(3, { mode: "cover" });
  const cover = viewer.zoom;
  viewer.goToPage(1);
  // The row with page 1 gets a zoom of its own that makes the layout as wide as the window. Going
  // back must restore the cover's zoom exactly, and after setZoom(2) rows are no longer fitted.
  expect(viewer.layout?.width).toBeCloseTo(viewer.element.clientWidth);
  viewer.goToPage(0);
  expect(viewer.zoom).toBe(cover);
  viewer.setZoom(2);
  viewer.goToPage(1);
  expect(viewer.zoom).toBe(2);
});

test("fits a page anew that turns out larger than it was taken for", async () => {
  const document = await drawing(3);
  // Both spies must be set before the document is opened, because the viewer hands over its
  // onGeometryChange listener while opening. The test later calls that listener itself to report
  // that page 1 has changed.
  const geometry = vi.spyOn(document, "geometry");
  const follow = vi.spyOn(document, "onGeometryChange");
  const viewer = await viewerOn(1, { mode: "single" });
  await viewer.open(document);
  viewer.goToPage(1);
  const { zoom } = viewer;
  const { cropBox, ...known } = document.geometry(1);
  // Doubling the far corner of the crop box doubles both sides of the page, so the zoom that fits
  // it is halved.
  geometry.mockReturnValue({ ...known, cropBox: { ...cropBox, x2: 2 * cropBox.x2, y2: 2 * cropBox.y2 } });
  follow.mock.calls[0][0]([1]);
  expect(viewer.zoom).toBeCloseTo(zoom / 2);
});

test("goes to pages, also where a very tall layout shows them one by one", async () => {
  const viewer = await viewerOn(5, { zoom: 1, maxContentHeight: 2000 });
  expect(viewer.mode).toBe("continuous");
  // Five A4 pages at zoom 1 are over 4200 pixels tall, more than the 2000 allowed, so the layout
  // falls back to single pages while the viewer's mode stays as it was chosen. At zoom 0.2 they
  // need less than 1000 and share one surface again.
  expect(viewer.layout?.options.mode).toBe("single");
  const changes = recorded(viewer, "page-changed");
  // 7.9 is neither whole nor in range and leads to the last page, 4. The second call changes
  // nothing, so it must not send a second event.
  viewer.goToPage(7.9);
  viewer.goToPage(7.9);
  expect(changes).toEqual([{ page: 4, previous: 0 }]);
  expect(viewer.layout?.pages.map(({ index }) => index)).toEqual([4]);

  viewer.setZoom(0.2); // now all of them fit on one surface, and in the window
  viewer.goToPage(3);
  // A scroll event without any movement must not make the viewer work out another current page:
  // with every page in the window, page 3 is current only because it was asked for.
  viewer.element.dispatchEvent(new Event("scroll"));
  await new Promise((done) => setTimeout(done, 100));
  expect(viewer.currentPage).toBe(3);
});

test("a hidden window keeps its place, and goes where it is told all the same", async () => {
  const viewer = await viewerOn(6);
  // Hides the host, acts, shows it again and returns where the viewer stands. Both pauses let the
  // size changes arrive: first a window without any size, then the old one.
  const hidden = async (act: () => void) => {
    host().style.display = "none";
    act();
    await new Promise((done) => setTimeout(done, 100));
    host().style.display = "";
    await new Promise((done) => setTimeout(done, 100));
    return [viewer.currentPage, viewer.element.scrollTop];
  };
  viewer.fit("width");
  viewer.scrollBy(0, 3000);
  await vi.waitUntil(() => viewer.currentPage > 0);
  const place = [viewer.currentPage, viewer.element.scrollTop];
  const zooms = recorded(viewer, "zoom-changed");
  // The hidden window's zero size must not be taken for a size to fit to, so no zoom event may
  // come, not even a pair that cancels out.
  expect([await hidden(() => {}), zooms]).toEqual([place, []]);
  const { bounds } = viewer.layout!.page(4)!;
  // A hidden element can't be scrolled, so the viewer has to remember the target until it is
  // shown. The page then starts ten pixels below the window's top.
  expect(await hidden(() => viewer.goToPage(4))).toEqual([4, Math.round(bounds.y1 - 10)]);
});

test("goes sideways to a page that would be out of sight", async () => {
  const viewer = await viewerOn(4, { zoom: 3, mode: "facing-continuous" });
  // At zoom 3 a page is wider than the window, so seen means that the window lies within the
  // page's left and right edges, give or take the ten pixels of margin.
  const isSeen = (page: number) => {
    const { bounds } = viewer.layout!.page(page)!;
    const left = viewer.element.scrollLeft;
    return left >= bounds.x1 - 10 && left + viewer.element.clientWidth <= bounds.x2 + 10;
  };
  viewer.goToPage(3);
  expect([isSeen(3), isSeen(2)]).toEqual([true, false]);
  viewer.goToPage(2);
  expect(isSeen(2)).toBe(true);
  const { scrollLeft } = viewer.element;
  viewer.goToPage(0);
  // Page 0 stands in the same column as page 2, so it is already in sight sideways and the
  // horizontal offset must stay untouched.
  expect(viewer.element.scrollLeft).toBe(scrollLeft);
});

test("shows a fitted page in the middle, however wide the others are", async () => {
  const viewer = await viewerOn(1);
  const sheets = await drawing(1);
  // Adds a blank page 9000 wide after the first, which makes the content far wider than the fitted
  // page.
  sheets.remapPages([0, null], { width: 9000, height: 800 });
  await viewer.open(sheets);
  const middle = () => {
    const { x1, x2 } = viewer.layout!.page(viewer.currentPage)!.bounds;
    return (x1 + x2) / 2 - viewer.element.scrollLeft;
  };
  expect(middle()).toBeCloseTo(viewer.element.clientWidth / 2, -0.5);
  viewer.element.scrollLeft += 300;
  viewer.fit("page");
  expect(middle()).toBeCloseTo(viewer.element.clientWidth / 2, -0.5);
});

test("a fitted page stands at the top of whatever room there is, and in the middle where it is shown alone", async () => {
  const viewer = await viewerOn(3);
  await viewer.whenFirstPainted;
  // The free room in pixels above and below the current page, measured from the window's edges.
  const ground = () => {
    const { bounds } = viewer.layout!.page(viewer.currentPage)!;
    const { scrollTop, clientHeight } = viewer.element;
    return [bounds.y1 - scrollTop, scrollTop + clientHeight - bounds.y2];
  };
  for (const page of [0, 1, 2]) {
    viewer.goToPage(page);
    // The shapes add up, since each one sets only some of the host's styles: the last two still
    // have the width of 400px, and the last keeps the height of 700px.
    for (const shape of [{ width: "1000px" }, { width: "400px" }, { top: "60px", height: "700px" }, { top: "0" }]) {
      Object.assign(host().style, shape);
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
      expect(ground()[0], `${page} ${JSON.stringify(shape)}`).toBeCloseTo(10, -0.5);
    }
    // With 400 pixels of width the zoom is at most 380 / 595, about 0.64. The page is then lower
    // than the window, which is why standing at the top is worth checking.
    expect(viewer.zoom).toBeLessThan(0.7);
  }
  viewer.setMode("single");
  const [above, below] = ground();
  expect(above).toBeGreaterThan(20);
  expect(Math.abs(above - below)).toBeLessThan(25); // the place of the scroll bar lies below
});

describe("whoever reads on in fitted pages finds the same place while panels come and go", () => {
  const kinds = ["page", "width"] as const;
  const modes = ["continuous", "facing-continuous", "cover-continuous", "grid-continuous", "single"] as const;
  test.each(kinds.flatMap((kind) => modes.map((mode) => [kind, mode] as const)))("fit %s, %s", async (kind, mode) => {
    const viewer = await viewerOn(9, { mode });
    await viewer.whenFirstPainted;
    const { element } = viewer;
    const settled = async () => {
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    };
    viewer.fit(kind);
    viewer.scrollBy(0, mode === "single" ? 300 : 2100);
    await settled();
    const place = () => [viewer.zoom, viewer.currentPage, element.scrollLeft, element.scrollTop];
    const middle = () => ({
      x: element.scrollLeft + element.clientWidth / 2,
      y: element.scrollTop + element.clientHeight / 2,
    });
    const before = place();
    // Looks at the middle height but just inside the current page's left edge, because the
    // window's centre may fall between two pages that stand side by side. For this reason only the
    // height is compared later.
    const { page, pdf } = viewer.pageAtViewer({
      ...middle(),
      x: viewer.layout!.page(viewer.currentPage)!.bounds.x1 + 9,
    })!;
    const shapes = [{ left: "300px", width: "700px" }, { left: "300px", width: "600px" }, { width: "700px" }];
    for (const shape of shapes) {
      Object.assign(host().style, shape);
      await settled();
      const { y } = pageToView(viewer.pageView(page)!, pdf);
      expect(Math.abs(y - middle().y)).toBeLessThanOrEqual(1);
    }
    Object.assign(host().style, { left: "0", width: "1000px" });
    await settled();
    // Back at the first width, zoom, page and both offsets must be exactly the same. Small errors
    // from the three sizes in between may not remain.
    expect(place()).toEqual(before);
  });
});

test("brings a rectangle of a page to the middle, as large as it fits", async () => {
  const viewer = await viewerOn(3);
  viewer.scrollToRect(1, { x1: 100, y1: 300, x2: 200, y2: 350 }, { fit: true });
  // The rectangle is 100 wide and 50 high, so the width decides, and it takes nine tenths of the
  // window.
  expect(viewer.zoom).toBeCloseTo((0.9 * viewer.element.clientWidth) / 100);
  const { x, y } = pageToView(viewer.pageView(1)!, { x: 150, y: 325 });
  expect(x - viewer.element.scrollLeft).toBeCloseTo(viewer.element.clientWidth / 2, -0.5);
  expect(y - viewer.element.scrollTop).toBeCloseTo(viewer.element.clientHeight / 2, -0.5);
  expect(viewer.currentPage).toBe(1);
});

test("lets pages keep their pictures when others are removed, moved and added", async () => {
  const viewer = await viewerOn(4, { zoom: 0.3 });
  await drawn(viewer, 2);
  viewer.goToPage(2);
  const picture = mainCanvas(viewer, 2);
  const remaps = recorded(viewer, "pages-remapped");

  // No pages, a page that isn't there and a fraction are all refused, and nothing is changed.
  expect([viewer.removePages([]), viewer.removePages([9]), viewer.removePages([0.5])]).toEqual([false, false, false]);
  expect(viewer.removePages([1])).toBe(true);
  expect(viewer.currentPage).toBe(1);
  expect(mainCanvas(viewer, 1)).toBe(picture);
  expect(viewer.bitmapOf(1)?.main).toMatch(/^1\|0.3\|/);
  // The place in newToOld is the new page number and the value is the old one: old page 2 is now
  // page 1.
  expect(remaps).toEqual([{ newToOld: [0, 2, 3], pageCount: 3 }]);

  // Old page 2 comes first, then a blank page of 300 by 200, then old page 1. The current page and
  // its canvas therefore move from 1 to 2.
  expect(viewer.remapPages([2, null, 1], { width: 300, height: 200 })).toBe(true);
  expect(viewer.currentPage).toBe(2);
  expect(mainCanvas(viewer, 2)).toBe(picture);
  expect(viewer.pageView(1)?.box).toEqual([0, 0, 300, 200]);
  await drawn(viewer, 1);

  viewer.removePages([2]);
  expect(viewer.currentPage).toBe(1); // the nearest one before it
  // Two pages are left by now, and removing both is refused: a document can't be emptied this way.
  expect(viewer.removePages([0, 1])).toBe(false);
});

test("shows the same place of a page when others are removed", async () => {
  const viewer = await viewerOn(4, { zoom: 3 });
  viewer.goToPage(2, { at: { x: 200, y: 500 } });
  const { element } = viewer;
  const middle = () => viewer.pageAtViewer({ x: element.scrollLeft + 400, y: element.scrollTop + 400 });
  const { pdf } = middle()!;
  viewer.removePages([3]);
  // A precision of 0 allows less than half a page unit, which is 1.5 pixels at zoom 3. Removing a
  // later page leaves the number alone; removing page 0 lowers it by one, with the same point in
  // the middle.
  expect(middle()).toEqual({ page: 2, pdf: { x: expect.closeTo(pdf.x, 0), y: expect.closeTo(pdf.y, 0) } });
  viewer.removePages([0]);
  expect(middle()).toEqual({ page: 1, pdf: { x: expect.closeTo(pdf.x, 0), y: expect.closeTo(pdf.y, 0) } });
});

test("shows a turned page at once with its old picture, until the new one is drawn", async () => {
  const viewer = await viewerOn(2, { zoom: 0.5 });
  await drawn(viewer, 0);
  const old = mainCanvas(viewer, 0);
  expect(viewer.setPageRotations([{ page: 5, rotation: 90 }])).toBe(false);
  expect(viewer.setPageRotations([{ page: 0, rotation: 90 }])).toBe(true);
  expect(mainCanvas(viewer, 0)).toBe(old);
  expect(old.style.transform).toBe("rotate(90deg)");
  const page = viewer.element.querySelector('[data-page="0"]')!.getBoundingClientRect();
  const turned = old.getBoundingClientRect();
  // The rectangles include the CSS rotation, so equal corners show that the turned canvas was also
  // shifted back over the page. A rotation alone could leave it beside the page.
  expect([turned.left, turned.top].map(Math.round)).toEqual([page.left, page.top].map(Math.round));
  await vi.waitFor(() => expect(viewer.bitmapOf(0)?.main).toBe("0|0.5|90|1|0"));
  expect(mainCanvas(viewer, 0).style.transform).toBe("");
});

test("draws the pages anew when the window comes to a denser screen", async () => {
  const density = new EventTarget();
  // Has to be replaced before the viewer is made, so that the viewer listens to this target. Two
  // ratios in a row show that it keeps listening after the first change.
  const query = vi.spyOn(window, "matchMedia").mockReturnValue(density as MediaQueryList);
  onTestFinished(() => {
    query.mockRestore();
    vi.unstubAllGlobals();
  });
  const viewer = await viewerOn(1, { zoom: 1 });
  await drawn(viewer, 0);
  for (const ratio of [1.5, 1.25]) {
    vi.stubGlobal("devicePixelRatio", ratio);
    density.dispatchEvent(new Event("change"));
    await vi.waitFor(() => expect(viewer.bitmapOf(0)?.main).toBe(`0|1|0|${ratio}|0`));
  }
});

test("has the whole page behind the part that it draws, however coarse", async () => {
  const viewer = await viewerOn(1, { zoom: 0.5 });
  await drawn(viewer, 0);
  // From here on no drawing ever finishes, so the sharp picture for zoom 6 can't arrive. The
  // finished one from zoom 0.5 has to stand in as the backdrop.
  vi.spyOn(viewer.document!, "render").mockReturnValue(new Promise(() => {}));
  viewer.setZoom(6);
  await vi.waitFor(() => expect(viewer.bitmapOf(0)?.backdrop).toBe("0|0.5|0|1|0"));
});

test("shows a large picture in strips, which go with it", async () => {
  const viewer = await viewerOn(1, { zoom: 1 });
  viewer.setZoom(4);
  await drawn(viewer, 0);
  const strips = () => [...viewer.element.querySelectorAll<HTMLCanvasElement>('[data-page="0"] > div > canvas')];
  const picture = viewer.scheduler!.cache.entriesFor(0).find(({ request }) => request.region)!;
  const { width, height } = picture;
  expect([width * height > 2_000_000, strips().length > 2]).toEqual([true, true]);

  const [whole, joined] = [0, 1].map(() => new OffscreenCanvas(width, height).getContext("2d")!);
  whole.drawImage(picture.pixels as HTMLCanvasElement, 0, 0);
  // A strip's top is a percentage of the picture's height: 25% of 2000 rows puts it at row 500.
  // Rounding gives back the whole row, so that the strips join without gaps or blurring.
  for (const strip of strips())
    joined.drawImage(strip, 0, Math.round((Number.parseFloat(strip.style.top) / 100) * height));
  const pixels = [whole, joined].map((context) => context.getImageData(0, 0, width, height).data);
  // White paper alone would match even with strips in the wrong order, so the picture must hold
  // something dark for the comparison to mean anything.
  expect(pixels[0].some((value) => value < 100)).toBe(true);
  expect(pixels[1].findIndex((value, index) => value !== pixels[0][index])).toBe(-1);

  viewer.setZoom(0.5);
  await drawn(viewer, 0);
  expect(strips()).toEqual([]);
});

test("shows the small picture of a page that comes back into view", async () => {
  const viewer = await viewerOn(12, { zoom: 1 });
  await drawn(viewer, 0);
  viewer.goToPage(11);
  await drawn(viewer, 11);
  expect(viewer.builtPages).not.toContain(0);
  expect(viewer.pagePicture(0)).toMatchObject({ shown: false });
  // With the cache emptied, the full picture of page 0 can't be reused, and only the small one is
  // left to show at once.
  viewer.scheduler?.cache.clear();
  viewer.goToPage(0);
  expect(viewer.pagePicture(0)).toMatchObject({ shown: true });
  // The small picture is stretched to the page's full width at zoom 1 until the sharp one replaces
  // it.
  expect(mainCanvas(viewer, 0).style.width).toBe("595px");
  await drawn(viewer, 0);
  expect(viewer.pagePicture(0)).toMatchObject({ shown: false });
});

test("draws the next pages ahead once all in sight is drawn", async () => {
  const viewer = await viewerOn(12, { zoom: 1 });
  // The cache can hold several pictures of one page, hence the set.
  const drawnPages = () => [...new Set(viewer.scheduler!.cache.entries().map(({ request }) => request.page))].sort();
  await vi.waitFor(() => expect(drawnPages()).toEqual([0, 1, 2, 3]));
});

test("tells that a page can't be drawn, and nobody waits for its picture", async () => {
  const viewer = await viewerOn(1);
  const failures = recorded(viewer, "page-failed");
  const broken = await drawing(1);
  const error = new Error("broken");
  vi.spyOn(broken, "render").mockRejectedValue(error);
  await viewer.open(broken);
  // The promise must resolve although the drawing failed; otherwise a caller who waits for the
  // first picture would hang.
  await viewer.whenFirstPainted;
  expect(failures[0]).toEqual({ page: 0, error });
});

test("closes and ends without leaving anything behind", async () => {
  const viewer = await viewerOn(3);
  const closings = recorded(viewer, "document-closed");
  // Taken before closing, since closing is what has to resolve it when no picture has come yet.
  const painted = viewer.whenFirstPainted;
  await viewer.close();
  await viewer.close();
  await painted;
  expect(closings).toHaveLength(1);
  expect([viewer.document, viewer.layout, viewer.builtPages]).toEqual([null, null, []]);
  expect([viewer.refreshContent(), viewer.removePages([0])]).toEqual([false, false]);
  // Without a document this does nothing and must not throw. A closed viewer can open another
  // drawing, while a destroyed one refuses.
  viewer.goToPage(1);
  await viewer.open(await drawing(1));
  expect(viewer.refreshContent()).toBe(true);
  await drawn(viewer, 0);
  viewer.destroy();
  expect(host().childElementCount).toBe(0);
  await expect(viewer.open(await drawing(1))).rejects.toThrow("viewer destroyed");
});

test("a drawing that opens just after the window became lower is shown from its top", async () => {
  let tellSize = () => {};
  // Stands in for the browser's observer and reports a size only when the test calls tellSize. It
  // must be in place before viewerOn, because the viewer makes its observer in its constructor.
  class LateObserver {
    constructor(tell: () => void) {
      tellSize = tell;
    }
    observe(): void {}
    disconnect(): void {}
  }
  vi.stubGlobal("ResizeObserver", LateObserver);
  const viewer = await viewerOn(2);
  await viewer.whenFirstPainted;
  tellSize();
  const host = viewer.element.parentElement!;
  host.style.marginTop = "30px";
  host.style.height = `${host.clientHeight - 30}px`;
  // Opens the drawing while the viewer hasn't yet been told of the 30 pixels it lost. The late
  // report that follows must not be treated as a resize to make up for by scrolling.
  await viewer.open(viewer.document!);
  await viewer.whenFirstPainted;
  tellSize();
  expect(viewer.element.scrollTop).toBe(0);
  vi.unstubAllGlobals();
});

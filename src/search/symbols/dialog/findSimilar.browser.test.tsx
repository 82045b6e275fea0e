/*
 * Runs the dialog for finding similar symbols in a real browser, from boxing a symbol to adding
 * its copies to a count. A fake adapter stands in for the engine: it serves one drawn page with
 * three crosses, and a mock records what would be added. The tests steer the rendered dialog by
 * its buttons and fields, then read the toasts, the mock's calls and findSimilarStore. That store
 * outlives each test, so the tests that box a symbol call showDrawing first, whose change of front
 * drops the symbol picked before.
 */
import "@app/widgets/look";
import { appStore } from "@app/state/app-store/appStore";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { setFrontDrawing } from "@app/state/drawing/front";
import { inTurn } from "@app/state/drawing/turns";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { makePageGeometry } from "@quorvel/core/geometry/page";
import { readerSpace } from "@quorvel/core/geometry/readerSpace";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { page } from "vitest/browser";
import { addToCount } from "./addToCount";
import { boxSymbol } from "./boxSymbol";
import { FindSimilar } from "./FindSimilar";
import { pagesToSearch } from "./findCopies";
import { changeSettings, findSimilarStore, openFindSimilar } from "./findSimilarStore";

/**
 * Has to equal SEARCH_ZOOM, or the picture's width would no longer fit the sheet and searchedPage
 * would work out another scale.
 */
const ZOOM = 1.5;
/** The corners of three crosses, 20 points wide, on a page of 200 by 100 points that begins at 10, 10. */
const crosses = [
  [30, 20],
  [90, 40],
  [150, 60],
] as const;

/**
 * Answers as if every point had been added, so the number in the toast is the number of points
 * passed.
 */
const addCountMarks49 = vi.fn((_page: number, points: readonly unknown[]) => points.length);

/** The last one is hidden in part by black lines. */
function pictureWithCrosses() {
  const [width, height] = [200 * ZOOM, 100 * ZOOM];
  const colours = new Uint8ClampedArray(4 * width * height).fill(255);
  const data = new Uint8Array(width * height).fill(255);
  const draw = (x: number, y: number, [red, green, blue]: readonly number[], grey: number) => {
    // Sets three of the four bytes, so alpha stays at 255.
    colours.set([red, green, blue], 4 * (width * y + x));
    data[width * y + x] = grey;
  };
  for (const [x, y] of crosses) {
    for (let step = 0; step < 30; step++) {
      for (const thick of [0, 1]) {
        // The corners times 1.5 must be whole numbers, since they become array indices: 30, 20
        // gives 45, 30. Thirty steps are the 20 points of a cross.
        draw(x * ZOOM + step + thick, y * ZOOM + step, [255, 0, 255], 105);
        draw(x * ZOOM + 29 - step + thick, y * ZOOM + step, [255, 0, 255], 105);
      }
    }
  }
  const [[left, top]] = crosses.slice(-1).map((corner) => corner.map((value) => value * ZOOM));
  // Three lines, two pixels thick, which stick out six pixels on both sides of the cross. They
  // come last because they overwrite its pixels.
  for (const row of [4, 5, 11, 12, 20, 21]) for (let x = -6; x < 36; x++) draw(left + x, top + row, [0, 0, 0], 0);
  return { width, height, data, colours };
}

async function showDrawing(): Promise<ReturnType<typeof makeDrawing>> {
  const drawing = makeDrawing({ name: "plan.pdf", bytes: new Uint8Array(), pageIds: newPageIds(1) });
  await inTurn(async (turn) => setFrontDrawing(drawing, turn));
  return drawing;
}

let root: Root;
let host: HTMLElement;

beforeEach(() => {
  setCurrentAdapter(
    fakeAdapter({
      addCountMarks49,
      // Client coordinates pass for PDF units unchanged, and an x beyond 1000 lies on no page.
      clientToPdf: (x, y) => (x > 1000 ? null : { page: 1, x, y }),
      readerSpace: () => readerSpace(makePageGeometry(0, { x1: 10, y1: 10, x2: 210, y2: 110 })),
      renderPageGray49: async () => pictureWithCrosses(),
      // Only the first cross, which begins at x 40 in PDF units, gets a tag; the other two begin
      // at 100 and 160.
      textInRect: async (_page, { x1 }) => (x1 < 60 ? "D-1 oak" : ""),
    }),
  );
  appStore.set({
    doc: { phase: "ready", name: "plan.pdf", error: null, pages: [{ number: 1, width: 200, height: 100, label: "" }] },
  });
  host = document.createElement("div");
  host.style.cssText = "position: relative; width: 700px; height: 700px";
  document.body.append(host);
  root = createRoot(host);
  root.render(<FindSimilar />);
  openFindSimilar();
});
afterEach(() => {
  root.unmount();
  host.remove();
  appStore.reset();
  // Forgets the recorded calls, which the next test counts from zero.
  vi.clearAllMocks();
});

const button = (name: string) => page.getByRole("button", { name, exact: true });

/** The first cross, with some paper around it. */
async function findCrosses(): Promise<void> {
  // The cross spans x 40 to 60 and y 70 to 90 in PDF units, so the box leaves two points on each
  // side.
  await boxSymbol({ x: 38, y: 92 }, { x: 62, y: 68 });
  await button("Find").click();
  await expect.element(page.getByText("3 found")).toBeVisible();
}

test("adds the accepted copies to a count", async () => {
  await showDrawing();
  await findCrosses();
  await page.getByRole("combobox", { name: "Tag" }).selectOptions("No tag (2)");
  // Accepts just the two hits that the tag filter shows; rejecting one of them leaves the one to
  // add.
  await button("Accept all").click();
  await button("Reject").first().click();
  await page.getByRole("textbox", { name: "Count name" }).fill(" Crosses ");
  await button("Add 1").click();
  const [[number, points, name]] = addCountMarks49.mock.calls as unknown as [
    [number, { x: number; y: number }[], string],
  ];
  expect([number, points.length, name]).toEqual([1, 1, "Crosses"]);
  // The middle of a cross, in PDF units.
  const middles = crosses.map(([x, y]) => [10 + x + 10, 110 - y - 10]);
  // Any of the crosses will do, as long as the point is within one unit of its middle.
  expect(middles.some(([x, y]) => Math.hypot(x! - points[0]!.x, y! - points[0]!.y) < 1)).toBe(true);
  expect([appStore.get().toast?.text, findSimilarStore.get().found]).toEqual(["1 added to Crosses", null]);
});

test("counts no symbol twice that bears a marker already", async () => {
  const { store } = await showDrawing();
  const [x, y] = [10 + 90 + 12, 110 - 40 - 8]; // a little beside the middle of the second cross
  const marker = { page: 0, position: { x, y }, icon: "Check", open: false, state: null, stateModel: null };
  const former = { ...marker, position: { x: x + 40, y } }; // a revision has no cross there
  // Written in lower case, while "Crosses" is typed below: the two must still be taken for one
  // count.
  const count = { count: { group: "count" }, subject: "crosses" };
  store.add([marker, former].map((one) => createAnnotation("text", { ...one, ...count })));
  await findCrosses();
  await button("Accept all").click();
  await page.getByRole("textbox", { name: "Count name" }).fill("Crosses");
  await button("Add 3").click();
  expect(addCountMarks49.mock.calls.map(([, points]) => points.length)).toEqual([2]);
  expect(appStore.get().toast?.text).toBe(
    "2 added to Crosses. 1 counted already. 1 marker stands where no such symbol was found: page 1",
  );
});

test("what was added before a page failed isn't said to lack its symbol at the next try", async () => {
  const { store, pageIds } = await showDrawing();
  const rect = { x1: 20, y1: 20, x2: 40, y2: 40 };
  const hits = [0, 1].map((on) => ({ id: `${on}`, page: on, rect, score: 1, tag: null, state: "accepted" as const }));
  changeSettings({ group: "Crosses" });
  // The same array as the drawing's, since isInFront compares by identity.
  findSimilarStore.set({ found: { search: new AbortController(), pageIds, pages: [0, 1], hits } });
  // The first call stores its marker in the middle of the first hit, the second one fails, and
  // later calls use the default again.
  addCountMarks49.mockImplementationOnce(() => {
    const marker = { page: 0, position: { x: 30, y: 30 }, icon: "Check", open: false, state: null, stateModel: null };
    store.add([createAnnotation("text", { ...marker, count: { group: "count" }, subject: "Crosses" })]);
    return 1;
  });
  addCountMarks49.mockImplementationOnce(() => {
    throw new Error("The page can't be read");
  });
  addToCount();
  addToCount();
  expect(appStore.get().toast?.text).toBe("1 added to Crosses");
});

test("adds nothing to other pages or another drawing", async () => {
  const drawing = await showDrawing();
  await findCrosses();
  await button("Accept all").click();
  // An equal number of pages isn't enough: new ids mean that the hits belong to other pages.
  drawing.pageIds = newPageIds(1);
  await button("Add 3").click();
  expect(addCountMarks49).not.toHaveBeenCalled();
  expect(appStore.get().toast).toMatchObject({ kind: "error" });

  await findCrosses();
  await showDrawing();
  expect(findSimilarStore.get()).toMatchObject({ picked: null, found: null });
  await expect.element(button("Find")).toBeDisabled();
});

test("says why a box is no symbol", async () => {
  await showDrawing();
  await boxSymbol({ x: 40, y: 90 }, { x: 1200, y: 70 });
  expect(appStore.get().toast?.text).toBe("Box the symbol on one page");
  // One unit wide, which is too narrow for a symbol.
  await boxSymbol({ x: 40, y: 90 }, { x: 41, y: 70 });
  expect(appStore.get().toast?.text).toBe("Draw the box round one symbol");
});

// With page 4 as the current one of 6, a reversed range is turned round, duplicates and page 9 are
// dropped, and text without any page falls back to 4.
test.each([
  ["5-2, 3;9", [2, 3, 4, 5]],
  ["6 1 6", [1, 6]],
  ["a-b", [4]],
  ["", [4]],
])("the pages %j", (range, pages) => {
  changeSettings({ range });
  expect(pagesToSearch({ scope: "pages", range }, 4, 6)).toEqual(pages);
});

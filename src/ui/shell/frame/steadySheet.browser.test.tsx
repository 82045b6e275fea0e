/*
 * Watches where the first page of the drawing in front lies on the screen while the window around
 * it changes, and fails when it jumps. A Step joins a change with the check that it has arrived;
 * placesDuring runs one and records the sheet's left edge, top edge and width frame by frame, and
 * distance compares two records. The tests ask either that the sheet stays within a pixel of its
 * first place, or that it moves at most once. Steps run in order in one window, each starting from
 * what the last one left.
 */
import { chooseRibbonTab, chooseTool } from "@app/commands/tool-choice/chooseTool";
import { openBytes } from "@app/drawings/opening/openBytes";
import { activate, close } from "@app/drawings/tabs/drawingTabs";
import { appStore } from "@app/state/app-store/appStore";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { setInterfaceScale, startAccessibility } from "@app/state/interface-options/interfaceOptions";
import { showLeftPanel, showRightPanel } from "@app/state/sidePanels";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { metricScalePresets } from "@quorvel/measure/scales/drawingScale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { beforeEach, expect, test } from "vitest";
import { page } from "vitest/browser";
import { setPresentation } from "../../sheet/view-modes/presentation";
import { showFrame, soon } from "./testFrame";

startAccessibility();
beforeEach(showFrame);

const find = (selector: string) => document.querySelector<HTMLElement>(selector);
const SHEET = ".viewport .page[data-page='0']";

/** Left edge, top edge and width of the sheet on the screen. */
function sheetPlace(): readonly number[] {
  const { left, top, width } = find(SHEET)!.getBoundingClientRect();
  return [left, top, width];
}

async function open(zoom: number | null): Promise<void> {
  await openBytes(testDrawing(["50 50 300 400 re f", ""], { width: 1000, height: 700 }), "plan.pdf");
  await engineInFront().engineHandles()!.viewer.whenFirstPainted;
  if (zoom !== null) engineInFront().setZoom(zoom);
  await twoFrames();
}

async function twoFrames(): Promise<void> {
  // A frame's callback runs before that frame is painted, so only the second one shows that a
  // whole frame has gone by.
  for (let frame = 0; frame < 2; frame++) await new Promise((done) => requestAnimationFrame(done));
}

/** All places that the sheet is painted at until the change is there and a little longer. */
async function placesDuring(change: () => void, isThere: () => boolean): Promise<(readonly number[])[]> {
  const places: (readonly number[])[] = [];
  let beats = 0;
  // Each frame changes the height of this element, which makes the observer below report once the
  // layout of that frame is done. Being fixed, it pushes nothing else aside.
  const pulse = document.body.appendChild(document.createElement("i"));
  pulse.style.cssText = "position:fixed;width:1px;height:1px";
  // Observers are told in the order in which they were made: the viewer has followed by now, and the frame is painted.
  const painted = new ResizeObserver(() => {
    beats++;
    if (find(SHEET)) places.push(sheetPlace()); // on a busy machine the next drawing may take longer
  });
  painted.observe(pulse);
  const beat = () => {
    // Heights go 2, 3, 4 and so on, as each report raises the count of beats. A height that stayed
    // the same would bring no report.
    pulse.style.height = `${beats + 2}px`;
    if (pulse.isConnected) requestAnimationFrame(beat);
  };
  beat();
  // The first records show the sheet before the change, so that the jump away from there is
  // counted too.
  await twoFrames();
  change();
  await soon(() => expect(isThere()).toBe(true));
  await new Promise((done) => setTimeout(done, 300));
  painted.disconnect();
  pulse.remove();
  return places;
}

function distance(a: readonly number[], b: readonly number[]): number {
  // The largest single difference: [10, 20, 500] and [10, 21, 503] are 3 apart. A change of width
  // thus counts as a move, too.
  return Math.max(...a.map((value, index) => Math.abs(value - b[index])));
}

type Step = readonly [what: string, change: () => void, isThere: () => boolean];

/**
 * At the normal interface size, the checks take less than 50 pixels for one line of tools and more
 * than 60 for two.
 */
const rowHeight = () => find(".tools-row")!.getBoundingClientRect().height;

/**
 * The order matters: the larger interface is taken back by the step after it, and the panels in
 * the next list are opened before they are closed.
 */
const bars: readonly Step[] = [
  ["a tool with a second line of options", () => chooseTool("count"), () => rowHeight() > 60],
  ["a larger interface", () => setInterfaceScale(150), () => rowHeight() > 120],
  ["a smaller interface", () => setInterfaceScale(100), () => rowHeight() < 80],
  ["another ribbon tab", () => chooseRibbonTab("annotate"), () => rowHeight() < 50],
  ["the Insert tab", () => chooseRibbonTab("insert"), () => appStore.get().ribbon === "insert"],
];
const panels: readonly Step[] = [
  ["a left panel", () => showLeftPanel("thumbnails"), () => find(".beside.left .panel") !== null],
  ["a right panel", () => showRightPanel("notes"), () => find(".beside.right .panel") !== null],
  ["no left panel", () => showLeftPanel(null), () => find(".beside.left") === null],
  ["no right panel", () => showRightPanel(null), () => find(".beside") === null],
];

test.each([
  ["larger than the window", 2],
  ["smaller than the window", 0.5],
])("a sheet %s stays where it is while bars and panels come and go", async (_, zoom) => {
  await open(zoom);
  const before = sheetPlace();
  for (const [what, change, isThere] of [...bars, ...panels]) {
    const places = await placesDuring(change, isThere);
    // Every record counts, not just the last, so a jump that is made good at once still fails.
    expect(Math.max(...places.map((place) => distance(place, before))), what).toBeLessThanOrEqual(1);
  }
});

test("a place on the sheet stays where it is while the browser's window makes the row of tools taller and lower", async () => {
  await page.viewport(1900, 900);
  await open(2);
  chooseTool("length");
  engineInFront().engineHandles()!.viewer.scrollBy(300, 200);
  await twoFrames();
  const before = sheetPlace();
  for (const [width, isThere] of [
    [860, () => rowHeight() > 60],
    [1900, () => rowHeight() < 50],
  ] as const) {
    await page.viewport(width, 900);
    await soon(() => expect(isThere()).toBe(true));
    await twoFrames();
    expect(distance(sheetPlace(), before), `${width} wide`).toBeLessThanOrEqual(1);
  }
});

test("a drawing comes and goes in one step, also where its scale makes the row of tools taller", async () => {
  chooseTool("select"); // a row keeps the lines that it once took
  await page.viewport(1440, 900);
  await open(null);
  await open(null);
  const [oneTo100] = metricScalePresets.filter(({ label }) => label === "1:100");
  // Only the second drawing, now in front, gets a scale. The first stays without one, which the
  // last steps rely on.
  engineInFront().setPageScale(1, oneTo100);
  chooseTool("length"); // without a scale its options take a second line
  const { bytes: scaled } = await engineInFront().savePdfReport();
  const control = () => find(".scale-control")?.textContent;
  await soon(() => expect([control(), rowHeight() < 50]).toEqual(["Scale 1:100", true]));
  const [{ id: first }, { id: second }] = viewerStore.get().tabs.tabs;
  // Each step turns the scale off or on, beginning from 1:100, and so changes the lines that the
  // tools take. The changes aren't awaited, as placesDuring has to record the frames while they
  // still run.
  const steps: readonly Step[] = [
    ["without a scale", () => void openBytes(testDrawing([""]), "plain.pdf"), () => control() === "No scale"],
    ["with one", () => void openBytes(scaled.slice(), "scaled.pdf"), () => control() === "Scale 1:100"],
    ["closed", () => void close(viewerStore.get().tabs.active!), () => control() === "No scale"],
    ["one of before", () => void activate(second), () => control() === "Scale 1:100"],
    ["another", () => void activate(first), () => control() === "No scale"],
  ];
  for (const [what, change, isThere] of steps) {
    const places = await placesDuring(change, isThere);
    await engineInFront().engineHandles()!.viewer.whenFirstPainted;
    // One move is allowed, as another drawing may lie elsewhere. A second would mean that the
    // sheet was first painted in a place where it didn't stay.
    const moves = places.filter((place, index) => index > 0 && distance(place, places[index - 1]) > 0);
    expect(moves.length, what).toBeLessThanOrEqual(1);
  }
});

test("the next start is told that its first sheet stands under as many lines of tools, but no tabs and panels", async () => {
  await page.viewport(900, 900);
  await open(null);
  await open(null);
  chooseTool("count");
  showLeftPanel("thumbnails");
  await soon(() =>
    expect([rowHeight() > 60, !find(".beside.left .panel"), !find(".tabs-bar")]).toEqual([true, false, false]),
  );
  window.dispatchEvent(new Event("pagehide"));
  const place = localStorage.getItem("quorvel.sheetPlace")!.split(" ").map(Number);
  const bottom = innerHeight - find(".viewport")!.getBoundingClientRect().bottom;
  // The window's two sides come first, then the space left free at the left, top, right and bottom
  // of the sheets. Left is 0 although a panel stands there, and top is the lower edge of the
  // tools, without the tabs.
  expect(place).toEqual([900, 900, 0, find(".tools-row")!.getBoundingClientRect().bottom, 0, bottom]);
});

test("shows the same place again after another drawing, and after a presentation", async () => {
  await open(null);
  let hadStill = false;
  const watcher = new MutationObserver(() => {
    hadStill ||= find(".still") !== null; // it may be there for a single frame
  });
  watcher.observe(document.body, { childList: true, subtree: true });
  const { viewer } = engineInFront().engineHandles()!;
  const [{ id }] = viewerStore.get().tabs.tabs;
  for (const zoom of [2, null]) {
    if (zoom) viewer.setZoom(zoom);
    else viewer.fit("width");
    viewer.scrollBy(70, 90);
    await twoFrames();
    const before = sheetPlace();
    await open(null);
    hadStill = false;
    await activate(id);
    expect(hadStill, "the sheet as it was left").toBe(true);
    await engineInFront().engineHandles()!.viewer.whenFirstPainted;
    await twoFrames();
    expect(find(".still")).toBeNull();
    const withTabs = sheetPlace();
    // The top edge is left out, as the tabs of the second drawing may have pushed the sheet down.
    expect([withTabs[0], withTabs[2]]).toEqual([before[0], before[2]]);
    setPresentation(true);
    // Shows that the presentation did move the sheet; otherwise the check of its return could pass
    // at once.
    await soon(() => expect(distance(sheetPlace(), withTabs)).toBeGreaterThan(50));
    setPresentation(false);
    await soon(() => expect(distance(sheetPlace(), withTabs)).toBeLessThanOrEqual(1));
  }
  watcher.disconnect();
});

test("a sheet fitted to the screen stays still under the tools, and is fitted anew in one step for all else", async () => {
  chooseRibbonTab("annotate");
  await open(null);
  await soon(() => expect([find(".page-nav") === null, rowHeight() < 50]).toEqual([false, true]));
  await twoFrames();
  const before = sheetPlace();
  // These two give the tools a second line and take it away again, which must not make the sheet
  // fit itself anew.
  for (const [what, change, isThere] of [bars[0], bars[3]]) {
    const places = await placesDuring(change, isThere);
    expect(Math.max(...places.map((place) => distance(place, before))), what).toBeLessThanOrEqual(1);
  }
  for (const [what, change, isThere] of [...bars, ...panels]) {
    const places = await placesDuring(change, isThere);
    const steps = places.filter((place, index) => index > 0 && distance(place, places[index - 1]) > 0);
    expect(steps.length, what).toBeLessThanOrEqual(1);
  }
  // By now the interface has its normal size and the panels are closed, so the fit has to end
  // where it began.
  expect(distance(sheetPlace(), before)).toBeLessThanOrEqual(1);
});

/*
 * Checks in a real browser that the tool manager and the viewer work together. toolsOn connects
 * the two: pointer events go from viewer to manager, and markups and overlays come back for
 * painting. drag sends input through the browser's debugging protocol, so events take the
 * browser's own path to the viewer rather than being handed to a tool. The test draws with each
 * kind of pointer, then pans with the middle button.
 */
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pageToView } from "@quorvel/core/geometry/page";
import { ScaleRegistry } from "@quorvel/measure/scales/scaleRegistry";
import type { PdfViewer } from "@quorvel/viewer/viewer/pdf-viewer/pdfViewer";
import { testViewers } from "@quorvel/viewer/viewer/testViewer";
import { afterAll, expect, test } from "vitest";
import { cdp, page } from "vitest/browser";
import { MarkupSelection } from "../selection/markupSelection";
import { InkTool } from "./ink-select-pan/inkTool";
import { CloudPlusTool } from "./placement/cloudPlusTool";
import { ToolManager } from "./toolManager";
import { EllipseTool } from "./two-point/boxTools";
import { LineTool } from "./two-point/lineTools";

const { viewerOn } = testViewers();

function toolsOn(viewer: PdfViewer) {
  const store = new AnnotationStore({ currentUser: "ann" });
  const manager = new ToolManager({
    store,
    selection: new MarkupSelection(store),
    scales: new ScaleRegistry(),
    pageCount: 1,
    page: (index) => viewer.document?.geometry(index) ?? null,
    currentUser: "ann",
    idGenerator: () => crypto.randomUUID(),
    clock: Date.now,
    requestRedraw: (page) => viewer.markup.invalidate(page),
    setCursor: (cursor) => viewer.setCursor(cursor),
    scrollBy: (dx, dy) => viewer.scrollBy(dx, dy),
  });
  viewer.events.on("pointer", (pointer) => manager.handlePointer(pointer));
  viewer.markup.setSource({
    annotationsOn: (page) => manager.shownOn(page, store.onPage(page)),
    overlayOn: (page, unitsPerPixel) => manager.overlay(page, unitsPerPixel),
  });
  // Without this the browser could take a finger's drag as its own scrolling and cancel the
  // pointer in mid-stroke.
  viewer.setTouchAction("none");
  return { store, manager };
}

type Pointer = "mouse" | "pen" | "touch";

/** Drags a pointer of the browser's own over the points of the first page. */
async function drag(viewer: PdfViewer, points: readonly Point[], pointer: Pointer, button: "left" | "middle" = "left") {
  // Input is sent in coordinates of the outer page, while the test may run in a scaled iframe. If
  // a frame 1000 pixels wide inside shows as 500, the scale is 0.5, and a place 200 from its left
  // edge is sent as 100 from there.
  const frame = window.frameElement?.getBoundingClientRect() ?? { left: 0, top: 0, width: innerWidth };
  const scale = frame.width / innerWidth;
  const origin = viewer.clientToViewer(0, 0);
  const places = points.map((point) => {
    const { x, y } = pageToView(viewer.pageView(0)!, point);
    return { x: frame.left + (x - origin.x) * scale, y: frame.top + (y - origin.y) * scale };
  });
  // The first and last places are doubled so that press and release have steps of their own. One
  // point thus gives press, move and release at one spot, which is a click.
  const steps = [places[0], ...places, places[places.length - 1]];
  for (const [index, place] of steps.entries()) {
    const phase = index === 0 ? 0 : index === steps.length - 1 ? 2 : 1;
    if (pointer === "touch") {
      const type = (["touchStart", "touchMove", "touchEnd"] as const)[phase];
      // The protocol wants an empty list of touch points when a touch ends.
      await cdp().send("Input.dispatchTouchEvent", { type, touchPoints: phase === 2 ? [] : [place] });
    } else {
      const type = (["mousePressed", "mouseMoved", "mouseReleased"] as const)[phase];
      // This is a bit mask of the buttons held: 1 for left, 4 for middle, and 0 once released.
      const buttons = phase === 2 ? 0 : button === "left" ? 1 : 4;
      await cdp().send("Input.dispatchMouseEvent", {
        type,
        ...place,
        button,
        buttons,
        clickCount: 1,
        pointerType: pointer,
      });
    }
  }
}

const at = (x: number, y: number): Point => ({ x, y });

// Other test files run in the same browser.
afterAll(() => cdp().send("Emulation.setTouchEmulationEnabled", { enabled: false }));

test("mouse, pen and finger draw on the shown page, and the middle button moves it", async () => {
  await page.viewport(1000, 800);
  await cdp().send("Emulation.setTouchEmulationEnabled", { enabled: true });
  const viewer = await viewerOn(1);
  const { store, manager } = toolsOn(viewer);
  const drawings = [
    [new EllipseTool(), "mouse", [at(60, 800), at(160, 740)]],
    [new LineTool({ arrow: true }), "pen", [at(360, 740), at(200, 800)]],
    [new InkTool(), "touch", [at(400, 720), at(450, 680), at(540, 670)]],
    [new CloudPlusTool(), "mouse", [at(60, 540), at(160, 500)]],
  ] as const;
  for (const [tool, pointer, points] of drawings) {
    manager.register(tool);
    manager.activate(tool.name);
    await drag(viewer, points, pointer);
  }
  // CloudPlusTool is still active from the loop, so this click adds the second "cloud-plus"
  // expected below.
  await drag(viewer, [at(260, 520)], "mouse");
  expect(store.all().map(({ toolName }) => toolName)).toEqual([...drawings.map(([tool]) => tool.name), "cloud-plus"]);
  const near = (value: number) => expect.closeTo(value, 1);
  expect(store.all()[0]).toMatchObject({ box: { x1: near(60), y1: near(740), x2: near(160), y2: near(800) } });

  viewer.setZoom(2);
  const { scrollTop } = viewer.element;
  await drag(viewer, [at(300, 420), at(300, 440)], "mouse", "middle");
  // Page y grows upwards, so going from 420 to 440 drags the page up by 20 units, which at zoom 2
  // scrolls it 40 pixels further down. The active tool must stay the same.
  expect([viewer.element.scrollTop - scrollTop, manager.active?.name]).toEqual([near(40), "cloud-plus"]);
});

/*
 * Drives a real ToolManager with made-up pointers and checks what ends up in the store, the
 * selection and the overlay. Nearly every test starts from setUp, which builds a fresh manager
 * with four registered tools, activates one by name and then sends it down, move and up phases in
 * the order a viewer would. The manager keeps state between those calls, such as which pointers
 * are down, the current press and a running pan, so the order of the sends is part of what is
 * tested. Later groups cover touch, stylus and the previews shown during an edit.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { makePageView } from "@quorvel/core/geometry/page";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { defaultPrecision } from "@quorvel/measure/units/precision";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { describe, expect, test, vi } from "vitest";
import { squareAt, storeOf } from "../testMarkups";
import type { Tool } from "./base/tool";
import { InkTool } from "./ink-select-pan/inkTool";
import { PanTool } from "./ink-select-pan/panTool";
import { SelectTool } from "./ink-select-pan/selectTool";
import { ArcTool } from "./point-by-point/arcTool";
import { CalloutTool } from "./point-by-point/calloutTool";
import { RadiusTool } from "./point-by-point/circleMeasureTools";
import { PolygonTool } from "./point-by-point/polygonTool";
import { AngleTool, PolylineTool } from "./point-by-point/polylineTools";
import { keyPress, pointerAt, TEST_PAGES, toolSurroundings } from "./testTools";
import { ToolManager, type ToolManagerOptions } from "./toolManager";
import { RectangleTool } from "./two-point/boxTools";
import { DistanceTool, LineTool } from "./two-point/lineTools";

const at = (x: number, y: number): Point => ({ x, y });

/**
 * Each call makes new tools and, by default, a new store, so no test sees another's drawings. A
 * test that needs markups to select or drag passes its own store.
 */
function setUp(options: ToolManagerOptions = {}, store = storeOf()) {
  const scrollBy = vi.fn();
  // The scrollBy mock stands in for the viewer's scrolling, so panning can be read from its calls.
  // The cursors list collects what the tools set, the latest last.
  const { context, cursors } = toolSurroundings(store, {}, { scrollBy });
  const manager = new ToolManager(context, options);
  // The long joinWithinMs keeps a finished ink stroke waiting for a further one, so it stays out
  // of the store until something completes it. The stylus test depends on that.
  for (const tool of [new SelectTool(), new RectangleTool(), new InkTool({ joinWithinMs: 1e6 }), new PolylineTool()]) {
    manager.register(tool);
  }
  // Goes through handlePointer, the same entry that the viewer uses, so the manager's own
  // bookkeeping runs before a tool sees anything. The extra fields override the defaults, for
  // instance the button, the time or the pointer id.
  const send = (phase: ViewerPointer["phase"], x: number, y: number, fields: Partial<ViewerPointer> = {}) =>
    manager.handlePointer(pointerAt(phase, x, y, fields));
  return { manager, store, send, context, scrollBy, cursors };
}

/**
 * Fingers are told apart by their id alone: a second id that goes down while the first is still
 * down starts multi-touch.
 */
const finger = (pointerId: number) => ({ pointerKind: "touch", pointerId }) as const;
const pen = { pointerKind: "pen", pointerId: 9 } as const;

describe("tools", () => {
  test("one at a time is active", () => {
    const { manager } = setUp();
    const changes = vi.fn();
    manager.events.on("tool-changed", changes);
    expect(() => manager.register(new SelectTool())).toThrow('a tool named "select" is already registered');
    expect(() => manager.activate("lasso")).toThrow('unknown tool "lasso"');
    const unregister = manager.register(new RectangleTool({ name: "box" }));
    const box = manager.get("box");
    manager.activate("select");
    manager.activate("box");
    // Activating the tool that is already active returns early, which is why the list of changes
    // below has no entry from box to box.
    manager.activate("box");
    unregister();
    // The second call finds no tool under that name any more and does nothing. Without that check
    // it could switch tools or take out a later tool of the same name.
    unregister();
    expect([manager.active, manager.get("box"), manager.overlay(0, 1)]).toEqual([null, null, []]);
    const select = manager.get("select");
    expect(changes.mock.calls).toEqual([
      [{ tool: select, previous: null }],
      [{ tool: box, previous: select }],
      [{ tool: null, previous: box }],
    ]);
  });

  test("a tool's own scale is among those of the drawing", () => {
    const { manager, context } = setUp();
    const settings: MeasureSettings = { scale: makeScale(1, "in", 10, "ft"), precision: defaultPrecision };
    const tool = new DistanceTool();
    const unregister = manager.register(tool);
    // Registering a tool without a scale must leave the drawing's scales untouched, so there is no
    // key for it yet.
    expect(context.scales.keyOf("distance")).toBeNull();
    tool.setSettings(settings);
    expect(context.scales.defaultScale()).toEqual(settings.scale);
    unregister();
    // After unregistering, the settings hook is gone. Setting the same scale again must not bring
    // the tool back among the drawing's scales.
    tool.setSettings(settings);
    expect(context.scales.groups()).toEqual([]);
  });

  test("undo takes back points of what is being drawn, and nothing else", () => {
    const { manager, store, send } = setUp();
    const click = (x: number) => {
      send("down", x, 50);
      send("up", x, 50);
    };
    manager.activate("polyline");
    for (const x of [50, 100, 150]) click(x);
    // Three clicks less two undone points leave the one at 50. The click at 200 then continues
    // from there, which gives the path 50, 200.
    expect([manager.undoPoint(), manager.undoPoint()]).toEqual([true, true]);
    click(200);
    manager.handleDoubleClick({} as ViewerPointer);
    expect(store.all()).toMatchObject([{ points: [{ x: 50 }, { x: 200 }] }]);
    // The polyline tool is still active, but its path is finished and stored, so there is no point
    // left to take back.
    expect(manager.undoPoint()).toBe(false);
    manager.activate("rectangle");
    send("down", 50, 150);
    // The array is filled from left to right, so the draft is read after the undo. The size of 1
    // is the polyline from before, which the undo must not touch.
    expect([manager.undoPoint(), manager.active?.draft, store.size]).toEqual([true, null, 1]);
  });

  test("a half-drawn path is thrown away only with consent", () => {
    const confirmDiscard = vi.fn<NonNullable<ToolManagerOptions["confirmDiscard"]>>();
    const { manager, store, send } = setUp({ confirmDiscard });
    manager.activate("polyline");
    for (const x of [50, 100]) {
      send("down", x, 50);
      send("up", x, 50);
    }
    manager.activate("select");
    // Asking doesn't switch: until the callback is called the polyline tool stays active and keeps
    // its draft.
    expect([manager.active?.name, manager.active?.draft?.type]).toEqual(["polyline", "polyline"]);
    const [points, discard] = confirmDiscard.mock.lastCall!;
    discard();
    // A second answer is harmless, because the callback switches only while the tool that was
    // active at the question still is.
    discard();
    expect([points, manager.active?.name, store.size]).toEqual([2, "select", 0]);
    manager.activate("polyline");
    manager.activate("select");
    // The second time the path has no fixed points, so the switch happens at once and the count
    // stays at one.
    expect(confirmDiscard).toHaveBeenCalledTimes(1);
  });
});

describe("pointers", () => {
  // The rows sit on both sides of the limits. A release after 399 ms is a tap with the default of
  // 400 and one after 400 ms is not; a move of 9 is allowed and one of 10 is too far.
  test.each([
    ["a short click", 399, 9, ["a"]],
    ["a slow one", 400, 0, []],
    ["one that moved", 50, 10, []],
  ])("%s selects: only a tap does", (_, time, moved, ids) => {
    const { manager, send, context } = setUp({}, storeOf(squareAt("a", 100, 100)));
    manager.activate("rectangle");
    send("down", 100, 105);
    send("move", 100, 105 + moved);
    // The release is back where the press was, so in the third row the distance between the two is
    // zero. Only the moved flag, set during the move, can tell that it was no tap.
    send("up", 100, 105, { time });
    expect(context.selection.ids).toEqual(ids);
  });

  // Switching tools clears the press, so the release that follows has nothing to be compared with
  // and cannot count as a tap for the freehand tool.
  test("no tap reaches a tool that was chosen in between", () => {
    const { manager, send, context } = setUp({}, storeOf(squareAt("a", 100, 100)));
    manager.activate("rectangle");
    send("down", 100, 105);
    manager.activate("freehand");
    send("up", 100, 105);
    expect(context.selection.size).toBe(0);
  });

  test("a drag ends with the last button, whichever that is", () => {
    const { manager, store, send } = setUp();
    manager.activate("rectangle");
    send("down", 50, 50);
    // A second button joins during the drag, and the final release reports that one. The manager
    // has to go by the press it remembers, not by the button number, or the rectangle would never
    // be finished.
    send("move", 90, 90, { button: 2, buttons: 3 });
    send("up", 90, 90, { button: 2 });
    expect([manager.active?.draft, store.size]).toEqual([null, 1]);
  });

  test("the middle button moves the page and leaves the tool as it was", () => {
    const { manager, send, scrollBy, cursors } = setUp();
    manager.activate("rectangle");
    const wheel = { button: 1, buttons: 4 } as const;
    send("down", 50, 50, wheel);
    expect([manager.panning, manager.autoScrollAllowed]).toEqual([true, false]);
    send("move", 70, 50, wheel);
    send("up", 70, 50, wheel);
    // The page follows the pointer, so moving it 20 to the right scrolls by -20.
    expect(scrollBy).toHaveBeenCalledWith(-20, 0);
    expect([manager.panning, manager.active?.name, cursors.at(-1)]).toEqual([false, "rectangle", "crosshair"]);
    // With no pan tool registered the manager makes one for itself. It must not turn up in the
    // list of tools.
    expect(manager.tools.some((tool) => tool instanceof PanTool)).toBe(false);
  });

  test("a second finger ends the drawing, and nothing is drawn until all are lifted", () => {
    const { manager, store, send } = setUp();
    manager.activate("rectangle");
    send("down", 50, 50, finger(1));
    send("move", 90, 90, finger(1));
    send("down", 70, 50, finger(2));
    expect([manager.active?.draft, manager.autoScrollAllowed]).toEqual([null, false]);
    // One finger is still down here, so input stays blocked. Finger 1 can't resume the rectangle,
    // and its own release merely ends the multi-touch.
    send("up", 70, 50, finger(2));
    send("move", 120, 90, finger(1));
    send("up", 120, 90, finger(1));
    expect(store.size).toBe(0);
    // With all fingers lifted a new press draws again. Even without a move, the release at another
    // place gives the rectangle its second corner.
    send("down", 50, 50, finger(3));
    send("up", 90, 90, finger(3));
    expect(store.size).toBe(1);
  });

  const settings: MeasureSettings = { scale: makeScale(1, "in", 10, "ft"), precision: defaultPrecision };
  const [a, b, c] = [at(50, 50), at(100, 50), at(100, 90)];
  // Each row gives a tool, the places to click and part of the markup expected. For the radius,
  // the centre (50, 50) and a point 50 to its right give a box from 0 to 100. The polygon's fourth
  // click is on its first point, which closes it without adding a point.
  test.each<[string, Tool, readonly Point[], object]>([
    ["line", new LineTool({ drawMode: "two-clicks" }), [a, b], { end: b }],
    ["angle", new AngleTool(), [a, b, c], { points: [a, b, c] }],
    ["arc", new ArcTool(), [a, b, c], { points: [a, b, c] }],
    ["radius", new RadiusTool({ settings }), [a, b], { box: { x1: 0, y1: 0, x2: 100, y2: 100 } }],
    ["callout", new CalloutTool(), [a, b, c], { callout: { points: [a, b, c] } }],
    ["short callout", new CalloutTool({ leaderSegments: 1 }), [a, b], { callout: { points: [a, b] } }],
    ["polygon that is closed", new PolygonTool(), [a, b, c, a], { points: [a, b, c] }],
  ])("before each further click of a %s two fingers may zoom", (_, tool, points, drawn) => {
    const { manager, store, send } = setUp();
    manager.register(tool);
    manager.activate(tool.name);
    for (const [index, { x, y }] of points.entries()) {
      // The first of the two fingers comes down on free paper, and where the path would be closed.
      for (const start of index === 0 ? [] : [at(300, 200), a]) {
        send("down", start.x, start.y, finger(1));
        send("move", start.x + 10, start.y, finger(1));
        // The second finger takes back the press of the first, but not the points set by earlier
        // clicks. Cancelling the whole drawing here would make the tool start over.
        send("down", 200, 100, finger(2));
        send("up", 200, 100, finger(2));
        send("up", start.x + 20, start.y, finger(1));
      }
      // Checked before every click, the last included: no zoom so far may have placed a point that
      // completes the shape.
      expect(store.size).toBe(0);
      send("down", x, y, finger(1));
      send("up", x, y, finger(1));
    }
    expect(store.all()).toMatchObject([drawn]);
  });

  test("two fingers that zoom add no point to a path, and take none from it", () => {
    const { manager, store, send } = setUp();
    manager.activate("polyline");
    for (const { x, y } of [a, b]) {
      send("down", x, y, finger(1));
      send("up", x, y, finger(1));
      // The first finger comes down once on the page and once beside it, where page and pdf are
      // null. Neither may change the path.
      for (const beside of [{}, { page: null, pdf: null }]) {
        send("down", 300, 200, { ...finger(1), ...beside });
        send("down", 200, 100, finger(2));
        send("up", 200, 100, finger(2));
        send("up", 320, 200, finger(1));
      }
    }
    manager.handleDoubleClick({} as ViewerPointer);
    expect(store.all()).toMatchObject([{ points: [a, b] }]);
  });

  test("a cancelled pointer cancels the drawing", () => {
    const { manager, store, send } = setUp();
    manager.activate("rectangle");
    send("down", 50, 50, finger(1));
    send("move", 90, 90, finger(1));
    // A cancel ends the press without a release, so the tool gets no second corner and nothing is
    // stored.
    send("cancel", 90, 90, finger(1));
    expect([manager.active?.draft, store.size]).toEqual([null, 0]);
  });
});

describe("with a stylus", () => {
  test("a finger moves the page, and strokes that wait are kept", () => {
    const { manager, store, send, scrollBy } = setUp({ stylusMode: true });
    manager.activate("freehand");
    send("down", 50, 50, pen);
    send("move", 60, 60, pen);
    send("up", 60, 60, pen);
    expect(store.size).toBe(0);
    // In stylus mode a finger pans, and before the pan starts the manager has the ink tool
    // complete its waiting stroke. That is what raises the store from 0 to 1.
    send("down", 50, 50, finger(1));
    send("move", 60, 50, finger(1));
    // The pen only hovers while the finger pans. Its id isn't that of the pan, so it adds no
    // second scroll.
    send("move", 300, 200, { ...pen, buttons: 0 });
    expect([store.size, scrollBy.mock.calls]).toEqual([1, [[-10, 0]]]);
  });

  test("the pen takes over from the hand, which is ignored until it is lifted", () => {
    const { manager, store, send, scrollBy } = setUp({ stylusMode: true });
    manager.activate("rectangle");
    send("down", 10, 10, finger(1));
    // The pen moves finger 1 to the ignored pointers and ends its pan. Finger 2 comes down while
    // the pen is down and is ignored from the start, so neither counts as multi-touch.
    send("down", 50, 50, pen);
    send("down", 20, 20, finger(2));
    send("move", 90, 90, pen);
    for (const id of [1, 2]) send("move", 200, 200, finger(id));
    send("up", 90, 90, pen);
    // A lifted or cancelled finger that was ignored is just forgotten. It must not end or alter
    // what the pen has drawn.
    send("up", 200, 200, finger(1));
    send("cancel", 200, 200, finger(2));
    expect(store.all()).toMatchObject([{ box: { x1: 50, y1: 50, x2: 90, y2: 90 } }]);
    expect([scrollBy.mock.calls.length, manager.panning]).toEqual([0, false]);
  });
});

describe("what the pages show", () => {
  test("the selection's handles, as the page is turned", () => {
    const { manager, send, context } = setUp({}, storeOf(squareAt("a", 100, 100), squareAt("b", 10, 10, { page: 1 })));
    context.selection.set(["a", "b"]);
    manager.activate("select");
    const upright = manager.overlay(0, 0.1);
    expect(upright.length).toBeGreaterThan(8); // an outline, with a handle at each corner and side
    const view = makePageView(TEST_PAGES[0], { zoom: 1, viewerRotation: 90 });
    // No button is held, so this is a hover that brings the tool a view turned by 90 degrees. The
    // number of overlay items must stay the same.
    send("move", 300, 200, { view, buttons: 0 });
    expect(manager.overlay(0, 0.1)).toHaveLength(upright.length);
    expect(manager.handleKey(keyPress("Delete"))).toBe(true);
    expect(manager.overlay(0, 0.1)).toEqual([]);
  });

  test("handles come and go with the tools that can edit with them", () => {
    const { manager, context } = setUp({}, storeOf(squareAt("a", 0, 0, { page: 1 })));
    const requestRedraw = vi.spyOn(context, "requestRedraw");
    manager.register(new PanTool());
    context.selection.set(["a"]);
    for (const name of ["pan", "select", "rectangle", "pan"]) manager.activate(name);
    // Page 1, where the selected markup lies, is redrawn when select follows pan and when pan
    // follows rectangle. Going from select to rectangle changes nothing, since both can edit the
    // selection.
    expect(requestRedraw.mock.calls).toEqual([[1], [1]]);
  });

  test("markups in the place to which they are dragged, also on another page", () => {
    const store = storeOf(squareAt("a", 100, 100), squareAt("c", 200, 200));
    const { manager, send } = setUp({}, store);
    manager.activate("select");
    expect([manager.shownOn(0, store.onPage(0)), manager.previewIds.size]).toEqual([store.onPage(0), 0]);
    // The press is on the left side of square a, 5 above its lower edge. That offset is kept, so
    // dropping at (150, 205) on page 1 puts the corner at (150, 200).
    send("down", 100, 105);
    send("move", 120, 105);
    expect(manager.shownOn(0, store.onPage(0))).toMatchObject([{ id: "a", box: { x1: 120 } }, { id: "c" }]);
    const view = makePageView(TEST_PAGES[1], { zoom: 1, offsetY: 310 });
    send("move", 120, -100, { over: { page: 1, pdf: at(150, 205), view } });
    // The dragged markup must leave the list of its old page as well as join that of the new one,
    // or it would be drawn twice.
    expect(manager.shownOn(0, store.onPage(0))).toMatchObject([{ id: "c" }]);
    expect(manager.shownOn(1, [])).toMatchObject([{ id: "a", page: 1, box: { x1: 150, y1: 200 } }]);
    expect([...manager.previewIds]).toEqual(["a"]);
  });

  test("hundreds of selected markups have one outline, and follow the pointer as one", () => {
    const markups = Array.from({ length: 300 }, (_, index) => squareAt(`m${index}`, 10 + index, 50));
    const { manager, send, context, store } = setUp({}, storeOf(...markups));
    context.selection.set(markups.map(({ id }) => id));
    manager.activate("rectangle");
    // One item means a single outline for all 300, with no handles.
    expect(manager.overlay(0, 1)).toHaveLength(1);
    send("down", 10, 55);
    send("move", 40, 65);
    expect(manager.shift).toMatchObject({ by: { x: 30, y: 10 }, moving: { page: 0, bounds: { x1: 9.5 } } });
    // A shift moves the group as a whole, so there are no previews and the page's markups are
    // still shown at their old places until the release.
    expect([manager.previewIds.size, manager.shownOn(0, markups)]).toEqual([0, markups]);
    send("up", 40, 65);
    expect(manager.shift).toBeNull();
    // The release writes the move to each markup: all have gone 30 to the right, and the press
    // with the rectangle tool has drawn nothing new.
    expect(store.all().map(({ rect }) => rect.x1)).toEqual(markups.map(({ rect }) => rect.x1 + 30));
  });
});

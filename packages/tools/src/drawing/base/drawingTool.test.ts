/*
 * Drives a minimal drawing tool with made-up pointer and key events and checks what reaches the
 * store, the undo history, the selection and the event log. A press, moves and a release pass
 * through the base class to the small TestTool, which turns them into a draft and then a stored
 * markup. The same base class also selects, moves, copies, bends and deletes existing markups, so
 * many cases look at which of the two a press leads to. A tool must be activated with its
 * surroundings before it reacts, which setUp does for each case.
 */
import { BULGE_KEY } from "@quorvel/annotations/model/dataKeys";
import { type Annotation, DEFAULT_FLAGS } from "@quorvel/annotations/model/markupRecord";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import type { Point } from "@quorvel/core/geometry/geometry";
import { rectFromTwoPoints } from "@quorvel/core/geometry/rect";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import type { ViewerPointer } from "@quorvel/viewer/viewer/input/pointerAndKey";
import { describe, expect, test, vi } from "vitest";
import { MarkupHistory } from "../../editing/markupHistory";
import { markupOf, squareAt, storeOf } from "../../testMarkups";
import type { ToolOptions } from "../defaults/toolOptions";
import { clickAt, dragAlong, keyPress, pointerAt, TEST_PAGES, toolSurroundings } from "../testTools";
import { DrawingTool, type DrawingToolOptions } from "./drawingTool";
import type { ToolContext } from "./tool";

const at = (x: number, y: number): Point => ({ x, y });
const locked = { flags: { ...DEFAULT_FLAGS, locked: true } };

/** Draws a measured line from press to release when it has settings, a square otherwise. */
class TestTool extends DrawingTool {
  /**
   * Null while nothing is being drawn; inProgress is read from it alone.
   */
  #start: { readonly page: number; readonly point: Point } | null = null;

  /**
   * Settings left undefined draw a square and never ask for a scale. Null asks for one at the
   * press, and real settings draw a measured line.
   */
  constructor(
    options?: DrawingToolOptions,
    private readonly settings?: MeasureSettings | null,
  ) {
    // The name in the options, where given, replaces "rectangle" and with it the default style
    // that is looked up.
    super({ name: "rectangle" }, options);
  }

  override get inProgress(): boolean {
    return this.#start !== null;
  }

  protected override startPress(pointer: ViewerPointer): void {
    const page = pointer.page!;
    // Leaving before the start is set means that no drawing is in progress when the page has no
    // scale.
    if (this.settings !== undefined && !this.requireMeasureSettings(this.settings, page)) return;
    this.#start = { page, point: this.placePoint(pointer, page) };
  }

  protected override drag(pointer: ViewerPointer): void {
    this.setDraft(this.#shape(pointer));
  }

  protected override release(pointer: ViewerPointer): void {
    // The order matters: the shape needs the start, which resetDrawing clears, and the draft,
    // whose id it keeps and which commit clears. Resetting before commit lets listeners to the
    // store and events see a tool that is no longer drawing.
    const markup = this.#shape(pointer);
    this.resetDrawing();
    this.commit(markup);
  }

  protected override resetDrawing(): void {
    this.#start = null;
  }

  #shape(pointer: ViewerPointer): Annotation {
    const { page, point: start } = this.#start!;
    // The end is placed on the page where the press began, even if the pointer has left it. The
    // start goes along as the point to turn about when Shift is held.
    const end = this.placePoint(pointer, page, { from: start });
    if (!this.settings) {
      return this.upsert("square", {
        ...this.styleFields(page),
        page,
        box: rectFromTwoPoints(start, end),
        rotation: 0,
      });
    }
    // The label is left out here; upsert carries over that of the draft, so it is worked out anew
    // only when the measurement changes.
    const measure = { kind: "distance" as const, settings: this.settings, label: "" };
    const plain = { startEnding: "None", endEnding: "None", leader: null, caption: null } as const;
    return this.upsert("line", { ...this.styleFields(page), page, start, end, ...plain, measure });
  }
}

interface Given {
  readonly tool?: TestTool;
  readonly options?: Partial<ToolOptions>;
  readonly more?: Partial<ToolContext>;
}

/**
 * The default tool is created anew for each call, so no draft or style passes from one case to the
 * next. Entries in "more" come last and may replace the history as well.
 */
function setUp(store: AnnotationStore, { tool = new TestTool(), options, more }: Given = {}) {
  const history = new MarkupHistory(store, { windowMs: 1e6 });
  const surroundings = toolSurroundings(store, options, { history, ...more });
  tool.activate(surroundings.context, surroundings.events);
  return { tool, store, history, selection: surroundings.context.selection, ...surroundings };
}

describe("drawing", () => {
  test("a draft keeps its id until it is stored, as one step to undo", () => {
    const { tool, store, history, log, selection } = setUp(storeOf());
    // The last point lies beyond the page, so x 500 is held at the page's edge, 400.
    dragAlong(tool, [at(10, 10), at(20, 20), at(500, 50)]);
    const box = { x1: 10, y1: 10, x2: 400, y2: 50 };
    expect(store.all()).toMatchObject([{ id: "new 1", author: "ann", toolName: "rectangle", createdAt: 5000, box }]);
    // The start is told just once, on the first draft. The last draft-changed carries null and
    // comes from commit, before the markup is announced as added.
    expect(log.map(({ event }) => event)).toEqual([
      "draft-started",
      ...["draft-changed", "draft-changed", "draft-changed"],
      "annotation-added",
    ]);
    expect([tool.draft, tool.inProgress, history.state.size]).toEqual([null, false, 1]);

    // The release that ended the drawing consumed one tap, so this one selects nothing although it
    // hits the new markup. The next tap is free again and selects it.
    tool.tap(pointerAt("up", 10, 10));
    expect(selection.size).toBe(0);
    tool.tap(pointerAt("up", 10, 10));
    expect(selection.ids).toEqual(["new 1"]);
  });

  test("over a markup a click selects it, unless the tool draws over markups", () => {
    const { tool, store, selection } = setUp(storeOf(squareAt("a", 100, 100)));
    clickAt(tool, 100, 105);
    expect([selection.ids, store.size]).toEqual([["a"], 1]);
    // With Ctrl the click takes the markup back out of the selection.
    clickAt(tool, 100, 105, { ctrl: true });
    expect(selection.ids).toEqual([]);
    // From here the same spot on the edge of the square starts a drawing, giving a second markup.
    tool.setCreateOverAnnotations(true);
    dragAlong(tool, [at(100, 105), at(150, 150)]);
    expect(store.size).toBe(2);
  });

  test("the manager may change, refuse and show otherwise what is drawn", () => {
    const beforeAdd = vi.fn<NonNullable<ToolOptions["beforeAdd"]>>((markup) => ({ ...markup, subject: "checked" }));
    // A display hook that throws must not stop the drawing: the draft itself is shown in its
    // place, hence one overlay item below.
    const displayDraft = vi.fn(() => {
      throw new Error("no matter");
    });
    const { tool, store, log } = setUp(storeOf(), { options: { beforeAdd, displayDraft } });
    tool.pointerDown(pointerAt("down", 10, 10));
    tool.pointerMove(pointerAt("move", 50, 50));
    expect(tool.overlay(0, 1)).toHaveLength(1);
    expect(tool.overlay(1, 1)).toHaveLength(0);
    tool.pointerUp(pointerAt("up", 50, 50));
    expect(store.get("new 1")?.subject).toBe("checked");
    beforeAdd.mockReturnValue(null);
    dragAlong(tool, [at(100, 100), at(150, 150)]);
    expect(store.size).toBe(1);
    // A refused markup still ends its draft, so the last event is the null draft and not an added
    // markup.
    expect(log.at(-1)).toMatchObject({ event: "draft-changed", payload: { draft: null } });
  });

  test("a new style reaches the draft", () => {
    // The cloudy border comes from the default style for "cloud-2"; the stroke width is laid over
    // it by the options.
    const { tool } = setUp(storeOf(), { tool: new TestTool({ name: "cloud-2", style: { strokeWidth: 3 } }) });
    expect(tool.style).toMatchObject({ strokeWidth: 3, border: { style: "cloudy" } });
    tool.pointerDown(pointerAt("down", 10, 10));
    tool.pointerMove(pointerAt("move", 50, 50));
    tool.restyle({ opacity: 0.5, hatch: { pattern: "cross" } });
    expect(tool.draft).toMatchObject({ opacity: 0.5, extras: { attributes: [{ value: "cross" }, {}, {}] } });
    // The draft still has a pattern while the style has none. That case must write null extras;
    // leaving the extras out of the patch would keep the old hatch on the draft.
    tool.restyle({ hatch: { pattern: null } });
    expect(tool.draft?.extras).toBeNull();
  });
});

describe("points", () => {
  const hit = { kind: "endpoint", point: at(60, 60) } as const;

  test("snap to the drawing, or turn with Shift", () => {
    // Answers within 10 units of x 60 whatever the height, so 57 and 58 hit and the start at 10
    // doesn't.
    const snap = vi.fn((_page: number, point: Point) => (Math.abs(point.x - 60) < 10 ? hit : null));
    const { tool, store, log } = setUp(storeOf(), { more: { snapper: { snap } } });
    dragAlong(tool, [at(10, 10), at(57, 62), at(58, 61)]);
    expect(store.get("new 1")).toMatchObject({ box: { x2: 60, y2: 60 } });
    // The snapper gets the pointer's own position, not the point it was snapped to earlier.
    expect(snap).toHaveBeenLastCalledWith(0, at(58, 61), 20);
    // Two positions in a row hit the same target, which is told once.
    expect(log.filter(({ event }) => event === "snap-changed")).toMatchObject([{ payload: { page: 0, hit } }]);
    expect(tool.currentSnap).toBe(hit);

    dragAlong(tool, [at(100, 10), at(160, 12)], { shift: true });
    // The slope of 2 over a width of 60 is turned level, so both heights are 10. Neither 100 nor
    // 160 is near the target, so the earlier hit is dropped.
    expect(store.get("new 2")).toMatchObject({ box: { y1: 10, y2: 10 } });
    expect(tool.currentSnap).toBeNull();
  });

  test("a snapper that fails is no hindrance", () => {
    // The throw is swallowed and the drawing goes on, so the markup is stored all the same.
    const snap = () => {
      throw new Error("index lost");
    };
    const { tool, store } = setUp(storeOf(), { more: { snapper: { snap } } });
    dragAlong(tool, [at(10, 10), at(57, 62)]);
    expect(store.size).toBe(1);
  });
});

describe("measuring", () => {
  // One point is one metre with no decimals, so labels can be read off the coordinates: 200 wide
  // is "200 m".
  const settings: MeasureSettings = {
    scale: makeScale(1, "pt", 1, "m"),
    precision: { display: "decimal", places: 0 },
  };

  test("without a scale nothing is drawn, and the click that follows selects nothing", () => {
    const { tool, store, log, selection } = setUp(storeOf(squareAt("a", 100, 100)), { tool: new TestTool({}, null) });
    // Without this the press on the edge of "a" would select it and never ask for a scale.
    tool.setCreateOverAnnotations(true);
    clickAt(tool, 100, 105);
    expect(log).toMatchObject([{ event: "scale-required", payload: { tool, page: 0 } }]);
    expect([store.size, selection.size]).toEqual([1, 0]);
  });

  test("the drawing's scale stands in for the tool's, in the page's user unit", () => {
    // Opens the protected method to the test, always for page 0.
    class Measuring extends TestTool {
      settingsFor(own: MeasureSettings | null) {
        return this.requireMeasureSettings(own, 0);
      }
    }
    const tool = new Measuring();
    const page = () => ({ ...TEST_PAGES[0], userUnit: 2 });
    const { context } = setUp(storeOf(), { tool, more: { page } });
    expect(tool.settingsFor(settings)).toEqual({ ...settings, userUnit: 2 });
    context.scales.set("other", settings.scale);
    // With no settings of its own the tool takes the drawing's scale and the default precision of
    // 2 places, not the 0 places of the settings above.
    expect(tool.settingsFor(null)).toMatchObject({ scale: settings.scale, precision: { places: 2 }, userUnit: 2 });
  });

  test("the label follows the chosen units while the line is drawn", () => {
    const { tool, store } = setUp(storeOf(), { tool: new TestTool({ display: { unit: "km" } }, settings) });
    const label = () => tool.draft?.measure?.label;
    tool.pointerDown(pointerAt("down", 0, 10));
    tool.pointerMove(pointerAt("move", 100, 10));
    // The first move creates the draft, the second updates it. Both ways have to end in the chosen
    // units.
    tool.pointerMove(pointerAt("move", 200, 10));
    const inKilometres = label();
    tool.setDisplay(() => ({ unit: "cm" }));
    const inCentimetres = label();
    tool.setDisplay(null);
    // 200 m is 0.2 km, which rounds to "0 km" without decimals, and 20,000 cm. A null display
    // brings a draft that was already relabelled back to the unit of the scale.
    expect([inKilometres, inCentimetres, label()]).toEqual(["0 km", "20,000 cm", "200 m"]);
    tool.pointerUp(pointerAt("up", 200, 10));
    expect(store.get("new 1")).toMatchObject({ contents: "200 m", measure: { label: "200 m" } });
  });
});

describe("editing the selection with a drawing tool", () => {
  // The rect starts half a unit outside the box: a square at 100 has its rect at 99.5, and 99.5 +
  // 5.5 gives the middle, 105.
  const middles = (store: AnnotationStore) => store.all().map(({ id, rect }) => [id, rect.x1 + 5.5, rect.y1 + 5.5]);

  test("a drag moves what is selected, but nothing that is closed to the person", () => {
    // All four lie on the same spot, so only the rules on who may change what tell them apart. The
    // person drawing is "ann".
    const store = storeOf(
      squareAt("locked", 100, 100, locked),
      squareAt("theirs", 100, 100, { author: "bob" }),
      squareAt("layer", 100, 100),
      squareAt("mine", 100, 100),
    );
    const { tool, history, selection } = setUp(store);
    selection.set(["locked", "theirs", "layer", "mine"]);
    const before = store.all();
    // The layer is hidden while its markup is still selected.
    store.onPage = (page) => before.filter((markup) => markup.page === page && markup.id !== "layer");
    dragAlong(tool, [at(105, 105), at(120, 105), at(155, 125)]);
    // A markup that wasn't changed is still the same object, so comparing identities finds the
    // moved ones. This relies on the store keeping its order.
    const moved = store.all().filter((markup, index) => markup !== before[index]);
    // From 105, 105 to 155, 125 is a shift of 50 and 20, which takes the corner from 100, 100 to
    // 150, 120.
    expect(moved).toMatchObject([{ id: "mine", box: { x1: 150, y1: 120 } }]);
    expect(history.state.size).toBe(1);
  });

  test("previews stand in for the markups until the pointer lets go; Escape drops them", () => {
    const { tool, store, selection } = setUp(storeOf(squareAt("a", 100, 100)));
    selection.set(["a"]);
    tool.pointerDown(pointerAt("down", 105, 105));
    // The gesture is active from the press on, but there is nothing to preview before the first
    // move.
    expect([tool.gestureActive, tool.previews]).toEqual([true, []]);
    tool.pointerMove(pointerAt("move", 125, 105));
    expect(tool.previews).toMatchObject([{ id: "a", box: { x1: 120 } }]);
    expect(tool.keyDown(keyPress("Escape"))).toBe(true);
    // The release after Escape must not store the dropped move.
    tool.pointerUp(pointerAt("up", 125, 105));
    expect([tool.previews, store.get("a")]).toMatchObject([[], { box: { x1: 100 } }]);
    // Nothing is left to drop, so the key isn't taken and others may use it.
    expect(tool.keyDown(keyPress("Escape"))).toBe(false);
  });

  test("a drag onto the next page takes the markups there", () => {
    const { tool, store, selection } = setUp(storeOf(squareAt("a", 100, 100)));
    selection.set(["a"]);
    // Borrows the coordinates that a pointer on page 1 has, to describe the page under a pointer
    // which still belongs to page 0.
    const { view, pdf } = pointerAt("move", 205, 205, { page: 1 });
    tool.pointerDown(pointerAt("down", 105, 105));
    tool.pointerMove(pointerAt("move", 205, -105, { over: { page: 1, pdf: pdf!, view: view! } }));
    // Past the edge of the page the markups follow in its own coordinates.
    tool.pointerUp(pointerAt("up", 205, -125, { over: null }));
    // The move tied y -105 on page 0 to 205 on page 1, an offset of 310. Releasing at -125
    // therefore means 185, and the square was gripped 5 above its lower edge: 180.
    expect(store.get("a")).toMatchObject({ page: 1, box: { x1: 200, y1: 180 } });
  });

  test("with Alt held a drag leaves the markups and moves copies, in one step to undo", () => {
    const { tool, store, history, selection } = setUp(
      storeOf(squareAt("locked", 100, 100, locked), squareAt("theirs", 100, 100, { author: "bob" })),
    );
    selection.set(["theirs", "locked"]);
    // A shift of 2 is too short to count as a drag, so no copy is made.
    dragAlong(tool, [at(100, 100), at(102, 100)], { alt: true });
    expect(store.size).toBe(2);
    dragAlong(tool, [at(100, 100), at(110, 100), at(150, 100)], { alt: true });
    // Another person's markup can't be moved but may be copied; the locked one is not copied. The
    // copy's middle is 105 + 50 = 155.
    expect(middles(store)).toEqual([
      ["locked", 105, 105],
      ["theirs", 105, 105],
      ["new 1", 155, 105],
    ]);
    expect(selection.ids).toEqual(["new 1"]);
    history.undo();
    // One undo takes away the copy and its move together, and the short drag before it left no
    // step of its own.
    expect([store.size, history.state.canUndo]).toEqual([2, false]);
  });

  test("copies that end up on their originals are taken back", () => {
    const { tool, store, history, selection } = setUp(storeOf(squareAt("a", 100, 100)));
    // Two endings with the same result: the gesture is cancelled, or the copy is dropped right
    // where it came from.
    for (const end of [() => tool.cancel(), () => tool.pointerUp(pointerAt("up", 100, 100, { alt: true }))]) {
      selection.set(["a"]);
      tool.pointerDown(pointerAt("down", 100, 100, { alt: true }));
      tool.pointerMove(pointerAt("move", 150, 100, { alt: true }));
      // The copy is in the store during the drag already, so ending the gesture has to remove it
      // and give the selection back to the original.
      expect(store.size).toBe(2);
      end();
      expect([store.size, selection.ids, history.state.size]).toEqual([1, ["a"], 0]);
    }
  });

  test("an Alt-click on the edge of a selected path adds a vertex, an Alt-Shift-drag bends it", () => {
    const points = [at(50, 50), at(250, 50)];
    const line = markupOf("polyline", "p", { points, startEnding: "None", endEnding: "None" });
    const { tool, store, history, selection } = setUp(storeOf(line));
    selection.set(["p"]);
    clickAt(tool, 110, 52, { alt: true });
    // The click was 2 units off the line; the new vertex lies on the line itself, at y 50.
    expect(store.get("p")).toMatchObject({ points: [at(50, 50), at(110, 50), at(250, 50)] });
    expect(history.state.size).toBe(1);
    dragAlong(tool, [at(180, 50), at(180, 80)], { alt: true, shift: true });
    // The drag grips x 180, in the second segment, which runs from 110 to 250. So the first bulge
    // stays 0 and the second gets a value.
    expect(store.get("p")?.data[BULGE_KEY]).toEqual([0, expect.any(Number)]);
  });

  test("Delete removes the selection, but not while a person draws or types", () => {
    const { tool, store, history, selection } = setUp(storeOf(squareAt("a", 100, 100), squareAt("b", 0, 0, locked)));
    // False leaves the key to others, here because nothing is selected.
    expect(tool.keyDown(keyPress("Delete"))).toBe(false);
    selection.set(["a", "b"]);
    expect(tool.keyDown(keyPress("Delete", { inEditable: true }))).toBe(false);
    expect(tool.keyDown(keyPress("Backspace"))).toBe(true);
    // The locked markup stays in the store although it was selected too.
    expect([store.all().map(({ id }) => id), history.state.size]).toEqual([["b"], 1]);
    selection.clear();
    // This press on an empty spot starts a drawing, during which Delete isn't taken even with a
    // selection.
    tool.pointerDown(pointerAt("down", 200, 200));
    selection.set(["b"]);
    expect(tool.keyDown(keyPress("Delete"))).toBe(false);
  });

  test("the cursor tells what a press would do", () => {
    const large = squareAt("a", 100, 100, { box: { x1: 100, y1: 100, x2: 200, y2: 200 } });
    const { tool, selection, cursors } = setUp(storeOf(large, squareAt("b", 300, 100, locked)));
    const cursorAt = (x: number, y: number) => {
      // No button is held, so the move only hovers and can't start or continue a drag.
      tool.pointerMove(pointerAt("move", x, y, { buttons: 0 }));
      return cursors.at(-1);
    };
    // The edge of an unselected square can be clicked, while inside it a press would draw.
    expect([cursorAt(100, 130), cursorAt(130, 130)]).toEqual(["pointer", "crosshair"]);
    selection.set(["a", "b"]);
    expect([cursorAt(130, 130), cursorAt(200, 200), cursorAt(271, 150)]).toEqual(["move", "nesw-resize", "grab"]);
    // The locked square is selected as well, but its inside offers "pointer", not "move".
    expect(cursorAt(305, 105)).toBe("pointer");
  });
});

test("a tool that isn't active takes no input", () => {
  const tool = new TestTool();
  // Without a context the click leaves no draft, and the cancel below must not throw either.
  clickAt(tool, 10, 10);
  expect(tool.draft).toBeNull();
  tool.cancel();
});

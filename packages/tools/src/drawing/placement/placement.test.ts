/*
 * Tests the placement tools by playing pointer gestures on them and checking what the store holds
 * afterwards. The activated helper gives a tool a new store, history and context, and returns them
 * all so that a test can go on with another tool or page. Look-ups of page text are answered at
 * once by quadsBetween, or by slowText, whose promises a test settles by hand in the order it
 * wants to try. The expected boxes are in page units, with y running upwards.
 */
import { DEFAULT_COUNT_STYLE } from "@quorvel/annotations/model/data-records/countStyle";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { MarkupPicture } from "@quorvel/annotations/model/markupRecord";
import type { Point, Quad } from "@quorvel/core/geometry/geometry";
import { makePageView, pageToView } from "@quorvel/core/geometry/page";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { rectCentre, rectFromCoords, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { describe, expect, test, vi } from "vitest";
import { MarkupHistory } from "../../editing/markupHistory";
import { storeOf } from "../../testMarkups";
import type { DrawingTool } from "../base/drawingTool";
import type { ToolOptions } from "../defaults/toolOptions";
import { clickAt, dragAlong, pointerAt, TEST_PAGES, toolSurroundings } from "../testTools";
import { caretPlacement } from "./caretPlacement";
import { CloudPlusTool } from "./cloudPlusTool";
import { FreeTextTool } from "./freeTextTool";
import { CountTool, NoteTool, StyledCountTool } from "./iconTools";
import { RedactTool } from "./redactTool";
import { StampTool } from "./stampTool";
import { InsertTextTool, ReplaceTextTool, TextMarkupTool } from "./textMarkupTools";
import type { ToolText } from "./toolText";

const at = (x: number, y: number): Point => ({ x, y });

/**
 * Returns the context and events as well, so that a test can activate a second tool on the same
 * store, or the same tool again with other page geometry.
 */
function activated<Tool extends DrawingTool>(tool: Tool, options: Partial<ToolOptions> = {}) {
  const store = storeOf();
  const history = new MarkupHistory(store, { windowMs: 1e6 });
  const surroundings = toolSurroundings(store, options, { history });
  tool.activate(surroundings.context, surroundings.events);
  return { tool, store, history, ...surroundings };
}

/** The page turned clockwise, at twice its size. */
const turned = makePageView(TEST_PAGES[0], { zoom: 2, viewerRotation: 90 });
/**
 * The view and the screen position have to agree, because the tools lay out boxes on screen and
 * turn them back into page positions.
 */
const inTurned = ({ x, y }: Point) => ({ view: turned, viewer: pageToView(turned, at(x, y)) });

describe("free text", () => {
  test("a drag gives the box its size, a click lets it follow its text", () => {
    const { tool, store } = activated(new FreeTextTool({ initialText: "Wall", align: "right" }));
    tool.pointerDown(pointerAt("down", 50, 50));
    tool.pointerMove(pointerAt("move", 53, 53));
    // While it is being dragged the box shows the draft's fill and no text. Both are replaced when
    // it is stored, as the checks on the dragged box below show.
    expect(tool.draft).toMatchObject({ type: "freetext", contents: "", fillColour: { b: 250, a: 0.2 } });
    tool.pointerUp(pointerAt("up", 53, 53));
    clickAt(tool, 100, 100);
    const [dragged, clicked] = store.all();
    expect(dragged).toMatchObject({
      ...{ box: rectFromCoords(50, 50, 53, 53), autoSize: "none", fillColour: { a: 0 } },
      ...{ contents: "Wall", align: "right", verticalAlign: "top", kind: "plain", intent: "FreeText" },
    });
    // The text hangs down from the point of the click, so 100 is its left edge and its upper one.
    // The width depends on the font's measures, hence only a lower bound.
    expect(clicked).toMatchObject({ box: { x1: 100, y2: 100 }, autoSize: "auto" });
    expect(clicked.type === "freetext" && rectWidth(clicked.box)).toBeGreaterThan(40);
  });

  test("a click on a text selects that one, unless it is locked; a drag there makes another", () => {
    const { tool, store, context } = activated(new FreeTextTool({ initialText: "Wall", createOverAnnotations: true }));
    clickAt(tool, 100, 100);
    const [{ id }] = store.all();
    // This point lies inside the first text, which runs right and down from (100, 100). The click
    // has to select it and leave no draft.
    clickAt(tool, 110, 92);
    expect([store.size, context.selection.has(id), tool.draft]).toEqual([1, true, null]);
    context.selection.clear();
    // Begins on the same text, but as a drag it isn't held back.
    dragAlong(tool, [at(110, 92), at(150, 60)]);
    expect(store.size).toBe(2);
    // Takes the dragged box away again, so that the click after locking can only bring the count
    // to 2 by adding a text.
    store.remove([store.all()[1].id]);
    store.update(id, { flags: { ...store.all()[0].flags, locked: true } });
    clickAt(tool, 110, 92);
    expect(store.size).toBe(2);
  });

  test("on a turned page the text stands upright on screen", () => {
    const { tool, store } = activated(new FreeTextTool());
    clickAt(tool, 100, 100, inTurned(at(100, 100)));
    const [markup] = store.all();
    if (markup.type !== "freetext") throw new Error("no text");
    // The box is kept as it would be without its rotation, so it is wider than high even though
    // the text runs up the page.
    expect([markup.rotation, rectWidth(markup.box) > rectHeight(markup.box)]).toEqual([90, true]);
    // On screen the page's y runs to the right, and its x downwards.
    expect([markup.rect.x1, markup.rect.y1]).toEqual([expect.closeTo(100), expect.closeTo(100)]);
  });
});

describe("stamps", () => {
  const image: MarkupPicture = { mimeType: "image/png", dataBase64: "", pixelWidth: 400, pixelHeight: 100 };
  // Plays one gesture that starts at (200, 150) and returns the width, height, centre and rotation
  // of the stamp. A click is a drag that ends where it began.
  const sizeAfterDrag = (tool: StampTool, end: Point, turn = false) => {
    const { store } = activated(tool);
    dragAlong(tool, [at(200, 150), end], turn ? inTurned(at(200, 150)) : {});
    const [markup] = store.all();
    if (markup.type !== "stamp") throw new Error("no stamp");
    return [rectWidth(markup.box), rectHeight(markup.box), rectCentre(markup.box), markup.rotation];
  };

  // The picture is four times as wide as high. The drag to (160, 50) spans 40 by 100, so the width
  // limits it to 40 by 10, hanging from the start with its centre at (180, 145). On the turned
  // page the drag is 140 wide and 10 high as seen on screen, so there the height limits it, again
  // to 40 by 10.
  test.each([
    ["a click", at(200, 150), false, [200, 50, at(200, 150), 0]],
    ["a drag to the lower left", at(160, 50), false, [40, 10, at(180, 145), 0]],
    ["a drag without any height", at(300, 150), false, [200, 50, at(200, 150), 0]],
    ["a click on a turned page", at(200, 150), true, [200, 50, at(200, 150), 90]],
    ["a drag on a turned page", at(210, 290), true, [40, 10, at(205, 170), 90]],
  ])("%s", (_, end, turn, placed) => {
    expect(sizeAfterDrag(new StampTool({ stampName: "Seal", image }), end, turn)).toEqual(placed);
  });

  test("a stamp without a picture has the usual size", () => {
    const { tool, store } = activated(new StampTool({ stampName: "Approved" }));
    clickAt(tool, 200, 150);
    // 150 by 50, centred on the click.
    expect(store.all()).toMatchObject([{ name: "Approved", image: null, box: rectFromCoords(125, 125, 275, 175) }]);
  });
});

/**
 * Each tool with the fields that set its notes apart. The group falls back to the tool's name in
 * the second case, and the size of 900 is expected to come out as 48 in the third.
 */
const notes: readonly [DrawingTool, object][] = [
  [new NoteTool(), { icon: "Comment", count: null, open: false }],
  [new CountTool({ name: "count-2" }), { icon: "Check", count: { group: "count-2" }, data: {} }],
  [
    new StyledCountTool({ group: "Doors", countStyle: { ...DEFAULT_COUNT_STYLE, size: 900 } }),
    { count: { group: "Doors" }, data: { [TAKEOFF_KEYS.countStyle]: { shape: "circle", size: 48 } } },
  ],
];
test.each(notes.map(([tool, note]) => ({ tool, note })))(
  "a $tool.name goes where the pointer is let go",
  ({ tool, note }) => {
    const { store } = activated(tool);
    // Pressed at one point and let go at another, to tell the two apart: the note belongs at (60,
    // 70).
    dragAlong(tool, [at(50, 50), at(60, 70)]);
    // A second gesture, on another page, shows that nothing of the first press is left over.
    dragAlong(tool, [at(150, 50), at(160, 70)], { page: 1 });
    const placed = { type: "text", position: at(60, 70), flags: { noZoom: true, noRotate: true }, ...note };
    expect(store.all()).toMatchObject([placed, { page: 1 }]);
  },
);

test("a click in a selected photo puts a note on it, a drag moves it, and a selected note gets no other", () => {
  const image: MarkupPicture = { mimeType: "image/png", dataBase64: "", pixelWidth: 400, pixelHeight: 100 };
  const photo = new StampTool({ stampName: "Photo", image });
  const { store, context, events } = activated(photo);
  clickAt(photo, 200, 150);
  const [{ id }] = store.all();
  context.selection.set([id]);
  // Without createOverAnnotations the tap wouldn't look for a markup under the pointer, and the
  // photo would not be noticed.
  const tool = new NoteTool({ createOverAnnotations: true });
  tool.activate(context, events);
  // The drag begins on the selected photo, so it must add no note.
  dragAlong(tool, [at(200, 150), at(210, 150)]);
  expect(store.size).toBe(1);
  clickAt(tool, 210, 140);
  expect(store.all()).toMatchObject([{ id }, { type: "text", position: at(210, 140) }]);
  // With the new note selected in place of the photo, a click two units away still hits it, and
  // must not add another.
  context.selection.set([store.all()[1].id]);
  clickAt(tool, 212, 138);
  expect(store.size).toBe(2);
});

test("a marker with a size on paper has it on a sheet whose units are large, too", () => {
  const countStyle = { ...DEFAULT_COUNT_STYLE, pageSize: 20 };
  const { tool, store, context, events } = activated(new StyledCountTool({ countStyle }));
  // Activates the tool again with the same store, but on pages whose user unit is 2. The 20 asked
  // for then has to be stored as 10.
  tool.activate({ ...context, page: () => ({ ...TEST_PAGES[0], userUnit: 2 }) }, events);
  clickAt(tool, 200, 150);
  expect(store.all()).toMatchObject([{ data: { [TAKEOFF_KEYS.countStyle]: { pageSize: 10 } } }]);
});

/** A line of text, 10 units high, that runs from left to right over the middle of the page. */
const LINE = rectFromCoords(100, 145, 300, 155);
/**
 * Only the height of the starting point decides whether the line is hit, and the quad spans the
 * line's full height between the two x values. Equal x values give no quads, so a click marks
 * nothing.
 */
const quadsBetween = (_page: number, from: Point, to: Point): Quad[] => {
  const isOnLine = from.y >= LINE.y1 && from.y <= LINE.y2;
  return isOnLine && from.x !== to.x ? [quadFromRect(rectFromCoords(from.x, LINE.y1, to.x, LINE.y2))] : [];
};
const text: ToolText = { quadsBetween };

/** A page text whose answers are given by hand, in any order. */
function slowText() {
  // One entry for each look-up, in the order of the calls. Calling it with quads resolves that
  // look-up, and with an Error rejects it.
  const answers: ((quads: readonly Quad[] | Error) => void)[] = [];
  const slow: ToolText = {
    quadsBetween: () =>
      new Promise((resolve, reject) => {
        answers.push((quads) => (quads instanceof Error ? reject(quads) : resolve(quads)));
      }),
  };
  return { text: slow, answers };
}

describe("text markups", () => {
  test("mark the text that is dragged over", () => {
    const { tool, store } = activated(new TextMarkupTool({ type: "underline", text }));
    dragAlong(tool, [at(120, 150), at(140, 150), at(160, 150)]);
    // Passes below the line and finds no quads, so it must leave neither a markup nor a draft.
    dragAlong(tool, [at(120, 50), at(160, 50)]);
    expect([store.size, tool.draft]).toEqual([1, null]);
    expect(store.all()).toMatchObject([{ type: "underline", quads: quadsBetween(0, at(120, 150), at(160, 0)) }]);
  });

  test("a late answer adds its markup and leaves the next draft alone", async () => {
    const { text, answers } = slowText();
    const { tool, store } = activated(new TextMarkupTool({ type: "highlight", text }));
    const [first, second] = [20, 40].map((x) => quadFromRect(rectFromCoords(0, 0, x, 10)));
    dragAlong(tool, [at(10, 10), at(20, 10)]);
    // Taken before the second press, so that it waits for the first markup.
    const idle = tool.whenIdle;
    tool.pointerDown(pointerAt("down", 30, 30));
    tool.pointerMove(pointerAt("move", 40, 30));
    tool.pointerMove(pointerAt("move", 50, 30));
    // In order of asking: the first gesture's move and its release, then the two moves of the
    // second gesture. The presses themselves ask for nothing.
    const [early, released, outdated, latest] = answers;
    latest([second]);
    // Lets the newest answer reach the draft before the older ones arrive.
    await Promise.resolve();
    // Answers that have been overtaken must change nothing: neither these quads nor the empty list
    // after them may touch the draft. Only the answer to the release still counts, as it makes the
    // first markup.
    early([second]);
    outdated([]);
    released([first]);
    await idle;
    expect(store.all()).toMatchObject([{ quads: [first] }]);
    expect(tool.draft).toMatchObject({ quads: [second] });
    // The late markup must not share its id with the draft that was begun in the meantime.
    expect(tool.draft?.id).not.toBe(store.all()[0].id);
  });

  test("a markup is finished after its tool was put away", async () => {
    const { text, answers } = slowText();
    const { tool, store, log } = activated(new ReplaceTextTool({ text }));
    dragAlong(tool, [at(10, 10), at(20, 10)]);
    // Put away while the look-up of the release is still open. The markup and its event have to
    // come all the same, though the tool no longer has a context by then.
    tool.deactivate();
    answers[1]([quadFromRect(LINE)]);
    await tool.whenIdle;
    // The caret is the head of the group and is stored first.
    expect(store.all()).toMatchObject([{ type: "caret" }, { type: "strikeout" }]);
    expect(log.at(-1)?.event).toBe("annotation-added");
    expect(tool.context).toBeNull();
  });

  test("nothing comes of a look-up that failed, or was cancelled", async () => {
    const { text, answers } = slowText();
    const { tool, store } = activated(new TextMarkupTool({ type: "highlight", text }));
    clickAt(tool, 10, 10);
    // A failed look-up must not make whenIdle reject, or the await below would throw.
    answers[0](new Error("no text"));
    await tool.whenIdle;
    clickAt(tool, 10, 10);
    // Cancelled before the answer, which then comes too late to add anything.
    tool.cancel();
    answers[1]([quadFromRect(LINE)]);
    await tool.whenIdle;
    expect([store.size, tool.draft]).toEqual([0, null]);
  });

  // A line that runs up the page, with its corners in the order start, end, top of the end, top of
  // the start. Its height of 10 points to the left, so the caret's centre is (-2.5, 50) and its
  // side 5.
  const upright: Quad = [at(0, 0), at(0, 50), at(-10, 50), at(-10, 0)];
  test.each([
    ["at its end", [quadFromRect(LINE)], "ltr", { box: rectFromCoords(297.5, 145, 302.5, 150), rotation: 0 }],
    ["at its start", [quadFromRect(LINE)], "rtl", { box: rectFromCoords(97.5, 145, 102.5, 150), rotation: 0 }],
    ["turned with it", [upright], null, { box: rectFromCoords(-5, 47.5, 0, 52.5), rotation: 90 }],
    ["not without height", [quadFromRect(rectFromCoords(0, 5, 9, 5))], null, null],
    ["not without text", [], null, null],
  ])("a caret stands beside the text: %s", (_, quads, direction, place) => {
    expect(caretPlacement(quads, direction)).toEqual(place);
  });

  test("text to put in is marked by a caret", () => {
    const { tool, store } = activated(new InsertTextTool({ text: { ...text, directionOf: () => "rtl" } }));
    dragAlong(tool, [at(120, 150), at(160, 150)]);
    // The text starts at x 120 and the caret is 5 wide, so for right-to-left text its left edge is
    // at 117.5.
    const caret = { type: "caret", symbol: "None", intent: "Replace", strokeWidth: 0, box: { x1: 117.5 } };
    expect(store.all()).toMatchObject([caret]);
  });

  // Refusing the caret leaves the strikeout on its own, but refusing the strikeout leaves nothing,
  // since a caret without it would mark no text to replace.
  test.each([
    ["both", () => false, ["caret", "strikeout"]],
    ["the strikeout alone", (type: string) => type === "caret", ["strikeout"]],
    ["nothing", (type: string) => type === "strikeout", []],
  ])("text to replace: %s", (_, isRefused, types) => {
    const beforeAdd: ToolOptions["beforeAdd"] = (markup) => (isRefused(markup.type) ? null : markup);
    const { tool, store, history, log } = activated(new ReplaceTextTool({ text }), { beforeAdd });
    const changes = vi.fn();
    store.events.on("change", changes);
    dragAlong(tool, [at(120, 150), at(160, 150)]);
    expect([store.all().map(({ type }) => type), tool.draft]).toEqual([types, null]);
    // Both markups arrive in one change and one step of the history, so that a single undo covers
    // them, while each has its own added event.
    expect([changes.mock.calls.length, history.state.size]).toEqual(types.length > 0 ? [1, 1] : [0, 0]);
    expect(log.filter(({ event }) => event === "annotation-added")).toHaveLength(types.length);
    const [caret, strikeout] = store.all();
    // There is a second markup only where both were accepted, so the grouping is checked in that
    // case alone.
    if (strikeout)
      expect(strikeout).toMatchObject({ inReplyTo: caret.id, replyType: "group", toolName: "replace-text" });
  });
});

describe("redaction", () => {
  // Answers through a promise, so the kind of the redaction is not known yet when the press
  // begins.
  const textAt = (_page: number, { y }: Point) => Promise.resolve(y === 150);

  test("a press on text marks text, elsewhere an area", async () => {
    // Both gestures run side by side, each with its own tool and store.
    const marks = [150, 50].map(async (y) => {
      const overlay = y === 150 ? ({ text: "SECRET", align: "centre" } as const) : { repeat: true };
      const { tool, store } = activated(new RedactTool({ text, textAt, overlay }));
      tool.pointerDown(pointerAt("down", 120, y));
      tool.pointerMove(pointerAt("move", 160, y + 4));
      // Until the answer is in, the draft is an area, even over text.
      expect(tool.draft).toMatchObject({ data: { "redact.kind": "area" } });
      // Gives the promised answer time to arrive while the button is still down.
      await Promise.resolve();
      await Promise.resolve();
      await Promise.resolve();
      tool.pointerUp(pointerAt("up", 170, y + 4));
      await tool.whenIdle;
      return store.all();
    });
    const [onText, elsewhere] = await Promise.all(marks);
    // Neither overlay names a colour or size, so these are the values filled in for both.
    const colour = { "redact.textColour": "#FF0000", "redact.fontSize": 12 };
    expect([...onText, ...elsewhere].map(({ data }) => data)).toEqual([
      { ...colour, "redact.kind": "text", "redact.overlayText": "SECRET", "redact.align": "centre" },
      { ...colour, "redact.kind": "area", "redact.repeat": true },
    ]);
    // Both reach to x 170, where the pointer was let go, and not to the last move at 160. The text
    // mark takes the height of the line, the area that of the drag, from 50 to 54.
    expect([...onText, ...elsewhere]).toMatchObject([
      { quads: quadsBetween(0, at(120, 150), at(170, 0)) },
      { quads: [quadFromRect(rectFromCoords(120, 50, 170, 54))] },
    ]);
  });

  test("an area without any height is none", () => {
    const { tool, store } = activated(new RedactTool());
    // One unit high on a page with units of a point, which is too flat to keep.
    dragAlong(tool, [at(120, 50), at(160, 51)]);
    expect([store.size, tool.draft]).toEqual([0, null]);
  });

  test("a line of text is covered on a sheet whose units are large", () => {
    const { tool, store, context, events } = activated(new RedactTool());
    // The same drag with a user unit of 10 is ten points high on paper and has to be kept.
    tool.activate({ ...context, page: () => ({ ...TEST_PAGES[0], userUnit: 10 }) }, events);
    dragAlong(tool, [at(120, 50), at(160, 51)]);
    expect(store.size).toBe(1);
  });
});

describe("a cloud with its callout", () => {
  test("are drawn one after the other and stored together", () => {
    const { tool, store, history } = activated(new CloudPlusTool({ boxSize: { width: 60, height: 20 } }));
    dragAlong(tool, [at(50, 50), at(100, 100)]);
    expect([store.size, tool.pendingCloud?.box]).toEqual([0, rectFromCoords(50, 50, 100, 100)]);
    // No button is held: the callout follows the pointer between the two presses.
    tool.pointerMove(pointerAt("move", 200, 75, { buttons: 0 }));
    expect(tool.overlay(0, 1).length).toBeGreaterThan(1);
    // Restyled while the cloud is finished but not stored. The width has to reach both parts, the
    // fill only the cloud, and the ending shows on the callout's leader.
    tool.restyle({ strokeWidth: 3, endEnding: "Circle", fillColour: { r: 9, g: 9, b: 9, a: 1 } });
    clickAt(tool, 200, 75);
    // The callout comes first because it is the head of the group.
    const [callout, cloud] = store.all();
    // The click is to the right of the cloud, so the box of 60 by 20 begins at x 200 and is
    // centred on y 75.
    expect(callout).toMatchObject({
      ...{ type: "freetext", intent: "FreeTextCallout", box: rectFromCoords(200, 65, 260, 85), strokeWidth: 3 },
      ...{ fillColour: { a: 0 }, border: { style: "solid" }, callout: { points: [{}, at(200, 75)], ending: "Circle" } },
    });
    expect(cloud).toMatchObject({
      ...{ type: "square", intent: "SquareCloud", inReplyTo: callout.id, replyType: "group" },
      ...{ border: { style: "cloudy", cloudIntensity: 2 }, strokeWidth: 3, fillColour: { r: 9 } },
    });
    // The leader ends on a bump of the cloud, which bulges out of its box.
    const tip = callout.type === "freetext" ? callout.callout!.points[0] : at(0, 0);
    expect([tip.x > 100, tip.x < 115, Math.abs(tip.y - 75) < 10]).toEqual([true, true, true]);
    // Two markups, but one step of the history, and the tool is ready for the next cloud.
    expect([history.state.size, tool.inProgress, tool.pendingCloud]).toEqual([1, false, null]);
  });

  test("on a turned page the callout stands upright on screen", () => {
    const { tool, store } = activated(new CloudPlusTool({ boxSize: { width: 60, height: 20 } }));
    dragAlong(tool, [at(50, 50), at(100, 100)]);
    clickAt(tool, 75, 200, inTurned(at(75, 200)));
    // To the right on screen is upwards on the page.
    const box = rectFromCoords(45, 220, 105, 240);
    expect(store.all()[0]).toMatchObject({ rotation: 90, box, callout: { points: [{}, at(75, 200)] } });
  });

  test("a right click, or a drag without size, ends it", () => {
    const { tool, store } = activated(new CloudPlusTool());
    // Only 1 unit high, so the cloud is given up at the release and no callout follows.
    dragAlong(tool, [at(50, 50), at(100, 51)]);
    expect(tool.inProgress).toBe(false);
    dragAlong(tool, [at(50, 50), at(100, 100)]);
    // Comes after the cloud is finished, and has to drop it together with the callout's draft.
    tool.contextMenu();
    expect([tool.inProgress, tool.draft, store.size]).toEqual([false, null, 0]);
  });
});

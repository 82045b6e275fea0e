import { appStore } from "@app/state/app-store/appStore";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { BLACK, TRANSPARENT } from "@quorvel/core/geometry/colour";
import { rectWidth } from "@quorvel/core/geometry/rect";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale } from "@quorvel/measure/scales/scale";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { TestScreen } from "../engine/testScreen";
import { markedUpright, rescaleMarkups } from "./eraser-and-placing/rescaleMarkups";
import { drawStampThumbnail, drawToolThumbnail } from "./thumbnails-and-tags/toolThumbnails";

let screen: TestScreen;
beforeEach(async () => {
  screen = await TestScreen.start();
  await screen.open(testDrawing([""], { width: 600, height: 800 }));
});
afterEach(() => screen.end());

const square = (id: string, x: number, width = 40, height = 40) =>
  createAnnotation("square", {
    ...{ id, page: 0, rotation: 0, strokeWidth: 0, fillColour: BLACK },
    box: { x1: x, y1: 100, x2: x + width, y2: 100 + height },
  });
const all = () => screen.adapter.annotationStore()!.all();

test("a drag of the eraser wipes away what it meets, also below markups that aren't to be changed, in one step", () => {
  const { adapter } = screen;
  const locked = square("locked", 300);
  const theirs = { ...square("theirs", 200), author: "Bob" };
  adapter
    .annotationStore()
    ?.add([square("a", 100), square("b", 200), theirs, { ...locked, flags: { ...locked.flags, locked: true } }]);
  screen.choose("eraser");
  screen.drag([50, 120], [100, 120], [140, 120], [200, 120], [300, 120]);
  expect(all().map(({ id }) => id)).toEqual(["theirs", "locked"]);
  adapter.undo();
  expect(all()).toHaveLength(4);
});

test("erasing the first marker of a count leaves the others, its comments and its price", () => {
  const { adapter } = screen;
  screen.choose("count");
  for (const x of [100, 200, 300]) screen.click(x, 200);
  const [first, second] = all();
  adapter.addReply(first.id, "Checked", "Ann");
  adapter.annotationStore()?.update(first.id, { data: { ...first.data, [MARKUP_DATA_KEYS.columns]: { price: 10 } } });
  screen.choose("eraser");
  screen.click(100, 200);
  expect(appStore.get().markups).toMatchObject([
    { id: second.id, measurement: { value: 2 }, replies: [{ text: "Checked" }], columns: { price: 10 } },
  ]);
  adapter.undo();
  expect(appStore.get().markups).toMatchObject([{ id: first.id, measurement: { value: 3 } }]);
});

test("erasing the first of a group leaves the others together", () => {
  const { adapter } = screen;
  adapter.annotationStore()?.add([square("a", 100), square("b", 200), square("c", 300)]);
  adapter.select(["a", "b", "c"]);
  adapter.groupSelected();
  screen.choose("eraser");
  screen.click(100, 120);
  expect(all().map(({ id, inReplyTo }) => [id, inReplyTo])).toEqual([
    ["b", null],
    ["c", "b"],
  ]);
});

test("a saved shape is placed at each click, as large as its page wants it", () => {
  const { adapter } = screen;
  const placed: (readonly string[])[] = [];
  const options = { onPlaced: (_: number, ids: readonly string[]) => placed.push(ids), factor: () => 2 };
  expect(adapter.startPlacingSavedTool("no shape", null)).toBe(false);
  expect(adapter.startPlacingSavedTool(writeXfdf([square("shape", 0)]), "Doors", options)).toBe(true);
  screen.click(200, 300);
  screen.click(400, 300);
  expect(placed.flat()).toEqual(all().map(({ id }) => id));
  expect(all().map(({ rect }) => Math.round(rect.x1 + rect.x2) / 2)).toEqual([200, 400]);
  expect(all()[0]).toMatchObject({ data: { layer: "Doors" }, box: { x1: expect.closeTo(160, 0) } });
  expect(rescaleMarkups(all(), 1.0000005)).toBe(all());
});

test("the person is asked where another scale holds than that of a placed measurement", () => {
  const { adapter } = screen;
  const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: { display: "decimal", places: 2 } } as const;
  const line = createAnnotation("line", {
    ...{ id: "line", page: 0, start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, startEnding: "None", endEnding: "None" },
    ...{ leader: null, caption: null, measure: { kind: "distance", label: "", settings } },
  });
  const offerAt = (ratio: number) => {
    adapter.setPageScale(1, customScale(1, "mm", ratio, "mm"));
    adapter.pasteMarkupsFromPdf(writeXfdf([line]), 0, { x: 300, y: 300 });
    return measureStore.get().rescaleOffer;
  };
  expect([offerAt(100), offerAt(50)]).toMatchObject([null, { pages: [1], count: 2 }]);
  measureStore.reset();
});

test("tools that were saved from turned sheets before are placed upright, too", () => {
  const text = createAnnotation("freetext", {
    ...{ id: "text", page: 0, box: { x1: 0, y1: 0, x2: 40, y2: 10 }, rotation: 90, contents: "VAV", kind: "plain" },
    ...{ callout: null, align: "left", verticalAlign: "top", autoSize: "none" },
    font: { family: "Helvetica", size: 8, colour: BLACK },
  });
  const place = (...markups: Annotation[]) => {
    const [id] = screen.adapter.pasteMarkupsFromPdf(writeXfdf(markups), 0, { x: 300, y: 300 });
    return screen.adapter.annotationStore()!.get(id);
  };
  expect(place(text)).toMatchObject({ rotation: 0 });
  // Now they are kept as people see them: this one was written upwards.
  expect(place(markedUpright(text))).toMatchObject({ rotation: 90, data: {} });
});

test("tags and symbols belong to the markup that they stand on", () => {
  const { adapter } = screen;
  adapter.annotationStore()?.add([square("wide", 100, 100, 20), square("high", 300, 10, 40)]);
  const markup = (id: string | null) => adapter.annotationStore()?.get(id ?? "");
  const [wide, high] = ["wide", "high"].map((id) => adapter.addChestTag(id, "A-12"));
  expect(markup(wide)).toMatchObject({ font: { size: 8 }, inReplyTo: "wide", replyType: "group" });
  const narrow = markup(high);
  expect(narrow).toMatchObject({ font: { size: 6 } });
  expect(narrow?.type === "freetext" && rectWidth(narrow.box)).toBeCloseTo(18.88);
  expect(adapter.addChestTag(wide ?? "", "no")).toBeNull();
  expect(adapter.setChestTagText(["wide", wide ?? ""], "B-1")).toBe(wide);
  expect([markup("wide")?.contents, markup(wide)?.contents]).toEqual(["B-1", "B-1"]);
  expect(adapter.addChestSymbol("wide", "valve")).toHaveLength(2);
  expect(adapter.addChestSymbol("wide", "toString")).toEqual([]);
});

test("thumbnails show thin lines, and stamps their pictures", async () => {
  const canvas = document.createElement("canvas");
  const darkest = () => {
    const { data } = canvas.getContext("2d")!.getImageData(0, 0, canvas.width, canvas.height);
    return data.reduce((most, value, index) => (index % 4 === 3 ? Math.max(most, value) : most), 0);
  };
  const thin = { ...square("a", 0, 400, 400), strokeWidth: 0.1, fillColour: TRANSPARENT };
  expect([drawToolThumbnail(writeXfdf([thin]), canvas, 48), darkest() > 200]).toEqual([true, true]);
  expect(drawToolThumbnail("", canvas, 48)).toBe(false);

  const marker = createAnnotation("text", {
    ...{ page: 0, icon: "Note", open: false, state: null, stateModel: null },
    ...{ position: { x: 20, y: 120 }, count: { group: "Doors" } },
  });
  const hasCorner = (...markups: Annotation[]) => {
    drawToolThumbnail(writeXfdf(markups), canvas, 48);
    return canvas.getContext("2d")!.getImageData(5, 5, 1, 1).data[3]! > 200;
  };
  expect([hasCorner(marker), hasCorner(square("b", 0), marker)]).toEqual([false, true]);

  const picture = document.createElement("canvas");
  picture.width = 1000;
  picture.height = 500;
  picture.getContext("2d")?.fillRect(0, 0, 1000, 500);
  const dataBase64 = picture.toDataURL("image/png").split(",")[1];
  const stamp = createAnnotation("stamp", {
    ...{ page: 0, box: { x1: 0, y1: 0, x2: 100, y2: 50 }, rotation: 0, name: "Logo" },
    image: { mimeType: "image/png", dataBase64, pixelWidth: 1000, pixelHeight: 500 },
  });
  expect([await drawStampThumbnail(writeXfdf([stamp]), canvas, 48), darkest()]).toEqual([true, 255]);
  expect(await drawStampThumbnail(writeXfdf([thin]), canvas, 48)).toBe(false);
});

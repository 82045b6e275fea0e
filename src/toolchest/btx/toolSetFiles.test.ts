/*
 * Checks that tools survive the trip through a BTX file. Each test builds markups, wraps them as
 * tools of a chest set, converts that to a BTX set, writes it, reads it again and converts the
 * first set found back. The outcome is held against what went in. Since ids and times are new
 * after the trip, the first test sends both sides through a helper that strips them.
 */
import { markedUpright } from "@app/adapter/tools/eraser-and-placing/rescaleMarkups";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { expect, test } from "vitest";
import type { ChestDocumentItem, ChestDocumentSet } from "../model/toolChest";
import { readBtx } from "./file/readBtx";
import { writeBtx } from "./file/writeBtx";
import { btxSetToChestSet, chestSetToBtxSet } from "./toolConversion";

/**
 * The same colour as in style below: 208, 49 and 45 are d0, 31 and 2d in hexadecimal, so a tool's
 * style agrees with its markup.
 */
const red = { r: 208, g: 49, b: 45, a: 1 };
const common = { page: 0, colour: red, strokeWidth: 2 };
const box = { x1: 10, y1: 20, x2: 90, y2: 60 };
const style = { color: "#d0312d", width: 2, opacity: 1, fill: null, fontSize: 12, fontFamily: "Inter" };

function toolOf(type: ChestDocumentItem["type"], markup: Parameters<typeof writeXfdf>[0]): ChestDocumentItem {
  const properties = { style, subject: type, layer: "Markups" };
  return { id: type, name: type, type, mode: "drawing", markup: writeXfdf(markup.map(markedUpright)), properties };
}

/** Without what is made anew for each copy. */
function comparable({ markup, id: _, ...tool }: ChestDocumentItem) {
  // A member names its main markup by id, and ids don't survive the trip, so only whether there is
  // such a link can be compared.
  const markups = readXfdf(markup!).annotations.map(({ id, createdAt, modifiedAt, extras, inReplyTo, ...rest }) => ({
    ...rest,
    isMember: inReplyTo !== null,
  }));
  return { ...tool, markups };
}

test("tools come back from a file as they went into it", () => {
  const subject = (name: string) => ({ ...common, subject: name });
  const font = { family: "Inter", size: 12, colour: red };
  // Latin-1 has ö and ß but not ≥, so the text comes back whole only if the encoding on the way
  // carries both kinds.
  const text = { ...subject("callout"), box, rotation: 0, font, align: "left", contents: "Größe ≥ 5" } as const;
  const main = createAnnotation("square", { ...subject("rectangle"), box, rotation: 30 });
  const member = createAnnotation("circle", {
    ...subject("part"),
    box,
    rotation: 0,
    inReplyTo: main.id,
    replyType: "group",
  });
  const points = [
    { x: 0, y: 0 },
    { x: 5, y: 30 },
    { x: 10, y: 40 },
  ];
  const callout = createAnnotation("freetext", {
    ...{ ...text, verticalAlign: "top", autoSize: "none", kind: "callout" },
    callout: { points, ending: "OpenArrow" },
  });
  const ink = createAnnotation("ink", { ...subject("ink"), strokes: [points], highlighter: true });
  const set: ChestDocumentSet = {
    ...{ id: "doors", title: "Doors ≥ ü", version: 1, baselineScale: "1:50", doScale: true, collapsed: false },
    items: [
      {
        ...toolOf("rectangle", [main, member]),
        sequence: {
          enabled: true,
          style: "RomanBig",
          start: 2,
          increment: 3,
          reset: "Page",
          digits: 1,
          prefix: "D-",
          suffix: "",
        },
        link: { kind: "page", page: 3 },
        sizeScale: 0.5,
      },
      { ...toolOf("callout", [callout]), name: "callout (2)" },
      toolOf("ink", [ink]),
    ],
  };
  const written = chestSetToBtxSet(set);
  const read = btxSetToChestSet(readBtx(writeBtx(written.set))[0]);
  // Looked at before the sets themselves, so that a tool left out on the way there or back shows
  // as skipped and not just as a difference between two long lists.
  expect([written.skipped, read.skipped]).toEqual([[], []]);
  expect({ ...read.set, items: read.set.items.map(comparable) }).toEqual({ ...set, items: set.items.map(comparable) });
});

test("a measuring tool keeps the scale that it measures with", () => {
  const line = { ...common, start: { x: 0, y: 0 }, end: { x: 72, y: 0 }, intent: "LineDimension" };
  const shape = createAnnotation("line", {
    ...{ ...line, startEnding: "None", endEnding: "None", leader: null, caption: null },
  });
  const scales = ["1:50", "1 in = 20 ft", `1/4" = 1'-0"`];
  const items = scales.map((scale) => ({ ...toolOf("length", [shape]), scale }));
  const written = chestSetToBtxSet({ id: "a", title: "A", version: 1, collapsed: false, items });
  // A point is 25.4 / 72 = 0.352778 mm on paper, which at 1:50 stands for 17.63889 mm. Only the
  // first item is checked like this, the one with 1:50.
  expect(written.set.items[0].raw).toMatch(/\/R\(1:50\)\/X\[<<\/Type\/NumberFormat\/U\(mm\)\/C 17\.63889/);
  const read = btxSetToChestSet(readBtx(writeBtx(written.set))[0]);
  // The scales must return as the same text in the same order; an equal ratio in another notation
  // would fail.
  expect(read.set.items.map(({ scale }) => scale)).toEqual(scales);
});

test("a perimeter comes back closed", () => {
  // The remainder gives the heights 0, 30 and 0, so the corners are (0, 0), (30, 30) and (60, 0),
  // without the first one repeated at the end.
  const points = [0, 30, 60].map((x) => ({ x, y: x % 60 }));
  const ring = createAnnotation("polygon", { ...common, points, shape: "free", cloudArcs: "equal" });
  const items = [toolOf("perimeter", [ring])];
  const written = chestSetToBtxSet({ id: "a", title: "A", version: 1, collapsed: false, items });
  const [back] = btxSetToChestSet(readBtx(writeBtx(written.set))[0]).set.items;
  expect([back.type, readXfdf(back.markup!).annotations[0].type]).toEqual(["perimeter", "polygon"]);
});

/*
 * Checks how markups become XFDF elements, and in several tests how they come back. The first
 * group fixes the exact text of single values. The later tests build a markup with
 * `createAnnotation`, write it with `writeXfdfElement` and look at the element, or read it again
 * with `readXfdfElement`, partly as another program would have written it. Edits run through
 * `updateAnnotation`, to see which foreign data outlives them. The constants and the markup with
 * extras are shared between tests, so a changed value shifts several expected numbers.
 */
import { BLACK, TRANSPARENT } from "@quorvel/core/geometry/colour";
import { attributeOf, childNamed, makeElement, serializeXml, textOf } from "@quorvel/core/guardedXml";
import { toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { makeScale } from "@quorvel/measure/scales/scale";
import { describe, expect, test } from "vitest";
import type { FreeTextMarkup, MarkupExtras } from "../../model/markupRecord";
import { daFontName } from "../../model/moves-and-reactions/daFontName";
import { colourOperands, numberText } from "../../model/numberTexts";
import { createAnnotation, updateAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdfElement } from "../documents";
import { angleText, rectText } from "./attributeTexts";
import { formatPdfDate } from "./dates";
import { defaultAppearanceText, defaultStyleText } from "./freeText";
import { writeXfdfElement } from "./writeElement";

/**
 * 80 wide and 40 high around the centre (140, 220); the callout point and the unrotated rects
 * below are worked out from these numbers.
 */
const BOX = { x1: 100, y1: 200, x2: 180, y2: 240 };
const TIMES = { createdAt: null, modifiedAt: null };

describe("value texts", () => {
  // The text has to be plain decimal: JavaScript itself would print 1e21 as "1e+21" and 1e-7 as
  // "1e-7". What rounds to nothing loses its minus sign too, and NaN becomes "0".
  test.each([
    [0.1 + 0.2, "0.3"],
    [1e-7, "0"],
    [-1e-7, "0"],
    [-0, "0"],
    [12.5, "12.5"],
    [-1 / 3, "-0.333333"],
    [1e21, "1000000000000000000000"],
    [Number.NaN, "0"],
  ])("number %d", (value, text) => expect(numberText(value)).toBe(text));

  test("rects grow to three decimals, angles are pulled onto right ones", () => {
    // Lower sides round down and upper sides up: 10.0004 gives 10, while 20.0001 gives 20.001.
    // Whole numbers stay as they are.
    expect(rectText({ x1: 10.0004, y1: 5, x2: 20.0001, y2: 7.5 })).toBe("10,5,20.001,7.5");
    // 359.8 is pulled onto the full turn, which counts as no angle and gives null; 45.12345 is too
    // far from a right angle and is only rounded.
    expect([359.8, 89.7, 45.12345, -90].map(angleText)).toEqual([null, "90", "45.123", "270"]);
  });

  // The 499 ms round down to second 05; from 500 on it would be 06. The clock shows local time, so
  // 03:04 less 3:30 falls on the evening before, at 23:34.
  test.each([
    [330, "D:20240102083405+05'30'"],
    [-210, "D:20240101233405-03'30'"],
    [0, "D:20240102030405Z"],
  ])("date at %d minutes east", (offset, text) =>
    expect(formatPdfDate(Date.UTC(2024, 0, 2, 3, 4, 5, 499), offset)).toBe(text),
  );

  // Without the check, the digits of the date would read "NaN".
  test("a time that is none is refused", () => expect(() => formatPdfDate(Number.NaN)).toThrow(RangeError));

  test("defaults of free text", () => {
    const font = { family: "Fira Sans!", size: 9.5, colour: BLACK, bold: true, underline: true, strikeout: true };
    const text = { colour: TRANSPARENT, font, align: "centre", verticalAlign: "middle" } as const;
    expect(colourOperands({ r: 255, g: 128, b: 0, a: 1 })).toBe("1 0.502 0");
    expect(daFontName("ARIAL", true, true)).toBe("HeBO");
    // The border is transparent, so the operands come from the black font colour. The font name
    // loses its blank and "!", whereas the style text keeps the family whole, in quotes because of
    // the blank.
    expect(defaultAppearanceText(text)).toBe("0 0 0 rg /FiraSans 9.5 Tf");
    expect(defaultStyleText(text)).toBe(
      "font: 'Fira Sans!' 9.5pt; text-align: center; text-vertical-align: middle; color: #000000; " +
        "font-weight: bold; text-decoration: underline line-through",
    );
  });
});

test("defaults are left out", () => {
  const markup = createAnnotation("ink", { page: 0, id: "i", strokes: [], highlighter: false, author: "", ...TIMES });
  expect(serializeXml(writeXfdfElement(markup))).toBe(
    '<ink page="0" rect="0,0,0,0" color="#000000" flags="print" name="i" title=""><inklist/></ink>',
  );
});

test.each(["square", "circle", "freetext"] as const)(
  "another program finds the box of a turned %s in its rect",
  (type) => {
    const more = { box: BOX, rotation: 30, strokeWidth: 3, border: { style: "cloudy", cloudIntensity: 2 }, page: 0 };
    // The callout ends in the middle of the box's left side after the turn by 30 degrees: 140 - 40
    // cos 30° = 105.36 and 220 - 40 sin 30° = 200. A change of box or rotation needs a new point
    // here.
    const text: Partial<FreeTextMarkup> = {
      kind: "callout",
      callout: {
        points: [
          { x: 10, y: 10 },
          { x: 60, y: 180 },
          { x: 105.36, y: 200 },
        ],
        ending: "OpenArrow",
      },
      font: { family: "Helvetica", size: 12, colour: BLACK },
      align: "left",
      verticalAlign: "top",
      autoSize: "none",
    };
    const markup = createAnnotation(type, { ...more, ...(type === "freetext" && text) } as never);
    const element = writeXfdfElement(markup);
    // Without the `quorvel-data` child, the box has to be worked out from what is left in the
    // element.
    const foreign = {
      ...element,
      children: element.children.filter((child) => typeof child === "string" || child.name !== "quorvel-data"),
    };
    const read = readXfdfElement(foreign) as FreeTextMarkup;
    // One decimal allows a difference of less than 0.05, as the written numbers are rounded.
    for (const side of ["x1", "y1", "x2", "y2"] as const) expect(read.box[side]).toBeCloseTo(BOX[side], 1);
  },
);

test.each(["square", "circle", "stamp", "freetext"])("a %s keeps the margins that another program gave it", (name) => {
  // The fringe runs left, top, right, bottom. Top and bottom differ, so exchanging them would
  // show.
  const margins = { rect: "10,20,110,120", fringe: "5,2,5,4" };
  const read = readXfdfElement(makeElement(name, [["page", 0], ["rotation", 30], ...Object.entries(margins)]))!;
  const written = writeXfdfElement(read);
  expect({ rect: attributeOf(written, "rect"), fringe: attributeOf(written, "fringe") }).toEqual(margins);
});

test("a measure that is written for other programs leaves the markup's own as it is", () => {
  const settings = { scale: makeScale(1, "in", 10, "ft"), precision: { display: "decimal", places: 2 } } as const;
  const markup = createAnnotation("line", {
    page: 0,
    start: { x: 0, y: 0 },
    end: { x: 72, y: 0 },
    startEnding: "None",
    endEnding: "None",
    leader: null,
    caption: null,
    measure: { kind: "distance", settings, label: "" },
  });
  // The same length in other units: 10 ft are 3.048 m. The attribute must show metres, while
  // reading must bring back the feet.
  const shown = toPdfMeasure({ ...settings, scale: makeScale(1, "in", 3.048, "m") });
  const element = writeXfdfElement(markup, { measure: () => shown });
  expect(attributeOf(childNamed(element, "measure")!, "scale")).toBe("1 in = 3.048 m");
  expect(readXfdfElement(element)?.measure).toEqual(markup.measure);
});

describe("kept extras after an edit", () => {
  const bytes = JSON.stringify({
    "trn-wrapped-text-lines": "[]",
    "trn-annot-no-move": "true",
    "trn-unheard-of": "1",
    "trn-unrotated-rect": "0,0,1,1",
    mine: 1,
  });
  const extras: MarkupExtras = {
    attributes: ["fill-pattern", "xmlns:x", "style", "vendor"].map((name) => ({ name, value: "v" })),
    children: [
      makeElement("trn-custom-data", [["bytes", bytes]]),
      makeElement("popup", [["page", 0]]),
      makeElement("other"),
    ],
    raw: {},
  };
  const text = createAnnotation("freetext", {
    page: 0,
    box: BOX,
    rotation: 30,
    kind: "plain",
    callout: null,
    font: { family: "Helvetica", size: 12, colour: BLACK },
    align: "left",
    verticalAlign: "top",
    autoSize: "none",
    extras,
  });

  // The third column lists the keys that survive, in their old order. New contents drop the
  // wrapped lines, a move of the same size keeps them, and `trn-unheard-of` goes in both cases.
  test.each([
    ["text", { contents: "new" }, ["trn-annot-no-move", "trn-unrotated-rect", "mine"]],
    [
      "place",
      { page: 4, box: { ...BOX, x1: 110, x2: 190 } },
      ["trn-wrapped-text-lines", "trn-annot-no-move", "trn-unrotated-rect", "mine"],
    ],
  ])("%s", (_, patch, keys) => {
    const after = updateAnnotation(text, patch);
    const [data, popup, ...rest] = after.extras!.children;
    expect(Object.keys(JSON.parse(attributeOf(data, "bytes")!))).toEqual(keys);
    // The popup follows its markup to page 4, and the unknown `other` child is gone.
    expect([attributeOf(popup, "page"), rest]).toEqual([String(after.page), []]);
    expect(after.extras!.attributes.map(({ name }) => name)).toEqual(["fill-pattern", "xmlns:x", "style"]);
  });

  test("the unrotated rect follows the box and goes with the turn", () => {
    const dataAfter = (patch: object) =>
      JSON.parse(attributeOf(updateAnnotation(text, patch).extras!.children[0], "bytes")!)["trn-unrotated-rect"];
    // The sides lie about half a unit outside the box, as 180 becoming 180.5 shows, and the
    // rotation of 30 doesn't enter into them.
    expect(dataAfter({ box: { ...BOX, x1: 110.12345 } })).toBe("109.624,199.5,180.5,240.5");
    expect(dataAfter({ rotation: 90 })).toBeUndefined();
  });

  test("nothing is dropped while only the date changes", () => {
    const kept = { ...extras, children: extras.children.slice(1) };
    const dated = { ...text, extras: kept };
    // `toBe` asks for the very same object, so even an equal copy would fail. `vendor` and
    // `other`, which the edits above drop, are still in it.
    expect(updateAnnotation(dated, { modifiedAt: 5 }).extras).toBe(kept);
  });
});

test("an area's turned caption is told to the other viewer once", () => {
  const settings = { scale: makeScale(1, "mm", 100, "mm"), precision: { display: "decimal", places: 2 } } as const;
  // Only the first corner of `BOX` is used, as the point (100, 200).
  const points = [BOX, { x1: 5, y1: 5 }, { x1: 90, y1: 9 }].map(({ x1, y1 }) => ({ x: x1, y: y1 }));
  const measure = { kind: "area" as const, settings, label: "", captionTurn: 30, captionOffset: { x: 1, y: 2 } };
  const area = createAnnotation("polygon", { page: 0, points, shape: "free", cloudArcs: "equal", measure });
  const element = writeXfdfElement(area);
  const data = JSON.parse(attributeOf(childNamed(element, "trn-custom-data")!, "bytes")!);
  expect(data["trn-caption-rotation"]).toBe("30");
  // The options are JSON text inside JSON, hence the second parse. The offset's y changes its sign
  // on the way out, from 2 to -2.
  expect(JSON.parse(data["trn-measurement-caption-options"]).captionOffset).toEqual({ x: 1, y: -2 });

  const read = readXfdfElement(element)!;
  // Writing what was read must replace the caption data: a kept element beside a new one would
  // tell the other viewer both 30 and 45.
  const turned = writeXfdfElement(updateAnnotation(read, { measure: { ...read.measure!, captionTurn: 45 } }));
  expect(turned.children.filter((child) => typeof child !== "string" && child.name === "trn-custom-data")).toHaveLength(
    1,
  );
  expect(attributeOf(childNamed(turned, "trn-custom-data")!, "bytes")).toContain('"trn-caption-rotation":"45"');
  expect(textOf(childNamed(turned, "quorvel-data")!)).toContain('"turn":45');
});

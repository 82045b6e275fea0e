/*
 * Tests the way between markups and the annotations of .btx tools in both directions. The first
 * tests take the PDF syntax alone, as read and written text and as refused text. The next send
 * markups through `markupToBtxAnnotation` and back through `markupOf`, and the rest feed
 * hand-written dictionaries, wrapped by `toolOf`, to the reader to fix its defaults, its limits
 * and the cases in which it gives nothing.
 */
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { expect, test } from "vitest";
import type { BtxItem } from "../file/btxToolSet";
import { markupToBtxAnnotation } from "./fromMarkup";
import { btxMeasureOf } from "./measureText";
import { parseMarkupDictionary, writeMarkupDictionary } from "./syntax";
import { btxAnnotationToMarkup } from "./toMarkup";

const PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";
/**
 * `markupOf` answers any request for a picture with this one, so the stamp can be compared with
 * the markup it came from.
 */
const image = { mimeType: "image/png", dataBase64: PIXEL, pixelWidth: 1, pixelHeight: 1 } as const;

/**
 * `fields` is spread last and so replaces any of the defaults before it.
 */
const toolOf = (type: string, raw: string, fields: Partial<BtxItem> = {}): BtxItem => ({
  ...{ id: "", name: "", type: `Bluebeam.PDF.Annotations.${type}`, raw, x: 0, y: 0, index: 0, version: 1 },
  ...{ mode: "drawing", scale: null, children: [], resources: [], sequence: null, action: null, unknown: [] },
  ...fields,
});
const markupOf = (item: BtxItem, point?: { x: number; y: number }) =>
  btxAnnotationToMarkup(item, 0, { point, pictureOf: () => image });

// Comments and text after the closing >> are skipped, and the second of two equal keys wins. In
// strings \101 is A, a backslash before a line end joins the lines, and an unknown escape such as
// \q leaves its letter. Hex digits may have spaces between them, and an odd last one is filled up
// with 0, so <4 1 4> is 41 40, or A@. Small numbers are rounded away: -0.000001 is written as 0,
// without a sign.
test.each([
  ["<</A 12 0 R/B[1 2 R 3]/C true/D null>>", "<</A 12 0 R/B[1 2 R 3]/C true/D null>>"],
  ["% head\n<< /A#20B (a\\(b\\)\\101\\\r\nc(d)) /A#20B 1 >> rest", "<</A#20B 1>>"],
  ["<</S(a\\(b\\)\\101\\\r\nc(d)\\q\r\n)/H<4 1 4>>>", "<</S(a\\(b\\)Ac\\(d\\)q\\r\\n)/H(A@)>>"],
  ["<</N[.1 -0.000001 +3. 1.234567]/X<</Y/Z#23>>>>", "<</N[0.1 0 3 1.23457]/X<</Y/Z#23>>>>"],
])("the dictionary %s is read and written", (text, written) => {
  expect(writeMarkupDictionary(parseMarkupDictionary(text))).toBe(written);
});

// The two texts built by repetition go past limits of the reader, one with 40 arrays inside each
// other and one with 65,537 numbers in one array. In the last case R would end a reference, but
// the x behind it makes the word Rx, which means nothing.
test.each([
  ["(a)", "does not start with <<"],
  [`<</A${"[".repeat(40)}`, "nested too deep"],
  ["<</A ", "ends early"],
  ["<</A(b", "unterminated string"],
  ["<</A<41", "unterminated hex string"],
  ["<</A<4x>>>", "bad hex string"],
  ["<</A[1", "unterminated array"],
  [`<</A[${"0 ".repeat(65_537)}]>>`, "array too long"],
  ["<</A 1", "unterminated dictionary"],
  ["<<1 2>>", "key is not a name"],
  ["<</A[1 2 Rx]>>", "unexpected 'Rx'"],
])("%.20s is refused: %s", (text, detail) => {
  const error = { name: "BtxError", message: `markup dictionary: ${detail}` };
  expect(() => parseMarkupDictionary(text)).toThrow(expect.objectContaining(error));
});

const red = { r: 208, g: 49, b: 45, a: 1 };
/**
 * The sign ≥ has no place in a single byte, so this subject must go through UTF-16, while the
 * contents fit into plain bytes. The parentheses and the carriage return have to be escaped to
 * survive.
 */
const look = { page: 0, colour: red, strokeWidth: 2.5, subject: "Größe ≥ 5 (a)", contents: "line\rline" };
const box = { x1: 10, y1: 20, x2: 90, y2: 60 };
const points = [
  { x: 10, y: 10 },
  { x: 60.5, y: 50 },
  { x: 100, y: 12 },
];
const text = {
  ...{ ...look, box },
  ...({ align: "left", verticalAlign: "top", autoSize: "none" } as const),
  font: { family: "Open Sans", size: 11, colour: red, bold: true, italic: true },
} as const;
const ends = { startEnding: "Circle", endEnding: "ClosedArrow" } as const;

// Values that have no entry of their own are chosen to match what the reader can know: the name of
// the stamp equals its subject, and the intents of the ink, the callout and the stamp are those
// which the writer sets for them. The callout has a rotation of 0 since none is written for
// callouts. The fill with an alpha of 0.25 passes through the extra entry for fill opacity.
test.each<Annotation>([
  createAnnotation("square", { ...look, box, rotation: 30, fillColour: { r: 255, g: 0, b: 0, a: 1 }, opacity: 0.5 }),
  createAnnotation("circle", {
    ...{ ...look, box, rotation: 0, fillColour: { r: 255, g: 0, b: 0, a: 0.25 } },
    border: { style: "dashed", dashes: [4, 2] },
  }),
  createAnnotation("square", { ...look, box, rotation: 0, border: { style: "cloudy", cloudIntensity: 1 } }),
  createAnnotation("line", { ...look, ...ends, start: points[0], end: points[1], leader: null, caption: null }),
  createAnnotation("polyline", { ...look, ...ends, points }),
  createAnnotation("polygon", { ...look, points, shape: "free", cloudArcs: "equal", intent: "PolygonDimension" }),
  createAnnotation("ink", { ...look, strokes: [points, points], highlighter: true, intent: "InkHighlight" }),
  createAnnotation("freetext", { ...text, rotation: 90, kind: "plain", callout: null }),
  createAnnotation("freetext", {
    ...{ ...text, rotation: 0, kind: "plain", callout: null, align: "right", verticalAlign: "middle" },
    font: { ...text.font, underline: true, strikeout: true },
  }),
  createAnnotation("freetext", {
    ...{ ...text, rotation: 0, kind: "callout", intent: "FreeTextCallout" },
    callout: {
      points: [
        { x: 0, y: 0 },
        { x: 5, y: 30 },
        { x: 10, y: 40 },
      ],
      ending: "OpenArrow",
    },
  }),
  createAnnotation("stamp", { ...look, box, rotation: 0, name: look.subject, image, intent: "SquareImage" }),
])("a $type comes back from its tool as it was", (markup) => {
  const back = markupOf(markupToBtxAnnotation(markup)!)!;
  // Numbers are compared to four decimals, so tiny differences from calculating there and back
  // don't count. The pass through JSON also drops fields that are undefined.
  const rounded = (record: Annotation) =>
    JSON.parse(
      JSON.stringify(record, (_, value) => (typeof value === "number" ? Math.round(value * 1e4) / 1e4 : value)),
    );
  // A tool carries neither the id nor the times of its markup, so these are taken over before
  // comparing.
  const { id, createdAt, modifiedAt } = markup;
  expect(rounded({ ...back, id, createdAt, modifiedAt })).toEqual(rounded(markup));
});

test("a count goes where it is placed, and keeps its group by its name", () => {
  const note = { icon: "Circle", open: false, state: null, stateModel: null } as const;
  const count = { group: "Lamps", size: 14 };
  // Without a subject the group gives the item its name. A marker of size 14 about (5, 5) reaches
  // from -2 to 12, hence the -2 expected for x and y.
  const markup = createAnnotation("text", { ...note, page: 0, position: { x: 5, y: 5 }, count });
  const item = markupToBtxAnnotation(markup)!;
  expect(item).toMatchObject({ name: "Lamps", mode: "properties", x: -2, y: -2 });
  expect(markupOf(item, { x: 70, y: 80 })).toMatchObject({ position: { x: 70, y: 80 }, count });
  // With no point given, the first pair in Vertices is the position.
  expect(markupOf(toolOf("AnnotationMeasureCount", "<</Vertices[3 4]>>"))).toMatchObject({ position: { x: 3, y: 4 } });
});

// Rect includes the outline: with a width of 2, one unit comes off each side, and 10 to 110
// becomes 11 to 109. A colour of two components is none, so black is used, and a width of 5000 is
// held to 1000. In the font declaration 700 is the weight and 12pt the size, and the first family
// in the list is taken. Five numbers make no points, so that text becomes a plain one and loses
// its callout intent.
test.each([
  ["AnnotationSquare", "<</Rect[10 20 110 70]/C[1 0 0]/BS<</W 2/S/S>>>>", { box: { x1: 11, y1: 21, x2: 109, y2: 69 } }],
  [
    "AnnotationSquare",
    "<</Rect[0 0 9 9]/C[1 0]/BS<</W 5000>>/BE<</S/C/I 7>>>>",
    { colour: { r: 0 }, strokeWidth: 1000 },
  ],
  [
    "AnnotationFreeText",
    "<</Rect[0 0 9 9]/DA(/HeBo 14 Tf 0 0 1 rg)>>",
    { font: { family: "Helvetica", size: 14, bold: true } },
  ],
  [
    "AnnotationFreeText",
    "<</Rect[0 0 9 9]/DS(font: italic 700 12pt 'Arial',x)>>",
    { font: { family: "Arial", italic: true } },
  ],
  ["AnnotationFreeText", "<</Rect[0 0 9 9]/IT/FreeTextCallout/CL[1 2 3 4 5]>>", { kind: "plain", intent: null }],
])("%s of another program: %s", (type, raw, expected) => {
  expect(markupOf(toolOf(type, raw))).toMatchObject(expected);
});

// In order: a dictionary that can't be parsed, no Rect, a stroke of one point, a polygon of two
// points, a count with neither Vertices nor a given place, and an unknown type. Even the first
// gives null and doesn't throw.
test.each([
  ["AnnotationSquare", "<<"],
  ["AnnotationCircle", "<</C[1 0 0]>>"],
  ["AnnotationInk", "<</InkList[[1 2]]>>"],
  ["AnnotationPolygon", "<</Vertices[1 2 3 4]>>"],
  ["AnnotationMeasureCount", "<<>>"],
  ["AnnotationOther", "<</Rect[0 0 9 9]>>"],
])("%s without what it needs gives no markup: %s", (type, raw) => {
  expect(markupOf(toolOf(type, raw))).toBeNull();
});

test("the scale of a measuring tool stands in it or in a resource", () => {
  // The name BBObjPtr_M1 leads to the resource with the id M1, whose bytes are a dictionary in the
  // same syntax.
  const resources = [{ id: "M1", data: new TextEncoder().encode("<</R(1 in = 20 ft)>>") }];
  expect(btxMeasureOf(toolOf("", "<</Measure/BBObjPtr_M1>>", { resources }))).toBe("1 in = 20 ft");
  expect(btxMeasureOf(toolOf("", "<</BBMeasure<</R( 1:50\\n)>>>>"))).toBe("1:50");
  expect(btxMeasureOf(toolOf("", "<</Measure<</R<FEFF0031003A00350030>>>>>"))).toBe("1:50");
  // 65 characters are too many for a scale, and the result is null rather than a shortened text.
  expect(btxMeasureOf(toolOf("", `<</Measure<</R(${"1".repeat(65)})>>>>`))).toBeNull();
});

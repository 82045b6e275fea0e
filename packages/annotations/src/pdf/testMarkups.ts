/*
 * Builds fixed sets of sample annotations for a sheet of 800 by 500: one function lays drawings
 * out in a grid of cells, the other stacks free texts in a column. For the grid, a table of
 * functions is walked by index; the index gives the cell and the id, and each function turns the
 * cell and some common base fields into a finished annotation. The texts are a table of partial
 * fields laid over shared defaults. In both, later spreads win, so the order of the fields
 * matters.
 */
import { parseHexColour, TRANSPARENT } from "@quorvel/core/geometry/colour";
import type { Colour, Point, Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { linkToXfdf } from "@quorvel/core/links/linkRecord";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { toolNameOf } from "../geometry/bounds/measured";
import { LINE_ENDINGS } from "../geometry/paths/pathOp";
import { hatchExtrasFor } from "../model/data-records/hatchSettings";
import { type Annotation, type MarkupBase, type MarkupBorder, SOLID_BORDER } from "../model/markupRecord";
import { createAnnotation, type NewMarkup } from "../model/operations/createAndUpdate";

/**
 * Y grows upwards, as on a PDF page, so both layouts start from `height` and subtract. The width
 * has to stay a multiple of the cell's: 800 / 100 gives 8 columns, while a fraction would upset
 * the remainder and the floor that place the samples.
 */
export const SHEET = { width: 800, height: 500 };

const CELL = { width: 100, height: 70 };
const COLUMNS = SHEET.width / CELL.width;
/**
 * Kept free on each side of a cell, so a drawing gets 100 - 28 = 72 by 70 - 28 = 42. The column of
 * texts starts at this distance from the left as well.
 */
const MARGIN = 14;

/**
 * The `!` only quiets the type checker: a string that can't be parsed would pass unnoticed here,
 * so give it well-formed literals.
 */
const colour = (hex: string): Colour => parseHexColour(hex)!;
const RED = colour("#D03020");
const BLUE = colour("#2050C0");
const PALE = colour("#FFE9A0");
/**
 * The stamp that uses this states its type and its size of 2 by 2 pixels separately, so another
 * picture needs those fields changed too.
 */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR4nGP4z8DAwMDAxMDAwMDAAAANHQEDasKb6QAAAABJRU5ErkJggg==";
const settings: MeasureSettings = {
  scale: makeScale(1, "cm", 1, "m"),
  precision: { display: "decimal", places: 2 },
};
/**
 * The order counts: polylines take the first three, which leaves out the cloudy ones, and a free
 * text takes `BORDERS[3]`. The third is dashed without saying how long the dashes are.
 */
const BORDERS: readonly MarkupBorder[] = [
  SOLID_BORDER,
  { style: "dashed", dashes: [6, 3] },
  { style: "dashed" },
  { style: "cloudy", cloudIntensity: 1 },
  { style: "cloudy", cloudIntensity: 2, dashes: [4, 2] },
];

/** A drawing in one cell of the sheet. */
type Sample = (cell: Rect, base: Partial<MarkupBase> & { readonly page: number }) => Annotation;

/**
 * Counterclockwise from the lower left. The first point isn't repeated at the end, so an ink
 * stroke made of these stays open on the left.
 */
const corners = ({ x1, y1, x2, y2 }: Rect): Point[] => [
  { x: x1, y: y1 },
  { x: x2, y: y1 },
  { x: x2, y: y2 },
  { x: x1, y: y2 },
];
/**
 * Up to the middle of the top edge and down again: the first cell gives (14, 444), (50, 486), (86,
 * 444).
 */
const zigzag = ({ x1, y1, x2, y2 }: Rect): Point[] => [
  { x: x1, y: y1 },
  { x: (x1 + x2) / 2, y: y2 },
  { x: x2, y: y1 },
];
const plainFont = { family: "Helvetica", size: 11, colour: BLUE };
/**
 * Spread before a sample's own fields, which may then replace `kind`, `align` or `callout`. `as
 * const` keeps the strings as literal types instead of widening them to `string`.
 */
const plainText = {
  callout: null,
  kind: "plain",
  font: plainFont,
  align: "left",
  verticalAlign: "top",
  autoSize: "none",
} as const;
const line = (cell: Rect) => ({ start: { x: cell.x1, y: cell.y1 }, end: { x: cell.x2, y: cell.y2 - 10 } });
/**
 * Has to come before a sample's own endings, leader or caption, or it would set them back to none.
 */
const noLine = { leader: null, caption: null, startEnding: "None", endEnding: "None" } as const;

/**
 * An entry's place decides its cell and its id, so one put in the middle shifts those that follow.
 * Seven rows of 8 cells fit on the sheet, 56 in all; 42 entries don't come from `LINE_ENDINGS`, so
 * more than 14 endings would push the last samples below the bottom edge. Text markups get two
 * strips 14 high, the upper one first, like a passage that runs over two lines.
 */
const SAMPLES: readonly Sample[] = [
  ...LINE_ENDINGS.map<Sample>(
    (ending) => (cell, base) =>
      createAnnotation("line", {
        ...base,
        ...line(cell),
        ...noLine,
        startEnding: ending,
        endEnding: ending,
        fillColour: PALE,
      }),
  ),
  ...BORDERS.flatMap<Sample>((border) => [
    (cell, base) => createAnnotation("square", { ...base, box: cell, rotation: 0, border, fillColour: PALE }),
    (cell, base) => createAnnotation("circle", { ...base, box: cell, rotation: 20, border }),
    (cell, base) =>
      createAnnotation("polygon", { ...base, points: zigzag(cell), shape: "free", cloudArcs: "random", border }),
  ]),
  ...BORDERS.slice(0, 3).map<Sample>(
    (border) => (cell, base) =>
      createAnnotation("polyline", {
        ...base,
        points: zigzag(cell),
        startEnding: "None",
        endEnding: "OpenArrow",
        border,
      }),
  ),
  ...(["diagonal", "cross"] as const).flatMap<Sample>((pattern) => [
    (cell, base) =>
      createAnnotation("square", {
        ...base,
        box: cell,
        rotation: 15,
        fillColour: BLUE,
        extras: hatchExtrasFor("square", { pattern }),
      }),
    (cell, base) =>
      createAnnotation("polygon", {
        ...base,
        points: corners(cell),
        shape: "rectangle",
        cloudArcs: "equal",
        fillColour: BLUE,
        extras: hatchExtrasFor("polygon", { pattern, angle: 20 }),
      }),
  ]),
  (cell, base) => createAnnotation("ink", { ...base, strokes: [zigzag(cell), corners(cell)], highlighter: false }),
  (cell, base) =>
    createAnnotation("ink", { ...base, strokes: [zigzag(cell)], highlighter: true, strokeWidth: 10, colour: PALE }),
  ({ x1, y1, x2, y2 }, base) =>
    createAnnotation("arc", {
      ...base,
      points: [
        { x: x1, y: y1 },
        { x: x1 + 30, y: y2 },
        { x: x2, y: y1 },
      ],
    }),
  (cell, base) => createAnnotation("caret", { ...base, box: cell, rotation: 0, symbol: "P" }),
  (cell, base) =>
    createAnnotation("freetext", {
      ...base,
      ...plainText,
      box: cell,
      rotation: 0,
      contents: "Plain (text) \\ in\ntwo lines",
    }),
  (cell, base) =>
    createAnnotation("freetext", {
      ...base,
      ...plainText,
      box: cell,
      rotation: 10,
      contents: "Centred and turned",
      align: "centre",
      border: BORDERS[3],
      fillColour: PALE,
    }),
  (cell, base) =>
    createAnnotation("freetext", {
      ...base,
      ...plainText,
      box: cell,
      rotation: 0,
      kind: "typewriter",
      colour: TRANSPARENT,
      contents: "A justified text that takes more than one line",
      align: "justify",
    }),
  (cell, base) => {
    // Gives up 30 at the left for the callout line; in the first cell, x would run from 44 to 86.
    const box = { ...cell, x1: cell.x1 + 30 };
    // From the cell's lower left corner over a knee to the middle of the box's left edge. The last
    // point is taken from `box`, so the line still meets it when the box changes.
    const points = [
      { x: cell.x1, y: cell.y1 },
      { x: cell.x1 + 15, y: cell.y1 + 20 },
      { x: box.x1, y: (box.y1 + box.y2) / 2 },
    ];
    return createAnnotation("freetext", {
      ...base,
      ...plainText,
      box,
      rotation: 0,
      kind: "callout",
      callout: { points, ending: "ClosedArrow" },
      contents: "Callout",
    });
  },
  (cell, base) => {
    // Holds the same words as `contents` below; change both together, or the plain and the
    // formatted text disagree.
    const richContents =
      '<body xmlns="http://www.w3.org/1999/xhtml"><p><span style="font-weight:bold">Bold</span> and plain</p></body>';
    return createAnnotation("freetext", {
      ...base,
      ...plainText,
      box: cell,
      rotation: 0,
      contents: "Bold and plain",
      richContents,
    });
  },
  ({ x1, y2 }, base) =>
    createAnnotation("text", {
      ...base,
      position: { x: x1, y: y2 },
      icon: "Note",
      open: false,
      state: null,
      stateModel: null,
      count: null,
      contents: "A note – Ж",
    }),
  ({ x1, y2 }, base) =>
    createAnnotation("text", {
      ...base,
      position: { x: x1, y: y2 },
      icon: "Check",
      open: false,
      state: null,
      stateModel: null,
      count: { group: "Doors" },
    }),
  (cell, base) => createAnnotation("stamp", { ...base, box: cell, rotation: 0, name: "For Review!", image: null }),
  (cell, base) =>
    createAnnotation("stamp", {
      ...base,
      box: cell,
      rotation: 30,
      name: "!!!",
      image: { mimeType: "image/png", dataBase64: PICTURE, pixelWidth: 2, pixelHeight: 2 },
    }),
  ...(["highlight", "underline", "strikeout", "squiggly"] as const).map<Sample>(
    (type) => (cell, base) =>
      createAnnotation(type, {
        ...base,
        quads: [quadFromRect({ ...cell, y1: cell.y2 - 14 }), quadFromRect({ ...cell, y2: cell.y1 + 14 })],
      }),
  ),
  (cell, base) =>
    createAnnotation("line", {
      ...base,
      ...line(cell),
      ...noLine,
      leader: { length: 12, extension: 4, offset: 2 },
      measure: { kind: "distance", settings, label: "" },
      caption: { show: true, position: "top", offset: { x: 0, y: 0 } },
    }),
  (cell, base) =>
    createAnnotation("polygon", {
      ...base,
      points: corners(cell),
      shape: "free",
      cloudArcs: "equal",
      measure: { kind: "area", settings, label: "" },
      fillColour: { ...BLUE, a: 0.25 },
    }),
  (rect, base) => {
    const element = linkToXfdf({
      id: "link",
      page: 0,
      rect,
      target: { kind: "uri", uri: "https://example.org/" },
      source: "markup",
    });
    // `id` comes after `base` and replaces the `sample (n)` one, so that the annotation and its
    // XFDF element carry the same id.
    return createAnnotation("unknown", { ...base, element, id: "link" });
  },
];

/** Markups of every kind that a PDF can hold, with every border, hatch and line ending, side by side. */
export function sampleMarkups(): Annotation[] {
  // Fixed and in UTC, so the times differ neither between runs nor between time zones.
  const time = Date.UTC(2026, 0, 2, 3, 4, 5);
  return SAMPLES.map((sample, index) => {
    const x1 = (index % COLUMNS) * CELL.width + MARGIN;
    // Rows go down from the top. Index 9 is column 1 of row 1: x from 114 to 186, y from 374 to
    // 416.
    const y2 = SHEET.height - Math.floor(index / COLUMNS) * CELL.height - MARGIN;
    const cell = { x1, y1: y2 - CELL.height + 2 * MARGIN, x2: x1 + CELL.width - 2 * MARGIN, y2 };
    const id = `sample (${index})`;
    const markup = sample(cell, {
      id,
      page: 0,
      colour: RED,
      strokeWidth: 2,
      author: "Ann",
      createdAt: time,
      modifiedAt: time,
    });
    // The name is worked out from the finished markup, so it can't be among the base fields.
    return { ...markup, toolName: toolNameOf(markup) };
  });
}

/**
 * The first paragraph is wider than the box of 280 at size 11, so it wraps and has a line to
 * stretch; the second is nothing but a last line.
 */
const PARAGRAPHS = "Both edges of this paragraph are straight, but for those of its last line.\nThe next one is short.";
/**
 * Entries without a `font` fall back to `plainFont`. Those written from right to left mix in
 * digits and brackets, which have to keep their reading order, and two carry vowel marks that
 * combine with the letter before them.
 */
const TEXTS: readonly Partial<NewMarkup<"freetext">>[] = [
  {
    contents: "One bold word",
    richContents: "<body><p>One <b>bold</b> word</p></body>",
    font: { ...plainFont, family: "ArialMT" },
  },
  { contents: "Letters that lean", font: { ...plainFont, family: "Roboto", italic: true } },
  { contents: PARAGRAPHS, align: "justify" },
  { contents: PARAGRAPHS, align: "justify", font: { ...plainFont, family: "Open Sans" } },
  { contents: "غرفة المعيشة (رقم 12) بمساحة 3.5 متر [مراجعة]", align: "right" },
  { contents: "خُطَّةُ الطّابِقِ (أ) 4 × 3", align: "right", font: { ...plainFont, family: "Inter", bold: true } },
  { contents: "חדר שינה (מס׳ 12) בשטח 3.5 × 4 מ׳ [לבדיקה] Plan A", align: "right" },
  { contents: "שָׁלוֹם (שִׂים לֵב) 7", align: "right" },
  { contents: "居間（3.5 m）の壁は「耐火」とする。", align: "centre" },
  {
    contents: "거실 벽 12층 图纸门窗",
    richContents: "<body><p>거실 <b>벽</b> 12층 图纸<b>门窗</b></p></body>",
  },
];

/** Free texts in several scripts and fonts, one below the other. */
export function sampleTexts(page: number): Annotation[] {
  // Ten texts get 50 each, so a new entry makes every box lower.
  const height = SHEET.height / TEXTS.length;
  return TEXTS.map((fields, index) => {
    const y2 = SHEET.height - index * height - 5;
    // 40 high, with 5 free above and below: the first runs from 455 to 495, the last from 5 to 45.
    const box = { x1: MARGIN, y1: y2 - height + 10, x2: MARGIN + 280, y2 };
    return createAnnotation("freetext", {
      ...plainText,
      id: `text (${index})`,
      page,
      box,
      rotation: 0,
      colour: RED,
      ...fields,
    });
  });
}

/*
 * Checks the XFDF writer and reader against each other: a markup that is written and read must
 * keep its fields, and writing it again must give the same text. Most cases come from the table
 * MARKUPS, built with make over the fields in COMMON, and plain strips what only a read markup
 * carries so that both sides can be compared. The later tests use texts made by hand for foreign
 * elements, refused documents, extreme values, commands, writing in slices and dates.
 */
import { BLUE, RED } from "@quorvel/core/geometry/colour";
import type { Colour } from "@quorvel/core/geometry/geometry";
import { rectCorners } from "@quorvel/core/geometry/rect";
import { makeElement } from "@quorvel/core/guardedXml";
import { type MeasureSettings, makeScale } from "@quorvel/measure/scales/scale";
import { SaxesParser } from "saxes";
import { describe, expect, test } from "vitest";
import type { Annotation, MarkupMeasure, MarkupOf, MarkupType } from "../model/markupRecord";
import { createAnnotation, type NewMarkup, updateAnnotation } from "../model/operations/createAndUpdate";
import {
  readXfdf,
  readXfdfCommands,
  writeXfdf,
  writeXfdfCommands,
  writeXfdfInSlices,
  type XfdfCommands,
} from "./documents";
import type { XfdfWarning } from "./reader/readerOptions";

const BOX = { x1: 100.1234567, y1: 200, x2: 180, y2: 240.5 };
const POINTS = [
  { x: 10, y: 20 },
  { x: 110.5, y: 20 },
  { x: 110.5, y: 90 },
  { x: 10, y: 90 },
];
/**
 * Partly transparent, so that the alpha of a fill has to survive the round trip along with its
 * channels.
 */
const SHEER: Colour = { r: 1, g: 2, b: 3, a: 0.35 };
const ONE_PIXEL_PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
/**
 * Months count from 0 in Date.UTC. The author holds characters that XML must escape, the subject
 * is empty but not missing, and the 700 milliseconds have to come back as well, because the round
 * trip compares createdAt exactly.
 */
const COMMON = {
  page: 3,
  createdAt: Date.UTC(2024, 1, 29, 23, 59, 58, 700),
  modifiedAt: Date.UTC(2025, 5, 1),
  author: 'Ann <a&b> "c"',
  subject: "",
  colour: RED,
};

/**
 * The given fields come last and so win over COMMON, as when the typewriter case sets a colour of
 * its own. The cast keeps the compiler from checking the merged object, though the fields
 * themselves are still checked against the type.
 */
function make<T extends MarkupType>(type: T, fields: Omit<NewMarkup<T>, "page">): MarkupOf<T> {
  return createAnnotation(type, { ...COMMON, toolName: "some-tool", ...fields } as unknown as NewMarkup<T>);
}

/**
 * The spread isn't deep: a setting in more replaces the default of the same name as a whole.
 */
function measured(kind: MarkupMeasure["kind"], more: Partial<MeasureSettings> = {}): MarkupMeasure {
  const settings = {
    scale: makeScale(0.25, "in", 1, "ft-in"),
    precision: { display: "fraction", denominator: 16 },
    ...more,
  } as const;
  return { kind, settings, label: "" };
}

/**
 * The family name ends in the word Bold while no bold flag is set, and the two must not be mixed
 * up in reading.
 */
const FONT = { family: "Arial Rounded MT Bold", size: 13.5, colour: BLUE };
const FREE_TEXT = { box: BOX, rotation: 0, font: FONT, contents: "one\ntwo", verticalAlign: "middle" } as const;
const NOTE = { position: { x: 50, y: 60 }, icon: "Key", open: false, state: null, stateModel: null, count: null };
const LINE = { start: POINTS[0], end: POINTS[2], startEnding: "Slash", endEnding: "ROpenArrow" } as const;

/**
 * Each entry pairs a test's title with its markup. Several sit at an edge, such as a stroke width
 * of 0, an empty list of quads, a stroke of a single point, a border colour of alpha 0 and a turn
 * with nine decimals. A new entry is also run with foreign extras and lends its type to the test
 * of extreme values.
 */
const MARKUPS: readonly (readonly [string, Annotation])[] = [
  ["line", make("line", { ...LINE, leader: null, caption: null, border: { style: "dashed", dashes: [4, 0.5] } })],
  [
    "dimension with a leader and a label of its own",
    updateAnnotation(
      make("line", {
        ...LINE,
        leader: { length: -12, extension: 3, offset: 0 },
        caption: { show: true, position: "top", offset: { x: 0, y: -4.25 } },
        measure: { ...measured("distance"), showCaption: false, captionOffset: { x: 1, y: 2 } },
      }),
      { contents: "north wall" },
    ),
  ],
  ["polyline", make("polyline", { points: POINTS, startEnding: "None", endEnding: "Circle", intent: "PolyLineCloud" })],
  [
    "closed perimeter",
    make("polygon", {
      points: POINTS,
      shape: "free",
      cloudArcs: "equal",
      measure: {
        ...measured("perimeter", {
          style: { inchMarks: true, unitPosition: "none" },
          arcLabels: { length: "Länge", radius: "Radius", angle: "Winkel" },
        }),
        captionTurn: 20,
      },
      data: { "takeoff.kind": "closed-perimeter", "quorvel.bulge": [0, 0.5, 0, 0] },
    }),
  ],
  [
    "area with a turned caption",
    make("polygon", {
      points: POINTS,
      shape: "rectangle",
      cloudArcs: "equal",
      fillColour: SHEER,
      measure: { ...measured("area"), captionTurn: 30 },
    }),
  ],
  [
    "random cloud",
    make("polygon", {
      points: POINTS,
      shape: "free",
      cloudArcs: "random",
      border: { style: "cloudy", cloudIntensity: 1.5, dashes: [3] },
    }),
  ],
  ["square, turned a little", make("square", { box: BOX, rotation: 0.25, fillColour: SHEER, strokeWidth: 0 })],
  [
    "circle",
    make("circle", { box: BOX, rotation: 33.123456789, measure: measured("ellipse", { userUnit: 2 }), opacity: 0.4 }),
  ],
  ["caret", make("caret", { box: BOX, rotation: 90, symbol: "P", inReplyTo: "other", replyType: "group" })],
  ["ink", make("ink", { strokes: [POINTS, [POINTS[1]]], highlighter: false, intent: "Other" })],
  ["highlighter", make("ink", { strokes: [POINTS], highlighter: true })],
  ["arc", make("arc", { points: [POINTS[0], POINTS[1], POINTS[2]], measure: measured("arc") })],
  [
    "free text",
    make("freetext", {
      ...FREE_TEXT,
      kind: "plain",
      callout: null,
      align: "justify",
      autoSize: "fixed-height",
      fillColour: SHEER,
      richContents: '<body xmlns="http://www.w3.org/1999/xhtml"><p>one <b>&lt;two&gt;</b></p></body>',
    }),
  ],
  [
    "callout",
    make("freetext", {
      ...FREE_TEXT,
      kind: "callout",
      callout: { points: [POINTS[0], POINTS[1], { x: 100, y: 220 }], ending: "Butt" },
      font: { family: "Courier", size: 9, colour: BLUE, bold: true, italic: true, underline: true, strikeout: true },
      align: "centre",
      autoSize: "none",
    }),
  ],
  [
    "typewriter without a border",
    make("freetext", {
      ...FREE_TEXT,
      kind: "typewriter",
      callout: null,
      align: "right",
      autoSize: "auto",
      colour: { r: 0, g: 0, b: 0, a: 0 },
    }),
  ],
  ["note", make("text", { ...NOTE, open: true, state: "Marked", stateModel: "Marked" })],
  ["count marker", make("text", { ...NOTE, count: { group: "Doors", size: 14 } })],
  [
    "stamp",
    make("stamp", {
      box: BOX,
      rotation: 270,
      name: "Checked",
      image: { mimeType: "image/png", dataBase64: ONE_PIXEL_PNG, pixelWidth: 1, pixelHeight: 1 },
    }),
  ],
  ["highlight", make("highlight", { quads: [rectCorners({ x1: 1, y1: 2, x2: 30, y2: 12 })] })],
  ["underline", make("underline", { quads: [] })],
  ["strikeout", make("strikeout", { quads: [[POINTS[3], POINTS[0], POINTS[1], POINTS[2]]] })],
  ["squiggly", make("squiggly", { quads: [rectCorners({ x1: 1, y1: 2, x2: 30, y2: 12 })] })],
  [
    "redaction",
    make("redact", {
      quads: [rectCorners({ x1: 1, y1: 2, x2: 30, y2: 12 })],
      data: {
        "redact.kind": "area",
        "redact.overlayText": "gone",
        "redact.textColour": "#0000FF",
        "redact.fontSize": 10,
        "redact.align": "centre",
        "redact.repeat": true,
      },
    }),
  ],
];

/**
 * A child with one of these names is dropped from comparisons wherever it came from, so a test of
 * foreign children needs other names.
 */
const WRITTEN_FOR_OTHERS = ["popup", "trn-custom-data"];

/** Without what only a markup that was read has: the texts of its attributes, and children written for other programs. */
function plain(markup: Annotation): Annotation {
  const { attributes = [], children = [] } = markup.extras ?? {};
  const foreign = children.filter(({ name }) => !WRITTEN_FOR_OTHERS.includes(name));
  // A created markup has null extras, so a read one with nothing foreign left must get null too,
  // or the round trips would find a difference.
  const isEmpty = attributes.length + foreign.length === 0;
  return { ...markup, extras: isEmpty ? null : { attributes, children: foreign, raw: {} } };
}

/**
 * The line break in the first value would turn into a blank unless it is written as a character
 * reference, since XML normalises attribute values. The names style and measurement look like ones
 * that XFDF or this program uses, but must still be kept as foreign. The empty raw matches what
 * plain leaves behind.
 */
const FOREIGN_EXTRAS = {
  attributes: [
    { name: "Vendor-Thing", value: "a\nb" },
    { name: "style", value: "bevelled" },
  ],
  children: [makeElement("vendor:state", [["x", 1]], ["text", makeElement("deep")]), makeElement("measurement")],
  raw: {},
};

describe("round trips", () => {
  test.each(MARKUPS)("keeps every field: %s", (_, markup) => {
    const warnings: XfdfWarning[] = [];
    const text = writeXfdf([markup]);
    const { annotations } = readXfdf(text, { onWarning: (warning) => warnings.push(warning) });
    // The rect is taken from the read markup, because it needs to agree only to within 0.005,
    // which the loop below checks. The other fields have to be equal exactly.
    expect(annotations.map(plain)).toEqual([{ ...markup, rect: annotations[0].rect }]);
    expect(warnings).toEqual([]);
    for (const side of ["x1", "y1", "x2", "y2"] as const) {
      expect(annotations[0].rect[side]).toBeCloseTo(markup.rect[side], 2);
    }
    // Writing what was read must give the same text, so that opening and saving a document again
    // doesn't alter it bit by bit.
    expect(writeXfdf(annotations)).toBe(text);
  });

  // XML turns a bare carriage return into a line feed and doesn't allow the control character at
  // all, so neither can be written as it stands.
  test.each([
    ["contents of blanks alone", { contents: "  " }],
    ["line ends and control characters", { contents: "a\r\nb\u0001" }],
    ["no colour", { colour: { r: 0, g: 0, b: 0, a: 0 } }],
    ["a sheer colour", { colour: { r: 255, g: 0, b: 0, a: 0.5 } }],
  ])("keeps %s", (_, patch) => {
    const note = MARKUPS.map(([, markup]) => markup).find(({ type }) => type === "text")!;
    // Only the patched fields are compared; the rest of the note is covered by the round trips
    // above.
    expect(readXfdf(writeXfdf([{ ...note, ...patch }])).annotations).toMatchObject([patch]);
  });

  test.each(MARKUPS)("keeps what other programs added: %s", (_, markup) => {
    // XFDF keeps the border style in the style attribute, so each case gets a solid border beside
    // the foreign value for that name.
    const border = { style: "solid" } as const;
    const { annotations } = readXfdf(writeXfdf([{ ...markup, border, extras: FOREIGN_EXTRAS }]));
    expect(plain(annotations[0]).extras).toEqual(FOREIGN_EXTRAS);
  });

  test("keeps elements that are no markup of a known kind, and the document's own", () => {
    // The page attribute of the widget has a capital and must still be read as page 2, yet be
    // written back with it. The ink element claims to be an arc but has one point where an arc
    // needs three.
    const text =
      '<?xml version="1.0" encoding="UTF-8"?><xfdf xmlns="http://ns.adobe.com/xfdf/" xml:space="preserve">' +
      '<pdf-info a="1"/><fields><field name="f"/></fields><annots><widget Page="2" name="w" rect="1,2,3,4"><x/></widget>' +
      '<ink page="0" name="i" subject="Arc" rect="0,0,1,1"><vertices>1,1</vertices></ink></annots>' +
      "<scales>{}</scales></xfdf>";
    const warnings: string[] = [];
    const { annotations, fields, other } = readXfdf(text, { onWarning: ({ message }) => warnings.push(message) });
    expect(annotations.map(({ type, id, page }) => [type, id, page])).toEqual([
      ["unknown", "w", 2],
      ["unknown", "i", 0],
    ]);
    expect(warnings).toEqual(["<widget> is kept as is but not modelled", "Arc without three points; kept as is"]);
    // The text must return character for character, which takes the fields and the other elements
    // as well as the annotations.
    expect(writeXfdf(annotations, { fields, other })).toBe(text);
  });
});

test("what is kept of a document brings along the prefixes that the document declared", () => {
  // The prefixes are declared at three depths: on the root, on the list of markups and inside the
  // rich text. Parts of the document are written again without the elements around them, so the
  // declarations have to come along.
  const { annotations, other } = readXfdf(
    `<x:xfdf xmlns:x="urn:x" xmlns:v="urn:v"><x:annots xmlns:w="urn:w"><x:square page="0" v:a="1"><w:b/>
      <contents-richtext xmlns:r="urn:r"><p r:c="1">d</p></contents-richtext></x:square></x:annots><v:e/></x:xfdf>`,
  );
  const prefixes = new Set<string>();
  // With namespaces on, saxes throws at a prefix that nothing declares, so a lost declaration
  // fails the test even before the list is compared.
  const parser = new SaxesParser({ xmlns: true });
  parser.on("opentag", ({ attributes }) => {
    // Joins prefix and address into one string, so w bound to urn:w becomes "wurn:w". The set
    // counts a prefix once however many elements declare it.
    for (const { prefix, local, value } of Object.values(attributes))
      if (prefix === "xmlns") prefixes.add(local + value);
  });
  parser.write(writeXfdf(annotations, { other })).close();
  expect([...prefixes].sort()).toEqual(["rurn:r", "vurn:v", "wurn:w", "xurn:x"]);
});

describe("documents", () => {
  test("an empty one has no markups", () => {
    const text = writeXfdf([]);
    expect(text).toMatch(/<annots\/><\/xfdf>$/);
    expect(readXfdf(text)).toEqual({ annotations: [], fields: null, other: [] });
  });

  test("a second markup of the same id gets a new one", () => {
    const warnings: XfdfWarning[] = [];
    const text =
      '<x:xfdf xmlns:x="u"><annots><text page="0" name="a"/></annots><annots><text page="0" name="a"/></annots></x:xfdf>';
    // Both lists of markups are read, and an id must be unique across them. The fixed generator
    // makes the new id predictable.
    const { annotations } = readXfdf(text, { idGenerator: () => "b", onWarning: (warning) => warnings.push(warning) });
    expect(annotations.map(({ id }) => id)).toEqual(["a", "b"]);
    expect(warnings).toEqual([
      { code: "duplicate-id", message: 'Duplicate id "a" renamed to "b"', elementName: "text", id: "a" },
    ]);
  });

  // A message given as a string only has to be contained in the error's, while a pattern has to
  // match it.
  test.each([
    ["<fdf/>", "Not an XFDF document (root <fdf>)"],
    ["<xfdf>", /^Malformed XML/],
    ['<!DOCTYPE xfdf [<!ENTITY a "b">]><xfdf/>', /refused/],
  ])("refuses %s", (text, message) => expect(() => readXfdf(text)).toThrow(message));

  test("survives hostile values within its time", () => {
    // Goes into the first element alone. Code that calls itself for each level could run out of
    // stack at this depth, and the nested JSON below tests the same for data.
    const deep = "<a>".repeat(50_000) + "</a>".repeat(50_000);
    const nested = `{"data":${"[".repeat(50_000)}${"]".repeat(50_000)}}`;
    // These numbers are close to the largest a double can hold, so the distance between two of
    // them, 2e308, overflows to Infinity.
    const huge = "1e308,-1e308;".repeat(2000);
    // An arc is written as an ink element with Arc as its subject, so its type is no element name
    // here.
    const kinds = MARKUPS.map(([, markup]) => (markup.type === "arc" ? "ink" : markup.type));
    // The names toString and constructor exist on every plain object, so looking them up in one
    // would find a function instead of nothing. They appear both as attributes and in the default
    // appearance.
    const elements = kinds.map(
      (kind, index) =>
        `<${kind} page="1e9" rect="-1e308,-1e308,1e308,1e308" style="cloudy" intensity="1e-300" width="1e308" rotation="1e300"
          fringe="1e308,0,0,1e308" coords="${huge}" start="1e308,1" callout="${huge}" dashes="0,0" IT="FreeTextCallout"
          toString="1" constructor="2"><vertices>${huge}</vertices><inklist><gesture>${huge}</gesture></inklist>
          <quorvel-data>${nested}</quorvel-data><defaultstyle>font:${"'\"1".repeat(20_000)}</defaultstyle>
          <defaultappearance>toString Tf constructor rg ${"/ ".repeat(20_000)}</defaultappearance>
          <measure scale="${"1 ".repeat(20_000)}"/><imagedata>data:image/png;base64,${"?".repeat(50_000)}</imagedata>${index === 0 ? deep : ""}</${kind}>`,
    );
    const codes = new Set<string>();
    const started = performance.now();
    const { annotations } = readXfdf(`<xfdf><annots>${elements.join("")}</annots></xfdf>`, {
      onWarning: ({ code }) => codes.add(code),
    });
    // A value that can't be used costs the markup that value and not its place in the list.
    expect(annotations).toHaveLength(kinds.length);
    expect([...codes]).toEqual(expect.arrayContaining(["bad-json", "bad-measure"]));
    // Takes the extreme values through updating and writing too, before the second reading. The
    // time limit spans all of these steps.
    const moved = annotations.map((markup) => updateAnnotation(markup, { page: 1 }));
    expect(readXfdf(writeXfdf(moved)).annotations).toHaveLength(kinds.length);
    expect(performance.now() - started).toBeLessThan(10_000);
  });
});

describe("commands", () => {
  const [note, line] = [
    make("text", { ...NOTE, id: "m1" }),
    make("line", { ...LINE, id: "m2", leader: null, caption: null }),
  ];

  test("a document of them reads back", () => {
    // The note is both added and modified, which must not make one list lose it. The blank before
    // m3 belongs to the id, and a page of -1 is passed on as it is.
    const commands: XfdfCommands = {
      add: [note],
      modify: [note, line],
      delete: [
        { id: " m3", page: 2 },
        { id: "m4", page: -1 },
      ],
    };
    // Adds an entry whose id is only a blank. It must be skipped, so the result still equals the
    // commands that were written.
    const text = writeXfdfCommands(commands).replace("</delete>", '<id page="1"> </id></delete>');
    const read = readXfdfCommands(text);
    expect({ ...read, add: read.add.map(plain), modify: read.modify.map(plain) }).toEqual(commands);
  });
});

test("a document that is written in slices is the same", async () => {
  // The circle's contents look like an empty list of markups and must not be taken for the place
  // where the markups go.
  const markups = [
    make("square", { box: BOX, rotation: 0 }),
    make("circle", { box: BOX, rotation: 0, contents: "<annots/>" }),
  ];
  const other = [makeElement("pdf-info", [["version", "2"]]), makeElement("annots", []), makeElement("kept", [])];
  let pauses = 0;
  // The callback counts how often the writer pauses: twice for these two markups, with no effect
  // on the text.
  const text = await writeXfdfInSlices(markups, { other }, async () => void pauses++);
  expect([text, pauses]).toEqual([writeXfdf(markups, { other }), 2]);
});

test("a creation date that another program changed holds", () => {
  const element = writeXfdf([make("text", { ...NOTE, id: "n" })]);
  const changed = element.replace(/creationdate="[^"]*"/, 'creationdate="D:20300102030405Z"');
  // The changed attribute decides alone: the time comes back without the 700 milliseconds that the
  // note was made with.
  expect(readXfdf(changed).annotations[0].createdAt).toBe(Date.UTC(2030, 0, 2, 3, 4, 5));
});

test("the element of a file's own date and rect texts is written as it was", () => {
  const text =
    '<xfdf><annots><text page="0" name="n" rect="1.00,2,25,26.0" date="D:20240102030405-05\'00\'"/></annots></xfdf>';
  const { annotations } = readXfdf(text);
  // The offset says that local time is five hours behind UTC, so 03:04:05 becomes 08:04:05.
  expect(annotations[0].modifiedAt).toBe(Date.UTC(2024, 0, 2, 8, 4, 5));
  const [element] = writeXfdf(annotations).match(/<text .*?>/)!;
  // Number texts such as 1.00 and 26.0 must not be shortened while the markup itself is unchanged,
  // and the date keeps its own offset in the same way.
  expect(element).toContain(`rect="1.00,2,25,26.0"`);
  expect(element).toContain(`date="D:20240102030405-05'00'"`);
});

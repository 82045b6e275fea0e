/*
 * Writes sample markups into a small PDF, changes their annotation entries as another program
 * would, and checks what comes back when the file is read again. An edit goes through editedFile,
 * which saves the changed file, and markupIn, which turns the bytes into a markup record. The
 * first table expects the foreign change together with everything the entries have no place for,
 * and the second expects no change at all. The last two tests cover a stamp with a foreign picture
 * and a count on a turned page. The samples are shared by all tests, so an edit must return new
 * entries and leave the sample itself alone.
 */
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import {
  loadPdfAsIs,
  type PDFContext,
  PDFDict,
  PDFName,
  savePdfAsIs,
  textString,
} from "@quorvel/pdf/library/pdfLibrary";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { expect, test } from "vitest";
import type { Annotation, MarkupOf, MarkupType } from "../../model/markupRecord";
import { readXfdf } from "../../xfdf/documents";
import { sampleMarkups } from "../testMarkups";
import { sampleMeasures } from "../testMeasures";
import { pdfWithMarkups } from "../writing/pdfWithMarkups";
import { readPdfAnnotations } from "./readPdfAnnotations";

const PLAIN = plainFile(
  {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] >>",
  },
  "/Root 1 0 R",
);
/** What other programs know nothing of. */
const DATA = { "quorvel.columns": { room: "12" } };
/**
 * The extra data goes in after the sample's own, so every record carries it and a test can tell
 * whether it survived the edit.
 */
const SAMPLES = [...sampleMarkups(), ...sampleMeasures(0)].map((markup) => ({
  ...markup,
  data: { ...markup.data, ...DATA },
}));

/**
 * Gives the first sample of the type that also passes the test. The cast hides a miss: if no
 * sample matches, the result is undefined, and the failure shows up only where the constant is
 * used.
 */
function sample<T extends MarkupType>(type: T, matches: (markup: MarkupOf<T>) => unknown = () => true): MarkupOf<T> {
  return SAMPLES.find((markup) => markup.type === type && matches(markup as never)) as unknown as MarkupOf<T>;
}

/** Entries as another program writes them, given those that it finds; null removes one. */
type Edit = (old: Readonly<Record<string, number[]>>, context: PDFContext) => Readonly<Record<string, unknown>>;

/**
 * Writes the one markup, then applies the edit straight to its annotation dictionary, so the
 * private entries beside the changed ones stay unless the edit removes them. The edit gets the
 * entries as plain values, for example Rect as four numbers, and returns only those that it
 * changes.
 */
async function editedFile(markup: Annotation, edit: Edit, file = PLAIN): Promise<Uint8Array> {
  const document = await loadPdfAsIs(await pdfWithMarkups(file, [markup], { fonts: null }));
  const annotation = document.getPage(0).node.Annots()!.lookup(0, PDFDict);
  const old = document.context.getLiteral(annotation) as unknown as Record<string, number[]>;
  for (const [key, value] of Object.entries(edit(old, document.context))) {
    // A plain string becomes a PDF name here, which is right for Subtype. Entries that hold text,
    // such as Contents or DA, must therefore be wrapped with text() in the edit.
    if (value === null) annotation.delete(PDFName.of(key));
    else annotation.set(PDFName.of(key), document.context.obj(value as never));
  }
  return savePdfAsIs(document);
}

/**
 * Takes the first annotation, which is enough because each file here is made with a single markup.
 */
async function markupIn(bytes: Uint8Array): Promise<Annotation> {
  return readXfdf((await readPdfAnnotations(bytes)).xfdf!).annotations[0];
}

/**
 * Adds the same distance to x and y alike, so it works on any flat list of coordinates: by 10,
 * [200, 150] becomes [210, 160].
 */
const by = (distance: number, numbers: readonly number[]) => numbers.map((value) => value + distance);
/**
 * Two decimals shift a number by 0.005 at most, as happens when a program writes coordinates less
 * finely.
 */
const rounded = (numbers: readonly number[]) => numbers.map((value) => Number(value.toFixed(2)));
const text = textString;

const square = sample("square", ({ border }) => border.style === "solid");
const cloud = sample("square", ({ border }) => border.style === "cloudy");
const distance = sample("line", ({ measure }) => measure);
const room = sample("polygon", ({ data }) => "takeoff.cutouts" in data);
const callout = sample("freetext", ({ kind }) => kind === "callout");
const bold = sample("freetext", ({ richContents }) => richContents);
/**
 * A turned stamp has a Rect that differs from its box, so moving it shows whether the box keeps
 * its size and its 30 degrees.
 */
const stamp = sample("stamp", ({ rotation }) => rotation === 30);
const door = sample("text", ({ count }) => count);
/**
 * Starts without a colour, so the green expected later can come only from the edit.
 */
const note = { ...sample("text", ({ count }) => !count), colour: TRANSPARENT };
const highlight = sample("highlight");
const arc = sample("arc", ({ measure }) => measure);
const ink = sample("ink", ({ highlighter }) => highlighter);

/**
 * One centimetre on the page is 72 / 2.54 = 28.3465 points, so at 1 cm = 2 m a point is 2 /
 * 28.3465 = 0.0705556 m. The 72.18 sq m expected below divided by the square of that is about
 * 14,500 square points. D and A have the factor 1 because their units need no further conversion.
 */
const HALF_SIZE = {
  R: text("1 cm = 2 m"),
  X: [{ U: text("m"), C: 0.0705556 }],
  D: [{ U: text("m"), C: 1 }],
  A: [{ U: text("sq m"), C: 1 }],
};
const green = { r: 0, g: 255, b: 0 };

// Expected values are matched in part: fields not listed are free, but a list must have the same
// length. So four points of which three are {} fix the count and the first corner only. Moves add
// 10 to each coordinate, which keeps the size: the square ends at x 224 to 296, still 72 wide.
test.each<[name: string, markup: Annotation, edit: Edit, expected: object]>([
  ["a moved square", square, ({ Rect }) => ({ Rect: by(10, Rect) }), { box: { x1: 224, y1: 384, x2: 296, y2: 426 } }],
  [
    "a restyled square",
    square,
    () => ({ C: [0, 1, 0], IC: [0, 1, 0], CA: 0.5, BS: { W: 4, S: "D", D: [5] } }),
    // A wider line doesn't make the box smaller.
    { colour: green, opacity: 0.5, strokeWidth: 4, border: { style: "dashed", dashes: [5] }, box: square.box },
  ],
  ["a cloud made plain", cloud, () => ({ BE: null }), { border: { style: "solid" }, box: cloud.box }],
  [
    "a moved square that is turned by 45 degrees",
    { ...square, rotation: 45 },
    ({ Rect }) => ({ Rect: by(10, Rect) }),
    { box: { x1: 224, y1: 384, x2: 296, y2: 426 }, rotation: 45 },
  ],
  [
    "a measured line with another end",
    distance,
    ({ L }) => ({ L: L.with(2, L[2] - 30) }),
    { end: { x: 156, y: 56 }, contents: "1.86 m", measure: { label: "1.86 m" } },
  ],
  [
    "a measured line with another end, which the other program measured too",
    { ...distance, data: { ...distance.data, "quorvel.comment": "Check" } } as Annotation,
    ({ L }) => ({ L: L.with(2, L[2] - 30), Contents: text("1.86 m\rCheck it") }),
    { contents: "1.86 m", measure: { label: "1.86 m" }, data: { "quorvel.comment": "Check it" } },
  ],
  ["an area in another scale", room, () => ({ Measure: HALF_SIZE }), { contents: "72.18 sq m" }],
  [
    "an area moved with its hole",
    room,
    ({ Vertices }) => ({ Vertices: by(10, Vertices) }),
    { data: { "takeoff.cutouts": [[230, 180, 270, 180, 270, 230, 230, 230]] }, contents: room.contents },
  ],
  // Viewers show its appearance there, whatever its corners say.
  [
    "an area whose rect alone was moved",
    room,
    ({ Rect }) => ({ Rect: by(10, Rect) }),
    { points: [{ x: 210, y: 160 }, {}, {}, {}] },
  ],
  [
    "an area with another corner",
    room,
    ({ Vertices }) => ({ Vertices: Vertices.with(0, Vertices[0] - 50) }),
    { points: [{ x: 150, y: 150 }, {}, {}, {}], contents: "21.47 sq m" },
  ],
  [
    "a moved callout",
    callout,
    ({ Rect, CL }) => ({ Rect: by(10, Rect), CL: by(10, CL) }),
    { box: { x1: 754, y1: 174, x2: 796, y2: 216 }, callout: { points: [{ x: 724, y: 174 }, {}, {}] } },
  ],
  [
    "a retyped text",
    bold,
    () => ({ Contents: text("New"), RC: null, DS: null, M: text("D:20300101") }),
    { contents: "New", richContents: null, font: bold.font, modifiedAt: Date.UTC(2030, 0) },
  ],
  [
    "a text in another size and colour",
    bold,
    () => ({ DA: text("/Helv 20 Tf 0 1 0 rg") }),
    { font: { family: "Helvetica", size: 20, colour: green }, contents: bold.contents },
  ],
  [
    "a moved stamp",
    stamp,
    ({ Rect }) => ({ Rect: by(10, Rect) }),
    { box: { x1: 424, y1: 104, x2: 496, y2: 146 }, rotation: 30 },
  ],
  [
    "a moved note with a smaller icon",
    note,
    ({ Rect: [x1, , , y2] }) => ({ Rect: [x1 + 10, y2 - 10, x1 + 30, y2 + 10] }),
    { position: { x: note.position.x + 10, y: note.position.y + 10 } },
  ],
  ["a coloured note", note, () => ({ C: [0, 1, 0] }), { colour: green }],
  // Programs give notes icons of their own size.
  [
    "a moved count marker",
    door,
    ({ Rect: [x1, y1, x2, y2] }) => ({ Rect: [x1 + 13, y1 + 13, x2 + 7, y2 + 7] }),
    { position: { x: 224, y: 146 }, count: { group: "Doors" } },
  ],
  [
    "a shortened highlight",
    highlight,
    ({ QuadPoints }) => ({ QuadPoints: QuadPoints.slice(0, 8) }),
    { quads: [highlight.quads[0]] },
  ],
  [
    "a highlight made a line",
    highlight,
    () => ({ Subtype: "Underline" }),
    { type: "underline", quads: highlight.quads },
  ],
  [
    "a moved arc",
    arc,
    ({ InkList }) => ({ InkList: [by(10, InkList[0] as never)] }),
    {
      type: "arc",
      points: [
        { x: 500, y: 70 },
        { x: 550, y: 120 },
        { x: 600, y: 70 },
      ],
    },
  ],
  [
    "a locked drawing without its look",
    ink,
    () => ({ F: 4 + 128, AP: null }),
    { flags: { locked: true, print: true } },
  ],
])("%s is read as it now is, with all that only this program knows", async (_, markup, edit, expected) => {
  const bytes = await editedFile(markup, edit);
  const read = await markupIn(bytes);
  // The id comes last, so it is checked for each row, even where the edit turns the markup into
  // another type.
  expect(read).toMatchObject({ ...expected, id: markup.id });
  expect(read.data).toMatchObject(DATA);
  // Nothing of it is lost with the next save.
  expect(await markupIn(await pdfWithMarkups(bytes, [read], { fonts: null }))).toEqual(read);
});

// These edits do change entries, yet nothing that counts as a change to the markup: rounding, a
// dropped appearance, an unknown key. A new date in M alone must not reach the record either, as
// the date is taken over only along with a real change.
test.each<[name: string, markup: Annotation, edit: Edit]>([
  [
    "an area with its numbers rounded",
    room,
    ({ Rect, Vertices }) => ({ Rect: rounded(Rect), Vertices: rounded(Vertices), C: [0.82, 0.19, 0.13] }),
  ],
  ["an area with a new date and a further entry", room, () => ({ M: text("D:20300101"), Other: 1, AP: null })],
  [
    "a count marker of an older version with a new date",
    door,
    () => ({ M: text("D:20300101"), QuorvelWritten: null, AP: null }),
  ],
])("%s stays as it was", async (_, markup, edit) => {
  // The baseline takes the same way through writing and reading with an empty edit. Whatever that
  // way alters by itself is then on both sides, and only the effect of the edit can make them
  // differ.
  const untouched = await markupIn(await editedFile(markup, () => ({})));
  expect(await markupIn(await editedFile(markup, edit))).toEqual(untouched);
});

test("a stamp shows the picture that another program gave it", async () => {
  const looks = async (edit: Edit) => (await readPdfAnnotations(await editedFile(stamp, edit))).appearances;
  // Without an edit no appearance is handed out, so the one found below must stem from the foreign
  // picture.
  expect(await looks(() => ({}))).toEqual([]);
  // The stream is registered because PDF allows streams only as indirect objects, and N then
  // refers to it.
  const picture: Edit = (_, context) => ({
    AP: { N: context.register(context.stream("", { Subtype: "Form", BBox: [0, 0, 9, 9] })) },
  });
  expect(await looks(picture)).toMatchObject([{ id: stamp.id }]);
});

test("on a turned page a count is a stamp to others, who move it", async () => {
  const pages = { 1: "<< /Type /Catalog /Pages 2 0 R >>", 2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>" };
  const turned = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Rotate 90 >>";
  // Filled while the edit runs, since only there can the entries be seen as they were written. It
  // can be checked only after editedFile has finished.
  let before: unknown;
  const move: Edit = (old) => {
    before = [String(old.Subtype), old.F];
    return { Rect: by(10, old.Rect), M: text("D:20300101000000Z") };
  };
  const moved = await markupIn(await editedFile(door, move, plainFile({ ...pages, 3: turned }, "/Root 1 0 R")));
  // The count was written as a stamp with only the print flag, which has the value 4.
  expect(before).toEqual(["Stamp", 4]);
  const { x, y } = door.position;
  expect(moved).toMatchObject({ type: "text", count: door.count, data: door.data });
  // One decimal allows a difference of just under 0.05, which leaves room for rounded coordinates.
  // Rect is in the coordinates of the unturned page, so adding 10 moves x and y by 10 despite the
  // 90 degrees.
  expect((moved as typeof door).position.x).toBeCloseTo(x + 10, 1);
  expect((moved as typeof door).position.y).toBeCloseTo(y + 10, 1);
});

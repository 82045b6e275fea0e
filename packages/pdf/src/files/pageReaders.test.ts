/*
 * These tests hand small sets of PDF objects to the page readers and compare the plain data that
 * comes back: page boxes, the page list, actions, widget facts and annotation ids. Most go through
 * one helper that turns numbered object bodies into an opened file, and then pass a reference or
 * the reader itself to the function under test. Many inputs are broken on purpose, with loops,
 * missing objects or values out of range.
 */
import { yieldToLoop } from "@quorvel/core/events/yieldToLoop";
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { TestFile } from "../objects/testFiles";
import { parseRefId } from "./page-readers/inheritance";
import { pageBoxesOf, walkPageList } from "./page-readers/pages";
import { actionChain, readAction } from "./page-readers/pdfActions";
import { readWidgetFacts } from "./page-readers/widgetFacts";

/**
 * The trailer names object 1 as the root even where a test defines none; those tests start from a
 * reference of their own and don't need the catalogue.
 */
function open(objects: Readonly<Record<number, string>>): PdfObjects {
  const file = new TestFile();
  for (const [num, body] of Object.entries(objects)) file.object(Number(num), body);
  return PdfObjects.open(file.table(Object.keys(objects).map(Number), "/Root 1 0 R").bytes());
}

const ref = (num: number) => ({ kind: "ref", num, gen: 0 }) as const;

// Objects 2 and 3 are each other's parent, so climbing from page 4 must stop at a node seen
// before. The MediaBox is inherited from 2, but the TrimBox of 3 isn't. The corners of the CropBox
// are put in order, and the BleedBox without width gives null.
test("reads a page's own and inherited boxes, and leaves a tree that loops", () => {
  const reader = open({
    2: "<< /Parent 3 0 R /MediaBox [0 0 612 792] >>",
    3: "<< /Parent 2 0 R /TrimBox [0 0 9 9] >>",
    4: "<< /Parent 2 0 R /CropBox [9 9 1 1] /BleedBox [0 0 0 5] /UserUnit 2 >>",
  });
  expect(pageBoxesOf(reader, ref(4))).toEqual({
    mediaBox: { x1: 0, y1: 0, x2: 612, y2: 792 },
    cropBox: { x1: 1, y1: 1, x2: 9, y2: 9 },
    bleedBox: null,
    trimBox: null,
    artBox: null,
    userUnit: 2,
  });
  expect(pageBoxesOf(reader, ref(3))?.cropBox).toBeNull();
  expect(pageBoxesOf(reader, ref(9))).toBeNull();
});

/**
 * Page 4 has a rotation that is no multiple of 90 and becomes 0, not the inherited -90, which the
 * other pages report as 270. Boxes are cut to the MediaBox: page 5 ends at x 200 instead of 300.
 * The CropBox of 6 lies wholly outside, so the MediaBox is used.
 */
const PAGE_TREE = {
  1: "<< /Type /Catalog /Pages 2 0 R >>",
  2: "<< /Kids [3 0 R 6 0 R] /MediaBox [0 0 200 100] /Rotate -90 >>",
  3: "<< /Kids [4 0 R 5 0 R] /CropBox [-50 -50 900 900] >>",
  4: "<< /Type /Page /Rotate 45 >>",
  5: "<< /Type /Page /CropBox [10 10 300 50] /UserUnit 3 >>",
  6: "<< /CropBox [500 500 600 600] >>",
};

// With a time budget of 0 the generator yields again and again; the five pauses match the five
// tree objects 2 to 6.
test("lists the pages in order, pausing when its time is spent", async () => {
  const walk = walkPageList(open(PAGE_TREE), 3, 0);
  let pauses = 0;
  let step = walk.next();
  for (; !step.done; step = walk.next()) {
    pauses++;
    await yieldToLoop();
  }
  expect(pauses).toBe(5);
  expect(step.value).toEqual([
    { view: [0, 0, 200, 100], rotate: 0, userUnit: 1, ref: { num: 4, gen: 0 } },
    { view: [10, 10, 200, 50], rotate: 270, userUnit: 3, ref: { num: 5, gen: 0 } },
    { view: [0, 0, 200, 100], rotate: 270, userUnit: 1, ref: { num: 6, gen: 0 } },
  ]);
});

test.each([
  ["another number of pages", PAGE_TREE, 2],
  ["a page listed twice", { ...PAGE_TREE, 3: "<< /Kids [4 0 R 4 0 R] >>" }, 3],
  ["a kid that is no reference", { ...PAGE_TREE, 3: "<< /Kids [4 0 R << >>] >>" }, 3],
  ["a missing page", { ...PAGE_TREE, 3: "<< /Kids [4 0 R 9 0 R] >>" }, 3],
])("gives no page list for %s", (_, objects, count) => {
  // An unlimited budget means no pause, so the first step already returns the result.
  expect(walkPageList(open(objects), count, Number.POSITIVE_INFINITY).next()).toEqual({ done: true, value: null });
});

// Repeated field names are reported once, and a field reference becomes its full name, here
// top.sub from the parent's and its own /T. Flags are read as unsigned, so -1 gives 4294967295.
// /UF wins over /F, and a missing /H counts as true.
test.each<[string, unknown]>([
  ["/S /URI /URI (https://example.com)", { URI: "https://example.com", newWindow: false }],
  ["/S /GoTo /D [3 0 R /XYZ 10 null 2]", { D: [{ num: 3, gen: 0 }, { name: "XYZ" }, 10, null, 2] }],
  ["/S /GoTo /D /Chapter", { D: { name: "Chapter" } }],
  ["/S /GoToR /F << /F (a.pdf) /UF (b.pdf) >> /D (there) /NewWindow true", { F: "b.pdf", D: "there", NewWindow: true }],
  ["/S /SubmitForm /F (u) /Fields [(a) 5 0 R (a)] /Flags -1", { F: "u", Fields: ["a", "top.sub"], Flags: 2 ** 32 - 1 }],
  ["/S /Hide /T 5 0 R", { T: ["top.sub"], H: true }],
  ["/S /Launch /Win << /F (run) /P (fast) >>", { F: "run", NewWindow: false, Win: { F: "run", P: "fast" } }],
  ["/S /JavaScript /JS 7 0 R", { JS: "caf\xe9" }],
  ["/S /Rendition", {}],
])("reads the action %s", (entries, data) => {
  // The script has one byte per character, so its four characters agree with /Length 4.
  const script = "<< /Length 4 >>\nstream\ncaf\xe9\nendstream";
  const reader = open({ 2: `<< ${entries} >>`, 5: "<< /T (sub) /Parent 6 0 R >>", 6: "<< /T (top) >>", 7: script });
  expect(readAction(reader, reader.dict(ref(2))!, true)?.data).toEqual(data);
});

// Object 4's own chain runs before object 5, hence C before D, and its way back to 2 doesn't start
// the chain again. The withheld script keeps its step without an action, so its type shows
// instead, and what follows it still runs.
test("runs chained actions in order and once, and withholds scripts", () => {
  const reader = open({
    2: "<< /S /Named /N /A /Next [3 0 R 4 0 R 5 0 R] >>",
    3: "<< /S /Named /N /B >>",
    4: "<< /S /JavaScript /JS (x) /Next << /S /Named /N /C /Next 2 0 R >> >>",
    5: "<< /S /Named /N /D >>",
  });
  const steps = actionChain(reader, ref(2), false);
  expect(steps.map(({ action, subtype }) => action?.data.N ?? subtype)).toEqual(["A", "B", "JavaScript", "C", "D"]);
});

// The widget has neither /T nor /FT, so its parent 2 is the field. Its own U action wins over the
// field's, while D comes from the field. It is the second of /Kids, index 1, although object 9
// before it is missing. The text in /DV is no name, so the default state is null.
test("tells a check box's facts from the widget and its field", () => {
  const reader = open({
    2: "<< /T (box) /FT /Btn /V /On /Opt [(one) [(two) (shown)]] /Kids [9 0 R 3 0 R] /AA << /U 4 0 R /D 4 0 R >> >>",
    3: `<< /Parent 2 0 R /DV (text) /A 5 0 R /AA << /U 5 0 R >> /MK << /CA <feff0009004f004b202e00200067006f> >>
      /AP << /N << /Off 6 0 R /On 6 0 R >> >> >>`,
    4: "<< /S /Named /N /Field >>",
    5: "<< /S /Named /N /Widget >>",
  });
  const facts = readWidgetFacts(reader, ref(3), false);
  const action = (name: string) => ({ subtype: "Named", data: { N: name } });
  expect(facts).toEqual({
    hasActivation: true,
    activationSubtype: "Named",
    activation: [action("Widget")],
    additional: new Map([
      ["U", [action("Widget")]],
      ["D", [action("Field")]],
    ]),
    choices: null,
    hasChoicePlaces: false,
    buttonOptions: ["one", "two"],
    kidIndex: 1,
    stateNames: ["Off", "On"],
    stateValue: "On",
    stateDefault: null,
    caption: "OK go",
    rolloverCaption: null,
    downCaption: null,
    hasValueEntry: true,
    sameOnOffLook: true,
  });
  expect(readWidgetFacts(reader, ref(9), false)).toBeNull();
});

// The generation may be left out and is then 0; a number of ten digits is refused.
test.each([
  ["12R", { num: 12, gen: 0 }],
  ["12R3", { num: 12, gen: 3 }],
  ["R12", null],
  ["1234567890R", null],
])("reads the annotation id %s", (id, expected) => expect(parseRefId(id)).toEqual(expected));

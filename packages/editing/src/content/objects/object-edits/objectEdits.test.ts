/*
 * Runs deletions, moves and colour changes on small drawings written as content operators, then
 * checks either what is shown and where, or the content itself. The number in an id is the place
 * of an operation, counted from 0, and dots lead into nested content: `p0.2.1` is operation 1 of
 * the form drawn by operation 2 of the form drawn by operation 0. An edit can shift these places,
 * so ids in a later call on the same document count in the content as it then is.
 */
import { PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { testStream } from "../../../pages/testPdfs";
import { pageByIndex } from "../../stream/pageContents";
import { contentOf, shownOn, testDrawing, testForm } from "../testDrawings";
import { deletePageObjects, movePageObjects, recolourPageObjects } from "./changeObjects";

/**
 * The shows are operations 4 to 9. They cover plain shows, one with a gap inside, and the two
 * operators that go to the next line first.
 */
const TEXTS = "BT /F 10 Tf 12 TL 10 50 Td (ab) Tj [(c) -500 (d)] TJ (e) Tj (f) ' 2 1 (g h) \" (i) Tj ET";
/**
 * Each glyph advances 6: `ab` ends at 22, and `cd` at 39 with its gap of 5. The `"` sets word
 * space 2 and character space 1, so `g h` takes 18 + 3 + 2 = 23 and `i` begins at 33.
 */
const PLACES = ["ab 10 50", "cd 22 50", "e 39 50", "f 10 38", "g h 10 26", "i 33 26"];

test.each(["t4", "t5", "t6", "t7", "t8", "t9"])("a text can go or move without the others: %s", async (id) => {
  const index = Number(id[1]) - 4;
  const deleted = await testDrawing(TEXTS);
  expect(shownOn(deleted)).toEqual(PLACES);
  deletePageObjects(deleted, 0, [id]);
  expect(shownOn(deleted)).toEqual(PLACES.filter((_, at) => at !== index));
  // Halving the space and doubling the numbers keeps the places on the page, but shows that a move
  // counts in page units. The added `cm` puts each text one operation later, hence `index + 5`
  // below.
  const moved = await testDrawing(
    `0.5 0 0 0.5 0 0 cm ${TEXTS.replace("10 Tf", "20 Tf").replace("12 TL 10 50", "24 TL 20 100")}`,
  );
  const before = shownOn(moved);
  movePageObjects(moved, 0, [`t${index + 5}`], { x: 3, y: 100 });
  const moves = (place: string) =>
    place.replace(/(\S+) (\S+)$/, (_, x: string, y: string) => `${Number(x) + 3} ${Number(y) + 100}`);
  expect(shownOn(moved)).toEqual(before.with(index, moves(before[index])));
});

test("no mark says in words what was deleted", async () => {
  const mark = (text: string) => `/Span << /MCID 0 /ActualText (${text}) >> BDC`;
  // The first mark spans both `a` and `b`, so its words must go even though `b` stays. The second
  // covers only `c` and keeps its words.
  const document = await testDrawing(`BT /F 10 Tf ${mark("ab")} (a) Tj (b) Tj EMC ${mark("c")} (c) Tj EMC ET`);
  deletePageObjects(document, 0, ["t3"]);
  expect(contentOf(document)).not.toContain("(ab)");
  expect(contentOf(document)).toContain("/ActualText (c)");
});

test("paths and pictures go, move and change colour, while their clips stay", async () => {
  const content = "q 0 0 50 50 re W f Q 2 0 0 2 0 0 cm 1 1 m 2 2 l S 0.01417323 w 3 3 4 4 re f BI /W 1 ID x EI";
  const document = await testDrawing(content);
  deletePageObjects(document, 0, ["p3", "p8", "i12"]);
  // `p3` clips as well, so its `f` turns into `n` instead of vanishing. The long line width must
  // come through unrounded.
  expect(contentOf(document)).toBe("q 0 0 50 50 re W n Q 2 0 0 2 0 0 cm 0.01417323 w 3 3 4 4 re f");
  const moved = await testDrawing(content);
  movePageObjects(moved, 0, ["p8", "i12"], { x: 1, y: 0 });
  // The line starts at 1 1, which is 2 2 on the page under the doubling `cm`; a shift of 1 gives 3
  // 2, not 4 2.
  expect(shownOn(moved)).toEqual(["picture 1 0", "f 0 0", "S 3 2", "f 6 6"]);
  const red = { r: 255, g: 0, b: 0, a: 1 };
  // With the line and picture gone, operation 8 is now the fill of the remaining box.
  recolourPageObjects(document, 0, ["p8"], { stroke: red, fill: red });
  expect(contentOf(document)).toMatch(/w q 1 0 0 RG 1 0 0 rg 3 3 4 4 re f Q$/);
  expect(() => movePageObjects(moved, 0, ["p3"], red as never)).toThrow(
    "a drawn path that also clips can only be deleted",
  );
  expect(() => recolourPageObjects(moved, 0, ["t1"], { fill: red })).toThrow("not a path id: t1");
  // Operation 4 is a `Q`, so no path can be found there.
  expect(() => deletePageObjects(moved, 0, ["p4"])).toThrow("path p4 is not on this page (the page changed");
});

test("what is moved out of its frame is drawn behind that, as it looked inside", async () => {
  const frame = "q 0 0 50 50 re W n /OC /L BDC 0 G 9 w 1 0 0 RG 3 w";
  const inside = "1 1 m 9 9 l S BT /F 10 Tf 5 20 Td (a) Tj (b) Tj ET BI /W 1 ID x EI EMC";
  const document = await testDrawing(`${frame} ${inside} Q 0 g`);
  movePageObjects(document, 0, ["t15", "p11"], { x: 60, y: 0 });
  // Only what still holds is repeated: `0 G` gave way to `1 0 0 RG` and `9 w` to `3 w`. The layer
  // is opened again so that the moved objects still belong to it.
  const red = "/OC /L BDC q 1 0 0 RG 3 w";
  // The path comes before the text, as in the content, although the ids name the text first.
  expect(contentOf(document)).toContain(
    `Q ${red} 1 0 0 1 60 0 cm 1 1 m 9 9 l S Q EMC ${red} /F 10 Tf 1 0 0 1 60 0 cm BT`,
  );
  expect(shownOn(document)).toEqual(["b 11 20", "picture 0 0", "a 65 20", "S 61 1"]);
  const staying = await testDrawing(`${frame} ${inside} Q 0 g`);
  // Moved by 20 the picture still lies within the 50 by 50 frame, so it is changed where it
  // stands.
  movePageObjects(staying, 0, ["i18"], { x: 20, y: 20 });
  expect(contentOf(staying)).toMatch(/ET q 1 0 0 1 20 20 cm BI \/W 1 ID x\s+EI Q EMC Q 0 g$/);
});

test("what a form draws stays within it", async () => {
  const form = testStream("1 1 9 9 re f", "/Type /XObject /Subtype /Form /BBox [0 0 40 40]");
  const document = await testDrawing("/X Do", "/XObject << /X 5 0 R >>", { 5: form });
  // The box spans 1 to 10. A shift of 35 would take it to 45, past the edge at 40, while 30 ends
  // exactly on it and is allowed.
  expect(() => movePageObjects(document, 0, ["p0.1"], { x: 35, y: 0 })).toThrow("It is drawn within a frame");
  movePageObjects(document, 0, ["p0.1"], { x: 30, y: 0 });
  expect(shownOn(document)).toEqual(["f 31 1"]);
});

const OUTER = testForm("1 1 2 2 re f /In Do", "/Matrix [2 0 0 2 0 0] /Resources << /XObject << /In 6 0 R >> >>");
const INNER = testForm("5 5 2 2 re f 7 7 2 2 re f BT /F 10 Tf (x) Tj ET", "/Keep true");

test("only the edited use of a form changes", async () => {
  // `/QwPath1` is already taken in the resources, so the copy for the edited use has to get the
  // next free name.
  const document = await testDrawing("/Out Do /Out Do", "/XObject << /Out 5 0 R /QwPath1 6 0 R >>", {
    5: OUTER,
    6: INNER,
  });
  const form = ["f 2 2", "f 10 10", "f 14 14"];
  expect(shownOn(document)).toEqual([...form, ...form]);
  movePageObjects(document, 0, ["p0.2.1"], { x: 10, y: 0 });
  expect(contentOf(document)).toBe("/QwPath2 Do /Out Do");
  expect(shownOn(document)).toEqual(["f 2 2", "f 20 10", "f 14 14", ...form]);
  deletePageObjects(document, 0, ["x1.2.6", "f0", "p0.1"]);
  expect(shownOn(document)).toEqual(form);
  // The first use is gone, so `f0.2` now means the inner form of the use that was second.
  deletePageObjects(document, 0, ["f0.2"]);
  expect(shownOn(document)).toEqual(["f 2 2"]);
  expect(() => movePageObjects(document, 0, ["f0"], { x: 1, y: 1 })).toThrow("form at 0 is not on this page");
});

test("patterns and annotations are edited for this page alone", async () => {
  const pattern = "/PatternType 1 /BBox [0 0 9 9] /XStep 9 /YStep 9 /Matrix [3 0 0 3 0 0]";
  const document = await testDrawing(
    "/Pattern cs /P scn 0 0 50 50 re f",
    "/Pattern 8 0 R",
    {
      5: testStream("1 1 2 2 re f 4 4 2 2 re f", pattern),
      6: testForm("0 0 20 20 re f"),
      7: "<< /Subtype /Square /Rect [0 0 400 50] /AP << /N 6 0 R /D 6 0 R >> >>",
      8: "<< /P 5 0 R >>",
    },
    "/Annots [7 0 R]",
  );
  expect(shownOn(document)).toEqual(["f 0 0", "f 3 3", "f 12 12", "f 0 0"]);
  // One bad id refuses the whole call: the valid ones beside it must not be carried out either,
  // which the unchanged count of 4 confirms.
  expect(() => deletePageObjects(document, 0, ["pt0.1", "pa0.1", "pa3.1"])).toThrow(
    "annotation 3 has no appearance on this page (the page changed; list it again)",
  );
  expect(shownOn(document)).toHaveLength(4);
  deletePageObjects(document, 0, ["pt0.1"]);
  movePageObjects(document, 0, ["pa0.1"], { x: 10, y: 0 });
  expect(shownOn(document)).toEqual(["f 0 0", "f 12 12", "f 10 0"]);
  const annotation = pageByIndex(document, 0).Annots()?.lookup(0);
  // The pressed look shared its form with the normal one and would still show the old place.
  expect(String(annotation)).not.toContain("/D ");
});

test("a page that can't be read whole stays as it is", async () => {
  const document = await testDrawing("BT /F 10 Tf (a) Tj ET");
  const page = pageByIndex(document, 0);
  // The stream claims a compression that its bytes don't have, so decoding it fails.
  const damaged = document.context.register(document.context.stream("no deflate data", { Filter: "FlateDecode" }));
  page.set(PDFName.of("Contents"), document.context.obj([page.get(PDFName.of("Contents"))!, damaged]));
  expect(() => deletePageObjects(document, 0, ["t2"])).toThrow("could not be read whole");
  expect(shownOn(document)).toEqual(["a 0 0"]);
});

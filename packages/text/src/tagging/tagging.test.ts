/*
 * Builds small PDFs in memory, tags them or reads the tags they carry, and compares the structure
 * tree, the content streams and the accessibility rows with what is expected. Most cases call
 * autoTag or retagElements on an open document; a few go through runTaggingJob, which takes bytes.
 * Several save and open the result again, so that they judge what was written and not only the
 * objects in memory. Later cases share a hand-written tree whose object numbers and content ids
 * must fit the page that testContents makes.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { decodedStreamBytes, pageContentStreams } from "@quorvel/editing/pages/content/streams/storedStreams";
import { contentText } from "@quorvel/editing/pages/content/streams/streamTokens";
import { savePdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { accessibilityCheck } from "./accessibilityCheck";
import { autoTag, openTaggingHandle } from "./auto-tag/autoTag";
import { runTaggingJob } from "./background/taggingJobs";
import { readStructureTree, retagElements } from "./structureTree";
import { shownText, testContents } from "./testTagged";

/**
 * Size 20 against 10 makes the heading, and the shared x positions 20 and 120 make the two table
 * rows. "1.5 m clear" begins like a numbered item but must stay a paragraph. The two drawings at
 * the end account for the one figure and the one artifact.
 */
const PAGE = [
  shownText("Site notes", 20, 350, 20),
  shownText("All levels are in metres above datum.", 20, 320),
  shownText("1\\) Check the datum", 20, 300),
  shownText("- Check the grid", 20, 280),
  ...[shownText("Door", 20, 250), shownText("Width", 120, 250)],
  ...[shownText("D1", 20, 235), shownText("900", 120, 235)],
  shownText("1.5 m clear", 20, 200),
  "0 0 5 5 re f",
  `/OC /L1 BDC ${"10 10 m 20 20 l S ".repeat(25)} EMC`,
].join("\n");

/**
 * An element without text gives its type alone, such as "Figure". The tree must exist, or the
 * assertion on null fails here.
 */
const textsOf = (document: PDFDocument) =>
  readStructureTree(document)!.map(({ type, text }) => `${type}${text && `: ${text}`}`);

/**
 * Streams are joined by a line break, so the last token of one can't run into the first of the
 * next.
 */
function contentOf(document: PDFDocument, page: number): string {
  const streams = pageContentStreams(document, document.getPage(page).node.get(PDFName.of("Contents")));
  return streams.map((stream) => contentText(decodedStreamBytes(stream, 1e6)!)).join("\n");
}

const reopened = async (document: PDFDocument) => openTaggingHandle(await savePdf(document));

test("a page becomes headings, paragraphs, lists, tables and figures in reading order", async () => {
  const document = await openTaggingHandle(testContents([PAGE]));
  // The figure counts among the six blocks as well; the artifact doesn't, since it gets no
  // element.
  expect(autoTag(document, { title: "plan" })).toEqual({ alreadyTagged: false, blocks: 6, figures: 1, artifacts: 1 });
  const tagged = await reopened(document);
  expect(textsOf(tagged)).toEqual([
    "H1: Site notes",
    "P: All levels are in metres above datum.",
    "L: 1) Check the datum - Check the grid",
    "Table: Door Width D1 900",
    "P: 1.5 m clear",
    "Figure",
  ]);
  // Index 3 is the table. Its first row is taken as headers, the second as plain cells.
  expect(readStructureTree(tagged)![3].rows!.map((row) => row.map(({ header }) => header))).toEqual([
    [true, true],
    [false, false],
  ]);
  // The array must match in length too, so the missing alternative text is the one failure left
  // after tagging.
  expect(accessibilityCheck(tagged).filter(({ status }) => status === "fail")).toMatchObject([{ id: "figures-alt" }]);
  expect(autoTag(tagged).alreadyTagged).toBe(true);
});

test("a sheet that is stored turned is read as it is seen", async () => {
  // The matrix 0 1 -1 0 runs the text up the stored page, which a Rotate of 90 turns level. A
  // smaller x is then higher on the sheet: x 50, 70, 90 reads first, second, third, whereas the
  // stored heights 20, 60, 40 would give another order.
  const line = (text: string, x: number, y: number) => `BT /F1 10 Tf 0 1 -1 0 ${x} ${y} Tm (${text}) Tj ET`;
  const content = [line("second", 70, 60), line("first", 50, 20), line("third", 90, 40)].join("\n");
  const document = await openTaggingHandle(testContents([content]));
  document.getPage(0).node.set(PDFName.of("Rotate"), document.context.obj(90));
  autoTag(document);
  expect(textsOf(document)).toEqual(["P: first", "P: second", "P: third"]);
});

test("another program reads the tags", async () => {
  const { bytes } = await runTaggingJob(testContents([PAGE]), "autoTag", { title: "plan" });
  const folder = mkdtempSync(join(tmpdir(), "tags-"));
  try {
    const file = join(folder, "tagged.pdf");
    writeFileSync(file, bytes!);
    // A non-zero exit code makes execFileSync throw, so the call needs no assertion. Both programs
    // have to be installed where the tests run.
    execFileSync("qpdf", ["--check", file]);
    const told = execFileSync("pdfinfo", ["-struct-text", file], { encoding: "utf8" });
    // Line breaks and indentation in the printed tree are folded to single spaces before the
    // comparison.
    expect(told.replace(/\s+/g, " ")).toContain(
      'H1 (block) "Site notes" P (block) "All levels are in metres above datum."',
    );
  } finally {
    // Runs also when a program is absent or an assertion fails, so no folder is left behind.
    rmSync(folder, { recursive: true });
  }
});

test("a signed file is read, but never changed", async () => {
  const bytes = testContents([PAGE], { more: { 41: "<< /FT /Sig /V << /Type /Sig /Contents <00> >> >>" } });
  // Reading isn't refused: it resolves to null for this untagged page, where tagging the same
  // bytes rejects.
  expect(await runTaggingJob(bytes, "readOrder", {})).toBeNull();
  await expect(runTaggingJob(bytes, "autoTag", { title: "" })).rejects.toThrow("This drawing is signed.");
});

test("a drawing is one figure, round its layers, named by its largest text", async () => {
  const lines = `/OC /L1 BDC ${"1 1 m 9 9 l S ".repeat(300)} EMC`;
  const document = await openTaggingHandle(
    testContents([`${lines} ${shownText("A-101", 9, 9, 30)} ${shownText("x", 9, 90)}`]),
  );
  expect(autoTag(document)).toMatchObject({ blocks: 1, figures: 1, artifacts: 0 });
  expect(readStructureTree(document)).toMatchObject([{ type: "Figure", alt: "A-101" }]);
  // One mark must enclose the whole page, with the layer's own BDC and EMC nested inside it, not
  // cut in two.
  expect(contentOf(document, 0)).toMatch(/^\/Figure <<\/MCID 0>> BDC\s+\/OC \/L1 BDC[\s\S]*ET\s+EMC\s*$/);
});

test("marks left of a lost tree never give one id to two pieces of content", async () => {
  // The second "MCID 7" is only text: the escaped parenthesis keeps it inside the ActualText
  // string, so it must be neither counted nor removed.
  const old = `/P <</MCID 0 /ActualText (\\(/MCID 7)>> BDC ${shownText("old", 20, 300)} EMC`;
  const document = await openTaggingHandle(testContents([`${shownText("new", 20, 350)}\n${old}`]));
  autoTag(document);
  expect(textsOf(document)).toEqual(["P: new", "P: old"]);
  // The new text takes 0, so the old mark has to lose its own 0. It keeps its string with the 7,
  // and the content inside it gets 1.
  expect(contentOf(document, 0).match(/MCID \d/g)).toEqual(["MCID 0", "MCID 7", "MCID 1"]);
});

test("a page that can't be read whole is never rewritten", async () => {
  const more = { 41: "<< /Length 3 /Filter /Crypt >>\nstream\nabc\nendstream" };
  const bytes = testContents([shownText("whole", 9, 9), shownText("cut", 9, 9)], { more });
  const document = await openTaggingHandle(bytes);
  // The context hands out pairs of reference and object; the reference is needed to point the page
  // at object 41.
  const broken = document.context.enumerateIndirectObjects().find(([ref]) => ref.objectNumber === 41)![0];
  // Set after opening, because testContents gives each page a readable content stream of its own.
  document.getPage(1).node.set(PDFName.of("Contents"), broken);
  expect(() => autoTag(document)).toThrow("The drawing on page 2 could not be read whole, so nothing was changed.");
  // Page 1 could be read, yet it must be untouched too: one bad page stops the change for the
  // whole document.
  expect([contentOf(document, 0), document.catalog.has(PDFName.of("StructTreeRoot"))]).toEqual([
    shownText("whole", 9, 9),
    false,
  ]);
});

/**
 * Object 3 is the first page made by testContents, so each element refers to that page.
 */
const element = (type: string, rest: string) => `<< /Type /StructElem /S /${type} /Pg 3 0 R ${rest} >>`;
/**
 * Ids 0 to 3 belong to a, b, c and d, on baselines 300, 280, 260 and 240.
 */
const MARKED = ["a", "b", "c", "d"]
  .map((text, id) => `/Span <</MCID ${id}>> BDC ${shownText(text, 20, 300 - 20 * id)} EMC`)
  .join("\n");
/**
 * Covers what reading has to resolve: a mapped type (Body to P), wrappers that don't show up as
 * entries (Sect, Div), one element with two ids, and a figure with its own properties.
 */
const TREE = {
  40: "<< /Type /StructTreeRoot /K [41 0 R] /RoleMap << /Body /P >> >>",
  41: element("Sect", "/K [42 0 R 43 0 R 44 0 R]"),
  42: element("H5", "/K 0"),
  43: element("Body", "/K [1 2]"),
  44: element(
    "Div",
    `/K [${element("Figure", "/K 3 /Alt (a pump) /A << /O /UserProperties /P [<< /N (Name) /V (P-1) >>] >>")}]`,
  ),
};
const CATALOG = "/MarkInfo << /Marked true >> /StructTreeRoot 40 0 R";

test("tags are put in order, changed, and taken away", async () => {
  const document = await openTaggingHandle(testContents([MARKED], { catalog: CATALOG, more: TREE }));
  // The link claims a place in the tree, which must be gone once the tree has been rewritten.
  document.getPage(0).node.set(PDFName.of("Annots"), document.context.obj([{ Subtype: "Link", StructParent: 0 }]));
  expect(textsOf(document)).toEqual(["H3: a", "P: b c", "Figure: d"]);
  // Indexes count in the list as read before the change, and the order of the entries becomes the
  // new order. The second entry for 2 and the unknown 9 have no effect, 0 leaves the tree, and 1,
  // which isn't named, follows after the named ones.
  retagElements(document, [
    { index: 2, type: "Figure", alt: "a valve\n" },
    { index: 2, type: "P" },
    { index: 9, type: "P" },
    { index: 0, type: "Artifact" },
  ]);
  const changed = await reopened(document);
  expect(textsOf(changed)).toEqual(["Figure: d", "P: b c"]);
  // The line break in the given text has become a space.
  expect(readStructureTree(changed)![0].alt).toBe("a valve ");
  expect(contentOf(changed, 0)).toMatch(/^\/Artifact <<\/Type \/Layout>> BDC/);
  expect(changed.getPage(0).node.Annots()!.lookup(0)!.toString()).not.toContain("StructParent");

  // Index 1 now means "b c", since the figure moved to the front. As a list, each of its two ids
  // becomes an item.
  retagElements(changed, [{ index: 1, type: "L" }]);
  expect(readStructureTree(changed)![0]).toMatchObject({ type: "L", items: [[{ mcid: 1 }], [{ mcid: 2 }]] });
});

test("captions of tables and lists keep their tags when the order is saved", async () => {
  const more = {
    ...TREE,
    42: element("Table", `/K [${element("Caption", "/K 0")} ${element("TR", `/K ${element("TH", "/K 1")}`)}]`),
    43: element("L", `/K [${element("Caption", "/K 2")} ${element("LI", "/K 3")}]`),
    44: element("constructor", ""),
  };
  // The type "constructor" is also a property that plain objects inherit, so a careless lookup
  // would find something; it must read as P.
  const document = await openTaggingHandle(testContents([MARKED], { catalog: CATALOG, more }));
  // An empty list changes no type but still writes the tree anew, which is where captions could
  // get lost.
  retagElements(document, []);
  const [table, list, other] = readStructureTree(await reopened(document))!;
  expect([table.text, list.text, other.type]).toEqual(["a b", "c d", "P"]);
  // The caption comes first among the cells, and isn't a header.
  expect(table.rows!.flat().map(({ header }) => header)).toEqual([false, true]);
});

test("content of a form stays that of the form", async () => {
  // With Stm the id counts within form 45, not on the page, which has an MCID 0 of its own for
  // "a".
  const form = "<< /Type /MCR /Pg 3 0 R /Stm 45 0 R /MCID 0 >>";
  const more = {
    ...TREE,
    42: element("P", `/K ${form}`),
    45: "<< /Subtype /Form /BBox [0 0 9 9] /Length 0 >>\nstream\n\nendstream",
  };
  const document = await openTaggingHandle(testContents([MARKED], { catalog: CATALOG, more }));
  retagElements(document, [{ index: 1, type: "P" }]);
  // Naming index 1 puts "b c" first, so the element with the form's content is now second.
  const [, moved] = readStructureTree(await reopened(document), false)!;
  expect(moved.refs).toMatchObject([{ page: 0, mcid: 0, form: expect.anything() }]);
});

test.each([
  ["a tree without its mark", { catalog: "/StructTreeRoot 40 0 R" }, "The document has no tags."],
  ["no tree", { catalog: "/MarkInfo << /Marked true >>" }, "The document has no tags."],
  ["a tree that is too deep", { isDeep: true }, "The structure tree is nested too deeply to read."],
])("%s isn't tagged", async (_, { catalog = CATALOG, isDeep }: { catalog?: string; isDeep?: boolean }, detail) => {
  // Objects 60 to 139 form a chain of 80 elements, each holding the next; the last, 139, holds
  // content id 0.
  const deep = Object.fromEntries(
    Array.from({ length: 80 }, (_, level) => [60 + level, element("P", level < 79 ? `/K ${61 + level} 0 R` : "/K 0")]),
  );
  const more = isDeep ? { ...TREE, ...deep, 41: element("Sect", "/K 60 0 R") } : TREE;
  const rows = accessibilityCheck(await openTaggingHandle(testContents([MARKED], { catalog, more })));
  expect(rows[0]).toMatchObject({ id: "tagged", status: "fail", detail });
  expect(rows.slice(6, 9).map((row) => row.detail)).toEqual(["Not tagged.", "Not tagged.", "Not tagged."]);
});

test("objects tell their name, data, place and layer", async () => {
  const content = `/OC /L1 BDC ${MARKED} EMC`;
  const more = {
    ...TREE,
    50: "<< /Type /OCG /Name (Pumps) /Usage << /View << /ViewState /ON >> >> >>",
    51: "<< /Private << /Version 3 /Parts [1 2] >> >>",
  };
  const catalog = `${CATALOG} /PieceInfo << /Maker 51 0 R >>`;
  const found = await runTaggingJob(testContents([content], { catalog, more }), "inspect", {});
  // Only the figure is listed, named by its property "Name". Its text stands on baseline 240 at
  // size 10, and Helvetica reaches 2.07 below that, hence y0 of 237.93.
  expect(found).toMatchObject({
    truncated: false,
    pieceInfo: [
      { where: "document", owner: "Maker", entries: [{ name: "Private.Version", value: "3" }, { value: "1, 2" }] },
    ],
    objects: [
      {
        type: "Figure",
        name: "P-1",
        alt: "a pump",
        page: 0,
        box: { x0: 20, y0: 237.93 },
        properties: [{ name: "Name", value: "P-1" }],
        layer: { name: "Pumps", usage: [{ name: "View.ViewState", value: "ON" }] },
      },
    ],
  });
});

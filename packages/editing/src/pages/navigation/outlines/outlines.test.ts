/*
 * Checks bookmarks from three sides: moving them about as plain data, writing them into a PDF and
 * reading them back, and carrying them over when pages are deleted or brought in from another
 * file. Small trees are compared as short strings, while the PDF tests look at the stored objects,
 * because some details, such as chained actions, don't show in the items that were read.
 */
import { PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf, savePdf } from "../../frame/loadAndSavePdf";
import { applyPlan } from "../../sequence/apply-plan/applyPlan";
import { planDelete } from "../../sequence/pagePlan";
import { testPage, testPdf } from "../../testPdfs";
import { bringOutline } from "./bringing";
import {
  addOutlineItem,
  flattenOutline,
  indentOutlineItem,
  moveOutlineItem,
  outdentOutlineItem,
  remapOutline,
  removeOutlineItems,
  shiftOutlineItem,
} from "./editing";
import { makeOutlineItem, type OutlineItem } from "./outlineItem";
import { readOutline, readOutlineFrom } from "./readOutline";
import { appendOutline, writeOutline, writeOutlineTo } from "./writing";

const PAGES = { 3: testPage(), 4: testPage() };

/** A tree as "a(b c(d))", each item called by its title. */
const shape = (items: readonly OutlineItem[]): string =>
  items.map(({ title, children }) => title + (children.length > 0 ? `(${shape(children)})` : "")).join(" ");

/**
 * The title replaces the generated id, so the tests can address an item by its letter and get the
 * same ids in every run.
 */
const item = (title: string, children: readonly OutlineItem[] = [], page?: number): OutlineItem => ({
  ...makeOutlineItem(title, page === undefined ? null : { page, left: null, top: null, zoom: null, fit: "Fit" }),
  id: title,
  children,
});

/**
 * Written by `shape` this is "a(b c(d)) e".
 */
const TREE = [item("a", [item("b"), item("c", [item("d")])]), item("e")];

// All rows start from the same tree, so an operation that changed it in place would spoil the rows
// after it. Impossible moves have to give the old shape again, and adding behind the unknown id
// "?" falls back to the end. For "shifted on", b is taken out of [b, c] first and then put in at
// index 1, which gives [c, b].
test.each([
  ["moved before", moveOutlineItem(TREE, "e", "c", "before"), "a(b e c(d))"],
  ["moved after", moveOutlineItem(TREE, "b", "e", "after"), "a(c(d)) e b"],
  ["moved inside", moveOutlineItem(TREE, "a", "e", "inside"), "e(a(b c(d)))"],
  ["moved into itself", moveOutlineItem(TREE, "a", "d", "inside"), shape(TREE)],
  ["shifted on", shiftOutlineItem(TREE, "b", 1), "a(c(d) b) e"],
  ["shifted back", shiftOutlineItem(TREE, "e", -1), "e a(b c(d))"],
  ["shifted too far", shiftOutlineItem(TREE, "b", -1), shape(TREE)],
  ["indented", indentOutlineItem(TREE, "e"), "a(b c(d) e)"],
  ["outdented", outdentOutlineItem(TREE, "d"), "a(b c d) e"],
  ["removed", removeOutlineItems(TREE, ["c", "e"]), "a(b)"],
  ["added", addOutlineItem(TREE, item("x"), "b"), "a(b x c(d)) e"],
  ["added at the end", addOutlineItem(TREE, item("x"), "?"), "a(b c(d)) e x"],
])("a bookmark is %s", (_, items, expected) => expect(shape(items)).toBe(expected));

/**
 * Holds the awkward cases together. The third bookmark's /Next leads back to the first, so reading
 * must notice the circle and still count as whole. The negative /Count means folded, and /F 3 is
 * italic (1) plus bold (2). The line breaks in the first title must become one space, and the two
 * bytes in the web address must be read as the UTF-8 form of "é".
 */
const STORED = {
  ...PAGES,
  5: "<< /Type /Outlines /First 6 0 R >>",
  6: "<< /Title (Level 1\\r\\n\\r\\nPlan) /Dest (four) /Next 7 0 R /Count -1 /First 9 0 R /F 3 /C [1 0 0] >>",
  7: "<< /Title (Run) /A << /S /Launch /F (x) /Next 10 0 R >> /Next 8 0 R >>",
  8: "<< /Title (Web) /A << /S /URI /URI (https://a.example/\\(\u00c3\u00a9\\)) /IsMap true >> /Next 6 0 R >>",
  9: "<< /Title (Other) /A << /S /GoToR /F << /UF (b.pdf) >> /D [3 /Fit] >> >>",
  10: "<< /S /Named /N /Print >>",
};
/**
 * The numbers of /FitR are left, bottom, right and top, which is why left 1 and top 4 are expected
 * below. Object 4 is the second page, so the page is 1.
 */
const NAMES = "/Outlines 5 0 R /Names << /Dests << /Names [(four) [4 0 R /FitR 1 2 3 4]] >> >>";

test("an outline is written back as it was read", async () => {
  const file = testPdf(STORED, NAMES);
  const document = await loadPdf(file);
  const { items, isWhole } = readOutlineFrom(document, { names: true, actions: true });
  expect(isWhole).toBe(true);
  expect(items).toMatchObject([
    {
      title: "Level 1 Plan",
      dest: { page: 1, left: 1, top: 4, fit: "FitR" },
      nameUsed: { name: "four", asName: false },
      ...{ open: false, bold: true, italic: true, colour: [1, 0, 0], source: "6 0 R" },
      children: [{ remote: { file: "b.pdf", page: 3, dest: "Fit" }, keptAction: { dest: { array: [3, "Fit"] } } }],
    },
    { otherAction: true, actionKind: "Launch", dest: null },
    { uri: "https://a.example/(é)" },
  ]);
  // Without keeping names, the first bookmark could be written with its place instead, and the
  // search for /Dest (four) further down would find nothing.
  writeOutlineTo(document, items, { keepNames: true });
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  const again = await loadPdf(saved);
  const written = readOutlineFrom(again, { names: true, actions: true }).items;
  // Ids are new with every reading and object numbers may change with writing, so both are left
  // out. Children are left out because the flattened list already has them as rows of their own.
  const plain = (list: readonly OutlineItem[]) =>
    flattenOutline(list).map(({ item: { id, source, children, ...rest } }) => rest);
  expect(plain(written)).toEqual(plain(items));
  const objects = again.context.enumerateIndirectObjects().map(([, object]) => String(object).replace(/\s+/g, " "));
  // Exactly one match shows both that the name was kept and that no second copy of the bookmark is
  // left in the saved file.
  expect(objects.filter((object) => object.includes("/Dest (four)"))).toHaveLength(1);
  expect(objects.filter((object) => object.includes("/IsMap true"))).toHaveLength(1);
  // This action hangs on the Launch action through /Next. It isn't compared through the items, so
  // it is looked for among the objects.
  expect(objects).toContain("<< /S /Named /N /Print >>");
  // Writing an empty list has to take the entry out of the catalog, not leave an empty outline
  // behind.
  expect(String((await loadPdf(await writeOutline(saved, []))).catalog)).not.toContain("Outlines");
});

test("a bookmark keeps the detail that it zooms to, and leads nowhere once its page is gone", async () => {
  const file = testPdf(
    {
      ...PAGES,
      5: "<< /First 6 0 R >>",
      6: "<< /Title (Detail) /Dest [3 0 R /FitR 10 20 300 400] /Next 7 0 R >>",
      7: "<< /Title (Gone) /A << /S /GoTo /D [4 0 R /Fit] >> /Next 8 0 R >>",
      8: "<< /Title (Gone, too) /Dest [4 0 R /XYZ 0 0 0] >>",
    },
    "/Outlines 5 0 R",
  );
  // Deletes the second page, object 4, to which both "Gone" bookmarks lead: one through an action,
  // the other directly.
  const { bytes } = await applyPlan(file, planDelete(2, [1]));
  const { items } = await readOutline(bytes);
  const document = await loadPdf(await writeOutline(bytes, addOutlineItem(items, item("new", [], 0))));
  // Bookmarks are recognised by their /Title. One that has neither /Dest nor /A is reported as
  // "nowhere", so a leftover reference to the deleted page would show up in the list.
  const places = document.context.enumerateIndirectObjects().flatMap(([, object]) => {
    if (!(object instanceof PDFDict) || !object.has(PDFName.of("Title"))) return [];
    return [String(object.get(PDFName.of("Dest")) ?? object.get(PDFName.of("A")) ?? "nowhere")];
  });
  expect(places).toEqual(["[ 3 0 R /FitR 10 20 300 400 ]", "nowhere", "nowhere", "[ 3 0 R /Fit ]"]);
});

test("a bookmark goes on showing its layers when another one is edited or it gets another place", async () => {
  const action = "<< /S /GoTo /D [3 0 R /Fit] /Next << /S /SetOCGState /State [/ON 9 0 R] >> >>";
  const file = testPdf(
    { ...PAGES, 5: "<< /First 6 0 R >>", 6: `<< /Title (Pipes) /A ${action} >>` },
    "/Outlines 5 0 R",
  );
  const { items } = await readOutline(file);
  // Page 0 is where the bookmark leads already, page 1 is a new place. The pages are objects 3 and
  // 4, hence `page + 3`. In both cases the chained action that sets the layers must still follow
  // the new /D.
  for (const page of [0, 1]) {
    const written = await loadPdf(await writeOutline(file, [{ ...items[0], dest: { ...items[0].dest!, page } }]));
    const objects = written.context.enumerateIndirectObjects().map(([, object]) => String(object).replace(/\s+/g, ""));
    expect(objects.join()).toContain(`/D[${page + 3}0R/Fit]/Next<</S/SetOCGState`);
  }
});

test("an outline that isn't read whole can be added to, but not replaced", async () => {
  // One more than the reading takes, so exactly one bookmark is left out and `isWhole` turns
  // false.
  const count = 20_001;
  const objects: Record<number, string> = { ...PAGES, 5: `<< /First 10 0 R /Last 10 0 R /Count ${count} >>` };
  // The objects run from 10 to 20010. The last one's /Next leads to an object that doesn't exist,
  // which ends the chain.
  for (let num = 10; num < count + 10; num++) objects[num] = `<< /Title (${num}) /Next ${num + 1} 0 R >>`;
  const document = await loadPdf(testPdf(objects, "/Outlines 5 0 R"));
  const { items, isWhole } = readOutlineFrom(document);
  expect([items.length, isWhole]).toEqual([20_000, false]);
  // Replacing would lose the bookmark that wasn't read, so it has to throw instead.
  expect(() => writeOutlineTo(document, items)).toThrow("more bookmarks than can be changed");
  // /Last in the file names the first bookmark, yet the new one is expected behind number 20010,
  // the real end of the chain.
  appendOutline(document, [item("new", [item("below")], 1)]);
  // The raised limit lets the reading reach the end. The length counts the top level only: 20,001
  // and the new one, without the one below it.
  const all = readOutlineFrom(document, { items: 50_000 }).items;
  expect([all.length, shape(all.slice(-2))]).toEqual([count + 1, `${count + 9} new(below)`]);
});

test("the bookmarks of brought pages come along below one for their file", async () => {
  const items = [item("1", [], 0), item("2", [], 1), item("3", [item("3.1", [], 1)], 2), item("4", [], 3)];
  // Only page 1 came along, as page 7. "1" and "4" lose their pages and are dropped. "3" loses its
  // page too but stays, without a destination, because "3.1" below it is kept. That makes 3 added
  // and 2 dropped; the heading "Plans" isn't counted.
  const brought = bringOutline(items, (page) => (page === 1 ? 7 : undefined), "Plans", 7);
  expect([shape(brought.items), brought.added, brought.dropped]).toEqual(["Plans(2 3(3.1))", 3, 2]);
  expect(flattenOutline(brought.items).map((row) => row.item.dest?.page)).toEqual([7, 7, undefined, 7]);
  // When nothing is kept there is no heading either, and all five bookmarks count as dropped, the
  // nested one included.
  expect(bringOutline(items, () => undefined, "Plans", 0)).toEqual({ items: [], added: 0, dropped: 5 });
  expect(shape(bringOutline(items, (page) => (page === 1 ? 7 : undefined), null, 7).items)).toBe("2 3(3.1)");

  const document = await loadPdf(testPdf(PAGES));
  // The test file has just two pages, so page 7 is mapped to 1 before writing. "3" has no page to
  // map and is written as a bookmark that only holds others.
  appendOutline(document, remapOutline(brought.items, [0, 1, 2, 3, 4, 5, 6, 1]));
  const saved = await savePdf(document);
  expect(faultsOf(saved)).toBe("");
  expect(shape((await readOutline(saved)).items)).toBe("Plans(2 3(3.1))");
});

/*
 * Checks page edits that are written as updates behind a file, and files and copies made from
 * chosen pages. Most cases turn a plan into an edit, append the update through `edited`, which
 * also looks for faults, and read the joined bytes back. Helpers reduce a file to short lists of
 * sheet texts, labels, marks and bookmarks, so that a case can compare whole drawings at a glance.
 * `PLAN` is shared between the cases, and edits leave its bytes alone because each result is a new
 * array.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf } from "@quorvel/annotations/xfdf/documents";
import { joinBytes } from "@quorvel/core/bytes";
import { labelsByPage } from "@quorvel/editing/pages/sequence/labelTexts";
import { readLabelRanges, writeLabelRanges } from "@quorvel/editing/pages/sequence/pageLabels";
import {
  type PagePlan,
  planDelete,
  planInsertBlank,
  planInsertFrom,
  planMove,
  planReplace,
} from "@quorvel/editing/pages/sequence/pagePlan";
import { withAppendedBytes } from "@quorvel/pdf/files/byte-ranges/appendedBytes";
import { bytesAsBlob, countingSource } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs } from "@quorvel/pdf/library/pdfLibrary";
import { PdfObjects } from "@quorvel/pdf/objects/reader/pdfObjects";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { testDrawing } from "@quorvel/viewer/document/testDrawings";
import { expect, test } from "vitest";
import { rangedPageCopy } from "./checkCopy";
import { type AppendEdit, planToAppendEdit } from "./incremental-update/appendEdit";
import { writePageEditUpdate } from "./incremental-update/pageEditUpdate";
import { extractPagesByRange } from "./pageExtract";
import { openPart } from "./partialEdit";
import { planWithAll } from "./testPlan";

const PLAN = planWithAll();

/**
 * An edit that is refused gives null, and reading `update` from it then throws, so a case that
 * comes through here also shows that the edit was accepted. The update is joined behind the
 * unchanged file, as it would be stored.
 */
async function edited(edit: AppendEdit, file = PLAN) {
  const written = (await writePageEditUpdate(bytesAsBlob(file), edit))!;
  const bytes = joinBytes([file, written.update]);
  expect(faultsOf(bytes)).toBe("");
  return { ...written, bytes };
}

/** What another program reads on each page; empty where that program isn't installed. */
function sheetsOf(bytes: Uint8Array): string[] {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-sheets-"));
  writeFileSync(join(folder, "plan.pdf"), bytes);
  const { stdout, error } = spawnSync("pdftotext", [join(folder, "plan.pdf"), "-"], { encoding: "latin1" });
  rmSync(folder, { recursive: true });
  // `pdftotext` ends each page with a form feed, so the last piece of the split is no page and is
  // cut off. Output for two pages reading "Sheet 1" and "Sheet 3" becomes `["1", "3"]`; a blank
  // page gives an empty string.
  return error
    ? []
    : stdout
        .split("\f")
        .slice(0, -1)
        .map((text) => text.trim().replace("Sheet ", ""));
}

function expectSheets(bytes: Uint8Array, sheets: readonly string[]): void {
  const found = sheetsOf(bytes);
  // An empty list means there was nothing to read with, so the comparison is skipped and the case
  // rests on its other checks.
  if (found.length > 0) expect(found).toEqual(sheets);
}

async function labelsOf(bytes: Uint8Array): Promise<string[]> {
  const document = await loadPdfAsIs(bytes);
  const labels = labelsByPage(document.getPageCount(), readLabelRanges(document));
  // Joins prefix and count whatever the style is, so a label of style "none" still shows its
  // number here.
  return labels.map((label) => `${label?.prefix}${label?.number}`);
}

async function marksOf(bytes: Uint8Array): Promise<string[]> {
  const { xfdf } = await readPdfAnnotations(bytes);
  // Pages are counted from 0 in the annotations but from 1 in these texts, to match the sheet
  // names.
  return readXfdf(xfdf!).annotations.map(({ id, page }) => `${id} on ${page + 1}`);
}

/** The titles of all bookmarks, those below others in brackets. */
function bookmarksOf(bytes: Uint8Array): string {
  const pdf = PdfObjects.open(bytes);
  const entriesOf = (value: Parameters<typeof pdf.dict>[0]) => pdf.dict(value)?.entries;
  // Follows `First` down and `Next` along. A bookmark with nothing below adds no brackets, since
  // `below` is then an empty string: "Second" with "Third" under it reads "Second (Third)".
  const level = (parent: ReturnType<typeof entriesOf>): string => {
    const titles: string[] = [];
    for (let item = entriesOf(parent?.get("First")); item; item = entriesOf(item.get("Next"))) {
      const below = level(item);
      titles.push(`${pdf.text(item.get("Title"))}${below && ` (${below})`}`);
    }
    return titles.join(", ");
  };
  const catalog = entriesOf(pdf.trailer?.entries.get("Root"));
  return level(entriesOf(catalog?.get("Outlines")));
}

test.each(["table", "stream"] as const)("deletes a page by an update alone, and what led there (%s)", async (end) => {
  const plan = planWithAll(end);
  // Page indexes start at 0, so `[1]` takes out sheet 2.
  const { bytes, notes } = await edited(planToAppendEdit(planDelete(4, [1])), plan);
  expectSheets(bytes, ["1", "3", "4"]);
  expect(notes).toEqual({ bookmarksDropped: 1, linksDropped: 1 });
  // The bookmark "Second" goes with its page, but "Third", which stood below it, moves up a level
  // instead of being lost.
  expect(bookmarksOf(bytes)).toBe("First, Third, Fourth");
  // The labels stay with their sheets, so a gap is left at A-2 rather than the rest being counted
  // anew.
  expect(await labelsOf(bytes)).toEqual(["A-1", "A-3", "A-4"]);
  const pdf = PdfObjects.open(bytes);
  const names = pdf.dict(pdf.dict(pdf.trailer?.entries.get("Root"))?.entries.get("Names"))?.entries.get("Dests");
  // A name list alternates between names and their values, so the even positions hold the names.
  // The one that led to the deleted page has to be gone.
  expect(
    pdf
      .array(pdf.dict(names)?.entries.get("Names"))
      ?.filter((_, index) => index % 2 === 0)
      .map((name) => pdf.text(name)),
  ).toEqual(["first"]);
  // The update ends with the same kind of cross-reference as the file it follows: a table after a
  // table, a stream after a stream.
  expect(latin1Text(bytes.subarray(plan.length)).includes("/XRef")).toBe(end === "stream");
});

test("pages that move keep their marks, their turn and their labels", async () => {
  const before = await marksOf(PLAN);
  // This mark's id is read from the plan before the edit, so that the same mark can be recognised
  // on its new page.
  const [note] = before.map((mark) => mark.split(" ")[0]);
  // The target 4 is counted before the page is taken out, so the first page lands behind the last.
  const { bytes } = await edited(planToAppendEdit(planMove(4, [0], 4)));
  expectSheets(bytes, ["2", "3", "4", "1"]);
  expect(await marksOf(bytes)).toEqual(["theirs on 1", `${note} on 4`]);
  expect(await labelsOf(bytes)).toEqual(["A-2", "A-3", "A-4", "A-1"]);
  const pages = (await loadPdfAsIs(bytes)).getPages();
  expect(pages.map((page) => page.getRotation().angle)).toEqual([90, 0, 0, 90]);

  // A turn is added to the one the page already has: the last page stands at 90, gets 90 more and
  // ends at 180. The others must keep theirs. This edit also runs on a file that already has one
  // update behind it.
  const turned = await edited({ pageCount: 4, turn: new Map([[3, 90]]) }, bytes);
  expect((await loadPdfAsIs(turned.bytes)).getPages().map((page) => page.getRotation().angle)).toEqual([90, 0, 0, 180]);
  expect(turned.update.length).toBeLessThan(1000);
});

test("blank pages and those of another file come with bookmarks, fields and layers", async () => {
  // Two blank pages go in at each of the places 0 and 4, both counted in the old order, which
  // makes eight pages.
  const blank = await edited(planToAppendEdit(planInsertBlank(4, [0, 4], 2, { width: 300, height: 200 })));
  expectSheets(blank.bytes, ["", "", "1", "2", "3", "4", "", ""]);
  // Blank pages in front have no label to follow and count plainly from 1, those at the end go on
  // from A-4, and the old sheets keep what they had.
  expect(await labelsOf(blank.bytes)).toEqual(["1", "2", "A-1", "A-2", "A-3", "A-4", "A-5", "A-6"]);

  const sources = [{ bytes: PLAN, name: "other.pdf" }];
  // Pages 2 and 1 of the source go in at place 1, in the order asked for, so sheets 3 and 2 stand
  // between the old 1 and 2.
  const { bytes } = await edited(planToAppendEdit(planInsertFrom(4, 1, 0, [2, 1]), sources));
  expectSheets(bytes, ["1", "3", "2", "2", "3", "4"]);
  expect(await labelsOf(bytes)).toEqual(["A-1", "A-3", "A-2", "A-2", "A-3", "A-4"]);
  const unnamed = await edited(planToAppendEdit(planInsertFrom(2, 1, 0, [2]), sources), testDrawing(["", ""]));
  // The target has no labels of its own. The inserted page brings A-3, and the page behind it must
  // not go on from there but shows its place, 3.
  expect(await labelsOf(unnamed.bytes)).toEqual(["1", "A-3", "3"]);
  const fields = (await loadPdfAsIs(bytes)).getForm().getFields();
  // Both files have a field called "owner". Fields of one name would share one value, so the
  // newcomer is given another name.
  expect(fields.map((field) => field.getName())).toEqual(["owner", "owner_2"]);
  // The bookmarks of the inserted file are gathered below one that is called after it, without its
  // ending.
  expect(bookmarksOf(bytes)).toBe("First, Second (Third), Fourth, other (Second (Third))");
  // Without a name there is no bookmark to gather them below, so they follow at the top level.
  // "Fourth" comes only once, because its page isn't among those inserted.
  const joined = await edited(planToAppendEdit(planInsertFrom(4, 1, 0, [0, 1, 2]), [{ bytes: PLAN, name: null }]));
  expect([faultsOf(joined.bytes), bookmarksOf(joined.bytes)]).toEqual([
    "",
    "First, Second (Third), Fourth, First, Second (Third)",
  ]);
  const catalog = PdfObjects.open(bytes);
  const layers = catalog.dict(catalog.dict(catalog.trailer?.entries.get("Root"))?.entries.get("OCProperties"))?.entries;
  expect(catalog.array(layers?.get("OCGs"))).toHaveLength(3);
  expect(catalog.array(catalog.dict(layers?.get("D"))?.entries.get("OFF"))).toHaveLength(2);
});

test("a copy of a page leads to the other pages of its drawing", async () => {
  // Pairs page 1 of the source with page 1 of the drawing. The link on the copied page leads to a
  // page that isn't inserted with it, so it needs this to find its target.
  const there = new Map([[1, 1]]);
  const plan = planInsertFrom(4, 4, 0, [0]);
  const { bytes } = await edited(planToAppendEdit(plan, [{ bytes: PLAN, name: null, there }]));
  const pages = (await loadPdfAsIs(bytes)).getPages();
  const { context } = pages[0].doc;
  const links =
    pages[4].node
      .Annots()
      ?.asArray()
      .map((stored) => String(context.lookup(stored))) ?? [];
  // The copy is the fifth page, and its link must point at the page object that was in the drawing
  // before.
  expect(links.filter((link) => link.includes(`/Dest [ ${pages[1].ref} `))).toHaveLength(1);
});

test("fields of inserted pages keep the fonts that their own form gave them", async () => {
  // A sheet with one field that has no `DA` itself and relies on the form for its font. `face`
  // lets the same font name stand for another typeface, and `more` adds entries to the form.
  const sheetWith = (font: string, face = font, more = "") => {
    const file = new TestFile()
      .object(1, `<< /Pages 2 0 R /AcroForm << ${more} /Fields [4 0 R] /DA (/${font} 9 Tf) /DR << /Font 5 0 R >> >> >>`)
      .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
      .object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [4 0 R] >>")
      .object(4, `<< /Subtype /Widget /FT /Tx /T (${font}) /Rect [0 0 9 9] >>`)
      .object(5, `<< /${font} << /Type /Font /Subtype /Type1 /BaseFont /${face} >> >>`);
    return file.table([1, 2, 3, 4, 5], "/Size 6 /Root 1 0 R").bytes();
  };
  const insert = (count: number, ...sheet: Parameters<typeof sheetWith>) =>
    planToAppendEdit(planInsertFrom(count, 0, 0, [0]), [{ bytes: sheetWith(...sheet), name: "sheet.pdf" }]);
  const first = await edited(insert(4, "Courier"));
  // The count is 5 now, since the first insertion added a page to the four of the plan.
  const { bytes } = await edited(insert(5, "Symbol"), first.bytes);
  const pdf = PdfObjects.open(bytes);
  const form = pdf.dict(pdf.dict(pdf.trailer?.entries.get("Root"))?.entries.get("AcroForm"))?.entries;
  const fonts = pdf.dict(pdf.dict(form?.get("DR"))?.entries.get("Font"))?.entries;
  expect([...(fonts?.keys() ?? [])].sort()).toEqual(["Courier", "Symbol"]);
  const fields = pdf.array(form?.get("Fields"))?.map((field) => pdf.dict(field)!.entries);
  // The inserted fields carry the `DA` of their old form themselves, as one form can't have a
  // default for each. "owner" was there before and gets none.
  expect(fields?.map((field) => [field.get("T"), field.get("DA")].map((value) => pdf.text(value)))).toEqual([
    ["owner", null],
    ["Courier", "/Courier 9 Tf"],
    ["Symbol", "/Symbol 9 Tf"],
  ]);

  // What would look different in the drawing's form is settled before it comes there.
  const other = (await edited(insert(5, "Courier", "Times-Roman"), first.bytes)).update;
  // "Courier" is already taken in the drawing by a different typeface, so the font comes in under
  // a new name and both can stand side by side.
  expect(latin1Text(other)).toMatch(/\/DR << \/Font << \/Courier_2 .* \/Courier /);
  expect(latin1Text(other)).toMatch(/\/DA <2F436F75726965725F322039205466>/);
  const drawn = (await edited(insert(5, "Courier", "Courier", "/NeedAppearances true"), first.bytes)).update;
  // The flag would make viewers draw the fields of the whole drawing anew, so an inserted sheet
  // doesn't bring it along.
  expect(latin1Text(drawn)).not.toContain("NeedAppearances");
  const waiting = sheetWith("Courier", "Courier", "/NeedAppearances true");
  // When the drawing itself has the flag, the insertion is refused altogether.
  expect(await writePageEditUpdate(bytesAsBlob(waiting), insert(1, "Courier"))).toBeNull();
});

test("totals go on adding up the fields of their own sheet", async () => {
  const sheet = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 5 0 R] /CO [5 0 R] >> >>")
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [4 0 R 5 0 R] >>")
    .object(4, "<< /Subtype /Widget /FT /Tx /T (cost) /Rect [0 0 9 9] >>")
    .object(5, "<< /Subtype /Widget /FT /Tx /T (total) /Rect [0 0 9 9] /AA << /C 6 0 R >> >>")
    .object(6, `<< /S /JavaScript /JS (AFSimple_Calculate("SUM", new Array("cost"));) >>`)
    .table([1, 2, 3, 4, 5, 6], "/Size 7 /Root 1 0 R")
    .bytes();
  const totalsOf = (bytes: Uint8Array) => {
    const pdf = PdfObjects.open(bytes);
    const form = pdf.dict(pdf.dict(pdf.trailer?.entries.get("Root"))?.entries.get("AcroForm"))?.entries;
    return pdf.array(form?.get("CO"))?.map((field) => {
      const entries = pdf.dict(field)?.entries;
      const script = pdf.dict(pdf.dict(entries?.get("AA"))?.entries.get("C"))?.entries.get("JS");
      // Takes the name the script adds up. The pattern wants two closing brackets after the
      // quotes, so it finds "cost" and passes over "SUM", which a comma follows.
      return [pdf.text(entries?.get("T")), /"(\w+)"\)\)/.exec(pdf.text(script) ?? "")?.[1]];
    });
  };
  const again = planToAppendEdit(planInsertFrom(1, 1, 0, [0]), [{ bytes: sheet, name: "sheet.pdf" }]);
  const { bytes } = await edited(again, sheet);
  // The sheet is inserted into itself, so both names clash. The script has to be changed along
  // with the names, or the second total would add up the cost of the first sheet.
  expect([faultsOf(bytes), totalsOf(bytes)]).toEqual([
    "",
    [
      ["total", "cost"],
      ["total_2", "cost_2"],
    ],
  ]);
  // Taken out alone, the page keeps "total_2" and "cost_2": a new file starts without used names,
  // so nothing is renamed again.
  expect(totalsOf((await extractPagesByRange(bytesAsBlob(bytes), [1]))!)).toEqual([["total_2", "cost_2"]]);
});

// A signature vouches for certain bytes of its own file, which a copy doesn't have. The field
// itself is kept, but the `Sig` dictionary that `V` leads to must not come along, neither when
// inserting nor when extracting.
test("signatures stay behind when their pages are copied", async () => {
  const signed = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /SigFlags 3 >> >>")
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .object(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [4 0 R] >>")
    .object(4, "<< /Subtype /Widget /FT /Sig /T (s) /Rect [0 0 9 9] /V 5 0 R >>")
    .object(5, "<< /Type /Sig /ByteRange [0 1 2 3] >>");
  const file = signed.table([1, 2, 3, 4, 5], "/Size 6 /Root 1 0 R").bytes();
  const inserted = await edited(planToAppendEdit(planInsertFrom(4, 0, 0, [0]), [{ bytes: file, name: "signed.pdf" }]));
  for (const bytes of [inserted.bytes, (await extractPagesByRange(bytesAsBlob(file), [0]))!]) {
    expect(latin1Text(bytes)).toContain("/FT /Sig");
    expect(latin1Text(bytes)).not.toContain("ByteRange");
  }
});

test("a page that takes the place of another takes over its marks and its label", async () => {
  const sources = [{ bytes: testDrawing(["BT /F1 9 Tf 9 9 Td (new) Tj ET"]), name: "new.pdf" }];
  const { bytes } = await edited(planToAppendEdit(planReplace(4, [1], 0, [0], true), sources));
  expectSheets(bytes, ["1", "new", "3", "4"]);
  // The second mark belonged to the page that was replaced and now has to be found on the new page
  // in its place.
  expect((await marksOf(bytes))[1]).toBe("theirs on 2");
  expect(await labelsOf(bytes)).toEqual(["A-1", "A-2", "A-3", "A-4"]);
});

test("one edit follows the other, and none reads what is drawn on the sheets", async () => {
  // A percent sign starts a comment in page contents, so the padding makes each sheet over 400,000
  // bytes long without drawing anything.
  const big = testDrawing(["a", "b", "c"].map((name) => `BT /F1 9 Tf 9 9 Td (${name}) Tj ET ${"%".repeat(400_000)}`));
  const counting = countingSource(bytesAsBlob(big));
  let file = counting.src;
  let update: Uint8Array = new Uint8Array();
  const plans: PagePlan[] = [
    planMove(3, [2], 0),
    planDelete(3, [1]),
    planInsertBlank(2, [1], 1, { width: 9, height: 9 }),
  ];
  // Each plan counts the pages as the one before left them: a, b, c becomes c, a, b, then c, b,
  // then c, blank, b. Appending to `file` lets the next edit read the last update, while reads of
  // the first bytes are still counted.
  for (const plan of plans) {
    const written = (await writePageEditUpdate(file, planToAppendEdit(plan)))!;
    file = withAppendedBytes(file, written.update);
    update = joinBytes([update, written.update]);
  }
  const bytes = joinBytes([big, update]);
  expect(faultsOf(bytes)).toBe("");
  expectSheets(bytes, ["c", "", "b"]);
  // A quarter of the file is about 300,000 bytes, less than the contents of a single sheet, so
  // this fails as soon as one of them is read whole, over all three edits together.
  expect(counting.read).toBeLessThan(big.length / 4);
});

test("what an update can't do is refused", async () => {
  const write = (file: Uint8Array, edit: AppendEdit) => writePageEditUpdate(bytesAsBlob(file), edit);
  const locked = protectWithPasswords(PLAN, { permissionsPassword: "a" });
  const blank = { kind: "blank", at: 0, width: 9, height: 9, count: 1001 } as const;
  // In turn: a protected file, one with 3000 bytes behind its end, too many blank pages at once, a
  // page count that doesn't match, a page named twice, one past the last, an order that leaves no
  // page, and an edit that changes nothing.
  const refused = [
    write(locked, { pageCount: 4, order: [0] }),
    write(joinBytes([PLAN, new Uint8Array(3000)]), { pageCount: 4, order: [0] }),
    write(PLAN, { pageCount: 4, insert: [blank] }),
    write(PLAN, { pageCount: 3, order: [0] }),
    write(PLAN, { pageCount: 4, order: [0, 0] }),
    write(PLAN, { pageCount: 4, order: [4] }),
    write(PLAN, { pageCount: 4, order: [] }),
    write(PLAN, { pageCount: 4 }),
  ];
  expect(await Promise.all(refused)).toEqual(refused.map(() => null));
});

test("page labels change without anything else", async () => {
  const ranges = [{ start: 0, style: "none", prefix: "X", first: 1 }] as const;
  const update = await (await openPart(bytesAsBlob(PLAN), 4))!.change((document) => writeLabelRanges(document, ranges));
  const bytes = joinBytes([PLAN, update]);
  expect(faultsOf(bytes)).toBe("");
  expect([await labelsOf(bytes), bookmarksOf(bytes)]).toEqual([["X1", "X2", "X3", "X4"], bookmarksOf(PLAN)]);
  // The limit shows that the update holds little beside the labels, not the file written again.
  expect(update.length).toBeLessThan(2000);
});

test("chosen pages make a file of their own", async () => {
  const bytes = (await extractPagesByRange(bytesAsBlob(PLAN), [2, 0]))!;
  // Bookmarks keep the order of the outline, not that of the chosen pages. "Third" stands at the
  // top level because its parent's page was left out.
  expect([faultsOf(bytes), bookmarksOf(bytes)]).toEqual(["", "First, Third"]);
  expectSheets(bytes, ["3", "1"]);
  expect(await labelsOf(bytes)).toEqual(["A-3", "A-1"]);
  // The link on the first page leads to the second, which isn't chosen here, so it is dropped. No
  // layer entries are written either.
  expect(latin1Text(bytes)).not.toMatch(/OCProperties|\/Link/);

  const second = (await extractPagesByRange(bytesAsBlob(PLAN), [0, 1]))!;
  // With both pages chosen the link stays and names its target by reference: object 4, the second
  // page of the new file.
  expect(latin1Text(second)).toMatch(/\/Link .*\/Dest \[4 0 R \/Fit\]/);
  // The `\1` makes sure that it is the same layer that is listed, switched off and put in the
  // order.
  expect(latin1Text(second)).toMatch(/\/OCProperties << \/OCGs \[(\d+ 0 R)\] \/D << \/OFF \[\1\] \/Order \[\1\] >> >>/);
  // An empty set means that no layer is hidden, so the one that was off in the file is now listed
  // under `ON`.
  const shown = latin1Text((await extractPagesByRange(bytesAsBlob(PLAN), [0, 1], new Set()))!);
  expect(shown).toMatch(/\/OCGs \[(\d+ 0 R)\] \/D << \/OFF \[\] \/Order \[\1\] \/BaseState \/ON \/ON \[\1\] >>/);
  expect(await extractPagesByRange(bytesAsBlob(PLAN), [0, 0])).toBeNull();
  expect(await extractPagesByRange(bytesAsBlob(PLAN), [9])).toBeNull();
});

test("pages given by their numbers are found where they are copied or moved to", async () => {
  // `link` goes into the annotation on the second page and `more` into the catalog, so each case
  // can put its destination in another place. The index 2 means the third page, which is object 5.
  const numbered = (link: string, more: string) => {
    const page = (annotations = "") => `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Annots [${annotations}] >>`;
    const file = new TestFile()
      .object(1, `<< /Type /Catalog /Pages 2 0 R ${more} >>`)
      .object(2, "<< /Type /Pages /Kids [3 0 R 4 0 R 5 0 R] /Count 3 >>")
      .object(3, page())
      .object(4, page(`<< /Subtype /Link /Rect [0 0 9 9] ${link} >>`))
      .object(5, page())
      .object(6, "<< /First 7 0 R /Last 7 0 R /Count 1 >>")
      .object(7, "<< /Title 8 0 R /Parent 6 0 R /Dest [2 /Fit] >>")
      .object(8, "(Last)");
    return file.table([1, 2, 3, 4, 5, 6, 7, 8], "/Size 9 /Root 1 0 R").bytes();
  };
  const [outline, names] = ["/Outlines 6 0 R", "/Dests << /last [2 /Fit] >>"];
  const bytes = (await extractPagesByRange(bytesAsBlob(numbered("/Dest /last", outline + names)), [2, 1]))!;
  expect([faultsOf(bytes), bookmarksOf(bytes)]).toEqual(["", "Last"]);
  // The link gave its page by name and the bookmark by index 2. Both must lead to object 3, the
  // first page of the new file, as the third page was chosen first.
  expect(latin1Text(bytes).match(/\/Dest \[3 0 R \/Fit\]/g)).toHaveLength(2);

  const move = planToAppendEdit(planMove(3, [2], 0));
  const elsewhere = "/A << /S /GoToR /F (other.pdf) /D [2 /Fit] >>";
  // Covers the places a page index can hide in: a bookmark, the old dictionary of names, the name
  // tree, a link, an additional action, and a link together with the action on opening.
  const moved = [
    numbered("", outline),
    numbered("", names),
    numbered("", "/Names << /Dests << /Names [(last) << /D [2 /Fit] >>] >> >>"),
    numbered("/Dest [2 /Fit]", ""),
    numbered("/AA << /U << /S /GoTo /D [2 /Fit] >> >>", ""),
    numbered(`/Dest [2 /Fit] ${elsewhere}`, "/OpenAction [2 /Fit]"),
  ];
  for (const [index, file] of moved.entries()) {
    const update = latin1Text((await edited(move, file)).update);
    // An update leaves page objects their numbers, so the moved page is still object 5. The last
    // file has two destinations to settle, its link and its `OpenAction`.
    expect(update.match(/\[5 0 R \/Fit\]/g)).toHaveLength(index === 5 ? 2 : 1);
    // The one index that stays is in the `GoToR` action: it counts pages of another file, which
    // this move doesn't touch.
    expect(update.match(/\[2 \/Fit\]/g) ?? []).toHaveLength(index === 5 ? 1 : 0);
  }
});

test("a copy to be checked has chosen pages whole, others by their marks, and leads back to the drawing", async () => {
  const picture = { kind: "/Subtype /Image /Width 1 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8", data: "p" };
  const plan = testDrawing(["secret", "other"], {
    pageEntries: "/Annots [100 0 R] /Thumb 101 0 R",
    more: (file) => {
      file.object(100, "<< /Subtype /Text /Contents (note) /Rect [0 0 9 9] /Picture 102 0 R >>");
      file.stream(101, "", "thumb");
      file.stream(102, picture.kind, picture.data);
    },
  });
  // A page asked for twice and one that isn't there do no harm here, unlike in an extraction.
  const copy = (await rangedPageCopy(bytesAsBlob(plan), [0, 0, 99]))!;
  const text = latin1Text(copy.bytes);
  // The first page comes with its contents, while the second gives nothing of what it draws.
  // "note" is missing only as plain text, because the copy writes it as a hex string.
  expect(["secret", "other", "thumb", "note"].map((word) => text.includes(word))).toEqual([true, false, false, false]);
  expect(text).toContain(`<${Buffer.from("note").toString("hex").toUpperCase()}>`);
  expect(text).toMatch(/\/Length 0 >>\nstream\n\nendstream/);
  // `realNumber` leads from a number in the copy back to the one in the drawing, so that what is
  // found in the copy can be told of the real file.
  expect([3, 4].map(copy.realNumber)).toEqual([4, 6]);
  const [, num] = /(\d+) 0 obj\n<< \/Subtype \/Text/.exec(text)!;
  expect(copy.realNumber(Number(num))).toBe(100);
  expect(faultsOf(copy.bytes).replace(/.*WARNING.*\n?/g, "")).toBe("");

  const { update } = (await writePageEditUpdate(bytesAsBlob(plan), { pageCount: 2, turn: new Map([[0, 90]]) }))!;
  const later = withAppendedBytes(bytesAsBlob(plan), update);
  // This order matters: `Object.assign` adds `baseSize` to `later` itself, so the refusal has to
  // be checked before the size of the file without its update is known.
  expect(await rangedPageCopy(later, [0])).toBeNull();
  expect(await rangedPageCopy(Object.assign(later, { baseSize: plan.length }), [0])).not.toBeNull();
});

/*
 * Checks the takeoff import from the bytes of a report to the notes in a drawing. Arrays of cells
 * go through guessTakeoffColumns and importTakeoffRows by way of `plan`, while whole files go
 * through readReport. The last test hands a plan to addQuantities against a fake adapter.
 * Re-import is checked as a round trip: note texts are read back into keys, which are passed in as
 * `existing`. The app store is shared by the tests and reset after each.
 */
import { testRow } from "@app/markuplist/table-model/testRow";
import { appStore } from "@app/state/app-store/appStore";
import { setCurrentAdapter } from "@app/state/engine-access/adapterAccess";
import { fakeAdapter } from "@app/state/engine-access/fakeAdapter";
import type { CsvNote } from "@app/state/engine-access/operations/pagePictures";
import { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { customScale } from "@quorvel/measure/scales/drawingScale";
import { strToU8, zipSync } from "fflate";
import { afterEach, describe, expect, test } from "vitest";
import { addQuantities } from "./dialog/addQuantities";
import { readReport } from "./dialog/readReport";
import { readImportedQuantities } from "./report/importedQuantities";
import { importedKeys, importTakeoffRows, type TakeoffChoices, takeoffNoteText } from "./report/importTakeoff";
import { guessTakeoffColumns, withRole } from "./report/takeoffColumns";
import { takeoffTargetUnits } from "./report/takeoffUnits";

afterEach(() => appStore.reset());

/**
 * With no page scales given, the target units are metric, which is why the expected texts below
 * are in m, m2 and m3.
 */
const METRIC = takeoffTargetUnits({});
/**
 * Runs the guess and the import in one step, with the guessed mapping and a drawing of 3 pages.
 * `choices` is spread last, so a test overrides just what it is about.
 */
const plan = (rows: readonly (readonly string[])[], choices: Partial<TakeoffChoices> = {}) => {
  const file = guessTakeoffColumns(rows);
  return importTakeoffRows(file, {
    ...{ source: "planswift", mapping: file.mapping, pageCount: 3, target: METRIC },
    ...choices,
  });
};

test("columns are told by their headings, else by what they hold", () => {
  // Boils a guess down to three things: whether a heading was found, the line of the first data
  // row counted from 1, and the role of each column in order.
  const read = (...rows: readonly (readonly string[])[]) => {
    const { header, mapping, rows: data } = guessTakeoffColumns(rows);
    return [header !== null, data[0]?.line, mapping.join(" ")];
  };
  // A role goes to one column: the first Qty takes quantity, so the second becomes ignore.
  expect(read(["Item", "Qty", "UOM", "Sheet", "Qty"], ["Wall"])).toEqual([true, 2, "name quantity units page ignore"]);
  expect(read(["Qty", "12"])).toEqual([false, 1, "units quantity"]);
  expect(read(["1,200.5", "m²", "", "Wall"], ["3", "EA", "", "Door"])).toEqual([
    false,
    1,
    "quantity units ignore name",
  ]);
  // Titles above, and a heading over two columns.
  expect(
    read(["Tower B"], ["Date", "today"], [], ["Item", "Measured", "", "Page", "Type"], ["", "Qty", "Unit"], ["Wall"]),
  ).toEqual([true, 6, "name quantity units page type"]);
  // Giving quantity to column 1 takes it from column 0, which falls back to ignore, so the role is
  // never held twice.
  expect(withRole(["quantity", "ignore", "name"], 1, "quantity")).toEqual(["ignore", "quantity", "name"]);
});

describe("rows", () => {
  const HEAD = ["Name", "Quantity", "Units", "Type", "Page", "Group"];

  // `told` is either the imported row as label, quantity and unit, or the reason for skipping it.
  // A unit may stand in the quantity cell: 1,234.5 sq ft × 0.09290304 gives 114.6888 m2, and 25.5'
  // × 0.3048 gives 7.7724 m. Numbers that could be read in two ways, such as "12,5", and feet
  // mixed with inches are refused rather than guessed.
  test.each<readonly [cells: readonly string[], told: string]>([
    [["Slab", "1,234.5 sq ft"], "Slab 114.6888 m2"],
    [["Slab", "12", "sq. m."], "Slab 12 m2"],
    [["Pipe", "-3", "LF"], "Pipe -0.9144 m"],
    [["", "12", "", "Each"], "Count 12 each"],
    [["Soil", ".5", "CY"], "Soil 0.3823 m3"],
    [["Slab", "12,5", "m"], '"12,5" is not a number'],
    [["Slab", "1.234,56", "m"], '"1.234,56" is not a number'],
    [["Slab", "1 234", "m"], '"1 234" is not a number'],
    [["Beam", "12'-6 1/2\"", "ft"], '"12\'-6 1/2"" is not a number'],
    [["Beam", "10 ft 3 in"], '"10 ft 3 in" is not a number'],
    [["Bolt", '1/2"', "in"], '"1/2"" is not a number'],
    [["Beam", "25.5'"], "Beam 7.7724 m"],
    [["Slab", "n/a"], '"n/a" is not a number'],
    [["Slab", " "], "No quantity"],
    [["Slab", "5", "furlong"], 'Unit "furlong" is not one this reader knows'],
    [["Slab", "5"], "No unit or type, so it cannot be told as a length, area, volume or count"],
    [["Slab", "5", "m", "Area"], 'Unit "m" is a length unit but the row says area'],
  ])("%j", (cells, told) => {
    const { rows, skipped } = plan([HEAD, cells]);
    const texts = rows.map(({ label, quantity, unit }) => `${label} ${quantity} ${unit}`);
    // Comparing with a list of one also proves that a row is not both imported and skipped.
    expect([...texts, ...skipped.map(({ reason }) => reason)]).toEqual([told]);
  });

  test("where a comma is the decimal sign, no number with a comma or a point is guessed at", () => {
    // "12,5" shows that the comma is a decimal sign here. That makes "1,234" and "1.234" doubtful
    // too, so one such line changes how its neighbours are read and just the plain 7 gets through.
    const lines = ["12,5", "1,234", "1.234", "7"].map((quantity) => ["Pipe", quantity, "m"]);
    const { rows, skipped } = plan([HEAD, ...lines]);
    expect([rows.map(({ quantity }) => quantity), skipped.length]).toEqual([[7], 3]);
  });

  test("where semicolons part the cells, a comma is no mark of thousands", () => {
    const file = guessTakeoffColumns([HEAD, ["Slab", "86,125", "m3"]]);
    // The same cells are imported twice with only the flag changed: "86,125" is 86125 without
    // semicolons and refused with them.
    const read = (hasSemicolons: boolean) =>
      importTakeoffRows(
        { ...file, hasSemicolons },
        { source: "ost", mapping: file.mapping, pageCount: 1, target: METRIC },
      ).rows.map(({ quantity }) => quantity);
    expect([read(false), read(true)]).toEqual([[86125], []]);
  });

  test("that only add up others are left out, things of such names aren't", () => {
    // A total needs both a name that says so and a matching sum. Subtotal 23 fits 12 + 8.04 + 3 =
    // 23.04 once rounded, Yard Total repeats the 10 of its group, and the first Summe is 23.04 +
    // 10 = 33.04, without the doors, which are counted in another unit. "Stair total" and the
    // Summe of 50 match no sum, so they stay as quantities.
    const { rows, skipped } = plan([
      ...[HEAD, ["Total station store", "12", "m2"], ["Hall", "8.04", "m2"], ["Stair total", "3", "m2"]],
      ...[
        ["Subtotal", "23", "m2"],
        ["Doors", "2", "ea"],
        ["Yard", "10", "m2"],
        ["", "10", "m2", "", "", "Yard Total"],
      ],
      ...[
        ["Summe", "33.04", "m2"],
        ["Summe", "50", "m2"],
      ],
    ]);
    expect(rows.map(({ quantity }) => quantity)).toEqual([12, 8.04, 3, 2, 10, 50]);
    expect(skipped.map(({ line, reason }) => `${line} ${reason}`)).toEqual(
      [5, 8, 9].map((line) => `${line} A total of other rows`),
    );
  });

  test("go to their pages, or are kept without one", () => {
    // A page that is missing, unreadable or beyond the third does not cost the row: it is kept
    // with `page` unset and a reason.
    const pages = ["Page 3", "2.0", "", "A-101", "0", "7"].map((page, i) => [`${i}`, "1", "m", "", page]);
    const { rows, message } = plan([HEAD, ...pages]);
    expect(rows.map(({ page, reason }) => page ?? reason)).toEqual([
      ...[3, 2, "No page", '"A-101" is not a page number', '"0" is not a page number'],
      "Page 7 is not in this drawing (3 pages)",
    ]);
    expect(message).toBe("6 rows: 2 on a page, 4 not.");
  });

  test("come in once each, however often the file is imported", () => {
    const wall = ["Wall", "10", "ft", "", "2", "Level 1"];
    // Two identical walls in one file are both real and both come in. The third has no page or
    // group, and "Bad" has no quantity, which makes 3 rows and 1 skipped.
    const cells = [HEAD, wall, wall, ["Wall", "10", "ft", "", "", ""], ["Bad"]];
    const { rows, source } = plan(cells);
    const notes = rows.map((row, i) =>
      testRow(`${i}`, { subject: row.label, page: row.page ?? 1, contents: takeoffNoteText(source, row) }),
    );
    expect(notes[0].contents.split("\n")[0]).toBe(
      "Imported length from PlanSwift: 10 ft = 3.048 m (Level 1). Numbers only: nothing is drawn.",
    );
    // The keys come from the text of the notes, so a change to the wording of takeoffNoteText has
    // to stay readable for readImportedQuantities, or a second import would double the rows.
    const again = plan(cells, { existing: importedKeys(readImportedQuantities(notes)) });
    expect([again.rows, again.message]).toEqual([
      [],
      "0 rows: 0 on a page, 0 not; 1 skipped; 3 already in this drawing.",
    ]);
    // Keys do not depend on the target unit, so switching the drawing to feet brings nothing in
    // again. They do depend on the source: the same rows from another one count as new.
    const inFeet = takeoffTargetUnits({ 1: customScale(1, "in", 4, "ft") });
    expect(plan(cells, { target: inFeet, existing: importedKeys(readImportedQuantities(notes)) }).rows).toEqual([]);
    expect(plan(cells, { source: "ost", existing: importedKeys(readImportedQuantities(notes)) }).rows).toHaveLength(3);
  });

  test("are converted to feet where the drawing is", () => {
    const target = takeoffTargetUnits({ 1: customScale(1, "in", 4, "ft") });
    // The two lengths are summed into one total: 2 m + 2 m = 4 m = 13.1234 ft. Totals come in the
    // order length, volume, count, not in that of the rows.
    const { totals } = plan([HEAD, ["a", "1", "m3"], ["b", "2", "m"], ["c", "2", "m"], ["d", "3", "ea"]], { target });
    expect(totals).toEqual([
      { type: "length", unit: "ft", total: 13.1234, rows: 2 },
      { type: "volume", unit: "cu yd", total: 1.308, rows: 1 },
      { type: "count", unit: "each", total: 3, rows: 1 },
    ]);
  });
});

/**
 * `type` is raw attribute text and brings its own leading space, as in ` t="s"`.
 */
const cell = (reference: string, value: string, type = "") => `<c r="${reference}"${type}><v>${value}</v></c>`;
/**
 * Builds a small zipped workbook whose sheet is found through the relationship rId7, not through a
 * usual file name. Shared string 0 is "Item", 1 is "Qty" joined from two runs without its phonetic
 * part, and 2 is a blank. Entries in `more` replace those of the same name.
 */
const workbook = (sheet: string, more: { readonly [name: string]: string } = {}) => {
  const files: { [name: string]: string } = {
    "xl/workbook.xml": '<workbook xmlns:r="r"><sheets><sheet name="A" r:id="rId7"/></sheets></workbook>',
    "xl/_rels/workbook.xml.rels":
      '<Relationships><Relationship Id="rId7" Target="/xl/worksheets/first.xml"/></Relationships>',
    "xl/worksheets/first.xml": `<worksheet><sheetData>${sheet}</sheetData></worksheet>`,
    "xl/sharedStrings.xml":
      "<sst><si><t>Item</t></si><si><r><t>Q</t></r><r><t>ty</t></r><rPh><t>x</t></rPh></si><si><t> </t></si></sst>",
    ...more,
  };
  return zipSync(Object.fromEntries(Object.entries(files).map(([name, text]) => [name, strToU8(text)])));
};
const spreadsheet = (rows: string) =>
  `<?xml version="1.0"?><Workbook xmlns="urn:schemas-microsoft-com:office:spreadsheet" xmlns:ss="urn:schemas-microsoft-com:office:spreadsheet"><Worksheet><Table>${rows}</Table></Worksheet></Workbook>`;

describe("reports", () => {
  const s = ' t="s"';
  // Gives the header, or null without one, followed by the cells of the rows; a refused file gives
  // its reason instead.
  const read = async (name: string, content: string | Uint8Array) => {
    const result = await readReport(new File([content as BlobPart], name));
    return result.ok ? [result.file.header, ...result.file.rows.map(({ cells }) => cells)] : result.reason;
  };

  // Several cases pin down edges of the formats. IW is column 257 and its 9 is dropped, cells
  // without a reference follow on from the one before, and shared string 99 does not exist and
  // reads as empty. Without relationships sheet2 is taken before sheet12, so names are not sorted
  // as plain text. 65 << 20 spaces unpack to more than 64 MB although the zip is small. The byte
  // \xb2 is not valid UTF-8 by itself, yet must come out as ².
  test.each<readonly [name: string, content: string | Uint8Array, told: unknown]>([
    [
      "a.xlsx",
      workbook(
        `<row>${cell("A1", "0", s)}${cell("B1", "1", s)}</row><row/><row>${cell("B3", "1.5E-3")}${cell("IW3", "9")}</row><row><c t="inlineStr"><is><t>Wall</t></is></c><c><v>0.30000000000000004</v></c>${cell("D4", "99", s)}</row>`,
      ),
      [
        ["Item", "Qty"],
        ["", "0.0015"],
        ["Wall", "0.3", "", ""],
      ],
    ],
    [
      "fallback.XLSX",
      workbook("", {
        "xl/_rels/workbook.xml.rels": "<a/>",
        "xl/worksheets/sheet12.xml": "<a/>",
        "xl/worksheets/sheet2.xml": `<a><row>${cell("A1", "5")}</row></a>`,
      }),
      [null, ["5"]],
    ],
    [
      "unsaved.xlsx",
      workbook(`<row>${cell("A1", "0", s)}<c r="B1"><f>2*3</f><v></v></c></row>`),
      expect.stringContaining("have no stored results"),
    ],
    ["text.xlsx", "Item,Qty", "That is not an Excel workbook."],
    ["other.xlsx", zipSync({ a: new Uint8Array() }), "That is not an Excel workbook (no xl/workbook.xml)."],
    [
      "bomb.xlsx",
      workbook("", { "xl/worksheets/first.xml": `<a>${" ".repeat(65 << 20)}</a>` }),
      "That workbook cannot be read: xl/worksheets/first.xml is larger than 64 MB.",
    ],
    [
      "entities.xlsx",
      workbook("", { "xl/workbook.xml": "<!DOCTYPE a><a/>" }),
      expect.stringMatching(/^That workbook cannot be read: .*DOCTYPE/),
    ],
    [
      "a.xml",
      spreadsheet(
        '<Row><Cell><Data ss:Type="String">Door 007</Data></Cell><Cell ss:Index="3"><Data ss:Type="Number">1E2</Data></Cell></Row>',
      ),
      [null, ["Door 007", "", "100"]],
    ],
    [
      "million.xml",
      spreadsheet(
        `<Row><Cell><Data ss:Type="String">Door</Data></Cell></Row>${'<Row ss:Height="12"><Cell ss:Index="6"/></Row>'.repeat(600_000)}<Row ss:Index="1048576"/><Row><Cell ss:StyleID="a"/><Cell><Data ss:Type="Number">7</Data></Cell></Row>`,
      ),
      [null, ["Door"], ["", "7"]],
    ],
    ["other.xml", "<takeoff/>", expect.stringMatching(/^other\.xml is not read: its elements/)],
    ["a.csv", Uint8Array.from("Slab;5;m\xb2", (letter) => letter.charCodeAt(0)), [null, ["Slab", "5", "m²"]]],
    [
      "titled.csv",
      "Tower B, Level 2, Rev 3\nDoor;2\nItem;Qty\nSlab;5",
      [
        ["Item", "Qty"],
        ["Door", "2"],
        ["Slab", "5"],
      ],
    ],
    ["a.osp", "x", expect.stringMatching(/^a\.osp is not read\. Read are CSV/)],
    ["a.ods", "PK", expect.stringMatching(/^a\.ods is not read\..*save the sheet as \.xlsx or CSV/)],
    ["a.txt", "a\0b", "That looks like a binary file, not a CSV."],
    ["empty.csv", "", "That file has no rows."],
  ])("%s", async (name, content, told) => {
    expect(await read(name, content)).toEqual(told);
  });
});

test("rows are told by their numbers in the sheet, also below blank ones", async () => {
  const row = (attributes = "") => `<Row${attributes}><Cell><Data ss:Type="Number">7</Data></Cell></Row>`;
  const blank = '<Row ss:Height="12"/><Row><Cell ss:Index="9"/></Row>';
  // Blank rows are left out but still counted: rows 2 and 3 are blank, so the next is 4. An Index
  // of 8 jumps ahead, and the blank row at 10 puts the last one at 11.
  const sheet = spreadsheet(`${row()}${blank}${row()}${row(' ss:Index="8"')}<Row ss:Index="10"/>${row()}`);
  const result = await readReport(new File([sheet], "a.xml"));
  expect(result.ok && result.file.rows.map(({ line }) => line)).toEqual([1, 4, 8, 11]);
});

test("all rows become notes, and the toast counts those that did", () => {
  const store = new AnnotationStore();
  const added: CsvNote[] = [];
  let fails = false;
  // The fake returns ids for at most 5000 notes a call, so ids add up to the 6000 of the toast
  // only if the rows are handed over in more than one call.
  const addCsvNotes58 = (notes: readonly CsvNote[]) => {
    if (fails) throw new Error("no room");
    added.push(...notes);
    return notes.slice(0, 5000).map(({ slot }) => `${slot}`);
  };
  setCurrentAdapter(fakeAdapter({ annotationStore: () => store, addCsvNotes58 }));
  // Page 2 already holds two markups, so its first new note gets slot 2. The rows without a page
  // go to page 1, which is empty and starts at slot 0.
  appStore.set({ markups: [testRow("a", { page: 2 }), testRow("b", { page: 2 })] });
  const rows = Array.from({ length: 6000 }, (_, i) => [`Door ${i}`, "1", "ea", i === 0 ? "2" : ""]);
  const brought = plan([["Name", "Qty", "Unit", "Page"], ...rows]);
  expect(addQuantities(brought)).toBe(true);
  expect([added.length, added[0], added[1]]).toMatchObject([6000, { page: 2, slot: 2 }, { page: 1, slot: 0 }]);
  expect(appStore.get().toast?.text).toMatch(/^Imported 6000 rows from PlanSwift\./);
  // A throwing adapter must end in a result of false and a toast with the error's message, not in
  // an exception for the caller.
  fails = true;
  expect(addQuantities(brought)).toBe(false);
  expect(appStore.get().toast?.text).toBe("Importing takeoff quantities failed: no room");
});

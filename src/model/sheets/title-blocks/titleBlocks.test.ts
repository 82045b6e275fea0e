/*
 * Checks how sheet numbers and titles are read from a page's text lines, and how sheets are then
 * found by what a user types. Tables of text and result cover the plain text rules; the title
 * block tests hand placed lines to findTitleBlock, with fx and fy as fractions of the sheet that
 * grow to the right and downwards. Many of those results hinge on the coordinates, so moving one
 * line can change which number, title or region wins.
 */
import { describe, expect, test } from "vitest";
import { foldPosition, regionLabel } from "./regions";
import {
  buildSheetIndex,
  findTypedSheet,
  normaliseSheetNumber,
  sheetDisplayText,
  sheetFromPageLabel,
  splitSheetReference,
} from "./sheetReferences";
import { findTitleBlock, titleBlockNumberKey } from "./titleBlock";

// Leading zeros go, but a zero that stands alone stays: "S 0.01" gives S0.1. One blank between
// letter and digits is accepted, 39 are not.
test.each([
  ["a-001", "A1"],
  ["A\u2013101.02", "A101.2"],
  ["S 0.01", "S0.1"],
  ["FP.100B", "FP100B"],
  ["1234-AB-01", "1234-AB-1"],
  ["1234-56-78", null],
  ["ABCDE1", null],
  ["1:100", null],
  [`A${" ".repeat(39)}1`, null],
])("the sheet number %s", (text, key) => expect(normaliseSheetNumber(text)).toBe(key));

// The detail is told from the sheet on either side of the slash, while "A/B" comes back whole.
test.each([
  ["(5/A-501)", "A-501", "5"],
  ["A-501/5,", "A-501", "5"],
  ["\u201cA-501\u201d.", "A-501", null],
  ["A/B", "A/B", null],
])("the reference %s", (word, num, detail) => expect(splitSheetReference(word)).toEqual({ num, detail }));

test("sheets are found by number, those that the user named first", () => {
  const sheet = (number: string | null, title: string | null, named = false) => ({ number, title, named });
  const index = buildSheetIndex([
    sheet("A-101", "Read"),
    null,
    sheet("a101", "Named", true),
    sheet("A 101", "Named later", true),
    sheet("none", null),
  ]);
  // A page is the index in the list handed over, so the null at 1 leaves a gap instead of moving
  // later sheets up.
  expect(index.sheets.map(({ page }) => page)).toEqual([0, 2, 3]);
  // The three sheets that are left share one key. Those marked as named beat page 0, and the first
  // of them beats the second.
  expect(sheetDisplayText(findTypedSheet(" A-0101 plan", index))).toBe("a101 Named");
  expect(findTypedSheet("", index)).toBeNull();
  const digits = buildSheetIndex([sheet("200\u201000", "Ground floor plan")]);
  expect(findTypedSheet("200-00", digits)?.page).toBe(0);
  // Unlike normaliseSheetNumber, which makes A1 of this, the key for matching issues keeps its
  // zeros.
  expect(titleBlockNumberKey("a-001")).toBe("A001");
});

// "Page 3" must give null and not a sheet without a number: labelAsTitle keeps a label as a title
// only on null.
test.each([
  [" A-101 - Ground floor ", { number: "A-101", title: "Ground floor" }],
  ["A-101 \u2013 Ground floor", { number: "A-101", title: "Ground floor" }],
  ["A-101: Ground floor", { number: "A-101", title: "Ground floor" }],
  ["A-101", { number: "A-101", title: null }],
  ["Page 3", null],
  ["", null],
])("the page label %j", (label, sheet) => expect(sheetFromPageLabel(label)).toEqual(sheet));

const line = (text: string, fx: number, fy: number) => ({ text, fx, fy });

describe("title blocks", () => {
  test("are read where a sheet has them", () => {
    const block = findTitleBlock([
      line("SEE A-999", 0.5, 0.5),
      line("DRAWING TITLE: GROUND FLOOR PLAN", 0.9, 0.9),
      line("SCALE 1:100 DATE 2024", 0.9, 0.92),
      line("DWG NO A-101", 0.9, 0.95),
      line("M6", 0.99, 0.99),
      line("REV P03", 0.99, 0.99),
      line("A1", 0.99, 0.99),
    ]);
    // The field "DWG NO" settles the number, so M6, P03 and A1 are not weighed against it although
    // they stand nearer to the corner.
    expect(block).toEqual({ number: "A-101", title: "GROUND FLOOR PLAN", region: "bottom-right" });
    expect(regionLabel(block.region)).toBe("bottom right corner");
    const corner = [line("S-20", 0.02, 0.03), line("Foundation details", 0.05, 0.05)];
    // No line begins with a field's name here, so this goes through findByRegion.
    expect(findTitleBlock(corner)).toEqual({ number: "S-20", title: "Foundation details", region: "top-left" });
  });

  test("have their title next to the number, however long the notes around it are", () => {
    const block = [
      line("14 Ropewalk, Saltmere, studio@architects.example", 0.88, 0.84),
      line("Site plan", 0.83, 0.97),
      line("Drawn by ML", 0.83, 0.95),
      line("Sheet A-301", 0.83, 0.94),
      line("Not for construction before the final approval", 0.96, 0.92),
    ];
    // "Site plan" is 0.03 from the number and scores 9 - 30 = -21; the long note is about 0.13
    // away and scores 46 - 131, about -85. The address is no title, and "ML" is too short beside
    // field words.
    expect(findTitleBlock(block)).toMatchObject({ number: "A-301", title: "Site plan" });
  });

  test("say at the names of their fields what the sheet is called", () => {
    // A character counts as half as wide as it is high. These boxes decide what lies in a field's
    // column or row.
    const placed = (text: string, fx: number, fy: number, height: number) => ({
      ...{ text, fx, fy, height, width: 0.5 * height * text.length },
    });
    // Below the names, beside dimensions of the drawing.
    const below = [
      placed("SHEET TITLE", 0.92, 0.887, 0.003),
      placed("1ST FLOOR RCP /", 0.93, 0.903, 0.005),
      placed("ELECTRICAL PLAN", 0.93, 0.912, 0.005),
      placed("SHEET NO.", 0.92, 0.938, 0.003),
      placed("A1.5", 0.93, 0.966, 0.02),
      placed('30" MAX', 0.85, 0.966, 0.005),
      placed("SEE SCHEDULES ON SHEET A4.3", 0.9, 0.99, 0.005),
    ];
    // The two title lines are 0.009 apart, within 2.2 times their height of 0.005, so they are
    // joined. The dimension ends to the left of "SHEET NO." and is not among its values.
    expect(findTitleBlock(below)).toMatchObject({ number: "A1.5", title: "1ST FLOOR RCP / ELECTRICAL PLAN" });
    // Beside them, with a hyphen of its own and no letters.
    const beside = [
      placed("PROJECT", 0.885, 0.861, 0.005),
      placed("CRAYFISH INN RESTAURANT", 0.935, 0.861, 0.007),
      placed("DRAWING", 0.885, 0.9, 0.005),
      placed("GROUND FLOOR PLAN", 0.93, 0.91, 0.007),
      placed("DESIGNED", 0.885, 0.93, 0.005),
      placed("S RAUBENHEIMER", 0.915, 0.93, 0.005),
      placed("PROJECT NO:", 0.886, 0.972, 0.005),
      placed("1601-02", 0.885, 0.985, 0.01),
      placed("DWG NO:", 0.949, 0.972, 0.005),
      placed("200\u201000", 0.954, 0.985, 0.01),
    ];
    // 1601-02 ends at 0.9025, left of where "DWG NO:" begins, so it stays with the project.
    expect(findTitleBlock(beside)).toMatchObject({ number: "200-00", title: "GROUND FLOOR PLAN" });
    const coded = [
      placed("Drawing Title", 0.8, 0.86, 0.004),
      placed("Proposed roof plan", 0.81, 0.875, 0.006),
      placed("Drawing No.", 0.8, 0.95, 0.004),
      placed("HXN-00-RF-DR-A-1003", 0.83, 0.965, 0.006),
      placed("Rev", 0.95, 0.95, 0.004),
      placed("P02", 0.95, 0.965, 0.006),
      placed("SHEET A-900", 0.97, 0.98, 0.004), // the end of a note
    ];
    // "P02" begins at 0.9455, just before "Rev" at 0.947, so "Drawing No." holds it too; at equal
    // height the value further left comes first. "SHEET A-900" scores 0.97 + 0.98 = 1.95 against
    // 3.795, which includes 2 for a sure field.
    expect(findTitleBlock(coded)).toMatchObject({ number: "HXN-00-RF-DR-A-1003", title: "Proposed roof plan" });
    const lot = [
      placed("FLOOR\u0002PLAN", 0.9, 0.743, 0.016),
      placed("LOT B12 OAK PARK", 0.91, 0.819, 0.014),
      placed("office@oak-park.example", 0.91, 0.85, 0.014),
      placed("SHEET", 0.88, 0.882, 0.014),
      placed("A1", 0.878, 0.916, 0.028),
    ];
    // The lot and the address stand nearer to the number than the title does, but isNoTitle turns
    // both down. The control character is read as a blank.
    expect(findTitleBlock(lot)).toMatchObject({ number: "A1", title: "FLOOR PLAN" });
  });

  test("are no lists of sheets, rooms, doors or addresses", () => {
    const rows = ["A-101", "A-102", "A-103"].map((number, row) => line(number, 0.9, 0.8 + 0.01 * row));
    const doors = Array.from({ length: 9 }, (_, row) => line("Keramika", 0.9, 0.6 + 0.03 * row));
    const none = { number: null, title: null };
    // Three numbers under one name count as a list, so the field gives none. Among the rows the
    // lowest then scores highest.
    expect(findTitleBlock([line("SHEET NO", 0.9, 0.79), ...rows]).number).not.toBe("A-101");
    // Nine lines stand nearer to the corner than V-013, more than the five allowed for a number
    // without a label.
    expect(findTitleBlock([line("V-013", 0.6, 0.6), line("LIVING ROOM", 0.6, 0.58), ...doors])).toMatchObject(none);
    // SI-1000 has the form of a sheet number, but stands unlabelled in the middle of its line.
    expect(findTitleBlock([line("Ropewalk 21 SI-1000 Saltmere", 0.9, 0.9)])).toMatchObject(none);
    expect(findTitleBlock([line("PREPARED: 2022/05/10", 0.5, 0.9), line("Main bathroom", 0.5, 0.8)])).toMatchObject(
      none,
    );
  });

  test("need more than a title in a strip, and a line in a region", () => {
    const strip = [line("Typical details", 0.9, 0.5), line("TITLE", 0.9, 0.52)];
    // "TITLE" stands below the text and so holds nothing; one label word is too few for a title
    // without a number.
    expect(findTitleBlock(strip).region).toBeNull();
    // "SHEET" is level with "Typical details" and takes it as its field's value, so the region
    // comes from that place and not from counting labels.
    expect(findTitleBlock([...strip, line("SHEET", 0.9, 0.5)])).toMatchObject({ region: "right-strip" });
    expect(findTitleBlock([line("A-101", 0.2, 0.45)])).toEqual({ number: null, title: null, region: null });
    // A paper size loses ten points, yet still wins where it is the only number.
    expect(findTitleBlock([line("A1", 0.5, 0.55)])).toMatchObject({ number: "A1", region: "bottom-right" });
  });
});

test("positions follow the page as it is turned", () => {
  // -90 turns like 270, and 45, no quarter turn, is treated like 0.
  const folded = [0, 90, 180, -90, 45].map((rotation) => foldPosition({ x: 0.25, y: 0.125 }, rotation));
  expect(folded.map(({ fx, fy }) => [fx, fy])).toEqual([
    [0.25, 0.875],
    [0.125, 0.25],
    [0.75, 0.125],
    [0.875, 0.75],
    [0.25, 0.875],
  ]);
});

/*
 * Pins the exact text of the exported lists, since people open them in spreadsheets and the edited
 * markup list is read back. The markup and the measurement below are spread into each case, which
 * changes just the members it is about. Many cases split the text at line ends and commas, which
 * works as long as their cells hold neither. `at(-2)` is then the last cell before the import
 * check, and undefined for the empty piece after the final line end.
 */
import { describe, expect, test } from "vitest";
import type { CustomColumn } from "../custom-columns/columnTypes";
import type { MarkupMeasurement, MarkupRow } from "../markupRow";
import { MARKUP_CSV_HEADINGS, markupListCsv, quantitiesCsvName, quantityTotalsCsv } from "./csvExport";

const markup = {
  id: "a",
  kind: "length",
  subject: "Wall",
  page: 2,
  author: "Ann",
  created: "2026-01-02T03:04:05.000Z",
  status: "accepted",
  layer: "Markups",
  color: "#d0312d",
  contents: "",
  replies: [],
} as const;
const measurement: MarkupMeasurement = {
  kind: "length",
  value: 1.23456789,
  unit: "m",
  display: "1.23 m",
  scale: "1:50",
};
const columns: CustomColumn[] = [
  { id: "r", name: "Revision", type: "text" },
  { id: "d", name: "-Due", type: "date" },
];

const BASE =
  "Id,Type,Subject,Page,Author,Date,Status,Layer,Colour,Measured value,Unit,Measured label,Scale,Comment,Replies";

describe("the markup list", () => {
  test("holds texts that a spreadsheet neither runs nor cuts", () => {
    // A text that begins like a formula gets an apostrophe in front, even behind a tab, while
    // quotes and line breaks put the cell in quotes. "-3" stays bare because it is a plain number.
    const hostile = {
      ...markup,
      subject: '=HYPERLINK("http://x")',
      contents: 'two\nlines, 5"',
      replies: [{ author: "@Bob", text: " ok" }],
      columns: { r: "\t+1", d: "2026-03-05" },
    };
    // The labels "1" and "2" equal the page numbers and the revision is empty, so neither brings a
    // column. The Revision heading below comes from the custom column.
    const csv = markupListCsv([hostile, { ...markup, subject: "-3" }], columns, [], ["1", "2"], "");
    // Takes the marks off the end of each row, so that no checksums stand in the expected text.
    // The heading "Import check" has a capital and a space and stays.
    expect(csv.replaceAll(/,[a-p]+(?=\r\n)/g, "")).toBe(
      `${BASE},Revision,'-Due,Import check\r\n` +
        `a,Length,"'=HYPERLINK(""http://x"")",2,Ann,2026-01-02T03:04:05.000Z,Accepted,Markups,#d0312d,,,,,` +
        `"two\nlines, 5""",'@Bob:  ok,"'\t+1",2026-03-05\r\n` +
        "a,Length,-3,2,Ann,2026-01-02T03:04:05.000Z,Accepted,Markups,#d0312d,,,,,,,,\r\n",
    );
    expect(markupListCsv([], [], [], [], "")).toBe(`${BASE},Import check\r\n`);
  });

  test("says where a formula counts in another unit than the list tells", () => {
    const cost = { id: "c", name: "Cost", type: "formula", formula: "{Measured} * 1", measuredIn: ["ft"] } as const;
    // 7.85 m are 25.75 ft: the formula counts in feet although the row is told in metres, and the
    // heading has to say so.
    const csv = markupListCsv([{ ...markup, measurement: { ...measurement, value: 7.85 } }], [cost], [], [], "");
    expect(csv.split("\r\n").map((line) => line.split(",").at(-2))).toEqual([
      "Cost ({Measured} in ft)",
      "25.75",
      undefined,
    ]);
  });

  test("has the texts of a group, which has one row", () => {
    // The blank text is dropped, and "12.50 m" too, because its id is among the measured members.
    // The second markup has no group, yet gets an empty cell under the shared heading.
    const texts = ["S-01", "", "12.50 m", "see A-101"];
    const members = texts.map((contents) => ({ id: contents, kind: "text", subject: "", contents }));
    const measuredMembers = [{ id: "12.50 m" }] as unknown as MarkupRow["measuredMembers"]; // listed by themselves
    const tag = { ...markup, props: { members } as unknown as MarkupRow["props"], measuredMembers };
    const [headings, ...rows] = markupListCsv([tag, markup], [], [], [], "").split("\r\n");
    expect(headings).toBe(`${BASE},Group texts,Import check`);
    expect(rows.map((line) => line.split(",").at(-2))).toEqual(["S-01 | see A-101", "", undefined]);
  });

  test("says what only some markups have, in one unit, under headings that are known as its own", () => {
    const all: MarkupMeasurement = {
      ...measurement,
      rise: { run: 3, total: -1, segments: [-0.5, -0.5] },
      thickness: { unit: "ft", width: 1, volume: 27, volumeUnit: "cu yd" },
      length: { total: 4, unit: "m" },
      area: { total: 6, each: 2, unit: "ha" },
      arc: { radius: 2, sweep: 90 },
    };
    // One row in metres is enough to turn the widths, depths and volumes of all rows metric: 1 ft
    // becomes 0.3048 m, and 27 cu yd become 20.642981 cu m.
    const metric: MarkupMeasurement = { ...measurement, thickness: { unit: "m", depth: 2, volume: 1 } };
    const rows = [all, metric].map((measured) => ({ ...markup, measurement: measured }));
    // Page 2 takes the second label, trimmed. That label alone brings the Sheet column, as "1"
    // only repeats its page number.
    const csv = markupListCsv(rows, [], [], ["1", " A-101 "], " Revision 12 ");
    const [headings, first, second] = csv.split("\r\n").map((line) => line.split(","));
    const cells = (line: string[]) => Object.fromEntries(headings.map((heading, index) => [heading, line[index]]));
    expect(cells(first)).toMatchObject({
      Sheet: "A-101",
      Revision: "Revision 12",
      "Measured value": "1.234568",
      "Level run": "3",
      "Net rise": "-1",
      "Rise per segment": `"'-0.5; -0.5"`,
      "Width (m)": "0.3048",
      "Depth (m)": "",
      "Volume (cu m)": "20.642981",
      "Length each": "",
      "Area each": "2",
      "Area unit": "ha",
      "Sweep (deg)": "90",
    });
    expect(cells(second)).toMatchObject({ "Depth (m)": "2", "Volume (cu m)": "1", Radius: "" });
    expect(headings.filter((heading) => !MARKUP_CSV_HEADINGS.has(heading))).toEqual([]);
    // Without the metric row, feet and cubic yards stay as they were measured.
    expect(markupListCsv(rows.slice(0, 1), [], [], [], "")).toContain("Width (ft),Depth (ft),Volume (cu yd)");
  });
});

test("the totals", () => {
  const total = { subject: "+Wall", measureLabel: "Length", scale: "1:50", unit: "ft", count: 2, total: 5 };
  const part = { scale: "", unit: "ft", count: 2, total: 1.2345678, converted: 1, share: 0.246 };
  // The second total is in metres, so the 27 cu ft of the first become 0.764555 cu m. A share of
  // 0.246 is rounded to 25%, one that is NaN leaves out the brackets, and a total that is NaN
  // gives an empty cell.
  const csv = quantityTotalsCsv([
    {
      ...total,
      volume: 27,
      runParts: ["p1 2.0; p2 3.0"],
      parts: [part, { ...part, scale: "1:50", share: Number.NaN }],
    },
    { ...total, unit: "m", volume: 1, total: Number.NaN, reason: "different unit" },
  ]);
  expect(csv.split("\r\n")).toEqual([
    "Subject,Measurement,Scale,Items,Total,Unit,Volume (cu m),From groups,Why separate,Run parts",
    `'+Wall,Length,1:50,2,5,ft,0.764555,2 x no scale 1.234568 ft (25%) | 2 x 1:50 1.234568 ft,,"p1 2.0; p2 3.0"`,
    "'+Wall,Length,1:50,2,,m,1,,different unit,",
    "",
  ]);
});

test.each([
  ["A/B.PDF", false, "A B quantities.csv"],
  ["Level 2", true, "Level 2 quantities by item.csv"],
  ["<>?.pdf", false, "drawing quantities.csv"],
])("the file of %s", (name, everyItem, file) => expect(quantitiesCsvName(name, everyItem)).toBe(file));

/*
 * Checks the writers by what they produce: small pages made of test lines and rules are written,
 * and the results are unpacked, parsed and compared. The Word tests look for elements in the main
 * document part, the Excel tests read cells, merges and formats from the sheet or from the grid
 * behind it. Slides, plain text, rich text and HTML are compared with the strings they should
 * hold. Some expectations follow from positions, so moving a test line or rule can change which
 * cell a text falls into.
 */
import { parseXml, type XmlElement, type XmlNode } from "@quorvel/core/guardedXml";
import { strFromU8, unzipSync } from "fflate";
import { expect, test } from "vitest";
import type { PageReading } from "../reading/pageRecord";
import { ruledTable, testLine, testPageReading, testRule } from "../reading/testPages";
import { LineBuilder } from "../reading/textLines";
import { toPptx } from "./slides-and-text/slides";
import { toHtml, toRtf, toText } from "./slides-and-text/textFormats";
import { gridCells } from "./spreadsheet/pageGrid";
import { toXlsx } from "./spreadsheet/workbook";
import { writtenNumber } from "./spreadsheet/writtenNumber";
import { toDocx } from "./wordDocument/writeDocument";

/** The parts of a package; every part that is XML has to be sound. */
function partsOf(file: Uint8Array): Record<string, string> {
  // Parts that aren't XML, such as pictures, are decoded to text as well, so their bytes can be
  // compared as characters.
  const parts = Object.entries(unzipSync(file)).map(([path, bytes]) => [path, strFromU8(bytes)] as const);
  for (const [path, text] of parts) if (/\.(xml|rels)$/.test(path)) parseXml(text);
  return Object.fromEntries(parts);
}

const isElement = (node: XmlNode): node is XmlElement => typeof node !== "string";

/**
 * Goes through the whole tree and gives matches in document order, an outer element before those
 * nested in it. The element passed in counts too.
 */
function elementsOf(element: XmlElement, name: string): XmlElement[] {
  const inner = element.children.filter(isElement).flatMap((child) => elementsOf(child, name));
  return element.name === name ? [element, ...inner] : inner;
}

// Both pages have the same columns and the same header, so the second header is dropped and the
// first is marked to repeat.
test("a table that goes on on the next page is one table in Word", () => {
  const header = ["No.", "Place"];
  const pages = [ruledTable([20, 120], [header, ["1", "Hall"]]), ruledTable([20, 120], [header, ["2", "Stairs"]])];
  const body = parseXml(partsOf(toDocx(pages))["word/document.xml"]);
  const rows = elementsOf(body, "w:tr").map((row) => elementsOf(row, "w:t").flatMap(({ children }) => children));
  expect(rows).toEqual([header, ["1", "Hall"], ["2", "Stairs"]]);
  // One table, one header row and no page break: a break would have split the table.
  expect(["w:tbl", "w:tblHeader", "w:br"].map((name) => elementsOf(body, name).length)).toEqual([1, 1, 0]);
  // All lines round a cell, and a document that doesn't end with its table.
  expect(elementsOf(body, "w:tcBorders")[0].children).toHaveLength(4);
  expect(
    elementsOf(body, "w:body")[0]
      .children.filter(isElement)
      .map(({ name }) => name),
  ).toEqual(["w:tbl", "w:p", "w:sectPr"]);
});

// The sheet is twice as wide as Word allows, so it is halved to 1584 by 792 points, or 31680 by
// 15840 twips. Its text of size 20 becomes 10, which Word writes as 20 half points like the
// others.
test("Word has pages of each size, and those of large sheets as large as it takes them", () => {
  const page = testPageReading([testLine(100, [[20, "Note"]])]);
  const sheet = testPageReading([testLine(200, [[40, "Plan"]], 20)], { width: 3168, height: 1584 });
  const body = parseXml(partsOf(toDocx([page, page, sheet]))["word/document.xml"]);
  const sizes = elementsOf(body, "w:pgSz").map(({ attributes }) => attributes.map(({ value }) => value).join(" "));
  expect(sizes).toEqual(["12000 16000", "31680 15840 landscape"]);
  // Only the two equal pages need a break between them; the larger sheet starts with a new
  // section.
  expect(elementsOf(body, "w:br")).toHaveLength(1);
  expect(elementsOf(body, "w:sz").map(({ attributes }) => attributes[0].value)).toEqual(["20", "20", "20"]);
});

test("in Word single words are bold, also in a table", () => {
  const builder = new LineBuilder();
  // Each character is 5 wide, so "The" ends at 35 and the gap up to 38 has to be read as a space.
  const show = (top: number, x: number, text: string, bold: boolean) =>
    builder.add({ x, w: 5 * text.length, text, top, size: 10, bold, italic: false });
  show(100, 20, "The", false);
  show(100, 38, "client ", true);
  show(100, 73, " pays", false);
  const { lines, ...table } = ruledTable(
    [20, 120],
    [
      ["Total", "12"],
      ["Door", "3"],
    ],
  );
  const [header, row] = lines;
  // Only the first piece of the header is bold, not its line, so the second cell shows whether the
  // look is taken from each piece.
  const cells = { ...header, items: [{ ...header.items[0], bold: true } as const, header.items[1]] };
  const wordsOf = (page: PageReading) => {
    const runs = elementsOf(parseXml(partsOf(toDocx([page]))["word/document.xml"]), "w:r");
    return runs.map((run) => [elementsOf(run, "w:t")[0].children.join(""), elementsOf(run, "w:b").length]);
  };
  // Spaces go to the run that follows, and the two between "client" and "pays" come out as one.
  expect(wordsOf(testPageReading(builder.lines))).toEqual([
    ["The", 0],
    [" client", 1],
    [" pays", 0],
  ]);
  expect(wordsOf({ ...table, lines: [cells, row] })).toEqual([
    ["Total", 1],
    ["12", 0],
    ["Door", 0],
    ["3", 0],
  ]);
  // A cell whose text goes on in another look.
  const total = testLine(100, [[20, "Total of the"]]);
  const bold = { ...total, bold: true, items: [{ ...total.items[0], bold: true } as const] };
  const further = [testLine(112, [[20, "doors here"]]), testLine(132, [[20, "Door"]])];
  // The rules at 86, 118 and 138 put the lines at 100 and 112 into one cell and the line at 132
  // into the next row.
  const rules = [
    ...[86, 118, 138].map((y) => testRule(15, y, 120, y)),
    ...[15, 85, 120].map((x) => testRule(x, 86, x, 138)),
  ];
  expect(wordsOf(testPageReading([bold, ...further], { rules }))).toEqual([
    ["Total of the", 1],
    [" doors here", 0],
    ["Door", 0],
  ]);
});

// The control character is dropped, while the lone half of a surrogate pair becomes the
// replacement character. Writing no pages at all still has to give a complete package.
test("what no XML file may hold is left out of Word and Excel files", () => {
  const pages = [testPageReading([testLine(50, [[10, "a\u0001 < b \ud800"]])])];
  expect(partsOf(toDocx(pages))["word/document.xml"]).toContain(">a &lt; b \ufffd</w:t>");
  expect(partsOf(toXlsx(pages))["xl/worksheets/sheet1.xml"]).toContain(">a &lt; b \ufffd</t>");
  for (const write of [toDocx, toXlsx, toPptx]) expect(Object.keys(partsOf(write([]))).length).toBeGreaterThan(4);
});

// The value keeps its written decimals, and the format brings back grouping and currency sign. The
// long number gets the format "0" because Excel would otherwise show it with an exponent.
test.each([
  ["1,234.50", "1234.50", "#,##0.00"],
  ["1.10", "1.10", "0.00"],
  ["-7", "-7", null],
  ["4006381333931", "4006381333931", "0"],
  ["€ 1,272.00", "1272.00", '"€ "#,##0.00'],
  ["-$5", "-5", '"$"0'],
  ["5.00 €", "5.00", '0.00" €"'],
])("the text %s is the number %s, shown as it was", (text, value, format) => {
  expect(writtenNumber(text)).toEqual({ value, format });
});

// Among these are a group of only two digits, leading zeros that a number would lose, and more
// digits than Excel can keep.
test.each(["1,23", "007", "12345678901234567890", "€", "1.2.3", "3 m"])("the text %s is no number", (text) => {
  expect(writtenNumber(text)).toBeNull();
});

// Numbers from 164 on are for a workbook's own formats; lower ones are reserved for built-in ones.
test("sums of money are numbers, and show their sign", () => {
  const parts = partsOf(toXlsx([testPageReading([testLine(50, [[10, "€ 126.50"]])])]));
  expect(parts["xl/worksheets/sheet1.xml"]).toContain('<c r="A1" s="64"><v>126.50</v></c>');
  const styles = parts["xl/styles.xml"];
  expect(styles).toContain('<numFmt numFmtId="164" formatCode="&quot;€ &quot;0.00"/>');
  expect(styles).toContain('<xf numFmtId="164" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1">');
});

// The map gives a reading for one text whose comma stands before decimals, so that text becomes a
// number whatever else is on the page.
test("a comma parts thousands only where no decimals stand behind one", () => {
  const known = new Map([["1.234,50", "1,234.50"]]);
  const valuesOf = (...texts: string[]) => {
    const lines = texts.map((text, index) => testLine(50 + 40 * index, [[10, text]]));
    // Only cells with a numeric value match, so texts that weren't taken for numbers are missing
    // from the result.
    return partsOf(toXlsx([testPageReading(lines)], known))["xl/worksheets/sheet1.xml"].match(/(?<=<v>)[^<]*/g);
  };
  // The point in "2.50" stands before decimals, so the comma in "1,135" can only part thousands.
  expect(valuesOf("1,135", "2.50")).toEqual(["1135", "2.50"]);
  expect(valuesOf("1,2", "2.50", "7")).toEqual(["2.50", "7"]); // the numbers of two remarks
  // With any of these prices on the page, "1,135" and "1.135" could be read either way and stay
  // text. Only the plain 900 and the text with a known reading are numbers.
  for (const price of ["2,50", "€ 1.250,00", "1 250,50", "2,5 m²", "1.250.000"])
    expect(valuesOf("1,135", "1.135", price, "900", "1.234,50")).toEqual(["900", "1234.50"]);
});

test("a sheet has the ground of its header and cells as wide and as high as they were", () => {
  const table = ruledTable(
    [20, 120, 220],
    [
      ["Wide label over two columns", "", "C"],
      ["a", "b", "c"],
      ["d", "e", "f"],
    ],
  );
  // Nothing parts the second and the third row in the first column, nor the first two columns of the header.
  const rules = table.rules!.map((rule) => {
    // The upright rule between the first two columns now begins below the header, which opens the
    // header cell to the right.
    if (rule.x1 === 115 && rule.x2 === 115) return testRule(115, 106, 115, rule.y2);
    // The rule under the second row now starts at the second column, so the first column runs on
    // through two rows.
    return rule.y1 === 126 && rule.y2 === 126 ? testRule(115, 126, 400, 126) : rule;
  });
  const lines = [
    ...table.lines.slice(0, 2),
    testLine(140, [
      [120, "e"],
      [220, "f"],
    ]),
  ];
  const fills = [{ x1: 15, y1: 86, x2: 400, y2: 106, color: "d0e0ff" }];
  const { rows, merges } = gridCells({ ...table, lines, rules, fills });
  expect(rows.map((row) => row.map(({ text }) => text))).toEqual([
    ["Wide label over two columns", "", "C"],
    ["a", "b", "c"],
    ["", "e", "f"],
  ]);
  expect(rows[0].map(({ fill }) => fill)).toEqual(["d0e0ff", "d0e0ff", "d0e0ff"]);
  // Rows and columns count from zero and both ends are included: the second merge is A2 to A3 in
  // the sheet.
  expect(merges).toEqual([
    { r1: 0, c1: 0, r2: 0, c2: 1 },
    { r1: 1, c1: 0, r2: 2, c2: 0 },
  ]);
  const sheet = partsOf(toXlsx([{ ...table, lines, rules, fills }]))["xl/worksheets/sheet1.xml"];
  expect(sheet).toContain('<mergeCells count="2"><mergeCell ref="A1:B1"/><mergeCell ref="A2:A3"/></mergeCells>');
});

// The figures share their right edges, not their left ones: "900" begins at 205 and "7" at 215,
// yet both end at 220.
test("figures of one column stay in it, wherever they begin", () => {
  const texts = [
    ["Item", "Width", "Cost"],
    ["D01 Oak", "900", "1,250,000.00"],
    ["D02 Pine", "7", "5.00"],
  ];
  const rights = [0, 220, 380];
  const flushRight = texts.map((row, index) =>
    testLine(
      100 + 20 * index,
      row.map((text, column) => [column === 0 ? 20 : rights[column] - 5 * text.length, text] as const),
    ),
  );
  // Four characters from 360 end at 380, the right edge of the third column, so the first two
  // cells stay empty.
  const alone = testLine(160, [[360, "9.50"]]);
  const { rows } = gridCells(testPageReading([...flushRight, alone]));
  expect(rows.map((row) => row.map(({ text }) => text))).toEqual([...texts, ["", "", "9.50"]]);
});

// The two tables lie side by side and their titles share one line. The sheet has to part that line
// and put the tables one below the other, with an empty row between them.
test("tables keep their cells in Word and Excel, however they lie on the page", () => {
  const [doors, rooms] = [
    ruledTable(
      [20, 60],
      [
        ["D1", "900"],
        ["D2", "800"],
      ],
      100,
    ),
    ruledTable(
      [320, 400],
      [
        ["G01", "Hall"],
        ["G02", "Long hall and stairs"],
      ],
      540,
    ),
  ];
  const page = testPageReading(
    [
      testLine(80, [
        [20, "Doors"],
        [320, "Rooms"],
      ]),
      ...doors.lines,
      ...rooms.lines,
    ],
    {
      rules: [...doors.rules!, ...rooms.rules!],
    },
  );
  const { rows, widths } = gridCells(page);
  expect(rows.map((row) => row.map(({ text }) => text))).toEqual([
    ["Doors"],
    ["D1", "900"],
    ["D2", "800"],
    [""],
    ["Rooms"],
    ["G01", "Hall"],
    ["G02", "Long hall and stairs"],
  ]);
  // Wide enough for its texts.
  expect(widths[1]).toBeGreaterThan(20);
  // Word has to keep each table whole too: the cells of the first come before those of the second,
  // not row by row across the page.
  const body = parseXml(partsOf(toDocx([page]))["word/document.xml"]);
  const cells = elementsOf(body, "w:tc").map((cell) => elementsOf(cell, "w:t").flatMap(({ children }) => children)[0]);
  expect(cells).toEqual(["D1", "900", "D2", "800", "G01", "Hall", "G02", "Long hall and stairs"]);
});

// Both columns have two lines in the first row. The words are joined by a space, but the figures
// keep a line break, as joined they would read as one number.
test("a text that took several lines is one in its cell, and figures under each other stay apart", () => {
  const table = ruledTable(
    [20, 80],
    [
      ["Fire", "100"],
      ["c", "d"],
    ],
    120,
  );
  const page = {
    ...table,
    lines: [
      testLine(96, [[20, "Fire door"]]),
      testLine(96, [[80, "100"]]),
      testLine(104, [[20, "closer"]]),
      testLine(104, [[80, "200"]]),
      table.lines[1],
    ],
  };
  expect(gridCells(page).rows[0].map(({ text }) => text)).toEqual(["Fire door closer", "100\n200"]);
});

// The picture's bytes are no real image; they only show that the writer passes them on unchanged.
test("a slide shows its page, and large sheets fit on one", () => {
  const picture = { bytes: Uint8Array.of(1, 2, 3), width: 1, height: 1 };
  const sizeOf = (width: number, height: number) => {
    const parts = partsOf(toPptx([{ width, height, lines: [], picture }]));
    expect(parts["ppt/media/page1.png"]).toBe("\u0001\u0002\u0003");
    return /<p:sldSz cx="(\d+)" cy="(\d+)"/.exec(parts["ppt/presentation.xml"])!.slice(1).map(Number);
  };
  // Slides are measured in units of 12,700 to the point, so 600 gives 7,620,000. The sheet of 8064
  // by 4032 is halved on both sides, which keeps its shape.
  expect(sizeOf(600, 400)).toEqual([7_620_000, 5_080_000]);
  expect(sizeOf(8064, 4032)).toEqual([51_206_400, 25_603_200]);
});

test("paragraphs as plain text, rich text and a web page", () => {
  const bold = { ...testLine(50, [[10, 'Title & "more"']], 12), bold: true };
  const pages = [testPageReading([bold, testLine(100, [[10, "é€😀 {x}"]])]), testPageReading([])];
  // An empty line parts paragraphs and a form feed parts pages, so the empty second page still
  // shows.
  expect(toText(pages)).toBe('Title & "more"\n\né€😀 {x}\n\f');
  // Rich text writes characters as signed 16-bit units, so the two halves of the emoji come out
  // negative: 55357 less 65536 is -10179.
  expect(toRtf(pages)).toContain("{\\fs20 \\u233?\\u8364?\\u-10179?\\u-8704? \\{x\\} }\\par}\n\\page\n");
  const page = toHtml(pages, "<plan>");
  expect(page).toContain("<title>&lt;plan&gt;</title>");
  expect(page).toContain('<p style="font-size:12.0pt"><b>Title &amp; &quot;more&quot;</b></p>');
});

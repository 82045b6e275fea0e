/*
 * Checks the making of PDFs from pictures, Word files, workbooks and presentations, along with the
 * smaller rules beneath it, such as number formats, column widths and colours. The helpers docx,
 * xlsx and pptx wrap bits of XML into packages held in memory, so a test states just the markup it
 * is about. Some tests stop at what readDocx or readXlsx returns; others go on to the finished
 * PDF, whose structure faultsOf checks and whose words pdftotext reads back where it is installed.
 * The tests share one piece of state, the call count of the unicodeFonts mock, so their order
 * matters where that count is checked.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { strToU8 } from "fflate";
import { describe, expect, test, vi } from "vitest";
import { createKind } from "./createKinds";
import { type CreatedFileOptions, type FaceVariant, familyOf } from "./faces/faceSet";
import { pdfFromPptx } from "./presentations";
import { groupXform } from "./slides/slideDrawing";
import { pdfFromImages } from "./source-files/imagePages";
import { parseSourceXml } from "./source-files/packageXml";
import { imageInfo } from "./source-files/pictureFiles";
import type { LeftOutKind } from "./source-files/sourceFileLimits";
import { pageSizes, pngHead, relationsPart, testPackage } from "./testPackages";
import type { WordParagraph, WordTable } from "./word-reading/model";
import { smallCapsSegs } from "./word-reading/paragraphRuns";
import { readDocx } from "./word-reading/readDocx";
import { columnWidths } from "./word-reading/tables";
import { shadeTint } from "./word-reading/wordTheme";
import { pdfFromDocx } from "./wordLayout/pdfFromDocx";
import { formatCell } from "./workbooks/numberFormats";
import { pdfFromXlsx } from "./workbooks/pdfFromXlsx";
import { readXlsx } from "./workbooks/readXlsx";

/** What another program reads from a PDF; null where it isn't installed. */
function textOf(bytes: Uint8Array): string | null {
  // The two dashes make pdftotext read the PDF from standard input and write to standard output,
  // so no temporary files are needed. With -layout, words keep their place on the line as spaces,
  // which the alignment test relies on. A program that can't be started is reported in error
  // rather than thrown.
  const { error, stdout } = spawnSync("pdftotext", ["-layout", "-", "-"], { input: bytes });
  return error ? null : stdout.toString();
}

function expectText(bytes: Uint8Array, ...texts: readonly string[]): void {
  // Checked before the words, so a malformed PDF fails on machines without pdftotext too.
  expect(faultsOf(bytes)).toBe("");
  const text = textOf(bytes);
  // Without pdftotext the list is empty and the words go unchecked: a pass there tells nothing
  // about the text.
  for (const wanted of text === null ? [] : texts) expect(text).toContain(wanted);
}

/**
 * An ES module has no require of its own; this one is needed for its resolve, which finds the font
 * files wherever pdfjs-dist is installed.
 */
const modules = createRequire(import.meta.url);
const fontFile = (style: string) =>
  new Uint8Array(readFileSync(modules.resolve(`pdfjs-dist/standard_fonts/LiberationSans-${style}.ttf`)));
/**
 * A mock, so that tests can tell whether the fonts were asked for. Its count isn't reset between
 * tests: passing it to a conversion in a test placed before "become pages that hold all of their
 * text" could break the check there that it has not been called.
 */
const unicodeFonts = vi.fn(
  async (): Promise<Record<FaceVariant, Uint8Array>> => ({
    r: fontFile("Regular"),
    b: fontFile("Bold"),
    i: fontFile("Italic"),
    bi: fontFile("BoldItalic"),
  }),
);

/** One red pixel. */
const PIXEL = Uint8Array.from(
  atob("iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8DwHwAFBQIAX8jx0gAAAABJRU5ErkJggg=="),
  (letter) => letter.charCodeAt(0),
);

describe("pictures", () => {
  test("tell their resolution, and files their kind", () => {
    // PNG states its resolution in pixels per metre, and an inch is 0.0254 m: 11,811 × 0.0254 is
    // 299.9994 dots per inch.
    expect(imageInfo(pngHead(3000, 1500, 11_811))).toMatchObject({ w: 3000, h: 1500, dpiX: 11_811 * 0.0254 });
    // With no resolution in the file, 72 is taken, which makes one pixel one point.
    expect(imageInfo(pngHead(3000, 1500))?.dpiY).toBe(72);
    // After the name and two version bytes, the unit 2 means dots per centimetre, followed by 118
    // for each direction: 118 × 2.54 = 299.72 dots per inch. The 16 is the segment's length,
    // counting its own two bytes but not the marker.
    const jfif = [0xff, 0xe0, 0, 16, ...strToU8("JFIF\0"), 1, 1, 2, 0, 118, 0, 118, 0, 0];
    // A frame header gives the height before the width, so 0, 20, 0, 30 must be read as 30 wide
    // and 20 high.
    const frame = [0xff, 0xc0, 0, 11, 8, 0, 20, 0, 30, 1, 1, 17, 0, 0, 0];
    expect(imageInfo(Uint8Array.from([0xff, 0xd8, ...jfif, ...frame]))).toMatchObject({ w: 30, h: 20, dpiX: 299.72 });
    // The bytes are looked at before the ending, so a PNG named .docx is still a picture.
    expect(createKind("photo.docx", pngHead(1, 1))).toBe("image");
    // What follows the last dot counts, in either case, and "PK" is how a ZIP package begins.
    expect(createKind("a.b.XLSX", strToU8("PK"))).toBe("xlsx");
    // Both halves are needed: the first has a good ending but no ZIP bytes, the second has ZIP
    // bytes but ends in .pdf.
    expect([createKind("report.docx", strToU8("no")), createKind("docx.pdf", strToU8("PK"))]).toEqual([null, null]);
  });

  test("become pages of their size, or are refused by name", async () => {
    const pdf = await pdfFromImages([1, 2].map((name) => ({ name: String(name), bytes: PIXEL })));
    expect(faultsOf(pdf)).toBe("");
    expect(await pageSizes(pdf)).toEqual([
      [1, 1],
      [1, 1],
    ]);
    // A good picture comes first, so the message has to name the file at fault and not just the
    // first one.
    const refused = (name: string, bytes: Uint8Array) =>
      pdfFromImages([
        { name: "a", bytes: PIXEL },
        { name, bytes },
      ]);
    await expect(refused("b.gif", strToU8("GIF89a"))).rejects.toThrow("b.gif is not a PNG or JPEG image.");
    // 10,001 × 10,000 is 100,010,000 pixels, just over the limit.
    await expect(refused("c", pngHead(10_001, 10_000))).rejects.toThrow("c has more than 100 million pixels.");
    // A PNG head alone is enough for createKind to call a file a picture, as the test above shows,
    // but not for making a page of it. The failure then has to surface as the same plain sentence.
    await expect(refused("broken", pngHead(5, 5))).rejects.toThrow("broken is not a PNG or JPEG image.");
  });
});

// The awkward names matter most: "Noto Sans Serif" holds both words and must count as sans,
// "Monotype" must not pass for a monospaced font because of its first letters, and "Aptos Display"
// gives no hint at all and falls back to sans.
test.each([
  ["Aptos Display", "sans"],
  ["Consolas", "mono"],
  ["PT Serif", "serif"],
  ["Noto Sans Serif", "sans"],
  ["Monotype", "sans"],
])("%s is drawn as %s", (font, family) => expect(familyOf(font)).toBe(family));

interface WordParts {
  readonly styles?: string;
  /**
   * Further parts by their path in the package. They are spread last in docx, so a part given here
   * replaces a default one of the same path.
   */
  readonly more?: Readonly<Record<string, string | Uint8Array>>;
}

function docx(body: string, { styles = "", more = {} }: WordParts = {}): Uint8Array {
  const names = 'xmlns:w="w" xmlns:r="r" xmlns:a="a" xmlns:wp="wp" xmlns:mc="mc"';
  return testPackage({
    "word/document.xml": `<w:document ${names}><w:body>${body}</w:body></w:document>`,
    "word/styles.xml": `<w:styles xmlns:w="w">${styles}</w:styles>`,
    ...more,
  });
}

/**
 * The text goes into the XML unescaped, here and in the helpers built on it, so callers must not
 * pass a bare & or <.
 */
const run = (text: string, rPr = "") => `<w:r><w:rPr>${rPr}</w:rPr><w:t>${text}</w:t></w:r>`;
const paragraph = (text: string, pPr = "") => `<w:p><w:pPr>${pPr}</w:pPr>${run(text)}</w:p>`;
const cell = (text: string, tcPr = "") => `<w:tc><w:tcPr>${tcPr}</w:tcPr>${paragraph(text)}</w:tc>`;
const style = (id: string, basedOn: string, rPr: string) =>
  `<w:style w:type="paragraph" w:styleId="${id}"><w:basedOn w:val="${basedOn}"/><w:rPr>${rPr}</w:rPr></w:style>`;

describe("Word documents", () => {
  test("give each run its final look", () => {
    // A and B are based on each other, so following basedOn must stop at a style it has already
    // met. A is the nearer one for the paragraph: its bold beats B's w:b of 0, while the size,
    // which A lacks, comes from B.
    const styles = [
      style("A", "B", '<w:b/><w:color w:val="FF0000"/>'),
      style("B", "A", '<w:sz w:val="40"/><w:b w:val="0"/>'),
      '<w:style w:type="character" w:styleId="C"><w:rPr><w:i/></w:rPr></w:style>',
    ].join("");
    const pPr = '<w:pStyle w:val="A"/><w:spacing w:before="200" w:line="480"/>';
    const text = `${run("a", '<w:rStyle w:val="C"/><w:u w:val="wavy"/>')}${run("b", '<w:b w:val="false"/>')}`;
    const [block] = readDocx(docx(`<w:p><w:pPr>${pPr}</w:pPr>${text}</w:p>`, { styles })).blocks as WordParagraph[];
    // Spacing before is in twentieths of a point, 200 / 20 = 10; automatic line spacing is in
    // 240ths of a line, 480 / 240 = 2.
    expect(block!.fmt).toMatchObject({ before: 10, line: 2, rule: "auto", any: true });
    // The size 40 is in half points, hence 20. Run "a" adds italics through its character style,
    // and run "b" switches off the inherited bold with a written "false", which must count the
    // same as 0.
    expect(block!.runs).toEqual([
      { text: "a", bold: true, italic: true, size: 20, font: "", color: [1, 0, 0], underline: "wave" },
      { text: "b", bold: false, italic: false, size: 20, font: "", color: [1, 0, 0] },
    ]);
  });

  test("are found where their parts are numbered", () => {
    // Neither part has its usual name. The text shows that the document was found, and the bold
    // that the styles were found as well.
    const parts = {
      "word/document2.xml": `<w:document xmlns:w="w"><w:body>${paragraph("a", '<w:pStyle w:val="A"/>')}</w:body></w:document>`,
      "word/styles2.xml": `<w:styles xmlns:w="w">${style("A", "", "<w:b/>")}</w:styles>`,
    };
    expect(readDocx(testPackage(parts)).blocks).toMatchObject([{ runs: [{ text: "a", bold: true }] }]);
  });

  test("show no hidden text, and all of a long word", async () => {
    // 225 characters without a space, so the word has to be broken over lines. The capital Z
    // occurs nowhere but at its end, so finding it shows that the tail wasn't cut off.
    const address = `https://plans.example.org/${"a1".repeat(99)}Z`;
    // The hidden run must vanish without leaving an empty run behind, and the symbol, given by its
    // code 00A7, must come out as the ordinary character §.
    const text = `<w:p>${run("shown")}${run("secret", "<w:vanish/>")}<w:r><w:sym w:char="00A7"/></w:r></w:p>`;
    const [block] = readDocx(docx(text)).blocks as WordParagraph[];
    expect(block!.runs.map((one) => one.text)).toEqual(["shown", "§"]);
    expectText(await pdfFromDocx(docx(paragraph(address))), "https://plans", "Z");
  });

  test("are read through controls and changes, and each text once", () => {
    // Choice and Fallback are two versions of the same content, so reading both would show "box"
    // twice.
    const box = `<mc:AlternateContent><mc:Choice>${paragraph("box")}</mc:Choice><mc:Fallback>${paragraph("box")}</mc:Fallback></mc:AlternateContent>`;
    const body = [
      `<w:sdt><w:sdtContent>${paragraph("cover")}</w:sdtContent></w:sdt>`,
      `<w:p><w:ins>${run("new")}</w:ins><w:moveFrom>${run("moved")}</w:moveFrom><w:r>${box}</w:r></w:p>`,
      `<w:tbl><w:tr><w:tc>${paragraph("outer")}<w:tbl><w:tr>${cell("inner")}</w:tr></w:tbl></w:tc></w:tr></w:tbl>`,
    ].join("");
    const [cover, changed, table] = readDocx(docx(body)).blocks;
    const textIn = (runs: readonly { readonly text: string }[]) => runs.map(({ text }) => text).join("");
    expect(textIn((cover as WordParagraph).runs)).toBe("cover");
    // Inserted text stays and text moved elsewhere goes. The paragraph inside the box joins the
    // one that holds it, on a new line, rather than becoming a block of its own.
    expect(textIn((changed as WordParagraph).runs)).toBe("new\nbox");
    const [[first]] = (table as WordTable).rows as [[WordTable["rows"][number][number]]];
    // A table within a cell is flattened: its text follows as further paragraphs of the outer
    // cell.
    expect(first.paras.map(({ runs }) => textIn(runs))).toEqual(["outer", "inner"]);
  });

  test("have tables whose parts have looks of their own", () => {
    const grid = '<w:tblGrid><w:gridCol w:w="2000"/><w:gridCol w:w="3000"/><w:gridCol w:w="1000"/></w:tblGrid>';
    // Border sizes are in eighths of a point, so 8 is 1 point; "thick" doubles that, which is why
    // a's lower edge is expected to be 2 wide.
    const borders = '<w:tblBorders><w:top w:val="single" w:sz="8"/><w:insideH w:val="thick" w:sz="8"/></w:tblBorders>';
    const first = `<w:tblStylePr w:type="firstRow"><w:rPr><w:b/></w:rPr><w:tcPr><w:shd w:fill="00FF00"/></w:tcPr></w:tblStylePr>`;
    const styles = `<w:style w:type="table" w:styleId="T"><w:tblPr>${borders}</w:tblPr>${first}</w:style>`;
    // The first row covers 1 + 3 = 4 columns while the grid names just three. In the second, d has
    // a top border without a kind, which must remove the line inherited from insideH. The last
    // cell carries on the merge that c starts.
    const rows = [
      `<w:tr>${cell("a")}${cell("b", '<w:gridSpan w:val="3"/>')}</w:tr>`,
      `<w:tr>${cell("c", '<w:vMerge w:val="restart"/>')}${cell("d", "<w:tcBorders><w:top/></w:tcBorders>")}</w:tr>`,
      `<w:tr>${cell("", "<w:vMerge/>")}</w:tr>`,
    ];
    const source = docx(`<w:tbl><w:tblPr><w:tblStyle w:val="T"/></w:tblPr>${grid}${rows.join("")}</w:tbl>`, { styles });
    const [table] = readDocx(source).blocks as WordTable[];
    const [[a, b], [c, d], [e]] = table!.rows as WordTable["rows"] & {
      readonly [row: number]: readonly [never, never];
    };
    // Twentieths of a point again: 2000 becomes 100. The fourth column, absent from the grid, gets
    // the mean of the others, (100 + 150 + 50) / 3 = 100.
    expect(table!.cols).toEqual([100, 150, 50, 100]);
    expect(a).toMatchObject({ fill: [0, 1, 0], top: { w: 1 }, bottom: { w: 2 }, left: null });
    expect((a as WordTable["rows"][number][number]).paras[0]!.runs[0]!.bold).toBe(true);
    expect([b, d]).toMatchObject([
      { col: 1, span: 3 },
      { top: null, fill: null },
    ]);
    // The line between two merged cells has to go on both sides, or it would be drawn through the
    // middle of the merged one.
    expect([c, e]).toMatchObject([
      { vm: "restart", bottom: null },
      { vm: "cont", top: null },
    ]);
  });

  test("column widths fill what the file leaves open", () => {
    const cells = [
      { span: 1, width: null },
      { span: 1, width: 50 },
      { span: 2, width: 10 },
    ];
    // The grid gives the first column and a cell gives the second. The last two lie under one cell
    // that spans both; its width of 10 isn't used, and they get the mean of the known ones, (100 +
    // 50) / 2 = 75.
    expect(columnWidths([100], [cells], null, 1000)).toEqual([100, 50, 75, 75]);
    // A share of 0.5 with room for 100 makes the table 50 wide, split in the ratio of its columns.
    expect(columnWidths([100, 100], [], 0.5, 100)).toEqual([25, 25]);
    // Even a table with no columns and no rows gets one, as wide as the room.
    expect(columnWidths([], [], null, 100)).toEqual([100]);
  });

  test("name colours by the theme, and small capitals by their size", () => {
    // BF is 191 / 255, about 0.749, and scales the lightness of the colour, not its channels: from
    // about 0.518 to 0.388 with the saturation kept. Scaling the channels one by one would turn 44
    // into 33 instead of 2F.
    expect(shadeTint("4472c4", "BF", null)).toBe("2F5496");
    // A tint moves the lightness towards white: with 80, that is 128 / 255, black gets a lightness
    // of 1 − 0.502 = 0.498, which is 7F.
    expect(shadeTint("000000", null, "80")).toBe("7F7F7F");
    // The cut falls where capitals and other letters meet, as the two are drawn at different
    // sizes. A space stays with the small letters before it, and joining the pieces gives back the
    // text.
    expect(smallCapsSegs("Hello World").map(({ text }) => text)).toEqual(["H", "ello ", "W", "orld"]);
  });

  test("number their clauses", () => {
    const level = (at: number, format: string, text: string) =>
      `<w:lvl w:ilvl="${at}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/></w:lvl>`;
    const kinds = [
      `<w:abstractNum w:abstractNumId="0">${level(0, "decimal", "%1.")}${level(1, "lowerLetter", "%1.%2)")}</w:abstractNum>`,
      `<w:abstractNum w:abstractNumId="1">${level(0, "bullet", "\uf0b7")}</w:abstractNum>`,
    ].join("");
    const list = (id: number, kind: number, more = "") =>
      `<w:num w:numId="${id}"><w:abstractNumId w:val="${kind}"/>${more}</w:num>`;
    // Lists 1 and 3 share one definition, and this lets list 3 begin at 7. Its labels show that it
    // neither carries on the count of list 1 nor goes back to 7 at its second paragraph.
    const anew = '<w:lvlOverride w:ilvl="0"><w:startOverride w:val="7"/></w:lvlOverride>';
    const lists = `<w:numbering xmlns:w="w">${kinds}${list(1, 0)}${list(2, 1)}${list(3, 0, anew)}</w:numbering>`;
    const numPr = (id: number, at = 0) => `<w:numPr><w:ilvl w:val="${at}"/><w:numId w:val="${id}"/></w:numPr>`;
    const styles = `<w:style w:type="paragraph" w:styleId="L"><w:pPr>${numPr(1)}</w:pPr></w:style>`;
    const formats = [
      '<w:pStyle w:val="L"/>',
      numPr(1, 1),
      numPr(1, 1),
      numPr(1),
      numPr(1, 1),
      numPr(2),
      numPr(3),
      numPr(3),
    ];
    // The last paragraph has the numbered style L but names list 0, which stands for no list and
    // so must win over the number from the style.
    const body = [...formats, `<w:pStyle w:val="L"/>${numPr(0)}`].map((format) => paragraph("x", format)).join("");
    const { blocks } = readDocx(docx(body, { styles, more: { "word/numbering.xml": lists } }));
    const labels = blocks.map((block) => (block as WordParagraph).runs.map(({ text }) => text).join(""));
    // After "1.b)" the outer level moves on to "2.", and that sets the inner one back to a: "2.a)"
    // and not "2.c)".
    expect(labels).toEqual(["1. x", "1.a) x", "1.b) x", "2. x", "2.a) x", "• x", "7. x", "8. x", "x"]);
  });

  test("have no numbers, rows and pictures of what is deleted or hidden", () => {
    const level = '<w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/></w:lvl>';
    const kind = `<w:abstractNum w:abstractNumId="0">${level}</w:abstractNum>`;
    const lists = `<w:numbering xmlns:w="w">${kind}<w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`;
    const numPr = '<w:numPr><w:numId w:val="1"/></w:numPr>';
    // The paragraph mark is deleted as well as the text. Such a paragraph must not use up a
    // number, or "c" would become 3.
    const gone = `<w:p><w:pPr>${numPr}<w:rPr><w:del/></w:rPr></w:pPr><w:del><w:r><w:delText>b</w:delText></w:r></w:del></w:p>`;
    const row = (text: string, trPr = "") => `<w:tr><w:trPr>${trPr}</w:trPr>${cell(text)}</w:tr>`;
    const tables = `<w:tbl>${row("d", "<w:del/>")}</w:tbl><w:tbl>${row("e")}${row("f", "<w:del/>")}</w:tbl>`;
    const picture = '<w:drawing><wp:extent cx="9" cy="9"/><a:blip r:embed="p"/></w:drawing>';
    // The first paragraph is hidden through its style and has a number that must not count either;
    // the second holds nothing but a hidden picture and must leave no block.
    const hidden = `${paragraph("note", `<w:pStyle w:val="Note"/>${numPr}`)}<w:p><w:pPr><w:rPr><w:vanish/></w:rPr></w:pPr><w:r><w:rPr><w:vanish/></w:rPr>${picture}</w:r></w:p>`;
    const body = `${paragraph("a", numPr)}${gone}${hidden}${paragraph("c", numPr)}${tables}`;
    const styles = '<w:style w:type="paragraph" w:styleId="Note"><w:rPr><w:vanish/></w:rPr></w:style>';
    const pictures = { "word/_rels/document.xml.rels": relationsPart({ p: "p.png" }), "word/p.png": PIXEL };
    const { blocks } = readDocx(docx(body, { styles, more: { "word/numbering.xml": lists, ...pictures } }));
    // Paragraphs are told by their text and tables by their number of rows. A table whose one row
    // is deleted disappears altogether, while the second keeps one of its two.
    const told = blocks.map((block) =>
      block.kind === "p" ? block.runs.map(({ text }) => text).join("") : (block as WordTable).rows.length,
    );
    expect(told).toEqual(["1. a", "2. c", 1]);
  });

  test("become pages that hold all of their text", async () => {
    const long = Array.from({ length: 400 }, (_, at) => `word${at}`).join(" ");
    // Ninety paragraphs that all go into a single cell, so a row has to be able to go on over
    // pages; "line89" shows that its end isn't lost.
    const tall = Array.from({ length: 90 }, (_, at) => paragraph(`line${at}`)).join("");
    // Sizes of drawings are in EMU, 12,700 to a point, so this picture is 10 points wide and high.
    const picture =
      '<w:p><w:r><w:drawing><wp:extent cx="127000" cy="127000"/><a:blip r:embed="p"/></w:drawing></w:r></w:p>';
    const float = '<w:tblpPr w:vertAnchor="margin" w:tblpY="20" w:rightFromText="200"/>';
    const body = [
      paragraph("Fees… 5 € ™", '<w:pStyle w:val="Heading1"/>'),
      picture,
      paragraph(long),
      `<w:tbl><w:tblPr>${float}</w:tblPr><w:tr>${cell("beside")}</w:tr></w:tbl>`,
      paragraph("after the table"),
      `<w:tbl><w:tr><w:tc>${tall}</w:tc></w:tr></w:tbl>`,
    ].join("");
    const more = { "word/_rels/document.xml.rels": relationsPart({ p: "media/p.png" }), "word/media/p.png": PIXEL };
    const pdf = await pdfFromDocx(docx(body, { more }), { unicodeFonts });
    expectText(pdf, "Fees… 5 € ™", "word0 ", "word399", "beside", "after the table", "line0", "line89");
    expect((await pageSizes(pdf)).length).toBeGreaterThan(2);
    // The characters …, € and ™ are within reach of the standard fonts, so the loader must not run
    // for them.
    expect(unicodeFonts).not.toHaveBeenCalled();
    expectText(await pdfFromDocx(docx(paragraph("Привет, Ω")), { unicodeFonts }), "Привет, Ω");
    // One call brings the four styles together; Cyrillic and Greek in the same text don't cause a
    // second.
    expect(unicodeFonts).toHaveBeenCalledOnce();
  });

  test("keep their page breaks, and lines in the middle and on the right", async () => {
    const centred = '<w:jc w:val="center"/>';
    // The paragraph that holds just a page break is followed by one that asks for a new page
    // itself. Together they must make one break, or an empty page would come before "four". Near
    // the end, an empty section starts the fourth page, and the continuous one after it puts "six"
    // on that same page.
    const body = [
      paragraph("one", centred),
      '<w:p><w:r><w:t>two</w:t><w:br w:type="page"/><w:t>three</w:t></w:r></w:p>',
      '<w:p><w:r><w:br w:type="page"/></w:r></w:p>',
      paragraph("four", '<w:pageBreakBefore/><w:jc w:val="right"/>'),
      `<w:tbl><w:tblGrid><w:gridCol w:w="6000"/></w:tblGrid><w:tr><w:tc><w:p><w:pPr>${centred}</w:pPr>${run("five")}</w:p></w:tc></w:tr></w:tbl>`,
      paragraph("left"),
      "<w:p><w:pPr><w:sectPr/></w:pPr></w:p><w:p><w:pPr><w:sectPr/></w:pPr></w:p>",
      `${paragraph("six")}<w:sectPr><w:type w:val="continuous"/></w:sectPr>`,
    ].join("");
    const pdf = await pdfFromDocx(docx(body));
    expect(await pageSizes(pdf)).toHaveLength(4);
    // pdftotext ends a page with a form feed. Where it isn't installed the list is empty, and the
    // comparison below is skipped.
    const pages = textOf(pdf)?.split("\f").slice(0, 3) ?? [];
    // Leading spaces shrink to one mark, since their exact number depends on how pdftotext lays
    // out the line. What remains tells whether a line is set in from the left.
    const indented = pages.map((page) =>
      page
        .split("\n")
        .filter(Boolean)
        .map((line) => line.replace(/^ +/, "> ")),
    );
    if (pages.length > 0) expect(indented).toEqual([["> one", "two"], ["three"], ["> four", "> five", "left"]]);
  });

  test("have the pages of each section, and tables as wide as those", async () => {
    // The sectPr inside sectPrChange holds the settings from before a tracked change. It must be
    // taken neither for the current settings nor for a further section.
    const section = (w: number, h: number, type = "nextPage") =>
      `<w:sectPr><w:type w:val="${type}"/><w:pgSz w:w="${w}" w:h="${h}"/><w:sectPrChange><w:sectPr/></w:sectPrChange></w:sectPr>`;
    const grid = '<w:tblGrid><w:gridCol w:w="12000"/></w:tblGrid>';
    // A section's settings stand at its end, so the table belongs to the section closed by "still
    // wide". That one is continuous, yet its pages have another size, so it starts a new page all
    // the same. After "upright again" the page break is followed just by a hidden paragraph, which
    // must not produce an empty page.
    const body = [
      paragraph("upright", section(12_000, 16_000)),
      `<w:tbl>${grid}<w:tr>${cell("wide")}</w:tr></w:tbl>`,
      paragraph("still wide", section(16_000, 12_000, "continuous")),
      `<w:p>${run("upright again")}<w:r><w:br w:type="page"/></w:r></w:p>`,
      `<w:p><w:pPr><w:rPr><w:vanish/></w:rPr>${section(12_000, 16_000)}</w:pPr></w:p>`,
      `${paragraph("large")}${section(20_000, 24_000)}`,
    ].join("");
    const { blocks } = readDocx(docx(body));
    // 12,000 / 20 = 600 points, kept in full although the pages of the section before are no wider
    // than that. The width has to go by the table's own section, whose settings come after it.
    expect(blocks.find((block) => block.kind === "table")?.cols).toEqual([600]);
    const pdf = await pdfFromDocx(docx(body));
    expect(await pageSizes(pdf)).toEqual([
      [600, 800],
      [800, 600],
      [600, 800],
      [1000, 1200],
    ]);
    const pages = textOf(pdf)?.split("\f").slice(0, 4) ?? [];
    if (pages.length > 0)
      expect(pages.map((page) => page.trim().split(/\s*\n\s*/))).toEqual([
        ["upright"],
        ["wide", "still wide"],
        ["upright again"],
        ["large"],
      ]);
  });

  test("have no word on top of another", async () => {
    // Columns of 50 points, too narrow for twenty m's in a row, so the word must be broken inside
    // its cell instead of running over "beside".
    const narrow = '<w:tblGrid><w:gridCol w:w="1000"/><w:gridCol w:w="1000"/></w:tblGrid>';
    const cells = `<w:tbl>${narrow}<w:tr>${cell("m".repeat(20))}${cell("beside")}</w:tr></w:tbl>`;
    const wide = '<w:tblGrid><w:gridCol w:w="8000"/></w:tblGrid>';
    const float = `<w:tbl><w:tblPr><w:tblpPr w:vertAnchor="text"/></w:tblPr>${wide}<w:tr>${cell("t".repeat(120))}</w:tr></w:tbl>`;
    const pdf = await pdfFromDocx(docx(`${cells}${float}${paragraph("responsibilities")}`));
    // Where pdftotext isn't installed, this one line satisfies both checks below.
    const lines = textOf(pdf)?.split("\n") ?? ["responsibilities"];
    // An exact match of a whole line: the word must stand there unbroken and with nothing of the
    // floating table beside it.
    expect(lines.map((line) => line.trim())).toContain("responsibilities");
    expect(lines.some((line) => /m{8}/.test(line))).toBe(false);
  });

  test("are refused with a sentence", async () => {
    await expect(pdfFromDocx(testPackage({ a: "" }))).rejects.toThrow("not a Word document");
    await expect(pdfFromDocx(testPackage({ "word/document.xml": "<a/>" }))).rejects.toThrow("has no body.");
    // 5,000,001 times two characters is 10,000,002, two over the limit.
    await expect(pdfFromDocx(docx(paragraph("a ".repeat(5_000_001))))).rejects.toThrow("10 million characters");
  });
});

// Rounding goes by the decimal digits shown, so 2.675 gives 2.68 though its binary value lies
// slightly below. A result that rounds to zero loses its minus. A comma after the digits divides
// by 1,000: 1,234,567 gives 1,234.6k. Codes such as "# ?/?" and "000-0000" fall back to the plain
// number. An empty section shows nothing, and day 45,292 is 1 January 2024. A time that rounds up
// to midnight must carry the day along: 45,292.999999 is 02/01 0:00:00.
test.each<readonly [value: number, code: string, shown: string]>([
  [1234.5, "#,##0.00", "1,234.50"],
  [-1234.5, "#,##0 ;(#,##0)", "(1,235)"],
  [-1234.5, "£#,##0.0", "-£1,234.5"],
  [0.256, "0.0%", "25.6%"],
  [12_345, "0.00E+00", "1.23E+04"],
  [0.5, "#.00", ".50"],
  [2.675, "0.00", "2.68"],
  [7, '"A-"000', "A-007"],
  [-0.001, "0.00", "0.00"],
  [5551234, "000-0000", "5551234"],
  [0.5, "# ?/?", "0.5"],
  [0.1 + 0.2, "General", "0.3"],
  [12, 'General" kg"', "12 kg"],
  [-12.5, "General;[Red]-General", "-12.5"],
  [1_234_567, '#,##0.0,"k"', "1,234.6k"],
  [1_234_567, '0,,"M"', "1M"],
  [5, '[>=1000]0,"k";0', "5"],
  [3, '0.0\\m" of ;"_-;@', "3.0m of ;"],
  [-1234.5, "#,##0.00\\ [$€-407];[Red]-#,##0.00\\ [$€-407]", "-1,234.50 €"],
  [7, ";;;", ""],
  [0, "0;-0;;@", ""],
  [-3, "0;-0;;@", "-3"],
  [0, '_-* #,##0.00\\ [$€-407]_-;-* #,##0.00_-;_-* "-"??_-;_-@_-', "-"],
  [0, '0;-0;0.0" m"', "0.0 m"],
  [45_292, "dd/mm/yyyy", "01/01/2024"],
  [45_292.75, "h:mm AM/PM", "6:00 PM"],
  [1.5, "[h]:mm:ss", "36:00:00"],
  [45_292, "mmmm", "January"],
  [45_292, "mmmmm", "J"],
  [45_292, "[$-409]ddd d mmm yy;@", "Mon 1 Jan 24"],
  [1.7 / 86_400, "mm:ss.0", "00:01.7"],
  [45_292.999999, "dd/mm h:mm:ss", "02/01 0:00:00"],
])("%d as %s is %s", (value, code, shown) => expect(formatCell(value, code)).toBe(shown));

/**
 * The workbook counts its days from 1904, 1,462 fewer than the usual count, so dates in these
 * sheets have smaller numbers. The attributes in entry go to the second sheet alone, which leaves
 * the first visible when a test hides one.
 */
function xlsx(sheets: readonly string[], more: Readonly<Record<string, string>> = {}, entry = ""): Uint8Array {
  const entries = sheets.map((_, at) => `<sheet name="S${at}" r:id="r${at}" ${at === 1 ? entry : ""}/>`).join("");
  return testPackage({
    "xl/workbook.xml": `<workbook xmlns:r="r"><workbookPr date1904="1"/><sheets>${entries}</sheets></workbook>`,
    "xl/_rels/workbook.xml.rels": relationsPart(Object.fromEntries(sheets.map((_, at) => [`r${at}`, `s${at}.xml`]))),
    ...Object.fromEntries(sheets.map((rows, at) => [`xl/s${at}.xml`, `<worksheet>${rows}</worksheet>`])),
    ...more,
  });
}

describe("workbooks", () => {
  test("are read as texts", () => {
    // Cells without a place follow the one before, so TRUE lands in C2 and D2 is filled with an
    // empty text. The second row has no number and becomes row 3. Its cell "zz", a place without a
    // row number, and the one in GS, column 201, are left out. The merge C3:B2 is given backwards
    // and must be put in order; A1:A1 joins nothing and is dropped.
    const cells = [
      '<row r="2"><c r="B2" t="s"><v>0</v></c><c t="b"><v>1</v></c><c r="E2" t="e"><v>#N/A</v></c></row>',
      '<row><c s="1"><v>43830</v></c><c r="zz"><v>1</v></c><c r="GS3"><v>1</v></c></row>',
      '<mergeCells><mergeCell ref="C3:B2"/><mergeCell ref="A1:A1"/></mergeCells>',
    ].join("");
    // The runs of a shared text are joined to "Wall", while the reading aid in rPh is not part of
    // it.
    const more = {
      "xl/sharedStrings.xml": "<sst><si><r><t>Wa</t></r><r><t>ll</t></r><rPh><t>x</t></rPh></si></sst>",
      "xl/styles.xml": '<styleSheet><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/></cellXfs></styleSheet>',
    };
    // Day 43,830 counted from 1904 is the same day as 45,292 in the usual count, 1 January 2024.
    // The hidden second sheet is missing from the result.
    expect(readXlsx(xlsx([cells, "<row/>"], more, 'state="hidden"'))).toEqual([
      {
        name: "S0",
        rows: [[], ["", "Wall", "TRUE", "", "#N/A"], ["01/01/2024"]],
        merges: [{ r0: 1, c0: 1, r1: 2, c1: 2 }],
      },
    ]);
  });

  test("show no hidden rows and columns, and durations whatever their first day is", () => {
    const text = (place: string, shown: string) => `<c r="${place}" t="str"><v>${shown}</v></c>`;
    // Column B is hidden, but the merge B3:D3 reaches into C and D, so "Sum" moves to C, its first
    // visible cell. A4:B4 shrinks to one cell and A2:C2 lies in a hidden row, so both merges go.
    // The text in row 9, which stands before row 3 in the file, has the format ";;;" and shows
    // nothing, so no rows are kept for it.
    const sheet = [
      '<cols><col min="2" max="2" hidden="1"/><col min="3" max="3"/></cols>',
      `<row r="1">${text("A1", "Wall")}${text("B1", "Rate")}${text("C1", "Price")}</row>`,
      `<row r="2" hidden="1">${text("A2", "Margin")}</row><row r="9"><c t="str" s="2"><v>Own note</v></c></row>`,
      `<row r="3">${text("B3", "Sum")}</row><row r="4"><c s="1"><v>1.5</v></c><c r="C4" s="1"><v>-0.5</v></c></row>`,
      '<mergeCells><mergeCell ref="B3:D3"/><mergeCell ref="A2:C2"/><mergeCell ref="A4:B4"/></mergeCells>',
    ].join("");
    const formats = '<numFmts><numFmt numFmtId="170" formatCode=";;;"/></numFmts>';
    const cellFormats = '<cellXfs><xf numFmtId="0"/><xf numFmtId="46"/><xf numFmtId="170"/></cellXfs>';
    const styles = `<styleSheet>${formats}${cellFormats}</styleSheet>`;
    // Format 46 is a length of time: 1.5 days are 36 hours whatever the workbook's first day is,
    // and negative lengths are allowed. The places in merges count the visible rows and columns,
    // not those in the file.
    expect(readXlsx(xlsx([sheet], { "xl/styles.xml": styles }))).toEqual([
      {
        name: "S0",
        rows: [
          ["Wall", "Price"],
          ["", "Sum"],
          ["36:00:00", "-12:00:00"],
        ],
        merges: [{ r0: 1, c0: 1, r1: 1, c1: 2 }],
      },
    ]);
  });

  test("become grids that go on over pages", async () => {
    const rows = (count: number, text: string) =>
      Array.from({ length: count }, () => `<row>${`<c t="str"><v>${text}</v></c>`.repeat(40)}</row>`).join("");
    const pdf = await pdfFromXlsx(xlsx([rows(100, "ab")]));
    expectText(pdf, "S0", "ab");
    expect(await pageSizes(pdf)).toHaveLength(6);
    // An empty sheet still gives a page, A4 on its side, as a PDF without pages would be of no
    // use.
    expect(await pageSizes(await pdfFromXlsx(xlsx(["<row/>"])))).toEqual([[842, 595]]);
    // 5,001 rows of 40 cells are 200,040, just over the limit.
    await expect(pdfFromXlsx(xlsx([rows(5001, "a")]))).rejects.toThrow("The workbook has more than 200,000 cells.");
  });
});

/**
 * The targets are relative to the part that names them, hence "../slideLayouts" from within
 * slides. The presentation states no slide size, so the pages get the default one.
 */
function pptx(tree: string, layout = ""): Uint8Array {
  const slide = (shapes: string) => `<p:sld xmlns:p="p" xmlns:a="a"><p:spTree>${shapes}</p:spTree></p:sld>`;
  return testPackage({
    "ppt/presentation.xml": '<p:presentation xmlns:p="p" xmlns:r="r"><p:sldId id="1" r:id="s"/></p:presentation>',
    "ppt/_rels/presentation.xml.rels": relationsPart({ s: "slides/a.xml" }),
    "ppt/slides/a.xml": slide(tree),
    "ppt/slides/_rels/a.xml.rels": relationsPart({ l: "../slideLayouts/l.xml" }),
    "ppt/slideLayouts/l.xml": slide(layout),
  });
}

test("tell what they leave out", async () => {
  // Adds up what a conversion reports while it runs. The counts are complete once create has
  // settled, so it is awaited before they are returned.
  const told = async (create: (options: CreatedFileOptions) => Promise<unknown>) => {
    const counts: Partial<Record<LeftOutKind, number>> = {};
    await create({
      leftOut: (kind, count = 1) => {
        counts[kind] = (counts[kind] ?? 0) + count;
      },
    });
    return counts;
  };
  const drawing = (id: string, more = "") =>
    `<w:r><w:drawing><wp:extent cx="99999" cy="99999"/>${more}<a:blip r:embed="${id}"/></w:drawing></w:r>`;
  // Four of these ids can't be drawn, each for its own reason: too many pixels, a format that
  // isn't read, a head without a picture, and "gone", which has no relation at all. The header has
  // text and counts as left out; the footer is empty and must not be reported.
  const more = {
    "word/_rels/document.xml.rels": relationsPart({ good: "p.png", huge: "h.png", wmf: "w.wmf", bad: "b.png" }),
    ...{ "word/p.png": PIXEL, "word/h.png": pngHead(10_001, 10_000), "word/w.wmf": "wmf", "word/b.png": pngHead(5, 5) },
    "word/header1.xml": '<w:hdr xmlns:w="w"><w:t>No. 7</w:t></w:hdr>',
    "word/footer1.xml": '<w:ftr xmlns:w="w"><w:p/></w:ftr>',
  };
  // The table has 1 + 5,000 rows, one more than are kept, which gives the single row in the
  // counts.
  const body = [
    `<w:p>${["good", "huge", "wmf", "bad", "gone"].map((id) => drawing(id)).join("")}</w:p>`,
    `<w:p><w:r><w:drawing><wp:extent cx="9" cy="9"/><w:p>${drawing("good")}</w:p></w:drawing></w:r></w:p>`,
    `<w:tbl><w:tr><w:tc><w:p>${drawing("good")}<w:r><w:footnoteReference/></w:r></w:p></w:tc></w:tr>${"<w:tr/>".repeat(5000)}</w:tbl>`,
  ].join("");
  const word = docx(body, { more });
  expect(await told((options) => pdfFromDocx(word, options))).toEqual({ picture: 5, footnote: 1, header: 1, row: 1 });
  expect(readDocx(word).blocks.filter(({ kind }) => kind === "img")).toHaveLength(3);

  const foreign = docx(paragraph("Vertrag 合同"));
  // Fonts were supplied but have neither of the two Chinese characters. They are counted one by
  // one, while the rest of the text is still drawn.
  expect(await told((options) => pdfFromDocx(foreign, { ...options, unicodeFonts }))).toEqual({ character: 2 });

  // Four cases in one sheet: a cell in row 20,001, beyond the last row read; a text of 150
  // characters cut short because its neighbour is filled; a formula with no stored result, which
  // is reported; and one whose stored result is an empty text, which is not.
  const cells = `<row r="20001"><c t="str"><v>a</v></c></row><row r="1"><c t="str"><v>${"long ".repeat(30)}</v></c><c t="str"><v>b </v></c></row><row><c><f>1+1</f><v/></c><c t="str"><f>""</f><v/></c></row>`;
  // With the sheet of cells this makes 51 sheets, one more than are kept.
  const book = xlsx([cells, ...Array.from({ length: 50 }, () => "<row/>")]);
  expect(await told((options) => pdfFromXlsx(book, options))).toEqual({
    ...{ cell: 1, "formula result": 1, "end of a text": 1, sheet: 1 },
  });

  // The first drawing gives two pictures and one embedded object. The second is XML that isn't
  // closed: it counts as one more object instead of making the whole workbook fail.
  const drawn = xlsx(['<row/><drawing r:id="d"/>', '<row/><drawing r:id="d"/>'], {
    "xl/_rels/s0.xml.rels": relationsPart({ d: "drawings/a.xml" }),
    "xl/_rels/s1.xml.rels": relationsPart({ d: "drawings/b.xml" }),
    "xl/drawings/a.xml": "<wsDr><pic/><pic/><graphicFrame/></wsDr>",
    "xl/drawings/b.xml": "<wsDr>",
  });
  expect(await told((options) => pdfFromXlsx(drawn, options))).toEqual({ picture: 2, "embedded object": 2 });

  // A frame without a table counts as an embedded object. The shape without text loses nothing, so
  // it isn't reported.
  const slide = pptx("<p:pic/><p:graphicFrame/><p:sp><p:spPr/></p:sp>");
  expect(await told((options) => pdfFromPptx(slide, options))).toEqual({ picture: 1, "embedded object": 1 });
});

describe("presentations", () => {
  const xfrm = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="6000000" cy="900000"/></a:xfrm>';
  const shape = (text: string, place = xfrm, holder = "") =>
    `<p:sp><p:nvSpPr>${holder}</p:nvSpPr><p:spPr>${place}</p:spPr><p:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></p:txBody></p:sp>`;

  test("become pages with their texts and tables", async () => {
    const table = `<p:graphicFrame>${xfrm}<a:tbl><a:tblGrid><a:gridCol w="900000"/></a:tblGrid><a:tr h="9"><a:tc><a:txBody><a:p><a:r><a:t>cost</a:t></a:r></a:p></a:txBody></a:tc></a:tr></a:tbl></p:graphicFrame>`;
    const title = '<p:ph type="title"/>';
    // The title on the slide has no place of its own and must take the one of the layout's title,
    // matched by the type of the placeholder.
    const pdf = await pdfFromPptx(
      pptx(`${shape("Agenda", "", title)}<p:grpSp>${shape("grouped")}</p:grpSp>${table}`, shape("", xfrm, title)),
    );
    expectText(pdf, "Agenda", "grouped", "cost");
    expect(await pageSizes(pdf)).toEqual([[720, 540]]);
  });

  test("show what stands in for newer shapes, and words within the slide", async () => {
    const newer = (parts: string) => `<mc:AlternateContent xmlns:mc="mc">${parts}</mc:AlternateContent>`;
    const formula = newer(`<mc:Choice>${shape("new")}</mc:Choice><mc:Fallback>${shape("plain")}</mc:Fallback>`);
    const address = shape(`https://plans.example.org/${"a1".repeat(99)}Z`);
    // The size 4000 is in hundredths of a point and the scale 50000 in thousandths of a percent:
    // 40 points at 50% are 20. The fifty letters have to come out as one unbroken word.
    const small = shape("x".repeat(50)).replace(
      "<a:p>",
      '<a:bodyPr><a:normAutofit fontScale="50000"/></a:bodyPr><a:p>',
    );
    const pdf = await pdfFromPptx(pptx(formula + address + small.replace("<a:r>", '<a:r><a:rPr sz="4000"/>')));
    expectText(pdf, "plain", "https://plans", "Z", "x".repeat(50));
    // Here the two versions differ, which shows that the fallback is the one drawn.
    expect(textOf(pdf) ?? "").not.toContain("new");
  });

  test("keep long texts and tables on the slide, or as much of them as there is room for", async () => {
    const texts = Array.from({ length: 30 }, (_, at) => `<a:p><a:r><a:t>line${at}.</a:t></a:r></a:p>`);
    // Sixty more lines follow the thirty that count. Some may be dropped for want of room, but not
    // at the cost of "line29."
    const endless = texts.join("") + "<a:p><a:r><a:t>more</a:t></a:r></a:p>".repeat(60);
    const rows = texts.map((text) => `<a:tr h="9"><a:tc><a:txBody>${text}</a:txBody></a:tc></a:tr>`).join("");
    const table = `<a:tbl><a:tblGrid><a:gridCol w="900000"/></a:tblGrid>${rows}</a:tbl>`;
    for (const tree of [
      shape("").replace(/<a:p>.*<\/a:p>/, texts.join("")),
      shape("").replace(/<a:p>.*<\/a:p>/, endless),
      `<p:graphicFrame>${xfrm}${table}</p:graphicFrame>`,
    ]) {
      const input = await pdfFromPptx(pptx(tree));
      // The area is limited to the slide's 720 by 540 points, so text that runs off its edge isn't
      // found and fails the test.
      const { error, stdout } = spawnSync("pdftotext", ["-W", "720", "-H", "540", "-", "-"], { input });
      if (!error) expect(stdout.toString()).toContain("line29.");
    }
  });

  test("leave out what no slide can need", async () => {
    // 1,999 connectors and "last" make 2,000 shapes, as many as are read; "beyond" is one too
    // many.
    const pdf = await pdfFromPptx(pptx(`${"<p:cxnSp/>".repeat(1999)}${shape("last")}${shape("beyond")}`));
    expectText(pdf, "last");
    expect(textOf(pdf) ?? "").not.toContain("beyond");
  });

  test("turn their groups", () => {
    const group = parseSourceXml(
      '<x flipH="1"><off x="100" y="0"/><ext cx="200" cy="50"/><chOff x="0" y="0"/><chExt cx="100" cy="0"/></x>',
    );
    // The scale is 200 / 100 = 2, turned negative by the flip. An inner x lands at 100 + 200 − 2x,
    // and the outer shift of 10 makes that 310 − 2x. The inner height is 0, so no scale can be
    // worked out from it and 1 is used, which avoids a division by zero.
    expect(groupXform(group, { sx: 1, tx: 10, sy: 1, ty: 0 })).toEqual({ sx: -2, tx: 310, sy: 1, ty: 0 });
  });
});

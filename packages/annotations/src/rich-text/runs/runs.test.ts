/*
 * Checks the way of rich text in both directions: from markup, editor nodes and free texts to
 * runs, and from runs back to markup. The cases are mostly tables of an input and its exact runs,
 * so they also pin down which neighbours are joined and which members are left out. One test
 * watches the running time on broken markup, and the last one covers custom data.
 */
import { BLACK, makeColour } from "@quorvel/core/geometry/colour";
import { parseXml, type XmlNode } from "@quorvel/core/guardedXml";
import { describe, expect, test } from "vitest";
import { cleanCustomData, customDataHex } from "./cleanCustomData";
import { type EditorNode, runDataAttributes, runsFromEditor } from "./editorRuns";
import { decodeEntities, parseRichTextRuns, richRunsIfSame } from "./parseRuns";
import { normaliseRuns, type RichTextRun, type RichTextStyle, runsText, trimRuns } from "./richTextRun";
import { applyCssStyle, normaliseCssColour, readableRunColour, runCssStyle } from "./runCss";
import { foreignRichRuns, richRunsOf } from "./styledToRuns";
import { justifiedRichText, pdfRichTextEscape, runsToRichText } from "./writeRuns";

const bold = (text: string): RichTextRun => ({ text, bold: true });

describe("runs", () => {
  test("are held to their limits, and joined where the style is the same", () => {
    const normal = normaliseRuns([
      { text: "a\r\n" },
      { text: "b", size: 500, family: "Gill Sans" },
      bold("x".repeat(5000)),
    ]);
    // The limit is 4000 characters: "a\n" takes two, since "\r\n" counts as one, and "b" takes
    // one, which leaves 3997. The size is held to 144, and the unknown family is dropped.
    expect(normal).toEqual([{ text: "a\n" }, { text: "b", size: 144 }, bold("x".repeat(3997))]);
    // Sizes 10 and 11 take turns so that no neighbours join and the limit on the number of runs is
    // reached.
    const many = Array.from({ length: 402 }, (_, index) => ({ text: "a", size: 10 + (index % 2) }));
    expect(normaliseRuns(many)).toHaveLength(400);
    // The emoji takes two units but only one is left, so its first half is removed too. Its full
    // length still counts against the budget, which shuts out the "y".
    expect(runsText(normaliseRuns([{ text: `${"x".repeat(3999)}😀` }, bold("y")]))).toBe("x".repeat(3999));
  });

  test("lose the white space around the text, and not their looks", () => {
    // The white space is that of the whole text, so it can span runs: here the first three
    // characters go, while the blank after "a" stays because "b" follows.
    expect(trimRuns([{ text: " \n" }, bold(" a "), { text: "b\n" }, bold(" ")])).toEqual([bold("a "), { text: "b" }]);
    expect(trimRuns([bold("  ")])).toEqual([]);
  });
});

test.each([
  ["RGB( 255 , 0 , 0 )", "#ff0000"],
  ["#ABC", "#aabbcc"],
  ["rgb(256,0,0)", null],
  ["red", null],
])("reads the colour %s", (text, colour) => expect(normaliseCssColour(text)).toBe(colour));

// Each case starts from bold and underlined. A weight below 600 takes bold away, "none" clears
// both lines before line-through is set, and a value that can't be read changes nothing.
test.each<[string, RichTextStyle]>([
  ["font-weight:400; font-style:oblique 10deg", { italic: true, underline: true }],
  ["text-decoration:none line-through; COLOR:#F00; font-size:9pt", { bold: true, strike: true, colour: "#ff0000" }],
  ["color:nonsense;font-weight", { bold: true, underline: true }],
])("lays %s over a style", (css, style) => expect(applyCssStyle(css, { bold: true, underline: true })).toEqual(style));

test("colours that a theme hides aren't shown", () => {
  // A colour is hidden on dark only if all its channels are below 40. 0x27 is 39, and 0x28 in a
  // single channel is enough to show it.
  expect(readableRunColour("#272727", "dark")).toBeNull();
  expect(readableRunColour("#272728", "dark")).toBe("#272728");
  expect(runCssStyle({ bold: true, strike: true, underline: true, colour: "#ffffff" }, "light")).toEqual({
    fontWeight: 700,
    textDecoration: "underline line-through",
  });
});

test("decodes the references that stand for a character", () => {
  expect(decodeEntities("&#0;&#xD800;&#9;&Amp;&foo;&#x1F600;&#1114112;&amp;lt;")).toBe("\t&&foo;😀&lt;");
});

describe("reading a body", () => {
  // White space with line breaks between blocks is dropped, and a break between paragraphs has no
  // style of its own. The carriage return before "</p>" and the paragraph's edge count as one
  // break. The last case opens 65 elements, one more than the depth limit.
  test.each<[string, RichTextRun[] | null]>([
    ["<body>\n <p>a</p>\n <p>b</p></body>", [{ text: "a\nb" }]],
    ["<p><b>a</b></p><p><b>b</b></p>", [bold("a"), { text: "\n" }, bold("b")]],
    ["<p>a</p><p><b><br/>b</b></p>", [{ text: "a" }, bold("\n\nb")]],
    ["<x:strong>a<i>b</x:strong>c", [bold("a"), { text: "b", bold: true, italic: true }, { text: "c" }]],
    ["<head><title>t</head>a<!-- <b> --><![CDATA[<&amp;]]> < 3 &lt; <img src='>'/>", [{ text: "a<&amp; < 3 < " }]],
    ["<FONT COLOR=#f00 title='style=x'>a</FONT>", [{ text: "a", colour: "#ff0000" }]],
    ['<span style="font-weight:bold">a<span style="font-weight:normal">b</span></span>', [bold("a"), { text: "b" }]],
    ["<p><b>a</b>&#13;b&#13;</p><p>c</p>", [bold("a"), { text: "\nb\nc" }]],
    ["<p></p>", null],
    [`${"<i>".repeat(65)}a`, null],
  ])("%s", (body, runs) => expect(parseRichTextRuns(body)).toEqual(runs));

  // A pattern that starts over at each character would take far too long on these bodies. They
  // stay below 64,000 characters, since a longer one is turned away before it is read.
  test("takes no quadratic time over broken markup", () => {
    const started = performance.now();
    for (const part of ["<a'", "<a", "<!", "\n", "<a ", "a", "&#"]) {
      parseRichTextRuns(`<${part.repeat(60_000 / part.length)}x`);
      parseRichTextRuns(`<p ${part.replace("<", "").repeat(30_000)}>x</p>`.slice(0, 64_000));
    }
    expect(performance.now() - started).toBeLessThan(3000);
  });

  test("is used only when styled and true to the plain contents", () => {
    expect(richRunsIfSame("a b\r\n", "<b>a&nbsp;b</b>")).toEqual([bold("a\u00a0b")]);
    expect(richRunsIfSame("a b", "<p>a b</p>")).toBeNull();
    expect(richRunsIfSame("a", "<b>b</b>")).toBeNull();
  });
});

test("writes a body that reads back the same", () => {
  expect(runsToRichText([{ text: "x" }])).toMatch(
    /^<body xmlns="[^"]+" xmlns:xfa="[^"]+".*><p><span>x<\/span><\/p><\/body>$/,
  );
  const runs: RichTextRun[] = [
    { text: 'a "<&>\n', bold: true, underline: true, strike: true },
    { text: "b", italic: false, colour: "#00a854", size: 10.126, family: "Times New Roman" },
  ];
  // Blank runs don't survive as runs: the first blank moves to the start of the run after it, the
  // two later ones to the end of the run before them, and they take its style.
  const body = runsToRichText([{ text: " " }, runs[0], { text: "  " }, runs[1]]);
  expect(body).toContain('style="font-style:normal;color:#00a854;font-size:10.13pt;font-family:Times New Roman"');
  expect(foreignRichRuns(body, ' a "<&>\n  b')).toEqual([
    { ...runs[0], text: ' a "<&>\n  ' },
    { ...runs[1], size: 10.13 },
  ]);
  // This reader takes no sizes or families from a style attribute, so only the first run can be
  // compared.
  expect(parseRichTextRuns(body)?.[0]).toEqual({ ...runs[0], text: ' a "<&>\n  ' });
  // Where all runs are blank, they become one run without a style.
  expect(runsToRichText([{ text: " " }, bold("\t")])).toContain("<p><span> \t</span></p>");
});

describe("reading the editor", () => {
  // Stands in for the DOM with nodes made from parsed XML; the names are in upper case, as in an
  // HTML document.
  function editorNode(node: XmlNode): EditorNode {
    if (typeof node === "string") return { nodeType: 3, nodeName: "#text", nodeValue: node, childNodes: [] };
    const attributes = new Map(node.attributes.map(({ name, value }) => [name, value]));
    return {
      nodeType: 1,
      nodeName: node.name.toUpperCase(),
      nodeValue: null,
      childNodes: node.children.map(editorNode),
      getAttribute: (name) => attributes.get(name) ?? null,
    };
  }
  const read = (markup: string) => runsFromEditor(editorNode(parseXml(`<div>${markup}</div>`)));

  // A single break at the very end adds no line, so "a<br/>" is just "a". The marker colour
  // #010203 reads as no colour. Text that is nested too deeply is left out alone, and the "b"
  // after it stays.
  test.each<[string, RichTextRun[]]>([
    ["a<br/>", [{ text: "a" }]],
    ["a<br/><br/>", [{ text: "a\n" }]],
    ["a\n\n", [{ text: "a\n" }]],
    ["a\n<b>b</b>\n", [{ text: "a\n" }, bold("b")]],
    ["a<div><br/></div><div>b<br/></div><div>c</div>", [{ text: "a\n\nb\nc" }]],
    // A break that ends an inline element is one like any other: styled runs are drawn that way.
    ["<b>a<br/></b>b", [bold("a\n"), { text: "b" }]],
    ["<div><br/></div><div>b</div>", [{ text: "\nb" }]],
    ["<div><br/></div>", []],
    [
      '<font color="#010203">a</font><span style="color: rgb(0, 168, 84);">b</span>',
      [{ text: "a" }, { text: "b", colour: "#00a854" }],
    ],
    [`${"<i>".repeat(64)}a${"</i>".repeat(64)}b`, [{ text: "b" }]],
  ])("%s", (markup, runs) => expect(read(markup)).toEqual(runs));

  // Sizes are kept to four decimals, so 9.12346 comes back as 9.1235. A size or family that a run
  // can't hold is ignored, and the "0" doesn't undo the bold of the element itself.
  test("keeps what the editor doesn't show", () => {
    const run: RichTextRun = { text: "a", bold: false, italic: false, size: 9.12346, family: "Inter" };
    const attributes = Object.entries(runDataAttributes(run)).map(([name, value]) => `${name}="${value}"`);
    expect(read(`<span ${attributes.join(" ")}>a</span>`)).toEqual([{ ...run, size: 9.1235 }]);
    expect(read('<b data-run-bold="0" data-run-size="900" data-run-family="Gill">a</b>')).toEqual([bold("a")]);
  });
});

describe("free texts", () => {
  const font = { family: "Arial, Inc. (x)", size: 12, colour: BLACK, bold: true, underline: true };

  test("their runs hold what differs from their font", () => {
    // The font is bold, underlined and 12 points, so "a" has nothing of its own, and "b" keeps
    // only its normal weight and its colour.
    const richContents =
      '<p><b>a</b><span style="font-weight:normal;text-decoration:underline;color:#f00;font-size:12pt">b</span></p>';
    expect(richRunsOf({ richContents, contents: "ab", font })).toEqual([
      { text: "a" },
      { text: "b", bold: false, colour: "#ff0000" },
    ]);
    expect(richRunsOf({ richContents: "<b>a</b>", contents: "a", font })).toBeNull();
    expect(foreignRichRuns("<b>a</b>", "a")).toEqual([bold("a")]);
    // The 9000 characters come back whole: the limit of normaliseRuns applies neither to writing
    // nor to this way of reading.
    const long = [bold("a"), { text: "b".repeat(9000) }];
    expect(foreignRichRuns(runsToRichText(long), runsText(long))).toEqual(long);
    expect(foreignRichRuns("<p>a</p>", "a")).toBeNull();
  });

  test("a justified one gets a body of its own", () => {
    const body = justifiedRichText({ font: { ...font, colour: makeColour(255, 0, 16) }, contents: "a\r<b>" });
    expect(body).toContain('style="font-family:Arial, Inc. x;font-size:12pt;color:#ff0010;text-align:justify"');
    expect(body).toContain('<p style="text-align:justify">a<br/>&lt;b&gt;</p>');
    // An emoji becomes one reference and not two halves, while "~", the last printable ASCII
    // character, stays.
    expect(pdfRichTextEscape("(é\\)\n😀~")).toBe("&#40;&#233;&#92;&#41;&#10;&#128512;~");
  });
});

// Of 300 members 256 are kept. Members that aren't text and "__proto__" are dropped, and null is
// given when no text member is left, the input is no JSON object or it is too long.
test("keeps the text members of custom data", () => {
  const members = Object.fromEntries(Array.from({ length: 300 }, (_, index) => [`k${index}`, "v"]));
  expect(Object.keys(JSON.parse(cleanCustomData(JSON.stringify(members))!))).toHaveLength(256);
  expect(cleanCustomData('{"__proto__":"x","n":1,"a":"é"}')).toBe('{"a":"é"}');
  for (const text of ["", "{", "[]", "null", '{"a":1}', `{"a":"${"x".repeat(65_536)}"}`]) {
    expect(cleanCustomData(text)).toBeNull();
  }
  // The "é" is written as an escape, so the bytes behind the hex digits are plain ASCII.
  expect(Buffer.from(customDataHex('{"a":"é"}'), "hex").toString()).toBe('{"a":"\\u00e9"}');
});

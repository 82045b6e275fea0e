import { describe, expect, test } from "vitest";
import {
  attributeOf,
  childElements,
  childNamed,
  makeElement,
  parseXml,
  serializeXml,
  textOf,
  withAttribute,
  XmlError,
} from "./guardedXml";

const REFUSED = "XML with a DOCTYPE or ENTITY declaration is refused";

describe("reading", () => {
  test.each([
    ["<!doctype a><a/>", REFUSED],
    ["<a><!-- <! ENTITY x 'y'> --></a>", REFUSED],
    ["<!DOC\u0001TYPE a [<!EN\u0002TITY x 'y'>]><a>&x;</a>", REFUSED], // a declaration only once it is cleaned
    ["", "Malformed XML: no root element"],
    ["<a><b></a>", "Malformed XML: "],
    ["<a>&constructor;</a>", "Malformed XML: "],
    ["<a><b><c><d/></c></b></a>", "elements nest deeper than 3"],
    [null as unknown as string, "XML input must be a string"],
  ])("refuses %j", (text, message) => {
    const read = () => parseXml(text, { maxDepth: 3 });
    expect(read).toThrow(XmlError);
    expect(read).toThrow(message);
  });

  test("cleans what XML forbids instead of failing", () => {
    const root = parseXml('\ufeff<?xml version="1.0"?><a b="x\u0001y">\ud800!</a>', { maxDepth: 1 });
    expect(root).toEqual({ name: "a", attributes: [{ name: "b", value: "xy" }], children: ["\ufffd!"] });
    const references = '<?xml version="1.1"?><a>&#1;&#xB;&#55357;&#xDE00;&#xD800;&#65537;&#65;</a>';
    expect(parseXml(references).children).toEqual(["😀\ufffd\u{10001}A"]);
  });

  test("drops indentation, keeps the blanks of mixed content", () => {
    expect(parseXml("<a>\n  <b/>\n</a>").children).toEqual([makeElement("b")]);
    expect(parseXml("<a> <b/> y<!-- - -->&amp;<![CDATA[<z>]]></a>").children).toEqual([
      " ",
      makeElement("b"),
      " y&<z>",
    ]);
    expect(parseXml("<a>\u00a0</a>").children).toEqual(["\u00a0"]);
    expect(textOf(parseXml("<p>\n<b>two</b> <i>words</i><s> </s></p>"))).toBe("two words ");
  });
});

test("writes what reads back the same", () => {
  const root = makeElement(
    "x:a",
    [
      ["b", "1\r\n2\t\u0001\"<'&"],
      ["none", null],
      ["n", 3],
    ],
    ["<&>", makeElement("c"), "\n"],
  );
  const text = serializeXml(root, { declaration: true });
  expect(text).toBe(
    '<?xml version="1.0" encoding="UTF-8"?><x:a b="1&#10;2&#9;&quot;&lt;\'&amp;" n="3">&lt;&amp;&gt;<c/>\n</x:a>',
  );
  expect(parseXml(text)).toEqual(withAttribute(root, "b", "1\n2\t\"<'&"));
});

test("writes more attributes than a call takes arguments", () => {
  const pairs = Array.from({ length: 200_000 }, (_, index) => [`a${index}`, ""] as const);
  expect(serializeXml(makeElement("a", pairs))).toMatch(/ a199999=""\/>$/);
});

test("reads, walks and writes nesting deeper than the call stack", () => {
  const depth = 100_000;
  const text = `${"<a>".repeat(depth)}x${"</a>".repeat(depth)}`;
  const root = parseXml(text);
  expect(textOf(root)).toBe("x");
  expect(serializeXml(root) === text).toBe(true);
});

test("finds children and attributes whatever their case and prefix", () => {
  const root = parseXml('<r NAME="1" name="2">t<x:Child/><child/></r>');
  expect([attributeOf(root, "name"), attributeOf(root, "Name"), attributeOf(root, "other")]).toEqual(["2", "1", null]);
  expect(childNamed(root, "CHILD")?.name).toBe("x:Child");
  expect(childElements(root)).toHaveLength(2);

  expect(withAttribute(root, "Name", "3").attributes.map(({ name, value }) => name + value)).toEqual([
    "NAME3",
    "name2",
  ]);
  expect(withAttribute(root, "name", null).attributes).toEqual([]);
  expect(attributeOf(withAttribute(root, "new", ""), "new")).toBe("");
});

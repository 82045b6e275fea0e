/*
 * Checks what opening a file in repair mode makes of contradicting tables, trailers, object
 * streams and Roots. Each test writes a small PDF through a TestFile, opens its bytes with repair
 * on, and looks at the trailer or the objects. Position in the file decides most outcomes, so the
 * order of the writing calls matters.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "./reader/pdfObjects";
import { TestFile } from "./testFiles";

const CATALOG = "<< /Type /Catalog >>";

function repaired(file: TestFile): PdfObjects {
  return PdfObjects.open(file.bytes(), { repair: true });
}

test("reads every object from its last body, also right behind an end mark, whatever the table says", () => {
  const file = new TestFile().object(1, CATALOG).object(2, "(old)").table([1, 2], "/Root 1 0 R");
  // Without a line end, the next header touches the end mark, which `canStartHeader` has to allow.
  file.text = file.text.trimEnd();
  file.object(2, "(new)").object(3, "(latest)", 4).table([1], "/Root 1 0 R");
  const reader = repaired(file);
  expect([2, 3].map((num) => reader.text(reader.get(num)))).toEqual(["new", "latest"]);
  expect(reader.objectNumbers()).toEqual([
    { num: 1, gen: 0 },
    { num: 2, gen: 0 },
    { num: 3, gen: 4 },
  ]);
});

test("takes the last trailer that has a Root, classic or not", () => {
  const file = new TestFile().object(1, CATALOG).write("trailer << /Root 1 0 R /Encrypt 9 0 R /Mark 1 >>\n");
  file.write("trailer << /Size 3 >>\n");
  expect(repaired(file).encrypted).toBe(true);
  // Object 5 holds the name /XRef, but not as its Type, so the search passes over it and goes back
  // to object 4.
  file.crossReferences(4, [], "/Root 1 0 R /Mark 2").stream(5, "/Type /Other /Is /XRef", "");
  expect(repaired(file).trailer?.entries.get("Mark")).toBe(2);
  expect(repaired(new TestFile().write("trailer << /Size 3 >>\n")).trailer?.entries.get("Size")).toBe(3);
});

test("an object stream wins over the bodies before it, and the bodies behind it win", () => {
  const file = new TestFile().object(1, CATALOG).object(12, "(first)").object(13, "(first)");
  // Object 12 has no later body, so the stream's "second" stands; 13 is written again behind it
  // and becomes "third".
  file.objectStream(5, { 12: "(second)", 13: "(second)", 14: "(older stream)" }).object(13, "(third)");
  file.objectStream(6, { 14: "(newer stream)" }).write("trailer << /Root 1 0 R >>\n");
  const reader = repaired(file);
  expect([12, 13, 14].map((num) => reader.text(reader.get(num)))).toEqual(["second", "third", "newer stream"]);
});

// The decoys hold "/Catalog" only in stream data or as the start of "/Catalogs"; in the object
// stream, 7 is the last catalogue, since 8 is an empty dictionary.
test.each<[string, (file: TestFile) => TestFile, number]>([
  ["as an object", (file) => file.object(7, CATALOG).stream(8, "", "<< /Type /Catalog >>").object(9, "/Catalogs"), 7],
  ["in an object stream", (file) => file.objectStream(5, { 6: CATALOG, 7: CATALOG, 8: "<< >>" }), 7],
])("a Root that is no catalogue gives way to the last one %s", (_, fill, num) => {
  const file = fill(new TestFile().object(1, "<< /Type /Page >>")).write("trailer << /Root 1 0 R /Mark 1 >>\n");
  const { trailer } = repaired(file);
  expect(trailer?.entries.get("Root")).toEqual({ kind: "ref", num, gen: 0 });
  // Only Root is replaced; the trailer's other entries are carried over.
  expect(trailer?.entries.get("Mark")).toBe(1);
});

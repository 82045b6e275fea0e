/*
 * Tests how zip archives and the XML in them are read, with archives built in memory by fflate.
 * Broken ones are made by changing a field of a sound archive's list of files, so that the sizes
 * and places it states no longer match its data.
 */
import { strToU8, zipSync } from "fflate";
import { describe, expect, test } from "vitest";
import {
  attributeNamed,
  childrenNamed,
  elementsNamed,
  firstNamed,
  packageRelations,
  parseSourceXml,
} from "./packageXml";
import { ZipPackage } from "./zipPackage";

const text = (bytes: Uint8Array | null | undefined) => (bytes ? new TextDecoder().decode(bytes) : null);

/** Overwrites a number in the archive's list of files. */
function withEntryField(zip: Uint8Array, offset: number, value: number): Uint8Array {
  // A copy, so that the given archive stays as it is and the buffer starts at the archive's first
  // byte.
  const bytes = zip.slice();
  const view = new DataView(bytes.buffer);
  // The closing record is 22 bytes without a comment and holds the list's place at byte 16, hence
  // 6 from the end.
  const directory = view.getUint32(bytes.length - 6, true);
  view.setUint32(directory + offset, value, true);
  return bytes;
}

describe("zip archives", () => {
  test("are read file by file", () => {
    // One entry is deflated and one stored, so both ways of reading run.
    const zip = zipSync({ "xl/a.xml": strToU8("<a/>".repeat(500)), "/b.txt": [strToU8("plain"), { level: 0 }] });
    const source = ZipPackage.open(zip)!;
    expect(source.names).toEqual(["xl/a.xml", "b.txt"]);
    expect([text(source.read("xl/a.xml"))?.length, text(source.read("b.txt")), source.read("c")]).toEqual([
      ...[2000, "plain", null],
    ]);
    expect([ZipPackage.open(strToU8("a,b,c")), ZipPackage.open(zip.subarray(0, 50))]).toEqual([null, null]);
  });

  // Offset 24 is the unpacked size, 42 the place of the entry's own header, and 0 the signature
  // that each entry begins with.
  test.each<readonly [what: string, zip: Uint8Array, reason: RegExp]>([
    ["a bomb", zipSync({ a: new Uint8Array(65 * 1024 * 1024) }), /^a is larger than 64 MB\.$/],
    [
      "a bomb that says it is small",
      withEntryField(zipSync({ a: new Uint8Array(50_000_000) }), 24, 2000),
      /^a is damaged\.$/,
    ],
    ["a file that says it is longer", withEntryField(zipSync({ a: strToU8("x".repeat(99)) }), 24, 5000), /damaged/],
    ["a place outside", withEntryField(zipSync({ a: strToU8("x") }), 42, 0x7fffffff), /damaged/],
    ["a list that ends early", withEntryField(zipSync({ a: strToU8("x") }), 0, 0), /^Its list of files is damaged\.$/],
  ])("%s is refused", (_, zip, reason) => {
    expect(() => ZipPackage.open(zip)!.read("a")).toThrow(reason);
  });

  test("everything together has a limit, and so has the number of files", () => {
    // 60 << 20 states 60 MiB, under the limit for one file. Sizes are counted before unpacking, so
    // four failed reads still add up to 240 MiB and the fifth would make 300.
    const source = ZipPackage.open(withEntryField(zipSync({ a: strToU8("x".repeat(99)) }), 24, 60 << 20))!;
    for (let i = 0; i < 4; i++) expect(() => source.read("a")).toThrow(/damaged/);
    expect(() => source.read("a")).toThrow(/256 MB/);
    const many = zipSync(Object.fromEntries(Array.from({ length: 10_001 }, (_, i) => [`${i}`, new Uint8Array()])));
    expect(() => ZipPackage.open(many)).toThrow(/10,000/);
  });
});

test("blanks between elements stay, and document types are refused", () => {
  const root = parseSourceXml(
    strToU8('<w:p xmlns:w="w"><w:r w:id="1"><w:t> </w:t></w:r>\n<w:r><w:t>a</w:t></w:r></w:p>'),
  );
  expect([...elementsNamed(root, "t")].map(({ children }) => children)).toEqual([[" "], ["a"]]);
  expect([childrenNamed(root, "r").length, attributeNamed(firstNamed(root, "r")!, "id")]).toEqual([2, "1"]);
  expect(root.children).toContain("\n");
  expect(() => parseSourceXml("<!DOCTYPE a><a/>")).toThrow(/DOCTYPE/);
  // The wrapping element's two tags push the count to 6,000,002, just over the limit.
  expect(() => parseSourceXml(`<a>${"<b/>".repeat(6_000_000)}</a>`)).toThrow(/too many elements/);
});

test("relationships lead to files of the package", () => {
  const relation = (id: string, target: string, more = "") => `<Relationship Id="${id}" Target="${target}"${more}/>`;
  const xml = [
    ...[relation("1", "../media/image1.png"), relation("2", "/ppt/media/a.png"), relation("3", "./b//c.xml")],
    relation("4", "https://example.org", ' TargetMode="External"'),
  ].join("");
  const source = ZipPackage.open(zipSync({ rels: strToU8(`<Relationships>${xml}</Relationships>`) }))!;
  // The first target becomes word/../media/image1.png, where the two dots remove word; the fourth
  // is external and left out.
  expect([...packageRelations(source, "rels", "word")]).toEqual([
    ["1", "media/image1.png"],
    ["2", "ppt/media/a.png"],
    ["3", "word/b/c.xml"],
  ]);
  expect(packageRelations(source, "none", "word").size).toBe(0);
});

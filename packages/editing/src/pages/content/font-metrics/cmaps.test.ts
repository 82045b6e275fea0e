/*
 * Checks the way from a CMap program to codes, texts and CIDs, and the search for the predefined
 * CMaps that a document lacks. The first two tests work on plain bytes and tables; the last loads
 * a small PDF made of font dictionaries, since fetched CMaps are kept by document.
 */
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf } from "../../testPdfs";
import { cidForCode, listNeededCMaps, parseCMap, registerDocumentCMap, splitCharCodes } from "./cmaps";

const parse = (program: string) => parseCMap(new TextEncoder().encode(program));

const MIXED = [
  { bytes: 1, low: 0, high: 0x80 },
  { bytes: 2, low: 0x8140, high: 0x9ffc },
];

// FF 41 fits no codespace, so FF goes alone, as wide as the narrowest codespace, and 41 is cut
// afresh. A string may also end inside a code, as with the 2 left over from 0, 1, 2.
test.each([
  [MIXED, [0x41, 0x81, 0x40], [0x41, 0x8140]],
  [MIXED, [0x85], [0x85]],
  [MIXED, [0xff, 0x41], [0xff, 0x41]],
  [[{ bytes: 2, low: 0, high: 0xffff }], [0, 1, 2], [1, 2]],
  [[], [7, 8], [7, 8]],
])("cuts strings into codes", (codespaces, bytes, codes) => {
  const cut = splitCharCodes(Uint8Array.from(bytes), codespaces);
  expect(cut.map(({ code }) => code)).toEqual(codes);
  expect(cut.reduce((length, code) => length + code.length, 0)).toBe(bytes.length);
});

test("a CMap program tells texts and glyphs", () => {
  const tables = parse(`/Base usecmap 1 begincodespacerange <00> <ff> endcodespacerange
    2 beginbfchar <01> <D83DDE00> <02> /space endbfchar
    2 beginbfrange <10> <12> <00410000> <20> <23> [<0061> 5 <0062>] endbfrange
    1 begincidchar <30> 7 endcidchar 1 begincidrange <30> <3f> 100 endcidrange`);
  // Code 33 is absent because the 5 in the list is no string.
  expect(Object.fromEntries(tables.unicode)).toEqual({
    1: "\u{1f600}",
    2: "space",
    16: "A\0",
    17: "A\x01",
    18: "A\x02",
    32: "a",
    34: "b",
  });
  // 0x30 is mapped singly and by the range, and the single CID wins. 0x31 gives 100 + 1; 0x99 is
  // mapped nowhere and stands for itself.
  expect([0x30, 0x31, 0x99].map((code) => cidForCode(tables, code))).toEqual([7, 101, 0x99]);
  expect(tables).toMatchObject({ uses: "Base", codespaces: [{ bytes: 1, low: 0, high: 255 }] });
  // Every range is cut to 65,536 codes, and the budget for all of them runs out after 16 of the
  // 40.
  expect(parse("<00000000> <ffffffff> <0000> endbfrange ".repeat(40)).unicode.size).toBe(65_536);
});

test("lists the predefined CMaps that a document needs", async () => {
  const font = (encoding: string, descendant = "") =>
    `<< /Type /Font /Subtype /Type0 /Encoding /${encoding} /DescendantFonts [<< ${descendant} >>] >>`;
  const document = await loadPdf(
    testPdf({
      3: testPage(),
      4: font("90ms-RKSJ-H"),
      5: font("UniGB-UCS2-H"),
      6: font("Identity-H"),
      7: font("Odd-H", "/CIDSystemInfo << /Ordering (Korea1) >>"),
    }),
  );
  expect(listNeededCMaps(document)).toEqual([
    { name: "90ms-RKSJ-H", ordering: "Japan1" },
    { name: "Odd-H", ordering: "Korea1" },
  ]);
  // Empty tables are enough: the search asks whether a CMap is registered, not what it holds.
  registerDocumentCMap(document, "Odd-H", { codespaces: [], unicode: new Map(), cids: new Map() });
  expect(listNeededCMaps(document)).toHaveLength(1);
});

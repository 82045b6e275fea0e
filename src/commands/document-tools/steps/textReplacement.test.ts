/*
 * Builds one-page files with two standard fonts, replaces "Total" in them and compares the texts
 * that are left, the note and the number of matches that `findText` shows beforehand. Parts of a
 * word in one font are joined before matching, while a match that runs over two fonts is counted
 * but left alone. Letters that can't be written are spelled out or become a question mark.
 */
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { findText, replacedText, replaceText } from "./textReplacement";

const HELVETICA = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>";
const TIMES = HELVETICA.replace("Helvetica", "Times-Roman");

/**
 * Objects 3 to 6 are the page, its content and the fonts A and B. A test that adds an object
 * through `trailer` starts at 7, as a lower number would replace one of these.
 */
function plan(content: string, trailer: Record<number, string> = {}): Uint8Array {
  const resources = "/Resources << /Font << /A 5 0 R /B 6 0 R >> >>";
  return testPdf({
    3: testPage(`/Contents 4 0 R ${resources}`, "0 0 600 200"),
    4: testStream(content),
    5: HELVETICA,
    6: TIMES,
    ...trailer,
  });
}

/**
 * The tests spread this and change single options, so matching ignores case unless one says
 * otherwise.
 */
const change = { find: "Total", replace: "Sum", caseSensitive: false, allowSigned: false };

async function textsOf(bytes: Uint8Array): Promise<string[]> {
  return listPageObjects(await loadPdf(bytes), 0).flatMap((object) => (object.kind === "text" ? [object.text] : []));
}

// Text outside the match stays with the joined parts: "My To" and "tal area" become "My Sum area",
// while "!" remains a text of its own. In the case drawn the other way round, "To" comes second in
// the stream but starts at 27.6, left of "tal" at 37.6.
test.each([
  ["one text", "BT /A 10 Tf 20 50 Td (A total, TOTAL) Tj ET", ["A Sum, Sum"], "Found 2, changed 2"],
  [
    "two parts of a word",
    "BT /A 10 Tf 20 50 Td (My To) Tj (tal area) Tj (!) Tj ET",
    ["My Sum area", "!"],
    "Found 1, changed 1",
  ],
  ["three parts of a word", "BT /A 10 Tf 20 50 Td (To) Tj (t) Tj (al) Tj ET", ["Sum"], "Found 1, changed 1"],
  [
    "a text that ends one word and begins another",
    "BT /A 10 Tf 20 50 Td (To) Tj (tal To) Tj (tal) Tj ET",
    ["Sum Sum"],
    "Found 2, changed 2",
  ],
  [
    "parts drawn the other way round",
    "BT /A 10 Tf 37.6 50 Td (tal) Tj -10 0 Td (To) Tj ET",
    ["Sum"],
    "Found 1, changed 1",
  ],
  [
    "parts in two fonts",
    "BT /A 10 Tf 20 50 Td (To) Tj /B 10 Tf (tal) Tj ET",
    ["To", "tal"],
    "Found 1, changed 0; skipped 1 (page 1: 1 match split across two text runs, cannot be changed)",
  ],
  [
    "texts far apart",
    "BT /A 10 Tf 20 50 Td (Level To) Tj 200 0 Td (tal area) Tj ET",
    ["Level To", "tal area"],
    "Found 0 matches",
  ],
  [
    "the hidden text of a scan",
    "BT 3 Tr /A 10 Tf 20 50 Td (Total) Tj ET",
    ["Total"],
    "Found 1, changed 0; skipped 1 (page 1: hidden text layer of a scan left alone)",
  ],
  [
    "turned labels side by side",
    "BT /A 10 Tf 0 1 -1 0 20 50 Tm (To) Tj 0 1 -1 0 21 50 Tm (tal) Tj ET",
    ["To", "tal"],
    null,
  ],
])("a match in %s", async (_, content, texts, note) => {
  const result = await replaceText(plan(content), change);
  expect(await textsOf(result.bytes)).toEqual(texts);
  // The turned labels give null, so for them just the texts and the count of matches are compared.
  if (note) expect(replacedText(result)).toBe(note);
  const shown = await findText(plan(content), change);
  expect(shown.reduce((sum, { count }) => sum + count, 0)).toBe(result.found);
});

test("room between two words is a blank", async () => {
  // "machine" is 37.8 points wide at size 10 and "code" starts 42 after it began. The 4.2 between
  // them has to match the blank in "machine code".
  const bytes = plan("BT /A 10 Tf 20 50 Td (machine) Tj 42 0 Td (code) Tj ET");
  const result = await replaceText(bytes, { ...change, find: "machine code", replace: "program" });
  expect(await textsOf(result.bytes)).toEqual(["program"]);
});

test("a ligature that the font lacks is written by its letters", async () => {
  // U+FB03 is the ffi ligature, which WinAnsiEncoding doesn't have. Written as three letters it
  // loses nothing, so `missing` stays empty.
  const result = await replaceText(plan("BT /A 10 Tf 20 50 Td (Total) Tj ET"), { ...change, replace: "di\ufb03cult" });
  expect([await textsOf(result.bytes), result.missing]).toEqual([["difficult"], []]);
});

test("letters that no font has are named", async () => {
  // No font here has this Chinese character. The change is still made, with "?" in its place, and
  // the note names the letter.
  const result = await replaceText(plan("BT /A 10 Tf 20 50 Td (Total) Tj ET"), { ...change, replace: "\u4e00" });
  expect(replacedText(result)).toContain('1 letter written as "?": \u4e00');
});

test("a signed file is left alone unless that is allowed", async () => {
  // The signature dictionary hangs on nothing else in the file, yet its presence alone makes
  // `replaceText` refuse.
  const signed = plan("BT /A 10 Tf 20 50 Td (Total) Tj ET", { 7: "<< /Type /Sig /ByteRange [0 1 2 3] >>" });
  await expect(replaceText(signed, change)).rejects.toThrow(
    "Signed file: changing text would invalidate the signature",
  );
  expect((await replaceText(signed, { ...change, allowSigned: true })).changed).toBe(1);
});

test("what would be found is shown with the words around it", async () => {
  // Forty letters on either side are more than the context shows: it keeps 27 before and 27 after
  // the match and marks both cuts with dots. The second match has no neighbours and carries its
  // reason instead.
  const long = "x".repeat(40);
  const bytes = plan(`BT /A 10 Tf 20 50 Td (${long}Total${long}) Tj 0 -20 Td (To) Tj /B 10 Tf (tal) Tj ET`);
  expect(await findText(bytes, { find: "total", caseSensitive: false })).toEqual([
    { page: 1, count: 1, context: `...${"x".repeat(27)}Total${"x".repeat(27)}...` },
    { page: 1, count: 1, context: "Total (split across two text runs, cannot be changed)" },
  ]);
});

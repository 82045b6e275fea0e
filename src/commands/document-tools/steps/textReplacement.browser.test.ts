/*
 * Checks `replaceText`, `findText` and the note from `replacedText` on one-page files whose
 * content stream is written out by hand. `plan` builds such a file, the replacement runs on its
 * bytes, and `textsOf` opens the result again to list the texts on the page. Matches may run
 * across several show operators, fonts or lines, and those that can't be changed must still be
 * counted with a reason.
 */
import { listPageObjects } from "@quorvel/editing/content/objects/page-objects/listPageObjects";
import { loadPdf } from "@quorvel/editing/pages/frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { expect, test } from "vitest";
import { findText, replacedText, replaceText } from "./textReplacement";

const HELVETICA = "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica /Encoding /WinAnsiEncoding >>";
const TIMES = HELVETICA.replace("Helvetica", "Times-Roman");

/**
 * The resources point to objects by number: fonts A, B and C are 5, 6 and 7, and the block X is 8.
 * `trailer` is spread last, so it can add objects from 9 on or replace one of these.
 */
function plan(content: string, trailer: Record<number, string> = {}): Uint8Array {
  const fonts = "/Font << /A 5 0 R /B 6 0 R /C 7 0 R >>";
  const resources = `/Resources << ${fonts} /XObject << /X 8 0 R >> >>`;
  const block = `/Type /XObject /Subtype /Form /BBox [0 0 600 200] /Resources << ${fonts} >>`;
  // Font C draws the ffi ligature for code 1. Block X shows "Total" at 20, 150 and appears only
  // when the content says `/X Do`.
  return testPdf({
    3: testPage(`/Contents 4 0 R ${resources}`, "0 0 600 200"),
    4: testStream(content),
    5: HELVETICA,
    6: TIMES,
    7: HELVETICA.replace("/WinAnsiEncoding", "<< /BaseEncoding /WinAnsiEncoding /Differences [1 /ffi] >>"),
    8: testStream("BT /A 10 Tf 20 150 Td (Total) Tj ET", block),
    ...trailer,
  });
}

const change = { find: "Total", replace: "Sum", caseSensitive: false, allowSigned: false };

/**
 * Lists texts that stand on the page itself. Text inside block X isn't among them, which is why
 * the reused block expects an empty list.
 */
async function textsOf(bytes: Uint8Array): Promise<string[]> {
  return listPageObjects(await loadPdf(bytes), 0).flatMap((object) => (object.kind === "text" ? [object.text] : []));
}

// Positions decide what belongs together. In the case drawn the other way round, "tal" starts at
// 31.7 and "To" at 20; "To" is 11.67 wide in Helvetica at 10 points, so the two meet. The texts
// far apart start at 20 and 220 and stay separate.
test.each([
  ["one text", "BT /A 10 Tf 20 50 Td (A total, TOTAL) Tj ET", ["A Sum, Sum"], "Found 2, changed 2"],
  [
    "two parts of a word",
    "BT /A 10 Tf 20 50 Td (My To) Tj (tal area) Tj (!) Tj ET",
    ["My Sum", " area", "!"],
    "Found 1, changed 1",
  ],
  [
    "a text that ends one word and begins another",
    "BT /A 10 Tf 20 50 Td (To) Tj (tal To) Tj (tal) Tj ET",
    ["Sum Sum"],
    "Found 2, changed 2",
  ],
  [
    "parts drawn the other way round",
    "BT /A 10 Tf 31.7 50 Td (tal) Tj -11.7 0 Td (To) Tj ET",
    ["Sum"],
    "Found 1, changed 1",
  ],
  ["parts in two fonts", "BT /A 10 Tf 20 50 Td (To) Tj /B 10 Tf (tal) Tj ET", ["Sum"], "Found 1, changed 1"],
  [
    "a word that a hyphen parts",
    "BT /A 10 Tf 20 50 Td (My to-) Tj 0 -12 Td (tal) Tj ET",
    ["My ", "Sum"],
    "Found 1, changed 1",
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
  ["a reused block", "/X Do", [], "Found 1, changed 0; skipped 1 (page 1: part of a reused block, cannot be changed)"],
  [
    "turned labels side by side",
    "BT /A 10 Tf 0 1 -1 0 20 50 Tm (To) Tj 0 1 -1 0 41 50 Tm (tal) Tj ET",
    ["To", "tal"],
    "Found 0 matches",
  ],
])("a match in %s", async (_, content, texts, note) => {
  const result = await replaceText(plan(content), change);
  expect([await textsOf(result.bytes), replacedText(result)]).toEqual([texts, note]);
  const shown = await findText(plan(content), change);
  // The preview must count the same matches as the replacement, also those that it then skips.
  expect(shown.reduce((sum, { count }) => sum + count, 0)).toBe(result.found);
});

test("a text that can't be written keeps back no others", async () => {
  // The clip `0 0 50 100` comes after the first text, so it holds only for the second, which
  // starts at x 20. "Total" ends near 42 and fits, but "Sum of all" would end near 64, past the
  // edge at 50.
  const show = (y: number) => `BT /A 10 Tf 20 ${y} Td (Total) Tj ET`;
  const result = await replaceText(plan(`${show(150)} 0 0 50 100 re W n ${show(50)}`), {
    ...change,
    replace: "Sum of all",
  });
  expect(await textsOf(result.bytes)).toEqual(["Sum of all", "Total"]);
  expect(replacedText(result)).toMatch(
    /^Found 2, changed 1; skipped 1 \(page 1: could not be edited: It is drawn within/,
  );
});

test("room between two words is a blank, within a text and between two", async () => {
  // Both gaps stand for a blank without one being written. The -400 in the array adds 4 points at
  // size 10; on the next line "machine" is 37.8 wide and "code" starts 42 further on, leaving 4.2.
  const bytes = plan("BT /A 10 Tf 20 50 Td [(machine)-400(co)] TJ (de) Tj 0 -20 Td (machine) Tj 42 0 Td (code) Tj ET");
  const result = await replaceText(bytes, { ...change, find: "machine code", replace: "program" });
  expect([result.changed, await textsOf(result.bytes)]).toEqual([2, ["program program"]]);
});

test("a ligature stands for its letters, and other words on the line keep theirs", async () => {
  // The content reads "difficult ffice" once the ligatures are spelled out, so "office" has no
  // match. The second ligature must come through the change as one character.
  const bytes = plan("BT /C 10 Tf 20 50 Td (di\\001cult \\001ce) Tj ET");
  const result = await replaceText(bytes, { ...change, find: "office", replace: "x" });
  expect(result.found).toBe(0);
  const changed = await replaceText(bytes, { ...change, find: "difficult", replace: "hard" });
  expect(await textsOf(changed.bytes)).toEqual(["hard \ufb03ce"]);
});

test("a text is left as it is when no font has the new letters", async () => {
  // U+4E00 is a Chinese character. The match is skipped with its reason in the note, and nothing
  // is written in its place.
  const result = await replaceText(plan("BT /A 10 Tf 20 50 Td (Total) Tj ET"), { ...change, replace: "\u4e00" });
  expect([result.changed, await textsOf(result.bytes)]).toEqual([0, ["Total"]]);
  expect(replacedText(result)).toContain("could not be edited: Chinese, Japanese and Korean text");
});

test("a signed file is left alone unless that is allowed", async () => {
  // Nothing refers to object 9; a signature dictionary in the file is enough for it to count as
  // signed.
  const signed = plan("BT /A 10 Tf 20 50 Td (Total) Tj ET", { 9: "<< /Type /Sig /ByteRange [0 1 2 3] >>" });
  await expect(replaceText(signed, change)).rejects.toThrow(
    "Signed file: changing text would invalidate the signature",
  );
  expect((await replaceText(signed, { ...change, allowSigned: true })).changed).toBe(1);
});

test("what would be found is shown with the words around it", async () => {
  // The block is drawn 40 points below the line, and its text shows up in the context of both
  // matches. Pages count from 1 here, while `textsOf` asks for page index 0.
  const bytes = plan("BT /A 10 Tf 20 190 Td (The total area) Tj ET /X Do");
  expect(await findText(bytes, { find: "total", caseSensitive: false })).toEqual([
    { page: 1, count: 1, context: "The total area Total" },
    { page: 1, count: 1, context: "The total area Total (part of a reused block, cannot be changed)" },
  ]);
});

/*
 * Pins down how text in the standard faces is registered, encoded, measured, wrapped and written
 * as page content. Most cases use Courier at size 10, where each character is 6 wide, so expected
 * positions can be worked out by hand.
 */
import type { PDFDict } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { loadPdf } from "../../pages/frame/loadAndSavePdf";
import { lookupEntry } from "../../pages/frame/resolvedValues";
import { testPage, testPdf } from "../../pages/testPdfs";
import {
  encodeForStandardFace,
  filledBoxOps,
  standardFaceCharWidthSum,
  standardFaceResource,
  standardFaceTextWidth,
  textBlockOps,
  wrapStandardFaceText,
} from "./standardFaces";

const RED = { r: 255, g: 0, b: 0, a: 1 };

test("a face has one resource, found again by its mark", async () => {
  const document = await loadPdf(testPdf({ 3: testPage() }));
  const resources = document.context.obj({});
  // The repeated face has to give "QwF2" again and not a fourth name.
  const faces = ["Helvetica", "Times-Bold", "Symbol", "Times-Bold"];
  expect(faces.map((face) => standardFaceResource(document, resources, face))).toEqual([
    "QwF1",
    "QwF2",
    "QwF3",
    "QwF2",
  ]);
  const fonts = lookupEntry(resources, "Font") as PDFDict;
  const written = fonts.keys().map((name) => String(fonts.lookup(name)));
  expect(written[1]).toMatch(/\/BaseFont \/Times-Bold\s+\/Encoding \/WinAnsiEncoding\s+\/QuorvelFace \/TimesBold/);
  expect(written[2]).not.toContain("/Encoding");
});

// The ligature falls apart into two letters that the face has, while the raised four becomes a
// question mark, since "104" would be another number. In ZapfDingbats code 63 shows a cross, which
// is why the text differs from "?".
test.each([
  ["Helvetica", "Ä€Ωя", [0xc4, 0x80, 63, 63], "Ä€??", ["Ω", "я"]],
  ["Helvetica", "ﬁ10⁴", [0x66, 0x69, 0x31, 0x30, 63], "fi10?", ["⁴"]],
  ["Symbol", "Ω", [0x57], "Ω", []],
  ["ZapfDingbats", "a", [63], "✟", ["a"]],
])("%s writes %s", (face, text, codes, shown, missing) => {
  const encoded = encodeForStandardFace(face, text);
  expect({ ...encoded, bytes: [...encoded.bytes] }).toEqual({ bytes: codes, text: shown, missing });
  expect(standardFaceTextWidth(face, text, 10)).toBeGreaterThan(0);
});

// At size 1000 widths equal the units of the font: 667 + 667 = 1334 letter by letter, and 1264
// with the kerning of -70 between A and V.
test("kerning counts only for a text as a whole", () => {
  expect(standardFaceCharWidthSum("Helvetica", "AV", 1000)).toBe(667 + 667);
  expect(standardFaceTextWidth("Helvetica", "AV", 1000)).toBe(667 + 667 - 70);
});

// Five characters fill the width of 30 exactly. The long word breaks after "bcdef", and its rest
// "ghi" stays open, so "j" still joins it.
test.each([
  ["aa bb  cc", ["aa bb", "cc"]],
  ["aa\r\n\nbb", ["aa", "", "bb"]],
  ["a bcdefghi j", ["a", "bcdef", "ghi j"]],
  ["", [""]],
])("wraps %j", (text, lines) => expect(wrapStandardFaceText("Courier", text, 10, 30)).toEqual(lines));

test("a block of lines stands in its box", () => {
  // The box is 60 wide and 46 high, and a line takes 11.5. The first baseline is 46 - 8.5 = 37.5,
  // or (46 + 11.5) / 2 - 8 = 20.75 in the middle. "ab" is 12 wide, which leaves 48 free: x is 58
  // at the right and 34 when centred.
  const box = { x1: 10, y1: 0, x2: 70, y2: 46 };
  const write = (options: object, text = "ab") =>
    textBlockOps("F", box, text, { face: "Courier", size: 10, colour: RED, ...options }).split("\n");
  const start = "q 10 0 60 46 re W n BT /F 10 Tf 1 0 0 rg";
  expect(write({ align: "left" })).toEqual([start, "1 0 0 1 10 37.5 Tm <6162> Tj", "ET Q", ""]);
  expect(write({ align: "right", vertical: true })[1]).toBe("1 0 0 1 58 20.75 Tm <6162> Tj");
  expect(write({})[1]).toContain("1 0 0 1 34 37.5 Tm");
  // Four lines fit, as 46 / 11.5 = 4, and the start, "ET Q" and the empty end make seven. "ab " is
  // 18 wide, so it is repeated ceil(60 / 18) + 1 = 5 times.
  const repeated = write({ repeat: true });
  expect(repeated).toHaveLength(4 + 3);
  expect(repeated[4]).toContain(`1 0 0 1 10 3 Tm <${"616220".repeat(5)}>`);
  expect(write({}, "")).toEqual([""]);
  expect(filledBoxOps(box, RED)).toBe("q 1 0 0 rg 10 0 60 46 re f Q\n");
});

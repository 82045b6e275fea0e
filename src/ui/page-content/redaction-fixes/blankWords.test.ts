import { findRedactionLeftovers } from "@app/commands/content/redaction-check/leftovers";
import { CheckNotes } from "@app/commands/content/redaction-check/redactionFindings";
import { pageContentBytes } from "@quorvel/editing/content/stream/pageContents";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { loadPdfAsIs, PDFRef, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { blankWordsInObjects } from "./blankWords";
import { blankWholeWords, removeWholeWords } from "./wordRemoval";

test.each([
  ["See plot, then road", ["plot"], "See, then road"],
  ["See plots", ["plot"], "See plots"],
  // Its first letter is longer in lower case.
  ["İzmir: Jane Doe, İnci", ["jane doe", "İnci".toLowerCase()], "İzmir:,"],
  ["Jane Doe  called", ["Jane", "jane doe"], "called"],
])("%j without %j", (text, terms, left) => {
  expect(removeWholeWords(text, terms)).toBe(left);
});

test("a blanked text keeps its length", () => {
  expect(blankWholeWords("<b>Jane</b> Janet JANE", ["jane"])).toBe("<b>    </b> Janet     ");
});

test("words go out of single objects, and the numbers and names of a drawing stay", async () => {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /Own 7 0 R /Metadata 8 0 R /OpenAction 10 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 200 200] >>");
  const resources = "/Resources << /Font << /F1 6 0 R >> /XObject << /Fm 9 0 R >> >>";
  file.object(3, `<< /Type /Page /Parent 2 0 R /Contents 5 0 R ${resources} >>`);
  const text = "/Span << /ActualText (plot 100) >> BDC [(Plot 1) -20 (00 is sold)] TJ EMC";
  file.stream(5, "", `100 0 0 100 5 5 cm /Fm Do BT /F1 10 Tf ${text} ET 0 0 100 100 re f (100) own`);
  file.object(6, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  file.object(7, "<< /Note [(No 100) (1000)] >>");
  file.stream(8, "/Type /Metadata /Subtype /XML", "<t>\u00e9 100</t>");
  file.stream(9, "/Type /XObject /Subtype /Form /BBox [0 0 9 9]", "BT /F1 10 Tf (100) Tj ET 100 w");
  file.object(10, "<< /S /JavaScript /JS 11 0 R /Next << /S /JavaScript /JS (beep) >> >>");
  file.stream(11, "", "zoom = 100;");
  const bytes = file.table([...file.offsets.keys()], "/Root 1 0 R").bytes();

  const scrubs = ["3", "7", "8", "11", "99"].map((obj) => ({ obj, terms: ["100"] }));
  const scrubbed = await blankWordsInObjects(bytes, scrubs);
  expect(scrubbed).toMatchObject({ changed: 3, scripts: 1 });
  const document = await loadPdfAsIs(scrubbed.bytes);
  const content = new TextDecoder().decode(pageContentBytes(document.getPage(0).node));
  expect(content).toContain("100 0 0 100 5 5 cm");
  expect(content).toContain("0 0 100 100 re");
  expect(content).not.toMatch(/ActualText|\(100\)/);
  expect(content).toMatch(/\(Plot \).*\( is sold\)/);
  const textOf = (num: number) => {
    const object = document.context.lookup(PDFRef.of(num));
    return object instanceof PDFStream ? new TextDecoder().decode(readStreamBytes(object)!) : String(object);
  };
  expect(textOf(9)).not.toContain("(100)");
  expect(textOf(9)).toContain("100 w");
  expect(textOf(8)).not.toContain("100");
  expect(textOf(7)).toContain("(1000)");
  expect([textOf(10), textOf(11)]).toEqual([expect.stringContaining("beep"), "<FEFF>"]);
});

test.each([
  ["Jane Doe", "jane doe"],
  ["Jane", "jane"],
  ["J\xc3\xb6rg", "jörg"], // as UTF-8 has it
])("words that a photo says of itself are found, and blanked in their place: %s", async (written, term) => {
  const segment = (marker: number, text: string) => `\xff${String.fromCharCode(marker, 0, text.length + 2)}${text}`;
  const photo = (name: string) => `\xff\xd8${segment(0xe1, `Exif\0\0${name}\xff`)}${segment(0xfe, name)}\xff\xd9`;
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R /Own 3 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [] /Count 0 >>");
  const data = photo(written);
  file.stream(3, "/Type /XObject /Subtype /Image /Filter /DCTDecode", data);
  const bytes = file.table([...file.offsets.keys()], "/Root 1 0 R").bytes();

  const notes = new CheckNotes();
  const search = { terms: [term], deadline: Number.POSITIVE_INFINITY, known: new Map() };
  await findRedactionLeftovers(bytes, search, notes);
  expect(notes.findings).toMatchObject([{ fix: { kind: "scrub", obj: "3" } }]);
  const scrubbed = await blankWordsInObjects(bytes, [{ obj: "3", terms: search.terms }]);
  const picture = (await loadPdfAsIs(scrubbed.bytes)).context.lookup(PDFRef.of(3)) as PDFStream;
  expect(picture.getContentsString()).toBe(photo(" ".repeat(written.length)));
});

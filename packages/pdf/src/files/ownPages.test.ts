/*
 * Builds a small PDF in memory whose page tree reaches one page object three times, runs it
 * through `withOwnPages`, then reopens the result and follows its references to check pages,
 * annotations and inherited entries.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { isRefValue, type PdfValue } from "../objects/syntax/pdfValue";
import { TestFile } from "../objects/testFiles";
import { withOwnPages } from "./ownPages";

test("a page that the tree leads to twice is two pages, each with its own annotations and one field for both", () => {
  const file = new TestFile();
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 3 >>",
    "<< /Type /Pages /Parent 2 0 R /Kids [5 0 R] /Count 1 /Rotate 90 /MediaBox [0 0 9 9] >>",
    "<< /Type /Pages /Parent 2 0 R /Kids [5 0 R 5 0 R] /Count 2 >>",
    "<< /Type /Page /Parent 3 0 R /Annots [6 0 R 7 0 R 8 0 R] >>",
    "<< /Subtype /Text /P 5 0 R /Popup 7 0 R >>",
    "<< /Subtype /Popup /P 5 0 R /Parent 6 0 R >>",
    "<< /Subtype /Widget /P 5 0 R >>",
  ];
  // Object numbers start at 1, so `5 0 R` is the fifth string; `/Size 9` counts these eight and
  // object 0.
  for (const [index, text] of objects.entries()) file.object(index + 1, text);
  const bytes = file.table([...file.offsets.keys()], "/Size 9 /Root 1 0 R").bytes();
  const own = withOwnPages(bytes, PdfObjects.open(bytes));

  const read = PdfObjects.open(own);
  const entry = (value: PdfValue | undefined, key: string) => read.dict(value)?.entries.get(key);
  const num = (value: PdfValue | undefined) => (isRefValue(value) ? value.num : null);
  const branches = read.array(entry(entry(read.trailer?.entries.get("Root"), "Pages"), "Kids"))!;
  const pages = branches.flatMap((branch) => read.array(entry(branch, "Kids"))!);
  // The first sheet in tree order keeps the old object, so existing links to it still hold.
  expect(num(pages[0])).toBe(5);
  expect(new Set(pages.map(num)).size).toBe(3);
  const lists = pages.map((page) => read.array(entry(page, "Annots"))!);
  // Note and popup exist once for each of three sheets, the widget once for all: 6 + 1 = 7
  // numbers.
  expect(new Set(lists.flat().map(num)).size).toBe(2 * 3 + 1);
  for (const [index, page] of pages.entries()) {
    const [note, popup] = lists[index];
    expect([entry(note, "P"), entry(note, "Popup"), entry(popup, "Parent")].map(num)).toEqual(
      [page, popup, note].map(num),
    );
    // Only branch 3 has `/Rotate`, so a copy below branch 4 must carry the value itself.
    const rotate = entry(page, "Rotate") ?? entry(entry(page, "Parent"), "Rotate");
    expect(rotate).toBe(90);
  }
  // `toBe` compares identity: with no page reached twice any more, the same array comes back.
  expect(withOwnPages(own, read)).toBe(own);
});

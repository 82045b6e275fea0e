/*
 * Builds the bytes of a small one-page PDF with an AcroForm, for tests to read. Objects 1 to 5 are
 * the catalog, page tree, page, form and font, and the fields follow from number 10 in the order
 * of the record's keys. Names and entries go into the file as they stand, so they have to be valid
 * PDF syntax already.
 */
import { TestFile } from "@quorvel/pdf/objects/testFiles";

interface TestField {
  /** The members of its dictionary, without T and Rect. */
  readonly entries: string;
  readonly calculate?: string;
  readonly format?: string;
  readonly validate?: string;
}

const BOX = "/Subtype /Widget /F 4 /MK << /BC [0 0 1] >>";

/** A page with text fields and other ones, one under the other, 40 units apart. They are calculated in their order. */
export function testForm(fields: Readonly<Record<string, TestField>>): Uint8Array {
  const names = Object.keys(fields);
  const refs = names.map((_, index) => `${10 + index} 0 R`).join(" ");
  const file = new TestFile()
    .object(1, `<< /Type /Catalog /Pages 2 0 R /AcroForm 4 0 R >>`)
    .object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
    .object(3, `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 800] /Resources << >> /Annots [${refs}] >>`)
    .object(4, `<< /Fields [${refs}] /CO [${refs}] /DR << /Font << /Helv 5 0 R >> >> /DA (/Helv 0 Tf 0 g) >>`)
    .object(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  for (const [index, name] of names.entries()) {
    const { entries, calculate, format, validate } = fields[name];
    // Parentheses and backslashes would end or alter a PDF string, so scripts get them escaped.
    const scripts = Object.entries({ C: calculate, F: format, V: validate }).flatMap(([key, script]) =>
      script ? [`/${key} << /S /JavaScript /JS (${script.replace(/[()\\]/g, "\\$&")}) >>`] : [],
    );
    // The first box spans 740 to 764, the second 700 to 724.
    const y = 740 - 40 * index;
    const place = `/T (${name}) /P 3 0 R /Rect [50 ${y} 250 ${y + 24}]`;
    file.object(10 + index, `<< ${BOX} ${place} ${entries} /AA << ${scripts.join(" ")} >> >>`);
  }
  // Numbers 6 to 9 stay unused, so the table is told which exist.
  const numbers = [1, 2, 3, 4, 5, ...names.map((_, index) => 10 + index)];
  return file.table(numbers, `/Size ${10 + names.length} /Root 1 0 R`).bytes();
}

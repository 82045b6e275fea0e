/*
 * Builds a small four-page PDF with its pages in a chosen order and compares the names they get.
 * The same pages are then put in another order and named twice, once from bytes and once from a
 * blob.
 */
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import { sheetNames } from "./sheetNames";

/** The first page has a drawing, two place a picture each, and the last shows the same as the one before. */
function plan(kids: string): Uint8Array {
  const file = new TestFile().object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, `<< /Type /Pages /Kids [${kids}] /Count 4 /MediaBox [0 0 9 9] >>`);
  // 14 characters 200 times make 2800, above the 2000 of `LITTLE_CONTENT`, so page 7 is named by
  // its content alone.
  file.stream(3, "", "0 0 m 9 9 l S ".repeat(200)).stream(4, "", "/I Do");
  file.stream(5, "/Subtype /Image", "one").stream(6, "/Subtype /Image", "two");
  const page = (num: number, content: number, picture: number) =>
    file.object(num, `<< /Contents ${content} 0 R /Resources << /XObject << /I ${picture} 0 R >> >> >>`);
  page(7, 3, 5);
  page(8, 4, 5);
  page(9, 4, 6);
  page(10, 4, 6);
  return file.table([...file.offsets.keys()], "/Size 11 /Root 1 0 R").bytes();
}

test("pages keep their names in whichever order they stand, also in a file that isn't held", async () => {
  const names = (await sheetNames(plan("7 0 R 8 0 R 9 0 R 10 0 R")))!;
  expect(new Set(names).size).toBe(4);
  const [first, second, third, copy] = names;
  // Pages 9 and 10 share a hash, and the later gets "-2". Page 9 still comes before 10 here, so
  // each keeps its name.
  const turned = plan("9 0 R 8 0 R 10 0 R 7 0 R");
  expect(await sheetNames(turned)).toEqual([third, second, copy, first]);
  expect(await sheetNames(bytesAsBlob(turned))).toEqual([third, second, copy, first]);
});

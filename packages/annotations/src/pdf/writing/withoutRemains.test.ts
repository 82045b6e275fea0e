/*
 * Checks that `withoutRemains` takes out what an update replaced or left without a reference,
 * while the rest stays readable. `plan` builds a file of six objects, `updated` appends a section
 * that replaces objects 3 and 4 and drops the reference to 5, and `cleared` passes the bytes
 * through a Blob and reads the result back. The tests go through plain tables, object streams and
 * the two cases in which nothing is blanked.
 */
import { bytesAsBlob, readByteRange } from "@quorvel/pdf/files/byte-ranges/blobs";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { contentOf } from "@quorvel/pdf/security/testFiles";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { withoutRemains } from "./withoutRemains";

const PAGE = (notes: string) => `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 90 50] /Annots [${notes}] >>`;
const note = (text: string) => `<< /Type /Annot /Subtype /Text /Rect [0 0 9 9] /Contents (${text}) >>`;

async function cleared(file: TestFile): Promise<Uint8Array | null> {
  const result = await withoutRemains(bytesAsBlob(file.bytes()));
  return result && readByteRange(result, 0, result.size);
}

function plan(catalog = ""): TestFile {
  const file = new TestFile();
  file.object(1, `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>");
  file.object(3, PAGE("4 0 R 5 0 R"));
  file.object(4, note("stays"));
  return file.object(5, note("deleted")).object(6, "8");
}

/** Another note is changed, and one is no longer on the page. */
function updated(file: TestFile): TestFile {
  const trailer = "/Root 1 0 R /Size 7";
  // `/Prev` needs the offset at which the first table begins. The `0 1` in the search keeps the
  // `startxref` behind that table from matching.
  const before = file.table([1, 2, 3, 4, 5, 6], trailer).text.lastIndexOf("xref\n0 1");
  file.object(3, PAGE("4 0 R")).object(4, note("changed"));
  return file.table([3, 4], `${trailer} /Prev ${before}`);
}

test("a big file is copied without what was replaced or deleted in it, and all else stays in its place", async () => {
  const file = updated(plan());
  const bytes = (await cleared(file))!;
  expect(latin1Text(bytes)).not.toMatch(/stays|deleted/);
  expect(contentOf(bytes)).toEqual(contentOf(file.bytes()));
  // No object stream had to be packed again here, so nothing is appended and the length stays the
  // same.
  expect(bytes).toHaveLength(file.text.length);
  expect(faultsOf(bytes)).toBe("");
});

test("what was deleted is taken out of object streams, too", async () => {
  const file = new TestFile();
  file.objectStream(9, {
    1: "<< /Type /Catalog /Pages 2 0 R >>",
    2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    3: PAGE("4 0 R 5 0 R"),
    4: note("stays"),
    5: note("deleted"),
  });
  file.objectStream(8, { 6: note("deleted with its whole stream, which tables go on listing") });
  // A row is number, type and two fields. Type 2 gives the stream and the index in it, type 1 an
  // offset and a generation.
  const packed = [...[1, 2, 3, 4, 5].map((num) => [num, 2, 9, num - 1] as const), [6, 2, 8, 0] as const];
  const packs = [8, 9].map((num) => [num, 1, file.offsets.get(num)!, 0] as const);
  const first = file.text.length;
  const trailer = "/Root 1 0 R /Size 11";
  file.crossReferences(10, [...packed, ...packs, [10, 1, first, 0]], trailer).end(first);
  // The new page stands outside stream 9, so the old page and note 5 are taken out of that stream
  // while 1, 2 and 4 stay. Stream 8 holds nothing but the unused object 6 and goes as a whole.
  file.object(3, PAGE("4 0 R"));
  const second = file.text.length;
  const rows = [[3, 1, file.offsets.get(3)!, 0] as const, [10, 1, second, 0] as const];
  file.crossReferences(10, rows, `${trailer} /Prev ${first}`).end(second);

  const bytes = (await cleared(file))!;
  expect(latin1Text(bytes)).toContain("stays");
  expect(latin1Text(bytes)).not.toContain("deleted");
  expect(contentOf(bytes)).toEqual(contentOf(file.bytes()));
  expect(faultsOf(bytes)).toBe("");
});

test("a signed file stays as it is, and so does one of which not every object can be read", async () => {
  const signed = updated(plan("/AcroForm << /Fields [] /SigFlags 3 >>"));
  expect(await cleared(signed)).toEqual(signed.bytes());
  const damaged = plan();
  // Nothing refers to object 6, yet its wrong offset is enough for null, as each listed object
  // must be readable first.
  damaged.offsets.set(6, 3);
  expect(await cleared(updated(damaged))).toBeNull();
});

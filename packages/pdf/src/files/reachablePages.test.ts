/*
 * Checks the page tree that is appended to a file so that each page hangs on a branch of its own,
 * and the check for a page listed twice. `reach` builds a small file around the given kids, opens
 * it with a ranged reader and gives back both the source and the result, so that a test can
 * compare them.
 */
import { expect, test } from "vitest";
import { PdfObjects } from "../objects/reader/pdfObjects";
import { refValue } from "../objects/syntax/pdfValue";
import { TestFile } from "../objects/testFiles";
import { blobByteReader, bytesAsBlob, readByteRange } from "./byte-ranges/blobs";
import { RangedPdfReader } from "./ranged-reader/rangedPdfReader";
import { listsPageTwice, withReachablePages } from "./reachablePages";

const PAGE = "<< /Type /Page /Parent 2 0 R /Annots [] >>";

async function reach(kids: string, count: number) {
  const file = new TestFile()
    .object(1, "<< /Type /Catalog /Pages 2 0 R /Lang (en) >>")
    .object(2, `<< /Type /Pages /Count ${count} /Kids ${kids} /MediaBox [0 0 9 9] >>`)
    .object(6, "<< /Type /Pages /Count 2 /Parent 2 0 R /Kids [4 0 R 5 0 R] >>");
  for (const num of [3, 4, 5]) file.object(num, PAGE);
  const lastSection = file.text.length;
  const source = bytesAsBlob(file.table([1, 2, 3, 4, 5, 6], "/Size 7 /Root 1 0 R").bytes());
  const reader = (await RangedPdfReader.open(blobByteReader(source)))!;
  // New objects are numbered from this size on: 7 becomes the trunk, and 8, 9 and 10 the branches
  // of three pages.
  const end = { fileSize: source.size, root: refValue(1), size: 7, trailer: reader.trailer!, lastSection };
  const reached = (await withReachablePages(source, reader, { ...end, usesStreams: false }))!;
  return { source, reader, reached, bytes: await readByteRange(reached, 0, reached.size) };
}

test("gives each page a branch of its own, and leaves the pages as they are", async () => {
  const { bytes } = await reach("[3 0 R 4 0 R 5 0 R]", 3);
  const objects = PdfObjects.open(bytes);
  const catalog = objects.dict(refValue(1))!;
  const trunk = objects.dict(catalog.entries.get("Pages"))!;
  const branches = objects.array(trunk.entries.get("Kids"))!.map((branch) => objects.dict(branch)!.entries);
  expect(branches.map((entries) => [entries.get("Count"), entries.get("Kids")])).toEqual(
    [3, 4, 5].map((num) => [1, [refValue(num)]]),
  );
  // The update is appended, so the old node 2 still exists and can stay the pages' parent.
  expect(objects.dict(refValue(3))!.entries.get("Parent")).toEqual(refValue(2));
  expect([catalog.entries.has("Lang"), objects.dict(refValue(2))!.entries.get("Count")]).toEqual([true, 3]);
});

test("leaves a tree with branches alone", async () => {
  // A count of 3 against two kids shows that one of them is a branch, and then the very same blob
  // comes back.
  const { source, reached } = await reach("[3 0 R 6 0 R]", 3);
  expect(reached).toBe(source);
});

test("tells when several sheets are one page", async () => {
  // The second tree has three kids but just two distinct numbers, 3 and 4.
  const trees = ["[3 0 R 4 0 R 5 0 R]", "[3 0 R 4 0 R 3 0 R]"];
  const told = await Promise.all(trees.map(async (kids) => listsPageTwice((await reach(kids, 3)).reader)));
  expect(told).toEqual([false, true]);
});

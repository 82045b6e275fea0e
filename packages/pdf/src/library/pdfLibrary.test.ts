import { deflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { plainFile } from "../security/testFiles";
import { loadPdf } from "./pdfLibrary";

const PAGE = "<< /MediaBox [0 0 200 100] >>";
const open = (objects: Readonly<Record<number, string>>) =>
  loadPdf(
    plainFile({ 1: "<< /Pages 2 0 R >>", 2: "<< /Kids [3 0 R 4 0 R] >>", 3: PAGE, 4: PAGE, ...objects }, "/Root 1 0 R"),
  );

test("pages are found without their types", async () => {
  const document = await open({ 4: "<< /Kids [5 0 R 6 0 R] >>", 5: "<< /Type /Page >>", 6: PAGE });
  expect(document.getPages().map(({ ref }) => ref.objectNumber)).toEqual([3, 5, 6]);
});

test("a file that would take all time or memory is refused", async () => {
  await expect(open({ 4: "<< /Type /Pages /Kids [2 0 R] >>" })).rejects.toThrow("leads back into itself");
  const data = deflateSync(Buffer.alloc(70_000_000)).toString("latin1");
  const entries = `/Type /ObjStm /N 1 /First 4 /Filter /FlateDecode /Length ${data.length}`;
  await expect(open({ 5: `<< ${entries} >>\nstream\n${data}\nendstream` })).rejects.toThrow("too large");
});

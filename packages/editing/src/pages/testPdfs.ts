import { TestFile } from "@quorvel/pdf/objects/testFiles";

/**
 * A small file of the objects given, in PDF syntax. Objects 1 and 2 are the catalog and the page tree unless they are
 * given, with the pages `3 0 R` and so on; a page is any object that says so.
 */
export function testPdf(
  objects: Readonly<Record<number, string>>,
  catalogEntries = "",
  trailerEntries = "",
): Uint8Array {
  const pages = Object.keys(objects).filter((num) => /\/Type \/Page\b/.test(objects[Number(num)]));
  const all: Record<number, string> = {
    1: `<< /Type /Catalog /Pages 2 0 R ${catalogEntries} >>`,
    2: `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((num) => `${num} 0 R`).join(" ")}] >>`,
    ...objects,
  };
  const file = new TestFile();
  const numbers = Object.keys(all).map(Number);
  for (const num of numbers) file.object(num, all[num]);
  return file.table(numbers, `/Size ${Math.max(...numbers) + 1} /Root 1 0 R ${trailerEntries}`).bytes();
}

/** A page of a file made by `testPdf`. */
export function testPage(entries = "", box = "0 0 200 100"): string {
  return `<< /Type /Page /Parent 2 0 R /MediaBox [${box}] ${entries} >>`;
}

export function testStream(data: string, entries = ""): string {
  return `<< /Length ${data.length} ${entries} >>\nstream\n${data}\nendstream`;
}

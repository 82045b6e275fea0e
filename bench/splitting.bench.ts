/*
 * Builds one long PDF in memory and splits it by turns with qpdf and with `splitPdf`, comparing
 * the medians. qpdf runs as a process of its own on a copy in a temporary folder, so its time
 * includes starting and working with files, while ours begins with the bytes in memory. The folder
 * is removed even if a round fails.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { splitPdf } from "@quorvel/editing/pages/files/splitFiles";
import { testPage, testPdf, testStream } from "@quorvel/editing/pages/testPdfs";
import { medianOf, type Result, timeOf } from "./timing";

const PAGES = 5000;
const PAGES_EACH = 10;
const ROUNDS = 3;
const FIRST = 3;

/** Cutting a long set of drawings into 500 parts, with its bookmarks, names and links, against qpdf doing the same. */
export async function run(): Promise<Result> {
  const folder = mkdtempSync(join(tmpdir(), "quorvel-splitting-"));
  const ours: number[] = [];
  const reference: number[] = [];
  try {
    const bytes = drawings();
    writeFileSync(join(folder, "all.pdf"), bytes);
    const arguments_ = [`--split-pages=${PAGES_EACH}`, "all.pdf", "part.pdf"];
    for (let round = 0; round < ROUNDS; round++) {
      reference.push(timeOf(() => execFileSync("qpdf", arguments_, { cwd: folder })));
      // `splitPdf` has to be awaited, so it is timed by hand.
      const started = performance.now();
      await splitPdf(bytes, { kind: "pages", every: PAGES_EACH }, "part");
      ours.push(performance.now() - started);
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  return { name: "Split 5,000 pages into 500 files", ours: medianOf(ours), reference: medianOf(reference) };
}

/** Each page has a bookmark, a name and a link to the page behind it. */
function drawings(): Uint8Array {
  // A page takes three object numbers in a row: itself, its content and its bookmark. Page 0 has
  // 3, 4 and 5, page 1 has 6, 7 and 8, and the outline follows at 15003.
  const numbers = Array.from({ length: PAGES }, (_, page) => FIRST + 3 * page);
  const objects: Record<number, string> = {};
  const outline = FIRST + 3 * PAGES;
  for (const [page, number] of numbers.entries()) {
    // The last page has none behind it and links to the first.
    const link = `<< /Type /Annot /Subtype /Link /Rect [0 0 9 9] /Dest [${numbers[page + 1] ?? FIRST} 0 R /Fit] >>`;
    // Bookmarks lie three numbers apart. For page 1, object 6, its own is 8, the one before is 5
    // (6 - 1) and the next is 11 (6 + 5). The first and the last leave out the side they lack.
    const near = [page > 0 && `/Prev ${number - 1} 0 R`, page + 1 < PAGES && `/Next ${number + 5} 0 R`];
    objects[number] = testPage(`/Contents ${number + 1} 0 R /Annots [${link}]`);
    objects[number + 1] = testStream(`${page} 0 m 100 100 l S\n`.repeat(50));
    objects[number + 2] =
      `<< /Title (Sheet ${page}) /Parent ${outline} 0 R /Dest (p${page}) ${near.filter(Boolean).join(" ")} >>`;
  }
  objects[outline] = `<< /First ${FIRST + 2} 0 R /Last ${outline - 1} 0 R /Count ${PAGES} >>`;
  // A PDF name tree needs its keys in the order of their characters, not of their numbers: p10
  // comes before p2.
  const names = numbers.map((number, page) => [`(p${page})`, `[${number} 0 R /Fit]`]).sort();
  return testPdf(objects, `/Outlines ${outline} 0 R /Names << /Dests << /Names [${names.flat().join(" ")}] >> >>`);
}

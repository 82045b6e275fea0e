/*
 * Checks that saving a file held in memory appends only the changed markup and leaves another
 * program's annotations as they stand. `drawing` makes a page crowded with such annotations. The
 * test reads them, saves three changes in turn, each onto the file that the one before made, and
 * reads every result back. At the end it passes an outdated markup, for which no update may be
 * made.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import type { Annotation } from "../../model/markupRecord";
import { readXfdf } from "../../xfdf/documents";
import { readPdfAnnotations } from "../reading/readPdfAnnotations";
import { markupsAsUpdate } from "./markupUpdate";

const COUNT = 300;

/** A sheet full of another program's squares, each with a look and a popup. */
function drawing(): Uint8Array {
  const file = new TestFile();
  // Each square takes three numbers: its own, its popup's and its look's. The square of index 7 is
  // object 31, with popup 32 and look 33.
  const firsts = Array.from({ length: COUNT }, (_, index) => 10 + 3 * index);
  const listed = firsts.map((num) => `${num} 0 R ${num + 1} 0 R`).join(" ");
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 800 500] >>");
  file.object(3, `<< /Type /Page /Parent 2 0 R /Annots [${listed}] >>`);
  for (const [index, num] of firsts.entries()) {
    const own = `/NM (s${index}) /Contents (Remark ${index}) /Popup ${num + 1} 0 R /AP << /N ${num + 2} 0 R >>`;
    file.object(num, `<< /Type /Annot /Subtype /Square /Rect [${index} 9 ${index + 9} 30] /F 4 ${own} >>`);
    file.object(num + 1, `<< /Type /Annot /Subtype /Popup /Parent ${num} 0 R /Rect [0 0 9 9] >>`);
    file.stream(num + 2, "/Type /XObject /Subtype /Form /BBox [0 0 9 21]", "0 0 9 21 re S");
  }
  // The last look is object 909, hence a size of 910.
  return file.table([...file.offsets.keys()], `/Size ${10 + 3 * COUNT} /Root 1 0 R`).bytes();
}

test("a save writes the markup that was changed, also after others, and leaves the rest in its place", async () => {
  const read = drawing();
  const { xfdf, appearances } = await readPdfAnnotations(read);
  const markups = [...readXfdf(xfdf!).annotations];
  // Identity tells what was changed: a markup copied with other contents is no longer in this set,
  // so `untouched` is false for it.
  const asRead = new Set<Annotation>(markups);
  const objects = new Map(appearances.map(({ id, pdfId }) => [id, pdfId]));
  const options = {
    fonts: null,
    heldIds: new Set(markups.map(({ id }) => id)),
    untouched: (markup: Annotation) => asRead.has(markup),
    keepOwn: (markup: Annotation) => asRead.has(markup),
    objectOf: (id: string) => objects.get(id),
    readSize: read.length,
  };
  const textsIn = async (file: Uint8Array) =>
    readXfdf((await readPdfAnnotations(file)).xfdf!).annotations.map(({ id, contents }) => `${id} ${contents}`);

  let file = read;
  // Index 7 comes twice, so that the last save replaces an object that an earlier update wrote
  // beyond `readSize`.
  for (const index of [7, 150, 7]) {
    markups[index] = { ...markups[index], contents: `${markups[index].contents}!` };
    const update = await markupsAsUpdate(file, markups, { ...options, isLater: file !== read });
    expect(update?.length).toBeLessThan(6000);
    file = joinBytes([file, update!]);
    expect(await textsIn(file)).toEqual(markups.map(({ id, contents }) => `${id} ${contents}`));
  }
  const text = Buffer.from(file).toString("latin1");
  // One key for each of the three saves: the squares that weren't changed got none.
  expect(text.split("QuorvelXFDF ").length - 1).toBe(3);

  // What a save has changed isn't in the file any more as it was read.
  markups[7] = [...asRead][7];
  expect(await markupsAsUpdate(file, markups, { ...options, isLater: true })).toBeNull();
});

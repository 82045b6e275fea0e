/*
 * Saves one small drawing again and again with different markups on hidden layers, and compares
 * the flags of its annotations after each save. Three ways of writing are covered: an update added
 * to the file, the file written whole, and an update made from byte ranges. The updates build on
 * one another through the shared `file`, so the order of the expectations matters.
 */
import { joinBytes } from "@quorvel/core/bytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs, PDFDict, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { expect, test } from "vitest";
import type { Annotation } from "../model/markupRecord";
import { createAnnotation } from "../model/operations/createAndUpdate";
import { readXfdf } from "../xfdf/documents";
import { readPdfAnnotations } from "./reading/readPdfAnnotations";
import { markupsAsUpdate, markupUpdateByRange } from "./save-update/markupUpdate";
import { pdfWithMarkups } from "./writing/pdfWithMarkups";

/** Three annotations of other programs: one that prints, one without flags, and one that is hidden by itself. */
function drawing(): Uint8Array {
  const file = new TestFile();
  file.object(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  file.object(3, "<< /Type /Page /Parent 2 0 R /Annots [10 0 R 11 0 R 12 0 R] >>");
  for (const [num, flags] of [
    [10, "/F 4"],
    [11, ""],
    [12, "/F 6"],
  ]) {
    const look = "/AP << /N 20 0 R >>";
    file.object(Number(num), `<< /Type /Annot /Subtype /Square /Rect [10 10 60 40] /NM (s${num}) ${flags} ${look} >>`);
  }
  file.stream(20, "/Type /XObject /Subtype /Form /BBox [0 0 50 30]", "0 0 50 30 re S");
  // The size is one more than the highest object number, 20; the numbers between 3 and 10 stay
  // unused.
  return file.table([...file.offsets.keys()], "/Size 21 /Root 1 0 R").bytes();
}

async function flagsIn(bytes: Uint8Array): Promise<string> {
  const { node } = (await loadPdfAsIs(bytes)).getPage(0);
  const list = node.Annots()!;
  const annotations = Array.from({ length: list.size() }, (_, index) => list.lookup(index, PDFDict));
  // A dash stands for a missing entry, so that an annotation without flags differs from one whose
  // flags are 0.
  return annotations.map((annotation) => annotation.get(PDFName.of("F")) ?? "-").join(" ");
}

test("a hidden layer hides its markups in other programs alone, and they are as before once it is shown", async () => {
  const read = drawing();
  const { xfdf, appearances } = await readPdfAnnotations(read);
  const foreign = readXfdf(xfdf!).annotations;
  const box = { x1: 20, y1: 20, x2: 60, y2: 50 };
  const own = createAnnotation("square", { id: "own", page: 0, box, rotation: 0 });
  const markups = [...foreign, own];
  const objects = new Map(appearances.map(({ id, pdfId }) => [id, pdfId]));
  // Compares by identity: a copy of a foreign markup would count as an own one.
  const isForeign = (markup: Annotation) => foreign.includes(markup);
  const options = {
    ...{ fonts: null, heldIds: new Set(markups.map(({ id }) => id)), untouched: isForeign, keepOwn: isForeign },
    objectOf: (id: string) => objects.get(id),
    readSize: read.length,
  };

  let file = read;
  const save = async (...hidden: string[]) => {
    const isLater = file !== read;
    const update = await markupsAsUpdate(file, markups, { ...options, isLater, hiddenByLayer: new Set(hidden) });
    // An update holds offsets into the file that it was made for, so each save has to start from
    // the joined bytes of the one before.
    file = joinBytes([file, update!]);
    return [await flagsIn(file), update!.length > 0];
  };
  const all = markups.map(({ id }) => id);
  expect(await save()).toEqual(["4 - 6 4", true]);
  // Hiding sets bit 2: 4 becomes 6, no flags become 2, and the 6 of the annotation that was hidden
  // already stays.
  expect(await save(...all)).toEqual(["6 2 6 6", true]);
  const hidden = await readPdfAnnotations(file);
  expect(readXfdf(hidden.xfdf!).annotations.map(({ flags }) => flags.hidden)).toEqual([false, false, true, false]);
  expect(hidden.appearances.map(({ id }) => id)).toEqual(["s10", "s11"]);
  // The same layers are hidden as before, so nothing is left to write.
  expect(await save(...all)).toEqual(["6 2 6 6", false]);
  expect(await save("s10")).toEqual(["6 - 6 4", true]);

  // Written whole, and by a drawing that never held them.
  const whole = await pdfWithMarkups(file, markups, { ...options, hiddenByLayer: new Set(all) });
  expect(await flagsIn(whole)).toBe("6 2 6 6");
  const another = { ...own, id: "another" };
  expect(await flagsIn(await pdfWithMarkups(whole, [another], { fonts: null, heldIds: new Set() }))).toBe("6 2 6 6 4");
  // Goes on from `file`, where s10 alone was hidden by its layer; the whole files above were never
  // assigned to it.
  expect(await save()).toEqual(["4 - 6 4", true]);

  // Made from a few parts of a large file.
  const ranged = await markupUpdateByRange(bytesAsBlob(read), foreign, { ...options, hiddenByLayer: new Set(all) });
  // The ranged update was made for the first bytes, without the own markup, hence three flags
  // below.
  const large = joinBytes([read, ranged!.update]);
  expect(await flagsIn(large)).toBe("6 2 6");
  expect((await readPdfAnnotations(large)).appearances).toHaveLength(2);
});

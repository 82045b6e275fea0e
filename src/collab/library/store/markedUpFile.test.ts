/*
 * Puts small PDFs made here into a library held in memory, with markups beside them, then checks
 * what `markedUpFile` hands out by reading the resulting bytes again. The tests share one store,
 * and `marked` lays down a stamp from the file, a visible square, a hidden one and one on a hidden
 * layer. Further tests cover scales, a file with an open password, and a drawing with unsaved
 * changes.
 */
import { stampOwnLook } from "@app/adapter/documents/readers/ownLook";
import { noteChange, tabOf } from "@app/state/drawing/changes";
import { makeDrawing, newPageIds } from "@app/state/drawing/drawing";
import { viewerStore } from "@app/state/viewer-store/viewerStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { readPdfAnnotations } from "@quorvel/annotations/pdf/reading/readPdfAnnotations";
import { readXfdf, writeXfdf } from "@quorvel/annotations/xfdf/documents";
import { makeElement } from "@quorvel/core/guardedXml";
import { contract, type Objects, signAs, signFile, stream } from "@quorvel/forms/digital/test-files/signedFiles";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { expect, test } from "vitest";
import { downloadItem } from "./itemFiles";
import { Library } from "./library";
import { PERSONAL } from "./libraryItems";
import { markedUpFile } from "./markedUpFile";
import { MemoryBackend } from "./memoryBackend";
import { library, setOpenedLibrary } from "./opened";
import { recordOrigin } from "./origins";

/** A page with a stamp that has a look of its own, a note that was deleted here, and a signature field. */
const SHEET: Objects = {
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents 4 0 R /Annots [7 0 R 10 0 R 12 0 R] >>",
  10: "<< /Subtype /Stamp /NM (seal) /Rect [10 10 60 30] /F 4 /AP << /N 15 0 R >> >>",
  12: "<< /Subtype /Text /NM (note) /Rect [80 80 98 98] >>",
  15: stream("/Type /XObject /Subtype /Form /BBox [0 0 50 20]", "0 0 5 5 re"),
};
const PLAN = contract({ ...SHEET, 8: "null" }).bytes();
/**
 * Made once as the module loads: `marked` and the table's test recognise the signed file by
 * comparing this very array with `===`, so a copy of it would not count as signed.
 */
const SIGNED = (await signFile(contract(SHEET), (signed) => signAs("rsa", signed))).bytes();

const store = new MemoryBackend();
// Has to run before any test, as `library()` throws until a library is set.
setOpenedLibrary({ library: new Library(store, { newId: () => crypto.randomUUID() }), store });

async function markupsIn(file: Uint8Array) {
  const { xfdf } = await readPdfAnnotations(file);
  return xfdf ? readXfdf(xfdf).annotations : [];
}

/** The file after somebody has drawn a door, and hidden a price and a layer. */
async function marked(file: Uint8Array) {
  // Taking only the first markup drops the note, which is how it counts as deleted: it stays in
  // the file's bytes but is missing from the markups beside them. The stamp is read from PLAN
  // whatever `file` is, so a protected file needn't be readable here.
  const [seal] = (await markupsIn(PLAN)).map(stampOwnLook);
  const box = { page: 0, box: { x1: 100, y1: 100, x2: 160, y2: 150 }, rotation: 0 };
  const door = createAnnotation("square", { ...box, id: "door" });
  const price = { ...createAnnotation("square", { ...box, id: "price" }), flags: { ...door.flags, hidden: true } };
  const remark = createAnnotation("square", { ...box, id: "remark", data: { layer: "Internal" } });
  // The remark has no hidden flag of its own. It is hidden only through its layer, so the two
  // squares test separate ways of being hidden.
  const layers = [{ name: "Internal", visible: false, locked: false }];
  const other = [makeElement("quorvel-layers", [], [JSON.stringify(layers)])];
  const place = { space: PERSONAL, parentId: null, name: "plan.pdf", mime: "" };
  return library().addDrawing(
    place,
    file,
    writeXfdf([seal!, door, price, remark], { other: file === SIGNED ? [] : other }),
  );
}

// The third column is `leavesOutHidden`: with it, price and remark must go, and without it they
// stay in the copy although hidden. The note is expected in no row.
test.each([
  ["a plain file", PLAN, false, ["seal", "door", "price", "remark"]],
  ["a file for others", PLAN, true, ["seal", "door"]],
  ["a signed file", SIGNED, false, ["seal", "door", "price", "remark"]],
])("%s leaves the library with its markups in it", async (_, file, leavesOutHidden, ids) => {
  const copy = await markedUpFile(await marked(file), { leavesOutHidden });
  expect((await markupsIn(copy)).map(({ id }) => id)).toEqual(ids);
  expect(latin1Text(copy)).toContain("0 0 5 5 re");
  // The signed bytes must remain an unchanged start of the copy, with the markups added behind
  // them, or the signature would break.
  if (file === SIGNED) expect(copy.subarray(0, file.length)).toEqual(file);
});

test("other programs can measure in a file from the library", async () => {
  const scale = { page: 1, pageValue: 1, pageUnit: "mm", worldValue: 50, worldUnit: "mm", label: "", source: "preset" };
  const other = [makeElement("quorvel-page-scales", [], [JSON.stringify([scale])])];
  const place = { space: PERSONAL, parentId: null, name: "plan.pdf", mime: "" };
  const copy = await markedUpFile(await library().addDrawing(place, PLAN, writeXfdf([], { other })));
  // A point is 25.4 / 72 = 0.35278 mm on the page, and at 1 to 50 that makes 17.6388 mm in the
  // world.
  expect(latin1Text(copy)).toMatch(/\/VP \[.*\/BBox \[ 0 0 99 99 \].*\/C 17\.6388/s);

  // Somebody has taken the scale away since.
  const without = writeXfdf([], { other: [makeElement("quorvel-viewports", [], ["[]"])] });
  // The empty viewport list matters: with neither that element nor scales, the save would be given
  // no viewports at all. With it, each page gets an empty list, which must show in the last /VP of
  // the file.
  const plain = await markedUpFile(await library().addDrawing(place, copy, without));
  expect(latin1Text(plain).split("/VP").at(-1)).toMatch(/^ \[ \]/);
});

test("a protected file keeps its markups in the library, and says so", async () => {
  const item = await marked(protectWithPasswords(PLAN, { openPassword: "a" }));
  // Whatever fails while writing is wrapped in this sentence, with the first error as its cause.
  await expect(markedUpFile(item)).rejects.toThrow(
    "can't be written into it. Open it, save it as a PDF, and use that.",
  );
});

test("a drawing that is open with unsaved changes has to be saved first", async () => {
  const item = await marked(PLAN);
  const drawing = makeDrawing({ name: item.name, bytes: PLAN, pageIds: newPageIds(1) });
  recordOrigin(drawing, { kind: "library", id: item.id, name: item.name, space: PERSONAL });
  viewerStore.set({ tabs: { tabs: [tabOf(drawing)], active: drawing.id } });
  // An open tab alone is no obstacle; only the change noted next makes the same call fail.
  await expect(markedUpFile(item)).resolves.toBeInstanceOf(Uint8Array);
  noteChange(drawing);
  for (const take of [markedUpFile, downloadItem]) {
    await expect(take(item)).rejects.toThrow(`${item.name} is open with unsaved changes. Save it first.`);
  }
});

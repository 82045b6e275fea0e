/*
 * Saves markups into small handmade PDFs by appending updates, then reads the results back with
 * both the annotation reader and the plain PDF library. `drawing` builds a file from `OBJECTS`,
 * with single objects replaced where a test needs it, and `save` joins the file with its update,
 * so that a test can feed the result into the next save. `save` turns a missing update into the
 * error "refused", on which the table of refusals near the end relies.
 */
import { makeElement } from "@quorvel/core/guardedXml";
import { linkToXfdf } from "@quorvel/core/links/linkRecord";
import { toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { makeScale } from "@quorvel/measure/scales/scale";
import { bytesAsBlob, countingSource } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs, PDFDict, type PDFDocument, PDFName, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { protectWithPasswords } from "@quorvel/pdf/security/password-protection/protectWithPasswords";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import type { Annotation } from "../../model/markupRecord";
import { createAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdf } from "../../xfdf/documents";
import { readPdfAnnotations } from "../reading/readPdfAnnotations";
import { sampleMeasures } from "../testMeasures";
import type { MarkupWriteOptions } from "../writing/markupWriteOptions";
import { pdfWithMarkups } from "../writing/pdfWithMarkups";
import { markupUpdateByRange } from "./markupUpdate";

/**
 * The measure is a reference here, while the page's second viewport has its measure inline. The
 * first save test expects this one to stay and the other to be replaced.
 */
const GEO = "<< /BBox [0 0 9 9] /Measure 6 0 R >>";
/**
 * Page 3 lists, by way of the separate array 5, a link, a markup of this program with its popup
 * and review state, a highlight without this program's key, and 99, which doesn't exist. Number 20
 * is left for the content stream that `drawing` adds.
 */
const OBJECTS: Readonly<Record<number, string>> = {
  1: "<< /Type /Catalog /Pages 2 0 R /QuorvelXFDFOther (<kept/>) >>",
  2: "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 800 500] >>",
  3: `<< /Type /Page /Parent 2 0 R /Contents 20 0 R /Annots 5 0 R /VP [${GEO} << /BBox [0 0 9 9] /Measure << /R (old) >> >>] >>`,
  4: "<< /Type /Page /Parent 2 0 R >>",
  5: "[10 0 R 11 0 R 12 0 R 13 0 R 14 0 R 99 0 R]",
  6: "<< /Type /Measure /Subtype /GEO /GPTS [1 2 3 4] >>",
  7: "<< /Type /OCG /Name (Walls) >>",
  10: "<< /Subtype /Link /Rect [0 0 9 9] >>",
  11: '<< /Subtype /Square /Rect [0 0 9 9] /NM (a) /F 4 /OC 7 0 R /QuorvelXFDF (<square name="a"/>) >>',
  12: "<< /Subtype /Popup /Parent 11 0 R /Rect [0 0 9 9] >>",
  13: "<< /Subtype /Text /IRT 11 0 R /NM (a-review-state) /State (Accepted) /StateModel (Review) /Rect [0 0 9 9] >>",
  14: "<< /Subtype /Highlight /NM (odd) /Rect [0 0 9 9] >>",
};

/** `contentBytes` are painted on the first page. The cross-reference data is a table or a stream. */
function drawing(
  kind: "table" | "stream",
  changes: Readonly<Record<number, string>> = {},
  contentBytes = 9,
): Uint8Array {
  const file = new TestFile();
  for (const [num, body] of Object.entries({ ...OBJECTS, ...changes })) file.object(Number(num), body);
  file.stream(20, "", " ".repeat(contentBytes));
  const numbers = [...file.offsets.keys()];
  if (kind === "table") return file.table(numbers, "/Size 21 /Root 1 0 R /ID [<01> <02>]").bytes();
  // The cross-reference stream is object 21 and lists itself, so its own start has to be known
  // before it is added. That makes the size 22 instead of 21.
  const start = file.text.length;
  const rows = [...numbers.map((num) => [num, 1, file.offsets.get(num)!, 0] as const), [21, 1, start, 0] as const];
  return file.crossReferences(21, rows, "/Size 22 /Root 1 0 R").end(start).bytes();
}

/**
 * Ids that count as held by the drawing even when a test doesn't pass their markups, which makes
 * those markups deleted ones. The highlight `odd` isn't among them and therefore has to survive.
 */
const HELD = ["a", "b"];
const square = (id: string, page = 0) =>
  createAnnotation("square", { id, page, box: { x1: 20, y1: 20, x2: 60, y2: 50 }, rotation: 0 });

async function save(bytes: Uint8Array, markups: readonly Annotation[], options: MarkupWriteOptions = {}) {
  // The given options are spread after this set, so a test can replace it with its own `heldIds`.
  const heldIds = new Set([...HELD, ...markups.map(({ id }) => id)]);
  const counted = countingSource(bytesAsBlob(bytes));
  const result = await markupUpdateByRange(counted.src, markups, { fonts: null, heldIds, ...options });
  if (!result) throw new Error("refused");
  expect(result.baseSize).toBe(bytes.length);
  return { saved: new Uint8Array(Buffer.concat([bytes, result.update])), ...result, read: counted.read };
}

function annotationsOf(document: PDFDocument, page = 0): PDFDict[] {
  const list = document.getPage(page).node.Annots();
  const entries = list?.asArray().map((entry) => document.context.lookup(entry)) ?? [];
  // Drops references that lead nowhere, such as 99 0 R, so positions in the result count existing
  // annotations only.
  return entries.filter((entry) => entry instanceof PDFDict);
}

const subtypesOf = (document: PDFDocument, page?: number) =>
  annotationsOf(document, page).map((annotation) => String(annotation.get(PDFName.of("Subtype"))));

// Each round adds one markup, on the two pages in turn, and passes all earlier ones again. The
// update has to stay small even when 39 of the 40 markups are already in the file.
test.each(["table", "stream"] as const)("40 saves touch little of a file that ends in a %s", async (kind) => {
  const measure = toPdfMeasure({ scale: makeScale(1, "cm", 1, "m"), precision: { display: "decimal", places: 1 } });
  const options: MarkupWriteOptions = {
    viewports: new Map([[0, [{ bbox: [0, 0, 5, 5], name: "Plan", measure }]]]),
    status: ({ id }) => (id === "m3" ? "rejected" : "open"),
  };
  // The content is so large that reading it would break the limit on bytes read below: 4,000,000
  // against 2,000,000.
  const contentBytes = 4_000_000;
  let bytes = drawing(kind, {}, contentBytes);
  const markups: Annotation[] = [];
  for (let count = 0; count < 40; count++) {
    markups.push(square(`m${count}`, count % 2));
    const { saved, update, read } = await save(bytes, markups, options);
    expect(update.length).toBeLessThan(6000);
    expect(read).toBeLessThan(contentBytes / 2);
    bytes = saved;
  }
  expect(faultsOf(bytes)).toBe("");
  // The same markups and options once more must give an empty update, not a rewrite of equal
  // objects.
  expect((await save(bytes, markups, options)).update).toHaveLength(0);

  const { xfdf, decisions } = await readPdfAnnotations(bytes);
  const pagesOf = (list: readonly Annotation[]) => new Map(list.map(({ id, page }) => [id, page]));
  expect(pagesOf(readXfdf(xfdf!).annotations)).toEqual(pagesOf(markups));
  // Only `m3` has a decision: the status `open` of the others leaves none behind.
  expect([...decisions].map(([id, told]) => [id, told.at(-1)?.status])).toEqual([["m3", "rejected"]]);
  const document = await loadPdfAsIs(bytes);
  // Square `a` is held but not passed, so it is gone together with its popup and state. The third
  // entry is already `m0`.
  expect(subtypesOf(document).slice(0, 3)).toEqual(["/Link", "/Highlight", "/Square"]);
  const viewports = String(document.getPage(0).node.get(PDFName.of("VP")));
  // The viewport with the referenced measure stays, the one with the inline `old` measure is gone,
  // and the new scale is there once, although 40 saves wrote it.
  expect(viewports.match(/6 0 R|old|\/RL/g)).toEqual(["6 0 R", "/RL"]);

  // The page lost its scale: other programs must not go on measuring by it.
  const without = { ...options, viewports: new Map([[0, []]]) };
  // The empty list still names page 0, and the keys of the map decide whose viewports are read.
  const { saved } = await save(bytes, markups, without);
  const left = String((await loadPdfAsIs(saved)).getPage(0).node.get(PDFName.of("VP")));
  expect(left.match(/6 0 R|\/RL/g)).toEqual(["6 0 R"]);
  expect((await save(saved, markups, without)).update).toHaveLength(0);
});

test("markups that were deleted go with their popups and states, and all else stays in its order", async () => {
  // An empty `other` differs from leaving it out: it removes the catalog's entry, which is why
  // object 1 is written too.
  const { saved, update } = await save(drawing("table"), [], { other: [] });
  expect(subtypesOf(await loadPdfAsIs(saved))).toEqual(["/Link", "/Highlight"]);
  const text = Buffer.from(update).toString("latin1");
  // Objects 11 to 13 are merely no longer listed. The page gets the shortened list inline in place
  // of its reference to array 5, and 99 0 R keeps its place though it leads nowhere.
  expect(text.match(/^\d+ 0 obj|\/Annots \[[^\]]*\]|Other/gm)).toEqual([
    "1 0 obj",
    "3 0 obj",
    "/Annots [ 10 0 R 14 0 R 99 0 R ]",
  ]);
  // The size is 100 although the file says 21: the highest number referred to is 99, and the next
  // free one follows it.
  expect(text).toMatch(
    /^\n.*\nxref\n1 1\n\d{10} 00000 n \n3 1\n\d{10} 00000 n \ntrailer\n<< \/Size 100 \/Root 1 0 R /s,
  );
});

test("a markup that was only brought to the front is in front for others, too", async () => {
  const [a, b, c] = [square("a"), square("b"), square("c")];
  const { saved } = await save(drawing("table"), [a, b, c]);
  // The second save gets the same three markups, so the order in the page's list is what has to
  // change.
  const { xfdf } = await readPdfAnnotations((await save(saved, [b, c, a])).saved);
  expect(readXfdf(xfdf!).annotations.map(({ id }) => id)).toEqual(["b", "c", "a"]);
});

test("count markers get the numbers that they have once one before them is gone", async () => {
  const [first, second] = sampleMeasures(0).filter(({ type }) => type === "text");
  const { saved } = await save(drawing("table"), [first, second]);
  // `first.id` must be named here, since `save` adds only the ids of passed markups and the first
  // marker would otherwise not count as held. The second marker is passed unchanged, yet its
  // painted number has to become 1.
  const { update } = await save(saved, [second], { heldIds: new Set([...HELD, first.id, second.id]) });
  expect(Buffer.from(update).toString("latin1")).toContain("(1) Tj");
});

test("new objects take no numbers from others, whatever the file says", async () => {
  // Both sizes have two digits, so no offset in the file shifts. Numbering from the stated 15
  // would soon reach 20, the page's content; it starts after 99 instead.
  const text = Buffer.from(drawing("table")).toString("latin1").replace("/Size 21", "/Size 15");
  const markups = Array.from({ length: 5 }, (_, index) => square(`m${index}`));
  const { saved } = await save(Buffer.from(text, "latin1"), markups);
  expect(faultsOf(saved)).toBe("");
  const document = await loadPdfAsIs(saved);
  expect(document.getPage(0).node.lookup(PDFName.of("Contents"))).toBeInstanceOf(PDFStream);
  // The link, the highlight and the five new squares.
  expect(subtypesOf(document)).toHaveLength(7);
});

test("a moved stamp keeps the picture that another program gave it", async () => {
  const own = `/QuorvelOwnAP true /QuorvelXFDF (<stamp name="a"/>) /AP << /N 15 0 R >>`;
  const bytes = drawing("table", {
    11: `<< /Subtype /Stamp /Rect [0 0 9 9] /NM (a) ${own} >>`,
    15: "<< /BBox [0 0 9 9] /Length 0 >>\nstream\n\nendstream",
  });
  // The box differs from the stored rectangle, so the annotation has to be written anew while its
  // look stays object 15.
  const box = { x1: 20, y1: 20, x2: 60, y2: 50 };
  const stamp = createAnnotation("stamp", { id: "a", page: 0, box, rotation: 0, name: "Seal", image: null });
  const [, annotation] = annotationsOf(await loadPdfAsIs((await save(bytes, [stamp])).saved));
  expect(String(annotation.get(PDFName.of("AP")))).toContain("/N 15 0 R");
});

test("the look that another program gave a markup outlives saves of others", async () => {
  const first = drawing("table", {
    11: "<< /Subtype /Square /Rect [0 0 9 9] /NM (a) /AP << /N 15 0 R >> >>",
    15: "<< /BBox [0 0 9 9] /Length 0 >>\nstream\n\nendstream",
  });
  const options = { fonts: null, keepOwn: ({ id }: Annotation) => id === "a", heldIds: new Set(["a"]) };
  // The first save writes the whole file, because an update is refused for a markup that keeps its
  // look unless it is `untouched`. The second save can then say that `a` is untouched and add `b`.
  const bytes = await pdfWithMarkups(first, [square("a")], options);
  const { saved } = await save(bytes, [square("a"), square("b")], { ...options, untouched: options.keepOwn });
  expect(String(annotationsOf(await loadPdfAsIs(saved))[1].get(PDFName.of("AP")))).toContain("/N 15 0 R");
});

test("a changed markup keeps its object and its layer, and links lead to their pages", async () => {
  const rect = { x1: 1, y1: 1, x2: 9, y2: 9 };
  const target = { kind: "page", page: 1, at: null } as const;
  const element = linkToXfdf({ id: "b", page: 0, rect, target, source: "markup" });
  const link = createAnnotation("unknown", { id: "b", page: 0, element });
  const other = [makeElement("scales")];
  const { saved } = await save(drawing("stream"), [square("a"), link], { other });
  expect(faultsOf(saved)).toBe("");
  const document = await loadPdfAsIs(saved);
  const written = annotationsOf(document).at(-1)!;
  const [, changed] = annotationsOf(document);
  // The square is written under its old number 11, so whatever refers to it still finds it.
  expect(document.context.getObjectRef(changed)?.objectNumber).toBe(11);
  expect(String(changed.get(PDFName.of("OC")))).toBe("7 0 R");
  // Page 1, counted from 0, is object 4.
  expect(String(written.get(PDFName.of("A")))).toContain("/D [ 4 0 R /Fit ]");
  expect(readXfdf((await readPdfAnnotations(saved)).xfdf!).other).toEqual(other);
});

/**
 * Without this program's key, the held square `a` counts as another program's, and the test passes
 * a markup for it that isn't `untouched`.
 */
const foreign = drawing("table", { 11: "<< /Subtype /Square /Rect [0 0 9 9] /NM (a) >>" });
const longTail = Buffer.concat([drawing("table"), Buffer.alloc(2048, "\n")]);
/**
 * The trailer stands behind the objects and the table, so the added text leaves their offsets
 * right. What is spoilt is the chain to an earlier table, without which the index isn't whole.
 */
const torn = Buffer.from(
  Buffer.from(drawing("table")).toString("latin1").replace("/Root 1", "/Prev 9 /Root 1"),
  "latin1",
);
/**
 * One entry more than the 20,000 allowed. Entries are counted, not objects, so repeating one
 * reference is enough.
 */
const many = drawing("table", { 5: `[${"10 0 R ".repeat(20_001)}]` });

// The plain drawing accepts square `a`, as the tests above show, so each refusal comes from the
// file or the option of its row. `keepOwn`, `layerFrom` and `leftOut` are refused before the file
// is opened.
test.each<[string, Uint8Array, MarkupWriteOptions]>([
  ["a markup of another program", foreign, {}],
  ["a markup that keeps its look", drawing("table"), { keepOwn: () => true }],
  ["a markup on another one's layer", drawing("table"), { layerFrom: () => "a" }],
  ["markups to leave out", drawing("table"), { leftOut: true }],
  ["an encrypted file", protectWithPasswords(drawing("table"), { permissionsPassword: "boss" }), {}],
  ["no place to continue from", longTail, {}],
  ["objects that may be out of reach", torn, {}],
  ["the start of another save", Buffer.concat([drawing("table"), Buffer.from("20 0 obj\n<< /Type")]), {}],
  ["too many annotations", many, {}],
  ["no catalog", drawing("table", { 1: "null" }), {}],
])("%s is left to saving the whole file", async (_, bytes, options) => {
  await expect(save(bytes, [square("a")], options)).rejects.toThrow("refused");
});

test("an object that no table lists can't take the place of a markup", async () => {
  // The first markup gets its number.
  let bytes = drawing("table", { 2: `${OBJECTS[2]}\nendobj\n101 0 obj\n<< /Stray true >>` });
  const markups = [square("first", 1)];
  // The loop saves one markup, then two, and the last save below has all three, so the first one
  // must be found again twice under number 101. The stray dictionary has no subtype, which would
  // show if it were taken instead.
  for (const id of ["second", "third"]) {
    bytes = (await save(bytes, markups)).saved;
    markups.push(square(id, 1));
  }
  const [first] = annotationsOf(await loadPdfAsIs((await save(bytes, markups)).saved), 1);
  expect(String(first.get(PDFName.of("Subtype")))).toBe("/Square");
});

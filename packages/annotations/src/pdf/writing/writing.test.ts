import { spawnSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { makeElement } from "@quorvel/core/xml/guardedXml";
import { toPdfMeasure } from "@quorvel/measure/scales";
import { loadPdf, PDFDict, type PDFDocument, PDFName } from "@quorvel/pdf/library/pdfLibrary";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { afterAll, describe, expect, test } from "vitest";
import { PAGE_ASSETS } from "../../../../../scripts/pageAssets.mjs";
import { withoutEmptiness } from "../../model/data-records";
import type { Annotation, ReviewStatus } from "../../model/markupRecord";
import { createAnnotation, updateAnnotation } from "../../model/operations";
import { readXfdf } from "../../xfdf/documents";
import { readPdfAnnotations } from "../reading";
import { sampleMarkups } from "../testMarkups";
import {
  dropUnreachableObjects,
  hasUnlistedMarkupAnnotations,
  type MarkupWriteOptions,
  markupsAsUpdate,
  pdfWithMarkups,
  writeMarkupAnnotations,
} from ".";

const OBJECTS = {
  1: "<< /Type /Catalog /Pages 2 0 R >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] >>",
};
const LOOK = "/Rect [0 0 9 9] /AP << /N 5 0 R >>";
/** What another program left: a square with its popup and status, a highlight without its shape, a link and a layer. */
const FOREIGN = {
  ...OBJECTS,
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Annots 4 0 R >>",
  4: "[10 0 R 11 0 R 12 0 R 13 0 R 14 0 R]",
  5: "<< /Type /XObject /Subtype /Form /BBox [0 0 9 9] /Length 10 >>\nstream\n0 0 5 5 re\nendstream",
  6: "<< /Type /OCG /Name (Walls) >>",
  10: `<< /Subtype /Square /NM (a) /T (Ann) /F 4 /OC 6 0 R /Popup 11 0 R ${LOOK} >>`,
  11: "<< /Subtype /Popup /Parent 10 0 R /Rect [0 0 9 9] >>",
  12: "<< /Subtype /Highlight /NM (odd) /Rect [0 0 9 9] >>",
  13: "<< /Subtype /Link /Rect [0 0 9 9] >>",
  14: "<< /Subtype /Text /IRT 10 0 R /State (Accepted) /Rect [0 0 9 9] >>",
};
const plain = () => plainFile(OBJECTS, "/Root 1 0 R");
const foreign = (flags = 4) => plainFile({ ...FOREIGN, 10: FOREIGN[10].replace("/F 4", `/F ${flags}`) }, "/Root 1 0 R");
const noFonts: MarkupWriteOptions = { fonts: null };

async function markupsOf(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const { xfdf } = await readPdfAnnotations(bytes);
  return xfdf === null ? [] : readXfdf(xfdf).annotations;
}

function annotationsOf(document: PDFDocument): PDFDict[] {
  const list = document.getPage(0).node.Annots();
  return Array.from({ length: list?.size() ?? 0 }, (_, index) => list!.lookup(index, PDFDict));
}

/** The entries of the page's annotations, each as PDF text. */
function entriesOf(document: PDFDocument, ...keys: string[]): string[][] {
  const text = (value: unknown) => (value as { decodeText?: () => string })?.decodeText?.() ?? String(value);
  return annotationsOf(document).map((annotation) => keys.map((key) => text(annotation.lookup(PDFName.of(key)))));
}

/** Without the texts that reading notes for writing them back alike. */
function withoutRaw(markup: Annotation): Annotation {
  return { ...markup, extras: markup.extras && withoutEmptiness({ ...markup.extras, raw: {} }) };
}

const square = (id: string, fields = {}) =>
  createAnnotation("square", { id, page: 0, box: { x1: 20, y1: 20, x2: 60, y2: 50 }, rotation: 0, ...fields });

const joined = (...parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts));

const folder = mkdtempSync(join(tmpdir(), "markups-"));
afterAll(() => rmSync(folder, { recursive: true }));

/** Has another program look for faults in the file. */
function check(bytes: Uint8Array): void {
  const file = join(folder, "checked.pdf");
  writeFileSync(file, bytes);
  const { error, stderr } = spawnSync("qpdf", ["--check", file]);
  if (!error) expect(stderr.toString()).toBe("");
}

describe("markups of every kind", () => {
  test("come back as they were", async () => {
    const markups = sampleMarkups();
    const bytes = await pdfWithMarkups(plain(), markups, noFonts);
    check(bytes);
    const read = await markupsOf(bytes);
    const isModelled = ({ type }: Annotation) => type !== "unknown";
    expect(read.filter(isModelled).map(withoutRaw)).toEqual(markups.filter(isModelled));
    expect(read).toHaveLength(markups.length);
    const again = await markupsOf(await pdfWithMarkups(bytes, read, noFonts));
    expect(again).toEqual(read);
  });

  test("are appended once", async () => {
    const markups = sampleMarkups();
    const options: MarkupWriteOptions = { ...noFonts, status: () => "rejected" };
    const bytes = plain();
    const saved = joined(bytes, (await markupsAsUpdate(bytes, markups, options))!);
    expect((await markupsAsUpdate(saved, markups, options))?.length).toBe(0);
    const moved = updateAnnotation(markups[0], { start: { x: 1, y: 1 } } as never);
    const update = (await markupsAsUpdate(saved, [moved, ...markups.slice(1)], options))!;
    expect(Buffer.from(update).toString("latin1").match(/ obj$/gm)).toHaveLength(2);
    expect((await markupsOf(joined(saved, update)))[0]).toMatchObject({ start: { x: 1, y: 1 } });
  });

  test("are not written again with another one's new characters", async () => {
    const load = async () => readFileSync(PAGE_ASSETS.get("fonts/pdf/Inter-400.ttf")!);
    const font = { family: "Inter", size: 11, colour: { r: 0, g: 0, b: 0, a: 1 } };
    const text = sampleMarkups().find(({ type }) => type === "freetext")!;
    const [first, second] = ["a", "b"].map((id) => createAnnotation("freetext", { ...text, id, font } as never));
    const saved = await pdfWithMarkups(plain(), [first, second], { fonts: load });
    const changed = updateAnnotation(second, { contents: "\u0416" });
    const update = (await markupsAsUpdate(saved, [first, changed], { fonts: load }))!;
    expect(
      Buffer.from(update)
        .toString("latin1")
        .match(/\/Subtype \/FreeText/g),
    ).toHaveLength(1);
  });
});

describe("a file that has annotations", () => {
  test("keeps those that the drawing never held, save after save", async () => {
    let bytes = foreign();
    for (let save = 0; save < 3; save++) {
      bytes = await pdfWithMarkups(bytes, [square("new")], { ...noFonts, heldIds: new Set(["a", "new"]) });
    }
    check(bytes);
    expect(entriesOf(await loadPdf(bytes), "Subtype")).toEqual([["Highlight"], ["Link"], ["Square"]]);
  });

  test("loses all others, with their popups", async () => {
    const document = await writeMarkupAnnotations(foreign(), [], noFonts);
    expect(entriesOf(document, "Subtype")).toEqual([["Link"]]);
    expect(dropUnreachableObjects(document)).toBe(7);
  });

  test("gives its markups their own appearance again while they look the same", async () => {
    const markups = (await markupsOf(foreign())).map((markup) => updateAnnotation(markup, { subject: "Door" }));
    const keepOwn = ({ id }: Annotation) => id === "a";
    const options = { ...noFonts, keepOwn, heldIds: new Set(["a"]), status: () => "accepted" as const };
    const bytes = await pdfWithMarkups(foreign(), markups, options);
    check(bytes);
    const document = await loadPdf(bytes);
    const [kept] = annotationsOf(document).filter((annotation) => annotation.has(PDFName.of("QuorvelOwnAP")));
    expect(String(kept.get(PDFName.of("AP")))).toContain("/N 5 0 R");
    expect(kept.has(PDFName.of("Popup"))).toBe(false);
    expect(entriesOf(document, "Subtype", "Subj", "State")).toEqual([
      ["Highlight", "undefined", "undefined"],
      ["Link", "undefined", "undefined"],
      ["Square", "Door", "undefined"],
      ["Text", "undefined", "Accepted"],
    ]);
    const { appearances, statuses, optional } = await readPdfAnnotations(bytes);
    expect(appearances.map(({ id }) => id)).toEqual(["a"]);
    expect([...statuses]).toEqual([["a", "accepted"]]);
    expect([...optional]).toEqual([["a", { type: "OCG", id: "6R" }]]);
  });

  test("keeps who told the status of a markup, until it changes", async () => {
    const statusNotes = async (status: ReviewStatus) => {
      const document = await writeMarkupAnnotations(noted, [square("a")], { ...noFonts, status: () => status });
      return entriesOf(document, "T", "State").filter(([, state]) => state !== "undefined");
    };
    const note = FOREIGN[14].replace("/State", "/T (Eve) /State");
    const noted = plainFile({ ...FOREIGN, 14: note }, "/Root 1 0 R");
    expect(await statusNotes("accepted")).toEqual([["Eve", "Accepted"]]);
    expect(await statusNotes("rejected")).toEqual([["", "Rejected"]]);
    expect(await statusNotes("open")).toEqual([]);
  });

  test("carries layers and flags to changed and to copied markups", async () => {
    const flags = { ...square("a").flags, print: false };
    const markups = [square("a", { flags }), square("copy", { flags }), square("new", { flags })];
    const layerFrom = (id: string) => (id === "copy" ? "a" : null);
    const document = await writeMarkupAnnotations(foreign(34), markups, { ...noFonts, layerFrom, heldIds: new Set() });
    expect(
      annotationsOf(document)
        .slice(2)
        .map((a) => `${a.get(PDFName.of("F"))} ${a.get(PDFName.of("OC"))}`),
    ).toEqual(["34 6 0 R", "34 6 0 R", "4 undefined"]);
  });

  test("isn't updated when it would go on holding what is left out", async () => {
    const options = { ...noFonts, leftOut: true };
    expect(hasUnlistedMarkupAnnotations(await loadPdf(foreign()), new Set(["a", "odd"]))).toBe(false);
    expect(await markupsAsUpdate(foreign(), [square("a")], options)).toBeNull();
    const bytes = await pdfWithMarkups(foreign(), [], options);
    expect(Buffer.from(bytes).toString("latin1")).not.toContain("(odd)");
  });
});

test("a page that stands in the file twice keeps the markups of both places", async () => {
  let bytes = plainFile({ ...OBJECTS, 2: "<< /Type /Pages /Kids [3 0 R 3 0 R] /Count 2 >>" }, "/Root 1 0 R");
  for (let save = 0; save < 2; save++) {
    bytes = await pdfWithMarkups(bytes, [...(await markupsOf(bytes)), square(`${save}`, { page: save })], noFonts);
  }
  expect((await markupsOf(bytes)).map(({ id }) => id)).toEqual(["0", "1"]);
});

test("replies point to what they answer, and reactions say so", async () => {
  const reply = (id: string, fields: object) =>
    createAnnotation("text", {
      ...{ id, page: 0, position: { x: 1, y: 30 }, icon: "Comment", open: false, count: null, inReplyTo: "a" },
      ...{ state: null, stateModel: null, replyType: "reply", ...fields },
    });
  const reaction = { contents: "\u{1f44d}", state: "Marked", stateModel: "Marked" };
  const markups = [reply("early", {}), square("a"), reply("late", { replyType: "group" }), reply("thumb", reaction)];
  const document = await writeMarkupAnnotations(plain(), markups, { ...noFonts, status: () => "completed" });
  const parents = annotationsOf(document).map((annotation) => annotation.lookup(PDFName.of("IRT")));
  expect(parents.map((parent) => annotationsOf(document).indexOf(parent as PDFDict))).toEqual([-1, -1, 1, 1, 1]);
  expect(entriesOf(document, "NM", "RT", "State")).toEqual([
    ["early", "undefined", "undefined"],
    ["a", "undefined", "undefined"],
    ["a-review-state", "undefined", "Completed"],
    ["late", "Group", "undefined"],
    ["thumb", "R", "Marked"],
  ]);
});

test("the drawing's other elements and viewports are kept", async () => {
  const geo = "<< /BBox [0 0 9 9] /Measure << /Subtype /GEO >> >>";
  const page = `${OBJECTS[3].slice(0, -2)} /VP [${geo} << /BBox [0 0 9 9] /Measure << /R (old) >> >>] >>`;
  const bytes = plainFile({ ...OBJECTS, 3: page }, "/Root 1 0 R");
  const scale = { page: { value: 1, unit: "cm" }, world: { value: 1, unit: "m" } } as const;
  const measure = toPdfMeasure({ scale, precision: { display: "decimal", places: 1 } });
  const viewports = new Map([
    [0, [{ bbox: [0, 0, 5, 5], name: "Plan", measure }]],
    [7, []],
  ]);
  const other = [makeElement("a"), makeElement("b", [["c", "d"]])];
  const document = await writeMarkupAnnotations(bytes, [], { viewports, other });
  const list = String(document.getPage(0).node.get(PDFName.of("VP")));
  expect(list.match(/GEO|old|\/RL/g)).toEqual(["GEO", "/RL"]);

  const updated = joined(bytes, (await markupsAsUpdate(bytes, [], { viewports, other }))!);
  expect(await markupsAsUpdate(updated, [], { viewports, other })).toHaveLength(0);

  const saved = await pdfWithMarkups(bytes, [], { other });
  expect(readXfdf((await readPdfAnnotations(saved)).xfdf!).other).toEqual(other);
  const key = PDFName.of("QuorvelXFDFOther");
  expect((await writeMarkupAnnotations(saved, [])).catalog.has(key)).toBe(true);
  expect((await writeMarkupAnnotations(saved, [], { other: [] })).catalog.has(key)).toBe(false);
});

/*
 * Writes markups into small handmade PDF files, reads them back and compares, both for a whole new
 * file from `pdfWithMarkups` and for the bytes that `markupsAsUpdate` appends. Most files are
 * built from `OBJECTS`, an empty page, or from `FOREIGN`, in which a test swaps single objects by
 * number. `markupsOf` reads back into the model, while `annotationsOf` and `entriesOf` show the
 * raw dictionaries of the first page. Many tests save repeatedly, because a save has to recognise
 * what the one before it wrote. An update of length 0 means that nothing had changed, and null
 * that the file can't be updated by appending.
 */
import { readFileSync } from "node:fs";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import { makeElement } from "@quorvel/core/guardedXml";
import { toPdfMeasure } from "@quorvel/measure/scales/pdfMeasure";
import { makeScale } from "@quorvel/measure/scales/scale";
import {
  loadPdfAsIs,
  PDFArray,
  PDFDict,
  type PDFDocument,
  PDFName,
  type PDFRawStream,
  PDFStream,
  savePdfAsIs,
} from "@quorvel/pdf/library/pdfLibrary";
import { plainFile } from "@quorvel/pdf/security/testFiles";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { describe, expect, test, vi } from "vitest";
import { PAGE_ASSETS } from "../../../../../scripts/pageAssets.mjs";
import { moveMarkup, rotateAnnotation } from "../../geometry/bounds/moveAndReshape";
import { withoutEmptiness } from "../../model/data-records/hatchSettings";
import type { Annotation, ReviewStatus } from "../../model/markupRecord";
import { createAnnotation, updateAnnotation } from "../../model/operations/createAndUpdate";
import { readXfdf } from "../../xfdf/documents";
import { OWN_XFDF_KEY } from "../ownKeys";
import { markupEntries, pageAnnotations } from "../reading/markupEntries";
import { readPdfAnnotations } from "../reading/readPdfAnnotations";
import { markupsAsUpdate } from "../save-update/markupUpdate";
import { sampleMarkups } from "../testMarkups";
import { sampleMeasures } from "../testMeasures";
import type { MarkupWriteOptions } from "./markupWriteOptions";
import { withMissingLooks } from "./missingLooks";
import { dropUnreachableObjects } from "./objectGraph";
import { pdfWithMarkups } from "./pdfWithMarkups";
import { hasUnlisted } from "./unlisted";
import { writeMarkupAnnotations } from "./writeMarkupAnnotations";

const OBJECTS = {
  1: "<< /Type /Catalog /Pages 2 0 R >>",
  2: "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
  3: "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] >>",
};
/**
 * The appearance is object 5, so a test can tell by `5 0 R` whether an annotation still has the
 * look that it came with. A file that uses this text must hold that object.
 */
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
/**
 * The flags are swapped by text, so `/F 4` has to stay in object 10 exactly as it is spelled
 * there.
 */
const foreign = (flags = 4) => plainFile({ ...FOREIGN, 10: FOREIGN[10].replace("/F 4", `/F ${flags}`) }, "/Root 1 0 R");
/**
 * Null is not the same as leaving `fonts` out: undefined would bring in the default fetcher of
 * `writeMarkupsInto`.
 */
const noFonts: MarkupWriteOptions = { fonts: null };

async function markupsOf(bytes: Uint8Array): Promise<readonly Annotation[]> {
  const { xfdf } = await readPdfAnnotations(bytes);
  return xfdf === null ? [] : readXfdf(xfdf).annotations;
}

/**
 * Looks at page 0 alone. Without `/Annots` the length is 0, so the callback with `list!` doesn't
 * run. An entry that isn't a dictionary makes `lookup` throw, which fails the test.
 */
function annotationsOf(document: PDFDocument): PDFDict[] {
  const list = document.getPage(0).node.Annots();
  return Array.from({ length: list?.size() ?? 0 }, (_, index) => list!.lookup(index, PDFDict));
}

/** The entries of the page's annotations, each as PDF text. */
function entriesOf(document: PDFDocument, ...keys: string[]): string[][] {
  // Names and strings are decoded, so `/Square` becomes "Square". A key that an annotation lacks
  // becomes the text "undefined", which is what the expectations below compare with.
  const text = (value: unknown) => (value as { decodeText?: () => string })?.decodeText?.() ?? String(value);
  return annotationsOf(document).map((annotation) => keys.map((key) => text(annotation.lookup(PDFName.of(key)))));
}

/** Without the texts that reading notes for writing them back alike. */
function withoutRaw(markup: Annotation): Annotation {
  return { ...markup, extras: markup.extras && withoutEmptiness({ ...markup.extras, raw: {} }) };
}

/**
 * `fields` are spread last, so they win over the id, page, box and rotation given here. The box is
 * 40 wide and 30 high.
 */
const square = (id: string, fields = {}) =>
  createAnnotation("square", { id, page: 0, box: { x1: 20, y1: 20, x2: 60, y2: 50 }, rotation: 0, ...fields });

/**
 * An update is just the bytes that go behind a file. It fits no other bytes than those it was made
 * from, so tests join it to the same ones.
 */
const joined = (...parts: Uint8Array[]) => new Uint8Array(Buffer.concat(parts));

describe("markups of every kind", () => {
  test("come back as they were", async () => {
    const markups = sampleMarkups();
    const bytes = await pdfWithMarkups(plain(), markups, noFonts);
    expect(faultsOf(bytes)).toBe("");
    const read = await markupsOf(bytes);
    // Markups of type "unknown" are left out of the comparison with the samples, but the count
    // below includes them, so none may get lost. The second round compares everything, the raw
    // texts too: what was read once must come back exactly.
    const isModelled = ({ type }: Annotation) => type !== "unknown";
    expect(read.filter(isModelled).map(withoutRaw)).toEqual(markups.filter(isModelled));
    expect(read).toHaveLength(markups.length);
    const again = await markupsOf(await pdfWithMarkups(bytes, read, noFonts));
    expect(again).toEqual(read);
  });

  test("take the room of their picture, whoever made them", async () => {
    // The author brings together a letter beyond Latin-1, a surrogate pair, and the brackets and
    // backslash that PDF strings must escape. The contents are 21 characters a thousand times
    // over, so 21,000. The limit of 25,000 below has room for that text once, but not for two hex
    // digits per character, which would be 42,000.
    const fields = { author: "Łukasz 😀 (a\\b)", contents: "as long as a picture ".repeat(1000) };
    const bytes = await pdfWithMarkups(plain(), [square("a", fields)], noFonts);
    const [annotation] = annotationsOf(await loadPdfAsIs(bytes));
    expect(`${annotation!.get(PDFName.of(OWN_XFDF_KEY))}`.length).toBeLessThan(25_000);
    expect(await markupsOf(bytes)).toMatchObject([fields]);
  });

  test("are appended once", async () => {
    const markups = sampleMarkups();
    const options: MarkupWriteOptions = { ...noFonts, status: () => "rejected" };
    const bytes = plain();
    const saved = joined(bytes, (await markupsAsUpdate(bytes, markups, options))!);
    // The status notes count here as well: "rejected" is told for the markups already, so a second
    // save with the same options has nothing to add.
    expect((await markupsAsUpdate(saved, markups, options))?.length).toBe(0);
    const moved = updateAnnotation(markups[0], { start: { x: 1, y: 1 } } as never);
    const update = (await markupsAsUpdate(saved, [moved, ...markups.slice(1)], options))!;
    // The pattern counts object headers at the ends of lines. Moving one markup may write two
    // objects and must leave those of its neighbours alone, although the update is made from the
    // whole list.
    expect(Buffer.from(update).toString("latin1").match(/ obj$/gm)).toHaveLength(2);
    const [first, ...others] = await markupsOf(joined(saved, update));
    expect(first).toMatchObject({ start: { x: 1, y: 1 } });
    expect(others.map(({ id }) => id)).toEqual(markups.slice(1).map(({ id }) => id));
  });

  test("are not written again with another one's new characters", async () => {
    const load = async () => readFileSync(PAGE_ASSETS.get("fonts/pdf/Inter-400.ttf")!);
    const font = { family: "Inter", size: 11, colour: { r: 0, g: 0, b: 0, a: 1 } };
    const text = sampleMarkups().find(({ type }) => type === "freetext")!;
    const [first, second] = ["a", "b"].map((id) => createAnnotation("freetext", { ...text, id, font } as never));
    const saved = await pdfWithMarkups(plain(), [first, second], { fonts: load });
    // This letter is Cyrillic and in neither of the saved texts, so the font needs a character
    // that it didn't need before. Both texts use that font, yet the unchanged one must not be
    // written again, which is why one `/FreeText` is expected.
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
    // Its highlight has no shape to be read, and here the name of another annotation.
    let bytes = plainFile({ ...FOREIGN, 12: FOREIGN[12].replace("odd", "a") }, "/Root 1 0 R");
    // The square `a` is held but not among the markups, so it goes with its popup and status note.
    // The highlight has the same name and stays, because it can't be read as a markup. From the
    // second round on, `new` is already in the file and has to be replaced: one square is left in
    // the end, not three.
    for (let save = 0; save < 3; save++) {
      bytes = await pdfWithMarkups(bytes, [square("new")], { ...noFonts, heldIds: new Set(["a", "new"]) });
    }
    expect(faultsOf(bytes)).toBe("");
    expect(entriesOf(await loadPdfAsIs(bytes), "Subtype")).toEqual([["Highlight"], ["Link"], ["Square"]]);
  });

  test("loses all others, with their popups", async () => {
    const document = await writeMarkupAnnotations(foreign(), [], noFonts);
    // Without `heldIds` every markup in the file gives way. The link is no markup of the list and
    // keeps its place. Among the seven objects dropped below are the appearance 5 and the layer 6,
    // to which nothing but the square referred.
    expect(entriesOf(document, "Subtype")).toEqual([["Link"]]);
    expect(dropUnreachableObjects(document)).toBe(7);
  });

  test("gives its markups their own appearance again while they look the same", async () => {
    const markups = (await markupsOf(foreign())).map((markup) => updateAnnotation(markup, { subject: "Door" }));
    const keepOwn = ({ id }: Annotation) => id === "a";
    // `heldIds` names the square alone, so the highlight stays as it is. The status asked for is
    // the one that note 14 tells already, so that note stays and no second one joins it.
    const options = { ...noFonts, keepOwn, heldIds: new Set(["a"]), status: () => "accepted" as const };
    const bytes = await pdfWithMarkups(foreign(), markups, options);
    expect(faultsOf(bytes)).toBe("");
    const document = await loadPdfAsIs(bytes);
    const [kept] = annotationsOf(document).filter((annotation) => annotation.has(PDFName.of("QuorvelOwnAP")));
    expect(String(kept.get(PDFName.of("AP")))).toContain("/N 5 0 R");
    expect(String(kept.get(PDFName.of("Popup")))).toBe("11 0 R");
    // The order is that of the file: a rewritten markup keeps its place in the list, and the popup
    // and the status note stay where they were.
    expect(entriesOf(document, "Subtype", "Subj", "State")).toEqual([
      ["Square", "Door", "undefined"],
      ["Popup", "undefined", "undefined"],
      ["Highlight", "undefined", "undefined"],
      ["Link", "undefined", "undefined"],
      ["Text", "undefined", "Accepted"],
    ]);
    const { appearances, decisions, optional } = await readPdfAnnotations(bytes);
    expect(appearances.map(({ id }) => id)).toEqual(["a"]);
    expect([...decisions].map(([id, told]) => [id, told.at(-1)?.status])).toEqual([["a", "accepted"]]);
    // The layer is named by its object, `6 0 R`, and must survive the rewriting of the square that
    // refers to it.
    expect([...optional]).toEqual([["a", { type: "OCG", id: "6R" }]]);
  });

  test("moves a note with the icon that it has there, until it gets another colour", async () => {
    const note = "<< /Subtype /Text /NM (a) /Name /Note /C [1 0 0] /Rect [0 0 9 9] /AP << /N 5 0 R >> >>";
    const marked = "<< /Subtype /Text /NM (b) /IRT 10 0 R /State (Marked) /StateModel (Marked) /Rect [0 0 9 9] >>";
    const page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Annots [10 0 R 12 0 R] >>";
    const file = plainFile({ ...OBJECTS, 3: page, 5: FOREIGN[5], 10: note, 12: marked }, "/Root 1 0 R");
    const markups = await markupsOf(file);
    const saved = async (colour: string) => {
      const changed = markups.map((markup) =>
        updateAnnotation(markup, {
          position: { x: 40, y: 49 },
          ...(markup.id === "a" && { colour: parseHexColour(colour)! }),
        }),
      );
      const document = await writeMarkupAnnotations(file, changed, noFonts);
      const [first] = annotationsOf(document);
      const look = String(first.lookup(PDFName.of("AP"), PDFDict).get(PDFName.of("N")));
      return [look === "5 0 R", String(first.get(PDFName.of("Rect"))), entriesOf(document, "State", "StateModel")[1]];
    };
    // The position is the upper left corner. With the old icon of 9 by 9, (40, 49) gives a
    // rectangle from 40 to 49 both ways. `#FF0000` equals the `/C [1 0 0]` of the file, so that
    // icon is kept. Green needs a new one, which is 24 by 24 and hangs from the same corner: 40 to
    // 64 across and 25 to 49 up.
    expect(await saved("#FF0000")).toEqual([true, "[ 40 40 49 49 ]", ["Marked", "Marked"]]);
    expect(await saved("#00FF00")).toEqual([false, "[ 40 25 64 49 ]", ["Marked", "Marked"]]);
  });

  test("leaves a moved note without a look whose icon others draw by its name, but for those who need one", async () => {
    const page = "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 800 500] /Annots [10 0 R 12 0 R] >>";
    const note = (name: string) => `<< /Subtype /Text /NM (${name}) /Name /${name} /Rect [0 0 18 20] >>`;
    const file = plainFile({ ...OBJECTS, 3: page, 10: note("Check"), 12: note("Comment") }, "/Root 1 0 R");
    const moved = (await markupsOf(file)).map((markup) => updateAnnotation(markup, { position: { x: 40, y: 60 } }));
    const saved = await pdfWithMarkups(file, moved, noFonts);
    const looks = (document: PDFDocument) =>
      entriesOf(document, "Name", "AP").map(([name, look]) => [name, look !== "undefined"]);
    const document = await loadPdfAsIs(saved);
    // Of the two, "Check" is the icon that others draw by its name, so it goes without an
    // appearance, whereas "Comment" gets one. This has to be checked before `withMissingLooks`
    // runs, since that changes the same document.
    expect(looks(document)).toEqual([
      ["Check", false],
      ["Comment", true],
    ]);
    // The size of 18 by 20 stays while the upper left corner goes to (40, 60), hence 40 to 58
    // across and 40 to 60 up.
    expect(entriesOf(document, "Rect")[0]).toEqual(["[ 40 40 58 60 ]"]);

    const again = await markupsOf(saved);
    expect(await markupsAsUpdate(saved, again, noFonts)).toHaveLength(0);
    // Two ways to the same end: `drawsNamedIcons` has the looks drawn while writing, and
    // `withMissingLooks` adds them to the document that was saved without them.
    const drawn = await writeMarkupAnnotations(saved, again, { ...noFonts, drawsNamedIcons: true });
    await withMissingLooks(saved, document);
    for (const shown of [drawn, document])
      expect(looks(shown)).toEqual([
        ["Check", true],
        ["Comment", true],
      ]);
  });

  test("keeps what others added to a markup that has changed", async () => {
    // `/F 132` is 128 for locked and 4 for print. `/Theirs` stands for a key that the model knows
    // nothing of, and `/P` for one that it has no use for.
    const theirs = FOREIGN[10].replace("/F 4", "/F 132 /Border [0 0 3] /P 3 0 R /Theirs << /Room 12 >>");
    const file = plainFile({ ...FOREIGN, 10: theirs }, "/Root 1 0 R");
    const keysWith = async (patch: object) => {
      const [markup] = await markupsOf(file);
      const changed = updateAnnotation(markup, patch);
      const document = await writeMarkupAnnotations(file, [changed], { ...noFonts, heldIds: new Set(["a"]) });
      const [annotation] = annotationsOf(document);
      return ["Theirs", "P", "F", "Border"].map((key) =>
        annotation.get(PDFName.of(key))?.toString().replace(/\s+/g, " "),
      );
    };
    // It was locked, and stays so until somebody unlocks it here.
    expect(await keysWith({ strokeWidth: 5 })).toEqual(["<< /Room 12 >>", "3 0 R", "132", undefined]);
    // Unlocking takes the 128 out of 132 and leaves 4. `/Border` is gone in both cases, while the
    // foreign key and the page reference come through.
    const flags = { ...square("a").flags, locked: false };
    expect(await keysWith({ flags })).toEqual(["<< /Room 12 >>", "3 0 R", "4", undefined]);
  });

  test("keeps the picture on a stamp that was moved", async () => {
    const file = plainFile({ ...FOREIGN, 10: FOREIGN[10].replace("Square", "Stamp") }, "/Root 1 0 R");
    const [stamp] = await markupsOf(file);
    let bytes = file;
    for (const distance of [10, 20]) {
      // Both moves start from the stamp as it was first read, so the second ends at 20 and not at
      // 30. The bytes do grow from round to round: the second update meets a stamp written by the
      // first, and its picture must still be there.
      const moved = moveMarkup(stamp, distance, 0);
      bytes = joined(bytes, (await markupsAsUpdate(bytes, [moved], { ...noFonts, heldIds: new Set(["a"]) }))!);
      const { appearances } = await readPdfAnnotations(bytes);
      expect(appearances).toMatchObject([{ id: "a", rect: { x1: distance, x2: distance + 9 } }]);
    }
  });

  test("turns the picture on a stamp with it", async () => {
    let bytes = plainFile({ ...FOREIGN, 10: FOREIGN[10].replace("Square", "Stamp") }, "/Root 1 0 R");
    // The turns add up, since each round reads the stamp from the last save. After 90 and 45 it
    // stands at 135 degrees, where the cosine is about -0.7 and the sine 0.7, which gives [-0.7
    // 0.7 -0.7 -0.7]. Turning by -135 brings back the identity.
    for (const [turn, matrix] of [
      [90, [0, 1, -1, 0, 0, 0]],
      [45, [-0.7, 0.7, -0.7, -0.7, 0, 0]],
      [-135, [1, 0, 0, 1, 0, 0]],
    ] as const) {
      const [stamp] = await markupsOf(bytes);
      const options = { ...noFonts, heldIds: new Set(["a"]) };
      bytes = joined(bytes, (await markupsAsUpdate(bytes, [rotateAnnotation(stamp, turn)], options))!);
      const [annotation] = annotationsOf(await loadPdfAsIs(bytes));
      const look = annotation.lookup(PDFName.of("AP"), PDFDict).lookup(PDFName.of("N"), PDFStream).dict;
      const written = look.lookup(PDFName.of("Matrix"), PDFArray).asArray();
      // Rounds to one decimal place. The `|| 0` makes 0 of -0, which `toEqual` would otherwise
      // tell apart.
      expect(written.map((value) => Math.round(10 * Number(value)) / 10 || 0)).toEqual(matrix);
    }
  });

  test("needs no fonts for what keeps its own appearance", async () => {
    // The contents are UTF-16 with a byte order mark and hold a character outside Latin, so
    // drawing the text anew has to ask for a font. The fetcher gives null, and the write must get
    // through even so.
    const note = `<< /Subtype /FreeText /NM (a) /Contents <FEFF65E5> ${LOOK} >>`;
    const file = plainFile({ ...FOREIGN, 10: note }, "/Root 1 0 R");
    const markups = await markupsOf(file);
    const fonts = vi.fn(async () => null);
    await pdfWithMarkups(file, markups, { fonts, keepOwn: ({ id }) => id === "a" });
    expect(fonts).not.toHaveBeenCalled();
    await pdfWithMarkups(file, markups, { fonts });
    expect(fonts).toHaveBeenCalled();
  });

  test("keeps everybody's decisions about a markup, and the newest counts", async () => {
    // With `by` left out, the markup has a status but no history, as if nobody here had decided.
    // The notes come back as pairs of author and state, without the annotations that have no
    // state.
    const statusNotes = async (status: ReviewStatus, by?: string) => {
      const change = { status, author: by ?? "", date: "2030-01-01T10:00:00.250Z" };
      const markup = square("a", { data: by === undefined ? {} : { "review.history": [change] } });
      const document = await writeMarkupAnnotations(noted, [markup], { ...noFonts, status: () => status });
      const { decisions } = await readPdfAnnotations(await savePdfAsIs(document));
      // "open" without a decision takes nothing back: Eve's note in the file goes on counting, so
      // the newest status is still "accepted".
      expect(decisions.get("a")?.at(-1)?.status).toBe(status === "open" && by === undefined ? "accepted" : status);
      return entriesOf(document, "T", "State").filter(([, state]) => state !== "undefined");
    };
    const note = FOREIGN[14].replace("/State", "/T (Eve) /State");
    const noted = plainFile({ ...FOREIGN, 14: note }, "/Root 1 0 R");
    expect(await statusNotes("accepted")).toEqual([["Eve", "Accepted"]]);
    const eve = ["Eve", "Accepted"];
    expect(await statusNotes("rejected")).toEqual([eve, ["", "Rejected"]]);
    expect(await statusNotes("open")).toEqual([eve]); // nobody here has looked at it
    // A decision for "open" is written as the state "None" beside Eve's note, because it is Ann's
    // own and doesn't replace what somebody else said.
    expect(await statusNotes("open", "Ann")).toEqual([eve, ["Ann", "None"]]);
    // One author has one note: when Eve changes her mind, her "Accepted" gives way to "Rejected"
    // instead of standing beside it.
    expect(await statusNotes("rejected", "Eve")).toEqual([["Eve", "Rejected"]]);
  });

  test("forgets a decision that was saved and then undone, and keeps all others", async () => {
    const change = (status: ReviewStatus, author: string, second: number) => {
      return { status, author, date: new Date(Date.UTC(2030, 0, 1, 10, 0, second, 250)).toISOString() };
    };
    const [eve, ann] = [change("accepted", "Eve", 1), change("rejected", "Ann", 5)];
    let bytes = plain();
    // Saves on top of the bytes of the call before, so the order of the calls matters. The result
    // begins with whether anything was appended, then come the status notes. The fixed times keep
    // the markup the same, so that the history alone can call for an update.
    const save = async (...history: (typeof eve)[]) => {
      const status = history.at(-1)?.status ?? "open";
      const markup = square("a", { createdAt: 0, modifiedAt: 0, data: { "review.history": history } });
      const update = (await markupsAsUpdate(bytes, [markup], { ...noFonts, status: () => status }))!;
      bytes = joined(bytes, update);
      const notes = entriesOf(await loadPdfAsIs(bytes), "T", "State").slice(1);
      return [update.length > 0, ...notes.map((note) => note.join(" "))];
    };
    expect(await save(eve)).toEqual([true, "Eve Accepted"]);
    expect(await save(eve, ann)).toEqual([true, "Eve Accepted", "Ann Rejected"]);
    expect(await save(eve, ann)).toEqual([false, "Eve Accepted", "Ann Rejected"]);
    // Ann's "Rejected" is in the file but no longer in the history, and the status is "accepted"
    // again, so her note is undone. Eve's is known and stays. The empty history after it takes
    // hers out, too.
    expect(await save(eve)).toEqual([true, "Eve Accepted"]);
    expect(await save()).toEqual([true]);
    // Colleagues have decided one after the other before anybody saved.
    await save(eve);
    const [otto, mia] = [change("completed", "Otto", 6), change("accepted", "Mia", 7)];
    const all = ["Eve Accepted", "Ann Rejected", "Otto Completed"];
    // Ann's and Otto's decisions are both new to the file, though the status tells just the last
    // of them. Each must get its note, in the order of the history.
    expect(await save(eve, ann, otto)).toEqual([true, ...all]);
    expect(await save(eve, ann, otto, mia)).toEqual([true, ...all, "Mia Accepted"]);
    expect(await save(eve, ann, otto, mia)).toEqual([false, ...all, "Mia Accepted"]);
  });

  test("keeps what another program tells of the status of an answer", async () => {
    const answer = "<< /Subtype /Text /NM (b) /IRT 10 0 R /Contents (Why?) /Rect [0 0 9 9] >>";
    // Note 14 is made to point to the answer `b`, which itself answers the square. The status
    // given below is "open", but for an answer `staying` gives "all" before it looks at any
    // status, so "Accepted" must remain.
    const file = plainFile({ ...FOREIGN, 12: answer, 14: FOREIGN[14].replace("10 0 R", "12 0 R") }, "/Root 1 0 R");
    const document = await writeMarkupAnnotations(file, await markupsOf(file), { ...noFonts, status: () => "open" });
    expect(entriesOf(document, "State").flat()).toContain("Accepted");
  });

  test("tells a decision about a member of a group once, as the group's", async () => {
    const member = "<< /Subtype /Square /NM (b) /IRT 10 0 R /RT /Group /Rect [0 0 9 9] >>";
    const file = plainFile({ ...FOREIGN, 12: member, 14: FOREIGN[14].replace("10 0 R", "12 0 R") }, "/Root 1 0 R");
    // The note hangs on the member `b`, for which this function says "open", while the first of
    // the group is "accepted". One note has to come out: not the old one beside a new one, and not
    // none.
    const status = ({ inReplyTo }: Annotation) => (inReplyTo === null ? "accepted" : "open");
    const document = await writeMarkupAnnotations(file, await markupsOf(file), { ...noFonts, status });
    const states = entriesOf(document, "State").flat();
    expect(states.filter((state) => state !== "undefined")).toEqual(["Accepted"]);
  });

  test("tells the status of a markup again that was deleted, saved and brought back", async () => {
    const markups = await markupsOf(foreign());
    // `untouched` says yes to everything, as if the file still had the markup. After the save
    // without it there is no entry left that could be untouched, so its status has to be written
    // again.
    const options: MarkupWriteOptions = {
      ...{ ...noFonts, heldIds: new Set(["a"]), objectOf: () => "10R" },
      ...{ untouched: () => true, status: () => "accepted" },
    };
    const without = joined(foreign(), (await markupsAsUpdate(foreign(), [], options))!);
    const saved = joined(without, (await markupsAsUpdate(without, markups, options))!);
    const { decisions } = await readPdfAnnotations(saved);
    expect(decisions.get("a")?.at(-1)?.status).toBe("accepted");
  });

  test("carries layers and flags to changed and to copied markups", async () => {
    const flags = { ...square("a").flags, print: false };
    const markups = [square("a", { flags }), square("copy", { flags }), square("new", { flags })];
    const layerFrom = (id: string) => (id === "copy" ? "a" : null);
    // Flags of 34 are 32 and 2, for no view and hidden, without the 4 for print. `layerFrom` names
    // the markup from which the copy takes its layer, and gives null for the others.
    const document = await writeMarkupAnnotations(foreign(34), markups, { ...noFonts, layerFrom, heldIds: new Set() });
    // The four gaps pass over the popup, the highlight, the link and the status note, which stay
    // where they were. The square in front is the changed one, and what comes behind them was
    // added in the order of the list.
    const [changed, , , , , ...added] = annotationsOf(document);
    const entries = [changed, ...added].map((a) => `${a.get(PDFName.of("F"))} ${a.get(PDFName.of("OC"))}`);
    expect(entries).toEqual(["34 6 0 R", "34 6 0 R", "4 undefined"]);
  });

  test("gets the looks that its markups lack, in the document that is at hand", async () => {
    const circle = "<< /Subtype /Circle /NM (bare) /C [1 0 0] /Rect [0 0 9 9] >>";
    const file = plainFile({ ...FOREIGN, 12: circle }, "/Root 1 0 R");
    const document = await loadPdfAsIs(file);
    const looks = () => annotationsOf(document).map((annotation) => annotation.has(PDFName.of("AP")));
    expect(looks()).toEqual([true, false, false, false, false]);
    // The document itself comes back when a look was added to it, and null when there was nothing
    // to do, as in the second call. The popup, the link and the status note get none.
    expect(await withMissingLooks(file, document)).toBe(document);
    expect(looks()).toEqual([true, false, true, false, false]);
    expect(await withMissingLooks(file, document)).toBeNull();
  });

  test("isn't updated when it would go on holding what is left out", async () => {
    const options = { ...noFonts, leftOut: true };
    // `hasUnlisted` is false as long as the ids cover the markups of the file. With the square
    // alone, `odd` would be left out.
    expect(hasUnlisted(markupEntries(await loadPdfAsIs(foreign())), new Set(["a", "odd"]))).toBe(false);
    // An update keeps the old bytes in front, and with them the highlight that was to be left out.
    // So `leftOut` gives null here, and the whole file is written anew below.
    expect(await markupsAsUpdate(foreign(), [square("a")], options)).toBeNull();
    const bytes = await pdfWithMarkups(foreign(), [], options);
    expect(Buffer.from(bytes).toString("latin1")).not.toContain("(odd)");
  });
});

describe("a damaged file", () => {
  // `more` goes into the dictionary as it is, so that a case can put stray bytes and brackets
  // there. `parent` is for trees that point the wrong way.
  const page = (more = "", parent = "2 0 R") => `<< /Type /Page /Parent ${parent} /MediaBox [0 0 800 500] ${more} >>`;
  const link = "<< /Subtype /Link /Rect [0 0 9 9] >>";
  /** The objects, the links on each page, and what must still stand in the file word for word. */
  const cases: Record<string, [Readonly<Record<number, string>>, readonly number[], string?]> = {
    "lists annotations that are lost": [{ 3: page(), 4: page("/Annots [7 0 R 9 0 R]") }, [0, 0]],
    "paints with what is lost": [
      { 3: page(), 4: page("/Contents 7 0 R /Resources << /XObject << /X 8 0 R >> >>") },
      [0, 0],
    ],
    "has a bad byte in a list of annotations": [
      { 3: page("/Annots 6 0 R"), 4: page(), 5: link, 6: "[5 0 R 7 0 R\x83 5 0 R]" },
      [1, 0],
      "7 0 R\x83",
    ],
    "has a bad byte in a page": [
      { 3: page("/Rotate 0x /Annots [5 0 R]"), 4: page("/Tabs y /S"), 5: link },
      [1, 0],
      "/Tabs y /S",
    ],
    "has a bad byte in its page tree": [
      { 2: "<< /Type /Pages /Count 2x/Kids [3 0 R 4 0 R] >>", 3: page(), 4: page() },
      [0, 0],
      "2x/Kids",
    ],
    "has lost a key of a page": [{ 3: page("x << /Tabs /S >>"), 4: page() }, [0, 0], "<<\n/Tabs /S\n>>"],
    "has a bad byte where a page names its content": [
      { 3: page("/Contents 7\x91 0 R"), 4: page() },
      [0, 0],
      "/QuorvelUnread [ 7 <91>",
    ],
    "has a bracket too many in a page": [
      { 3: page("/Resources << x [Q /Font 7 0 R >> /Annots [5 0 R]"), 4: page(), 5: link },
      [1, 0],
      "/Font 7 0 R",
    ],
    "lacks the end of a page": [{ 3: `${page()}\ne\\dobj`, 4: page("/Annots [5 0 R]"), 5: link }, [0, 1]],
    "has its catalogue for a parent": [{ 3: page("", "1 0 R"), 4: page("", "3 0 R") }, [0, 0]],
    "is a page without a tree": [{ 1: "<< /Type /Catalog /Pages 3 0 R >>", 3: page("/Annots [5 0 R]"), 5: link }, [1]],
    "gives a key twice": [{ 3: page("/Annots [] /Annots [5 0 R]"), 4: page(), 5: link }, [1, 0]],
    "has a list behind two references": [
      { 3: page("/Annots 6 0 R"), 4: page(), 5: link, 6: "7 0 R", 7: "[5 0 R 6 0 R]" },
      [1, 0],
    ],
    "has an annotation in place of a list": [{ 3: page("/Annots 5 0 R"), 4: page(), 5: link }, [1, 0]],
  };

  test.each(Object.entries(cases))(
    "that %s keeps all it has, and gets its markup where it belongs",
    async (_, given) => {
      const [objects, links, kept = ""] = given;
      const tree = "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>";
      // The objects of a case are spread last, so they can replace the pages and also the tree
      // with its two kids, or the catalogue.
      const file = plainFile({ ...OBJECTS, 2: tree, ...objects }, "/Root 1 0 R");
      const update = await markupsAsUpdate(file, [square("new")], noFonts);
      // Each case is saved both ways, as appended bytes and as a whole file, and the same must
      // hold for either.
      const saved = [joined(file, update!), await pdfWithMarkups(file, [square("new")], noFonts)];
      for (const bytes of saved) {
        const document = await loadPdfAsIs(bytes);
        // Entries of the list that lead to no dictionary are passed over, so references to lost
        // objects don't count.
        const subtypesOn = ({ node }: { node: PDFDict }) =>
          pageAnnotations(node).flatMap((entry) => {
            const annotation = document.context.lookup(entry);
            return annotation instanceof PDFDict ? [String(annotation.get(PDFName.of("Subtype")))] : [];
          });
        const expected = links.map((count) => Array(count).fill("/Link"));
        // The new square belongs to page 0, behind the links that could be saved there.
        expected[0].push("/Square");
        // The same link can be listed twice.
        expect(document.getPages().map((place) => [...new Set(subtypesOn(place))])).toEqual(expected);
        expect(Buffer.from(bytes).toString("latin1")).toContain(kept);
        // Some cases refer to an object 7 that the file doesn't have. If a new object were given
        // that number, the page would suddenly paint with it. So the contents of the last page
        // must still lead nowhere after the save.
        const contents = document.getPages().at(-1)!.node.lookup(PDFName.of("Contents"));
        expect(contents).toBeUndefined();
      }
    },
  );
});

test("an annotation that a page lists twice stays so", async () => {
  // The replacement hits the first `>>`, which is the end of the page here. An inner dictionary
  // before it would take the list instead.
  const objects = { ...OBJECTS, 3: OBJECTS[3].replace(">>", "/Annots [5 0 R 5 0 R] >>"), 5: "<< /Subtype /Link >>" };
  const document = await writeMarkupAnnotations(plainFile(objects, "/Root 1 0 R"), [square("new")], noFonts);
  expect(pageAnnotations(document.getPages()[0].node).map(String)).toEqual(["5 0 R", "5 0 R", expect.any(String)]);
});

test("a page that stands in the file twice keeps the markups of both places", async () => {
  // Both kids are object 3, so pages 0 and 1 share one dictionary and one list of annotations.
  // Each round writes back what it has read and adds a square on the page of that number. Every
  // square must come back once, not once for each place of the page.
  let bytes = plainFile({ ...OBJECTS, 2: "<< /Type /Pages /Kids [3 0 R 3 0 R] /Count 2 >>" }, "/Root 1 0 R");
  for (let save = 0; save < 2; save++) {
    bytes = await pdfWithMarkups(bytes, [...(await markupsOf(bytes)), square(`${save}`, { page: save })], noFonts);
  }
  expect((await markupsOf(bytes)).map(({ id }) => id)).toEqual(["0", "1"]);
});

test("pages that share their annotations keep a markup each, with its status", async () => {
  const page = FOREIGN[3];
  // Two different pages name the same list, object 4. Its square is therefore read once for each,
  // and the second one gets an id of its own, `pdf-1-10`. Each round checks the statuses before it
  // saves, so a note that was lost or attached to the wrong copy would show in the next.
  let bytes = plainFile({ ...FOREIGN, 2: "<< /Type /Pages /Kids [3 0 R 7 0 R] /Count 2 >>", 7: page }, "/Root 1 0 R");
  for (let save = 0; save < 3; save++) {
    const statuses = [...(await readPdfAnnotations(bytes)).decisions].map(([id, told]) => [id, told.at(-1)?.status]);
    expect(statuses).toEqual(["a", "pdf-1-10"].map((id) => [id, "accepted"]));
    bytes = await pdfWithMarkups(bytes, await markupsOf(bytes), { ...noFonts, status: () => "accepted" });
  }
});

test("a measured circle keeps its size for others when its label reaches out of it", async () => {
  const settings = { scale: makeScale(1, "pt", 1, "pt"), precision: { display: "decimal", places: 2 } } as const;
  const circle = createAnnotation("circle", {
    page: 0,
    box: { x1: 100, y1: 100, x2: 120, y2: 120 },
    rotation: 0,
    measure: { kind: "ellipse", settings, label: "" },
    data: { "takeoff.kind": "radius" },
  });
  const document = await writeMarkupAnnotations(plain(), [circle], noFonts);
  const [annotation] = annotationsOf(document);
  // The circle itself is 20 wide, so a rectangle of more than 30 shows that the label is included
  // in it.
  expect(annotation.lookup(PDFName.of("Rect"), PDFArray).asRectangle().width).toBeGreaterThan(30);
  // Without the entry of our own, the reader has to work out the box from what other programs see.
  // It must find 100 to 120 again and not the wider rectangle.
  annotation.delete(PDFName.of(OWN_XFDF_KEY));
  expect(await markupsOf(await savePdfAsIs(document))).toMatchObject([
    { type: "circle", box: { x1: 100, y1: 100, x2: expect.closeTo(120), y2: expect.closeTo(120) } },
  ]);
});

test("a numbered count marker is drawn anew when its number changes", async () => {
  const [first, second] = [1, 2].map((createdAt) =>
    createAnnotation("text", {
      id: `${9 - createdAt}`,
      page: 0,
      position: { x: 100, y: 100 * createdAt },
      icon: "Comment",
      open: false,
      state: null,
      stateModel: null,
      count: { group: "Doors" },
      createdAt,
      data: { "takeoff.countStyle": { shape: "circle", size: 14, label: "", numbered: true } },
    }),
  );
  const lastLook = async (bytes: Uint8Array) => {
    const look = annotationsOf(await loadPdfAsIs(bytes))
      .at(-1)
      ?.lookup(PDFName.of("AP"), PDFDict)
      .lookup(PDFName.of("N"));
    return (look as PDFRawStream).contents;
  };
  const both = await pdfWithMarkups(plain(), [first, second], noFonts);
  expect(await markupsAsUpdate(both, await markupsOf(both), noFonts)).toHaveLength(0);
  // Without the first marker the second becomes number 1 instead of 2, though nothing in its own
  // record has changed. Its look must differ, and after this save another one finds nothing to do.
  const alone = await pdfWithMarkups(both, [second], noFonts);
  expect(await lastLook(alone)).not.toEqual(await lastLook(both));
  expect(await markupsAsUpdate(alone, [second], noFonts)).toHaveLength(0);
});

test("a markup is written again for its neighbour only when that takes the place of its label", async () => {
  const measures = sampleMeasures(0);
  const bytes = await pdfWithMarkups(plain(), measures, noFonts);
  // Moves the first measure and counts the markups in the update by a key that stands in what is
  // written. At (30, 460) that is the moved one alone. At (400, 70) it takes the place of a
  // neighbour's label, which has to be drawn elsewhere, so there are two.
  const writtenWith = async (start: { x: number; y: number }) => {
    const [moved, ...others] = await markupsOf(bytes);
    const update = await markupsAsUpdate(bytes, [updateAnnotation(moved, { start }), ...others], noFonts);
    return Buffer.from(update!)
      .toString("latin1")
      .match(/QuorvelShown/g)?.length;
  };
  expect(await writtenWith({ x: 30, y: 460 })).toBe(1);
  expect(await writtenWith({ x: 400, y: 70 })).toBe(2);
});

test("labels are drawn anew once their page is turned", async () => {
  const [line] = sampleMeasures(0);
  const document = await loadPdfAsIs(await pdfWithMarkups(plain(), [line], noFonts));
  // The markup passed below is the same as before. The page's rotation is the one thing that
  // differs, and it alone must make the update non-empty.
  document.getPage(0).node.set(PDFName.of("Rotate"), document.context.obj(90));
  expect(await markupsAsUpdate(await savePdfAsIs(document), [line], noFonts)).not.toHaveLength(0);
});

test("replies point to what they answer, and reactions say so", async () => {
  const reply = (id: string, fields: object) =>
    createAnnotation("text", {
      ...{ id, page: 0, position: { x: 1, y: 30 }, icon: "Comment", open: false, count: null, inReplyTo: "a" },
      ...{ state: null, stateModel: null, replyType: "reply", ...fields },
    });
  const reaction = { contents: "\u{1f44d}", state: "Marked", stateModel: "Marked" };
  // "early" stands before the markup that it answers, so its reference can't depend on the parent
  // having been written first.
  const markups = [reply("early", {}), square("a"), reply("late", { replyType: "group" }), reply("thumb", reaction)];
  const document = await writeMarkupAnnotations(plain(), markups, { ...noFonts, status: () => "completed" });
  const parents = annotationsOf(document).map((annotation) => annotation.lookup(PDFName.of("IRT")));
  // The parents are looked up as positions in the same list. The square answers nothing, which
  // `indexOf` turns into -1. The other four, the status note among them, point to position 1.
  expect(parents.map((parent) => annotationsOf(document).indexOf(parent as PDFDict))).toEqual([1, -1, 1, 1, 1]);
  // The status is "completed" for every markup, yet there is one review note, right behind the
  // square. Answers get none, and the reaction keeps its own "Marked".
  expect(entriesOf(document, "NM", "RT", "State")).toEqual([
    ["early", "R", "undefined"],
    ["a", "undefined", "undefined"],
    ["a-review-state", "undefined", "Completed"],
    ["late", "Group", "undefined"],
    ["thumb", "R", "Marked"],
  ]);
});

test("the drawing's other elements and viewports are kept", async () => {
  const geo = "<< /BBox [0 0 9 9] /Measure << /Subtype /GEO >> >>";
  // Cuts off the closing `>>` to add two viewports: one with a `GEO` measure, which is to stay,
  // and an older scale, which the new one replaces.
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
  // Leaving `other` out keeps the elements that the file has, and an empty list takes the key
  // away. Both calls load `saved` anew, so the first doesn't affect the second.
  expect((await writeMarkupAnnotations(saved, [])).catalog.has(key)).toBe(true);
  expect((await writeMarkupAnnotations(saved, [], { other: [] })).catalog.has(key)).toBe(false);
});

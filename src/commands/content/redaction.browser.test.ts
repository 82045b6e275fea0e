/*
 * Builds small PDFs object by object, marks places in them, applies the marks and looks at what
 * the drawing and the saved file still hold. `plan` writes the file, `openForCommands` opens it,
 * and `end` closes it again when the test is over. Applying is followed by a check whose result
 * lands in `redactionCheckStore`, so tests wait with `checked` before they read it. The stores are
 * shared by all tests here, which is why some of the search tests empty their terms and results at
 * the end.
 */
import { openForCommands } from "@app/commands/pages/testCommands";
import { undo } from "@app/drawings/undo-timeline/undoing";
import { appStore } from "@app/state/app-store/appStore";
import type { Drawing } from "@app/state/drawing/drawing";
import { pagePanelStore } from "@app/state/panel-stores/pagePanelStore";
import { createAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { BLACK } from "@quorvel/core/geometry/colour";
import type { Rect } from "@quorvel/core/geometry/geometry";
import { quadFromRect } from "@quorvel/core/geometry/quad";
import { readStreamBytes } from "@quorvel/editing/pages/content/streams/streamBytes";
import { bytesAsBlob } from "@quorvel/pdf/files/byte-ranges/blobs";
import { loadPdfAsIs, PDFStream } from "@quorvel/pdf/library/pdfLibrary";
import { TestFile } from "@quorvel/pdf/objects/testFiles";
import { STAMP_TEXT_TAG } from "@quorvel/viewer/document/textRun";
import { expect, test, vi } from "vitest";
import { runContentCommand } from "./contentCommands";
import { BIG_DRAWING_NOTE, checkRedaction, readTextBeforeApply } from "./redaction-check/checkRedaction";
import { findingSentence } from "./redaction-check/redactionFindings";
import { lastCheckInputs, redactionCheckStore } from "./redaction-check/runRedactionCheck";
import { applyRedactionMarks } from "./redaction-marks/applying";
import { askToRedact, markPagesForRedaction, markTextForRedaction } from "./redaction-marks/marks";
import { pageEditStore } from "./redaction-marks/pageEditStore";
import { syncRedactionMarks } from "./redaction-marks/shownMarks";
import { markSearchResults, runRedactionSearch, setRedactionSearch } from "./redactionSearch";
import { watchMarkups } from "./tools/watchMarkups";

/**
 * Encloses the second text of `CONTENT` and nothing of its neighbours. The `Td` steps add up: 50,
 * then 100 for the name, then 200 for "Plot 100", all on the baseline 200. In 12 point Helvetica
 * the name ends near 165.
 */
const NAME: Rect = { x1: 95, y1: 195, x2: 180, y2: 215 };
const CONTENT =
  "BT /F1 12 Tf 50 200 Td (Client ) Tj 50 0 Td (Sommerfeld) Tj 100 0 Td (Plot 100) Tj ET 10 10 100 0 re f";

/** A sheet with a client's name, which a colleague has highlighted and talks about in a note. */
function plan(content = CONTENT, more: (file: TestFile) => void = () => {}, catalog = ""): Uint8Array {
  // `more` runs after the usual objects are written, so a test can write a number again to replace
  // the page, its content or a note. Tests rely on the later object being the one that counts.
  const file = new TestFile();
  file.object(1, `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`);
  file.object(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 400 300] >>");
  const page = "/Resources << /Font << /F1 6 0 R >> >> /Contents 5 0 R /Annots [10 0 R 11 0 R 12 0 R]";
  file.object(3, `<< /Type /Page /Parent 2 0 R ${page} >>`);
  file.stream(5, "", content);
  file.object(6, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  const quad = "/QuadPoints [98 212 165 212 98 198 165 198]";
  // The highlight lies on the name itself and is caught by a mark there. The two notes below sit
  // at the foot of the page, outside `NAME`, so applying that mark doesn't take them.
  file.object(10, `<< /Subtype /Highlight /NM (over) /Rect [98 198 165 212] ${quad} /Contents (Sommerfeld?) /F 4 >>`);
  file.object(11, "<< /Subtype /Text /NM (beside) /Rect [300 20 318 38] /Contents (Check the door) /F 4 >>");
  file.object(12, "<< /Subtype /Text /NM (dropped) /Rect [350 20 368 38] /Contents (Sommerfeld pays) /F 4 >>");
  more(file);
  return file.table([...file.offsets.keys()], "/Root 1 0 R").bytes();
}

function dropNotes(file: TestFile): void {
  // The highlight and one note hold the name as well. Without them the page's content is the only
  // place where a check could find it.
  for (const number of [10, 12]) file.object(number, "null");
}

/** All that a file holds, once its streams are unpacked. */
async function everythingIn(bytes: Uint8Array): Promise<string> {
  // The raw bytes are searched along with the parsed objects, because an older state of the file
  // can linger in bytes that no object refers to any more. Each byte is read as one character, so
  // binary data doesn't break the decoding.
  const { context } = await loadPdfAsIs(bytes);
  const objects = context.enumerateIndirectObjects().map(([, object]) => {
    const data = object instanceof PDFStream ? readStreamBytes(object) : null;
    return `${object}\n${data ? new TextDecoder("latin1").decode(data) : ""}`;
  });
  return [new TextDecoder("latin1").decode(bytes), ...objects].join("\n");
}

/** The name as it may stand in a file. */
const SECRET = /Sommerfeld|536f6d6d6572|0053006f006d006d/i;

const TEXT_BOX = {
  ...({ kind: "plain", callout: null, align: "left", verticalAlign: "top", autoSize: "none" } as const),
  font: { family: "Helvetica", size: 12, colour: BLACK },
};
const DOT = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

/**
 * The result may arrive after `applyRedactionMarks` has resolved, so it is polled for.
 */
const checked = () => vi.waitFor(() => expect(redactionCheckStore.get().result).not.toBeNull());
const idsOf = ({ store }: Drawing) => store.all().map(({ id }) => id);

test("what was redacted is in no part of the saved file, and nothing brings it back", async () => {
  const { adapter, drawing, end } = await openForCommands(plan());
  const box: Rect = { x1: 20, y1: 20, x2: 60, y2: 60 };
  drawing.store.add([createAnnotation("square", { id: "drawn", page: 0, box, rotation: 0 })]);
  // This note holds the name but lies outside the mark, so it has to go by hand or the saved file
  // would still contain the name. It also puts a step into the undo history that must not come
  // back after the redaction.
  drawing.store.remove("dropped");
  const mark = markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld")!;
  // Only the first mark is applied below. This one has to outlive it, and the text that it covers
  // has to stay in the file.
  const later = markTextForRedaction(0, [quadFromRect({ x1: 198, y1: 195, x2: 250, y2: 215 })], "Plot")!;

  await applyRedactionMarks([mark]);
  expect(idsOf(drawing)).toEqual(["beside", "drawn", later]);
  // The ten characters are the letters of the name, and the deleted markup is the highlight over
  // it. The flat rectangle of `CONTENT` lies elsewhere, so no drawing item counts.
  expect(appStore.get().toast?.text).toBe(
    "Redacted 1 area: 10 characters, 0 drawing items and 0 images removed, 1 markup deleted.",
  );
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true, pagesChecked: 1 });

  await undo();
  // The same ids as before the undo: neither the highlight nor the removed note returns.
  expect(idsOf(drawing)).toEqual(["beside", "drawn", later]);
  // Both the bytes that the drawing holds and a freshly saved file are searched, since either
  // could keep an older copy. The two texts that must remain show that the search does read the
  // content.
  for (const bytes of [drawing.bytes!, await adapter.savePdf()]) {
    const saved = await everythingIn(bytes);
    expect(saved).not.toMatch(SECRET);
    expect(saved).toContain("Plot 100");
    expect(saved).toContain("Check the door");
  }
  await end();
});

test("the check says which pages have no words that it could look at", async () => {
  // Page 2 has no content at all, and the only text of page 3 stands inside the marked content of
  // a stamp. Neither counts as text that could be searched, whereas page 1 does.
  const bundle = plan(CONTENT, (file) => {
    file.object(2, "<< /Type /Pages /Kids [3 0 R 20 0 R 21 0 R] /Count 3 /MediaBox [0 0 400 300] >>");
    file.object(20, "<< /Type /Page /Parent 2 0 R >>");
    file.object(21, "<< /Type /Page /Parent 2 0 R /Resources << /Font << /F1 6 0 R >> >> /Contents 22 0 R >>");
    file.stream(22, "", `/${STAMP_TEXT_TAG} BMC BT /F1 9 Tf 9 9 Td (BATES 0003) Tj ET EMC`);
  });
  const { notSearched } = await checkRedaction(bundle, [{ page: 0, ...NAME }], ["Sommerfeld"]);
  expect(notSearched).toBe("pages 2, 3 have no text, so look there yourself for the redacted words");
});

test("words that a scan still shows aren't taken for hidden ones, which could be blanked", async () => {
  const areas = [{ page: 0, x1: 95, y1: 190, x2: 180, y2: 220 }];
  // The name is replaced by a blank where it was redacted and written again at 50, 50 in text mode
  // 3, which paints nothing. `under` is painted after it and decides whether a reader would see
  // ink there.
  const check = async (under: string, size = 20) => {
    const layer = `BT 3 Tr /F1 ${size} Tf 50 50 Td (Sommerfeld) Tj ET`;
    const left = `${CONTENT.replace("(Sommerfeld)", "( )")} ${layer} ${under}`;
    const { findings, notSearched } = await checkRedaction(plan(left, dropNotes), areas, ["Sommerfeld"]);
    return [findings.map(({ kind }) => kind), notSearched];
  };
  // Separate small shapes stand for the letters of a scan, with paper left between them.
  const ink = "0 g 52 50 9 12 re 70 50 9 12 re 90 50 30 3 re f";
  const shown = 'the pages still show "sommerfeld" elsewhere, so the rest of the file was not searched for that';
  expect(await check(ink)).toEqual([[], shown]);
  // One solid box from 40 to 190 covers the whole invisible word, so nothing legible shows there
  // and the word is reported as hidden content.
  expect(await check("0 g 40 40 150 40 re f")).toEqual([["content"], null]);
  // The shapes are the same as in the first case, but the invisible word now reaches far beyond
  // the page, so they can't be what shows it.
  expect(await check(ink, 20_000)).toEqual([["content"], null]); // far larger than the page
});

test("marks that came with the file leave nothing of their words once they are applied", async () => {
  const before = await openForCommands(plan());
  before.drawing.store.remove("dropped");
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  const marked = await before.adapter.savePdf();
  await before.end();
  // A mark that isn't applied removes nothing, so the name must still be here. Otherwise its
  // absence at the end would prove nothing.
  expect(await everythingIn(marked)).toMatch(SECRET);

  const { adapter, end } = await openForCommands(marked);
  // Null applies all marks, which here are those read from the file and not ones made in this
  // session.
  await applyRedactionMarks(null);
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  expect(await everythingIn(await adapter.savePdf())).not.toMatch(SECRET);
  await end();
});

test("a page's old picture, which stays until it is drawn anew, never shows what was redacted", async () => {
  const { adapter, host, end } = await openForCommands(plan());
  let pictures = 0;
  const watch = new MutationObserver((changes) => {
    const added = changes.flatMap(({ addedNodes }) => [...addedNodes]);
    // Counts the old pictures that are laid over a page while it is drawn again, by the class name
    // of the added elements.
    pictures += added.filter((node) => (node as HTMLElement).className === "page-carry").length;
  });
  watch.observe(host, { childList: true, subtree: true });
  await adapter.engineHandles()!.viewer.whenFirstPainted;
  // An ordinary change of content does keep the old picture. This shows that the watcher counts,
  // so that the unchanged count after the redaction means something.
  await runContentCommand("Change", () => {});
  expect(pictures).toBe(1);
  // The page has to have a finished picture again before it is redacted. Without one there would
  // be nothing to carry over, and the test would pass for the wrong reason.
  await vi.waitFor(() => expect(adapter.engineHandles()!.viewer.bitmapOf(0)?.main).toBeTruthy());
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  await applyRedactionMarks(null);
  expect(pictures).toBe(1);
  watch.disconnect();
  await checked();
  await end();
});

test("markups that show something under a mark go with it, and those that only lie round it stay", async () => {
  const { adapter, drawing, end } = await openForCommands(plan());
  // Encloses `NAME` on all sides, so everything with this box overlaps the mark. What decides is
  // whether a markup shows something there, not whether its box touches.
  const wide: Rect = { x1: 40, y1: 190, x2: 300, y2: 222 };
  const text = { page: 0, box: wide, rotation: 0, contents: "Client: Mrs Sommerfeld", ...TEXT_BOX } as const;
  const arrow = {
    points: [
      { x: 20, y: 100 },
      { x: 40, y: 200 },
    ],
    ending: "OpenArrow",
  } as const;
  const picture = { mimeType: "image/png", dataBase64: DOT, pixelWidth: 1, pixelHeight: 1 } as const;
  // One line right through the mark at height 205. As handwriting it goes, as a polyline it stays.
  const across = [
    { x: 20, y: 205 },
    { x: 320, y: 205 },
  ];
  const shown = [
    createAnnotation("freetext", { id: "text box", ...text }),
    createAnnotation("freetext", { id: "callout", ...text, kind: "callout", callout: arrow }),
    createAnnotation("stamp", { id: "picture", page: 0, box: wide, rotation: 0, name: "Photo", image: picture }),
    createAnnotation("ink", { id: "handwriting", page: 0, strokes: [across], highlighter: false }),
  ];
  const round = [
    createAnnotation("square", { id: "frame", page: 0, box: wide, rotation: 0 }),
    createAnnotation("polyline", { id: "run", page: 0, points: across, startEnding: "None", endEnding: "None" }),
    createAnnotation("freetext", {
      id: "beside it",
      ...text,
      contents: "Pays later",
      box: { x1: 178, y1: 190, x2: 380, y2: 222 },
    }),
  ];
  drawing.store.add([...shown, ...round]);
  drawing.store.remove("dropped");
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  await applyRedactionMarks(null);
  // The note far from the mark comes first, followed by the three surrounding markups in the order
  // in which they were added.
  expect(idsOf(drawing)).toEqual(["beside", ...round.map(({ id }) => id)]);
  await checked();
  expect(await everythingIn(await adapter.savePdf())).not.toMatch(SECRET);
  await end();
});

test("what stays in part isn't told as removed", async () => {
  const { end } = await openForCommands(
    plan(`50 100 100 20 re f q 100 0 0 50 200 95 cm /I1 Do Q`, (file) => {
      file.object(3, "<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Resources << /XObject << /I1 7 0 R >> >> >>");
      file.stream(
        7,
        "/Type /XObject /Subtype /Image /Width 4 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray",
        "abcd",
      );
    }),
  );
  // Reaches from 100 to 250, so it takes the right half of the rectangle and the left half of the
  // image. Neither is gone as a whole, which is why the toast counts them as parts.
  markTextForRedaction(0, [quadFromRect({ x1: 100, y1: 90, x2: 250, y2: 145 })], "");
  await applyRedactionMarks(null);
  expect(appStore.get().toast?.text).toContain("and 0 images removed, parts of 1 drawing item and 1 image removed.");
  await checked();
  await end();
});

test("a file that is pinned under a mark is told as deleted", async () => {
  // Takes the place of the note "beside" and lies within `NAME`. The toast counts it as an
  // attached file, while its one deleted markup is the highlight.
  const pin = "<< /Subtype /FileAttachment /NM (beside) /Rect [100 198 110 208] /FS << /F (keys.txt) >> >>";
  const { end } = await openForCommands(plan(CONTENT, (file) => file.object(11, pin)));
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  await applyRedactionMarks(null);
  expect(appStore.get().toast?.text).toContain("1 markup deleted, 1 attached file deleted.");
  await checked();
  await end();
});

test("what the box of a mask cuts off raises no alarm", async () => {
  const { end } = await openForCommands(
    plan("/Masked gs 0 0 400 300 re f", (file) => {
      file.object(3, "<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Resources << /ExtGState << /Masked 7 0 R >> >> >>");
      file.object(7, "<< /SMask << /S /Luminosity /G 8 0 R >> >>");
      const group = "/Group << /S /Transparency /CS /DeviceGray >>";
      // The form paints the whole page, but its box ends at 90 and `NAME` begins at 95. Under the
      // mark nothing of the mask is visible, so a check that ignored the box would report it
      // wrongly.
      file.stream(8, `/Type /XObject /Subtype /Form /BBox [0 0 90 90] ${group}`, "1 g 0 0 400 300 re f");
    }),
  );
  markTextForRedaction(0, [quadFromRect(NAME)], "");
  await applyRedactionMarks(null);
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  await end();
});

test("the rims that are left of a shape raise no alarm", async () => {
  // The shape reaches from 99.5 to 120.5 in height and the mark from 100 to 120. Half a point is
  // left above and below, and the check has to accept that.
  const { end } = await openForCommands(plan("100 99.5 20 21 re f"));
  markTextForRedaction(0, [quadFromRect({ x1: 50, y1: 100, x2: 150, y2: 120 })], "");
  await applyRedactionMarks(null);
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  await end();
});

test("a box over a recognised word covers what its scan shows beside it", async () => {
  // Text mode 3 paints nothing, as with the words that text recognition lays over a scan.
  const word = "BT /F1 12 Tf 3 Tr 100 200 Td (Sommerfeld) Tj ET";
  const { drawing, end } = await openForCommands(plan(word));
  drawing.store.remove("dropped");
  markTextForRedaction(0, [quadFromRect({ x1: 100, y1: 198, x2: 165, y2: 208 })], "Sommerfeld");
  await applyRedactionMarks(null);
  // The mark runs from 100 to 165 and from 198 to 208. The rectangle written is two points wider
  // at each side and half a point higher at top and bottom: 98 to 167, and 197.5 to 208.5.
  expect(await everythingIn(drawing.bytes!)).toContain("98 197.5 69 11 re");
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  await end();
});

test("a whole page goes with what its edges hide", async () => {
  // Places a word left of and below the page's corner, where no viewer shows it. The expectation
  // that follows makes sure that it is in the file to begin with.
  const { drawing, end } = await openForCommands(plan(`${CONTENT} BT /F1 12 Tf -90 -50 Td (Cropped) Tj ET`));
  expect(await everythingIn(drawing.bytes!)).toContain("Cropped");
  markPagesForRedaction([1]);
  await applyRedactionMarks(null);
  // The mark itself is only as large as the visible page, yet the word outside it has to go too.
  expect(await everythingIn(drawing.bytes!)).not.toMatch(/Cropped|Plot 100/);
  await checked();
  expect(redactionCheckStore.get().result).toMatchObject({ passed: true });
  await end();
});

test("a signed drawing is written anew, without the signed file in front", async () => {
  // The signature covers byte ranges of the file. A save that only appended changes would keep the
  // signed bytes in front, with the name in them.
  const signature = "/Filter /Adobe.PPKLite /SubFilter /adbe.pkcs7.detached /ByteRange [0 5 9 5] /Contents <00>";
  const more = (file: TestFile) => {
    file.object(20, "<< /FT /Sig /T (owner) /V 21 0 R >>");
    file.object(21, `<< /Type /Sig ${signature} >>`);
  };
  const { adapter, drawing, end } = await openForCommands(
    plan(CONTENT, more, "/AcroForm << /Fields [20 0 R] /SigFlags 3 >>"),
  );
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  drawing.store.remove("dropped");
  await applyRedactionMarks(null);
  const saved = await everythingIn(await adapter.savePdf());
  expect(saved).not.toMatch(SECRET);
  // With the file written anew the old signature can't hold any longer, so its dictionary must be
  // gone as well.
  expect(saved).not.toContain("/ByteRange");
  await checked();
  await end();
});

test("the check names what still holds the words", async () => {
  const title = (file: TestFile) => {
    // An object of no known use that the catalog refers to. It holds the name in its text and
    // carries an attached file with a packed name ending.
    file.object(30, "<< /Type /Note /Text [(For Mr Sommerfeld)] /EF << /F 31 0 R >> /F (plan.zip) >>");
    file.stream(31, "", "PK\0\0");
  };
  const { drawing, end } = await openForCommands(
    plan(`${CONTENT} BT 3 Tr /F1 9 Tf 50 50 Td (SOMMERFELD) Tj ET`, title, "/Own 30 0 R"),
  );
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  await applyRedactionMarks(null);
  await checked();
  const { findings, passed, limited } = redactionCheckStore.get().result!;
  // The contents of the attachment can't be vouched for, so the check names it as a limit and not
  // as a finding.
  expect(limited).toContain('the attached file "plan.zip"');
  const kindsOf = (found: typeof findings) => found.map(({ kind }) => kind).sort();
  // The note "dropped" wasn't removed this time and gives the annotation. The invisible word gives
  // the content, and the catalog's own entry the object.
  expect([passed, kindsOf(findings)]).toEqual([false, ["annotation", "content", "object"]]);

  // A big drawing is read by its parts.
  const { areas, areaTexts } = lastCheckInputs()!;
  // The same areas and words are checked once more on a blob. The findings must be of the same
  // kinds, and only the note about what wasn't searched differs.
  const byParts = await checkRedaction(bytesAsBlob(drawing.bytes!), areas, areaTexts);
  expect([byParts.notSearched, kindsOf(byParts.findings)]).toEqual([BIG_DRAWING_NOTE, kindsOf(findings)]);
  await end();
});

test("names in markups and form fields are found, and looked for wherever else they stand", async () => {
  const form = (file: TestFile) => {
    const look = "/DA (/F1 12 Tf 0 g) /AP << /N 21 0 R >>";
    // The page lists only the field and the note "dropped". The highlight and the other note are
    // no longer on it.
    file.object(3, "<< /Type /Page /Parent 2 0 R /Resources 30 0 R /Contents 5 0 R /Annots [20 0 R 12 0 R] >>");
    file.object(20, `<< /Subtype /Widget /FT /Tx /T (owner) /V (Ann Quill) /Rect [50 100 250 120] ${look} >>`);
    file.stream(
      21,
      "/Type /XObject /Subtype /Form /BBox [0 0 200 20] /Resources 30 0 R",
      "BT /F1 12 Tf 2 5 Td (Ann Quill) Tj ET",
    );
    file.object(30, "<< /Font << /F1 6 0 R >> >>");
    file.object(31, "<< /Title (Permit of Ann Quill) >>");
  };
  const content = `${CONTENT} BT /F1 12 Tf 50 50 Td (For Ann Quill) Tj ET`;
  const { drawing, end } = await openForCommands(plan(content, form, "/Own 31 0 R /AcroForm << /Fields [20 0 R] >>"));
  const box: Rect = { x1: 50, y1: 250, x2: 250, y2: 280 };
  const text = { page: 0, box, rotation: 0, contents: "Ask Quill", ...TEXT_BOX } as const;
  drawing.store.add([createAnnotation("freetext", { id: "text box", ...text })]);
  drawing.store.update("dropped", { contents: "Quill pays" });
  setRedactionSearch({ terms: "Quill" });
  await runRedactionSearch();
  const { results } = pageEditStore.get().search;
  // The text of the page itself has no quads, since its place follows from the text. The field,
  // the note and the text box each bring one.
  expect(results.map(({ quads }) => quads?.length ?? 0)).toEqual([0, 1, 1, 1]); // on the page, and on top of it

  // Only what lies on top of the page is picked. The same words in the page's own text are left on
  // purpose, so that the check has something to report.
  setRedactionSearch({ picked: results.filter(({ quads }) => quads).map(({ key }) => key) });
  const found = drawing.store.get("text box")!;
  // The box changes between the search and the marking, so the places found may no longer fit. The
  // marking has to be refused as a whole, which the empty list of marks shows.
  drawing.store.update("text box", { box: { ...box, x2: 240 } }); // by a colleague
  await markSearchResults(false);
  expect(appStore.get().toast?.text).toContain("the markups of page 1 have changed since the search");
  expect(pageEditStore.get().marks).toEqual([]);
  drawing.store.update("text box", found);
  await runRedactionSearch();
  // The keys are taken from the first search. This works only because the same finds get the same
  // keys when the search runs again.
  setRedactionSearch({ picked: results.filter(({ quads }) => quads).map(({ key }) => key) });
  await markSearchResults(false);
  await applyRedactionMarks(null);
  expect(idsOf(drawing)).toEqual([]);
  expect(appStore.get().toast?.text).toMatch(/2 markups deleted, 1 form field deleted\.$/);
  await checked();
  // The words looked for are the field's full value, not just the searched term. They still stand
  // in the page's own text, which wasn't picked, and in the title of object 31.
  expect(redactionCheckStore.get().result?.findings.map(findingSentence)).toEqual([
    'Page 1 still shows "Ann Quill", which was filled into a redacted field',
    'An object in the file (number 31) still contains "ann quill"',
  ]);
  await end();
});

test("what was chosen in a redacted list is looked for as it was shown, too", async () => {
  const list = (file: TestFile) => {
    // Each option pairs a stored value with the text that is shown. The field holds only "AQ", so
    // the shown words have to be looked up in the options.
    const choice = "/FT /Ch /Ff 131072 /Opt [[(AQ) (Ann Quill)] [(BB) (Bea Bolt)]] /V (AQ)";
    file.object(3, "<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Annots [20 0 R] >>");
    file.object(20, `<< /Subtype /Widget ${choice} /T (owner) /Rect [50 100 250 120] /DA (/F1 12 Tf 0 g) >>`);
  };
  const area = { page: 0, x1: 40, y1: 90, x2: 260, y2: 130 };
  const { filledIn } = await readTextBeforeApply(plan("", list, "/AcroForm << /Fields [20 0 R] >>"), [area]);
  expect(filledIn).toEqual(["AQ", "Ann Quill"]);
});

test("a price among the words to find stays whole, and numbers in a row are parted", async () => {
  const { end } = await openForCommands(plan(`${CONTENT} BT /F1 12 Tf 50 50 Td (1,272.00 for 8143 and 8144) Tj ET`));
  // A comma parts the terms except within "1,272.00", where the digits after it make it one
  // number. "8143,8144" comes apart into two, and the blank before the last term is dropped.
  setRedactionSearch({ terms: "Plot,1,272.00,8143,8144, Client" });
  await runRedactionSearch();
  const found = pageEditStore.get().search.results.map(({ text }) => text);
  expect(found.sort()).toEqual(["1,272.00", "8143", "8144", "Client", "Plot"]);
  setRedactionSearch({ terms: "", results: [], picked: [] });
  await end();
});

test("a row of separate numbers is found as a phone number, but not picked", async () => {
  // Each number is a text object of its own, 25 points from the next. They read as one row that
  // has the form of a phone number.
  const row = ["06", "10", "15", "12", "07"].map(
    (number, at) => `BT /F1 12 Tf ${50 + 25 * at} 200 Td (${number}) Tj ET`,
  );
  const { end } = await openForCommands(plan(`${row.join(" ")} BT /F1 12 Tf 50 100 Td (06 98 76 54 32) Tj ET`));
  setRedactionSearch({ terms: "", patterns: ["phone"] });
  await runRedactionSearch();
  const { results, picked } = pageEditStore.get().search;
  const found = results.map(({ key, text }) => [text, picked.includes(key)]);
  // Both are offered, but only the number written in one piece is picked for redaction. The row
  // could be figures that merely stand side by side, so picking it is left to the person.
  expect(found).toEqual([
    ["06 10 15 12 07", false],
    ["06 98 76 54 32", true],
  ]);
  setRedactionSearch({ patterns: [], results: [], picked: [] });
  await end();
});

test.each([
  ["hundredths", "0.01", 60],
  ["whole ems", "1", 0.6],
])("the words of a font that counts in %s are looked for", async (_, unit, width) => {
  // The distinct letters of the name; each gets the same simple box as its glyph.
  const letters = [..."Somerfld"];
  const codes = letters.map((letter) => letter.charCodeAt(0));
  const drawnFont = (file: TestFile) => {
    const widths = Array.from({ length: 128 }, () => width).join(" ");
    const named = codes.map((code, at) => `${code} /${letters[at]}`).join(" ");
    const glyphs = letters.map((letter) => `/${letter} 40 0 R`).join(" ");
    const font = `/FontMatrix [${unit} 0 0 ${unit} 0 0] /FontBBox [0 0 ${width} ${width}] /FirstChar 0 /LastChar 127`;
    const entries = `${font} /Widths [${widths}] /Encoding << /Differences [${named}] >> /CharProcs << ${glyphs} >>`;
    file.object(6, `<< /Type /Font /Subtype /Type3 /Resources << >> ${entries} >>`);
    file.stream(40, "", `${width} 0 0 0 ${width} ${width} d1 0 0 ${width / 2} ${width} re f`);
    file.object(41, "<< /Title (House of Sommerfeld) >>");
  };
  const { end } = await openForCommands(
    plan("BT /F1 12 Tf 16 200 Td [(rrrrrrrrrr) -1000 (Sommerfeld)] TJ ET", drawnFont, "/Own 41 0 R"),
  );
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  await applyRedactionMarks(null);
  await checked();
  // One term was looked for and found again in object 41, so the check must not pass.
  expect(redactionCheckStore.get().result).toMatchObject({ terms: 1, passed: false });
  await end();
});

test.each([
  ["a narrow blank", "(For) Tj -1 Tw ( ) Tj 0 Tw (Sommerfeld) Tj"],
  ["a narrow gap", "[(For) -200 (Sommerfeld)] TJ"],
])("a word behind %s is looked for by itself", async (_, text) => {
  const title = (file: TestFile) => file.object(41, "<< /Title (House of Sommerfeld) >>");
  const { end } = await openForCommands(plan(`BT /F1 12 Tf 75 200 Td ${text} ET`, title, "/Own 41 0 R"));
  // The mark begins at 70, so it takes "For" along with the name. Object 41 has the name without
  // "For", and is found only if the two are parted into words.
  markTextForRedaction(0, [quadFromRect({ ...NAME, x1: 70 })], "");
  await applyRedactionMarks(null);
  await checked();
  expect(redactionCheckStore.get().result?.findings.map(findingSentence).join()).toContain("number 41");
  await end();
});

test("when a page can't be read whole, nothing changes and the person is told", async () => {
  // The stream claims to be compressed but isn't, so the page's content can't be unpacked.
  const broken = (file: TestFile) => file.stream(5, "/Filter /FlateDecode", "no packed data");
  const { drawing, end } = await openForCommands(plan(CONTENT, broken));
  const { bytes } = drawing;
  markTextForRedaction(0, [quadFromRect(NAME)], "");
  const before = idsOf(drawing);
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  await applyRedactionMarks(null);
  log.mockRestore();
  // The bytes are compared by identity: the drawing must still hold the very same array, and all
  // markups including the mark must be there.
  expect([drawing.bytes === bytes, idsOf(drawing)]).toEqual([true, before]);
  expect(appStore.get().toast).toMatchObject({ kind: "error", text: expect.stringMatching(/^Redaction failed: /) });
  await end();
});

test.each([
  ["taken back", ({ store }: Drawing, id: string) => store.remove(id)],
  ["moved", ({ store }: Drawing, id: string) => store.update(id, { quads: [quadFromRect({ ...NAME, x1: 20 })] })],
])("nothing is redacted when a mark is %s meanwhile", async (_, change) => {
  const { drawing, end } = await openForCommands(plan());
  const { bytes } = drawing;
  const mark = markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld")!;
  // The first sign of progress tells that the redaction is under way. The subscription ends before
  // the mark is changed, so the change happens once.
  const stop = pagePanelStore.subscribe(() => {
    if (!pagePanelStore.get().progress) return;
    stop();
    change(drawing, mark);
  });
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  await applyRedactionMarks(null);
  log.mockRestore();
  // The mark itself is gone in one case and still there in the other, so only the markups that a
  // redaction might have taken are named.
  expect([drawing.bytes === bytes, idsOf(drawing)]).toEqual([true, expect.arrayContaining(["over", "beside"])]);
  expect(appStore.get().toast?.text).toBe("Redaction failed: marks were changed meanwhile, so nothing was redacted");
  await end();
});

test("a mark that a colleague adds while the person is asked isn't applied with the others", async () => {
  const { end } = await openForCommands(plan());
  const mark = markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  // `askToRedact` reads the list in `pageEditStore`, which is empty until the marks have been
  // synced.
  syncRedactionMarks();
  askToRedact(null);
  markPagesForRedaction([1]);
  syncRedactionMarks();
  // Though the list now holds two marks, the question still stands for the one id that was
  // collected when it was asked.
  expect(pageEditStore.get().confirm).toEqual([mark]);
  await end();
});

test("the letters under a mark are lit up as the page shows them after each change", async () => {
  const stopWatching = watchMarkups();
  const { adapter, end } = await openForCommands(plan());
  const { deletePageObjects } = await import("@quorvel/editing/content/objects/object-edits/changeObjects");
  const { listPageObjects } = await import("@quorvel/editing/content/objects/page-objects/listPageObjects");
  // Counts the lit letters of page index 0. A missing engine or layer counts as none.
  const lit = () => adapter.engineHandles()?.viewer.highlights.get(0, "redact-glyphs")?.length ?? 0;
  markTextForRedaction(0, [quadFromRect(NAME)], "Sommerfeld");
  // One quad for each letter is expected. The preview waits a moment before it lights anything,
  // and hence the polling.
  await expect.poll(lit).toBe("Sommerfeld".length);
  // The second object of the page is the name. Once it is deleted the mark still lies there, but
  // no letter is left under it.
  await runContentCommand("Delete", (document) => deletePageObjects(document, 0, [listPageObjects(document, 0)[1].id]));
  await expect.poll(lit).toBe(0);
  await undo();
  await expect.poll(lit).toBe("Sommerfeld".length);
  await end();
  stopWatching();
});

test("changes of a page's content follow each other, and each is one step back", async () => {
  const { drawing, end } = await openForCommands(plan());
  const { deletePageObjects } = await import("@quorvel/editing/content/objects/object-edits/changeObjects");
  const { listPageObjects } = await import("@quorvel/editing/content/objects/page-objects/listPageObjects");
  // The objects are listed anew for each call, so the second call deletes what has become the
  // first object by then.
  const deleteFirst = () =>
    runContentCommand("Delete", (document) => deletePageObjects(document, 0, [listPageObjects(document, 0)[0].id]));
  // The brackets around the name leave out the markups, whose contents have more than the name in
  // them. Texts can turn up several times in the file, so sets are compared.
  const texts = async () => (await everythingIn(drawing.bytes!)).match(/Client|\(Sommerfeld\)|Plot 100/g) ?? [];

  expect([await deleteFirst(), await deleteFirst()]).toEqual([true, true]);
  expect(new Set(await texts())).toEqual(new Set(["Plot 100"]));
  // One undo brings back only the second deletion; the first text returns with the next one.
  await undo();
  expect(new Set(await texts())).toEqual(new Set(["(Sommerfeld)", "Plot 100"]));
  await undo();
  expect(new Set(await texts())).toEqual(new Set(["Client", "(Sommerfeld)", "Plot 100"]));
  expect(idsOf(drawing)).toHaveLength(3);
  await end();
});

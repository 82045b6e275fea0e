/*
 * Runs the attachment functions on small PDFs built in memory and checks what can be read back
 * from the bytes they return. The functions take and give whole files, so a result of one call is
 * loaded afresh by the next, and nothing is carried over but keys and references. Files of the
 * document are followed by their key, pins by the text of their object reference.
 */
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { annotationsOf } from "../../frame/pageTree";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { addAttachmentsToFile, readAttachment, removeAttachments } from "./documentAttachments";
import { pdfDateToIso } from "./fileSpecifications";
import { listAttachments } from "./listAttachments";
import { addPageAttachments, readPageAttachment, removePageAttachment, setPageAttachmentRect } from "./pageAttachments";

/**
 * The page is 200 wide and 100 high with its lower left corner at (100, 50), so a lost offset
 * between page and sheet would show in the rectangles.
 */
const DRAWING = testPdf({ 3: testPage("", "100 50 300 150") });
const data = (text: string) => new TextEncoder().encode(text);
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);

test("a document carries files until they are removed", async () => {
  const modified = new Date(Date.UTC(2026, 2, 5, 1, 2, 3));
  const files = [
    { name: "dir/report.pdf", data: data("one"), mime: "application/pdf", modified, description: "Ω" },
    { name: "report.pdf", data: data("two") },
    { name: ".profile", data: data("") },
  ];
  // The first call stores only ".profile", so the second meets a key read from a saved file as
  // well as one added a moment before. A leading dot starts no extension, hence ".profile (2)"
  // with the number at the end.
  const { bytes, keys } = await addAttachmentsToFile((await addAttachmentsToFile(DRAWING, [files[2]])).bytes, files);
  expect([faultsOf(bytes), keys]).toEqual(["", ["report.pdf", "report (2).pdf", ".profile (2)"]]);
  expect((await listAttachments(bytes)).embedded.find(({ key }) => key === "report.pdf")).toEqual({
    ...{ key: "report.pdf", name: "report.pdf", description: "Ω", size: 3 },
    ...{ mime: "application/pdf", modified: "2026-03-05T01:02:03Z" },
  });
  expect(textOf(await readAttachment(bytes, "report (2).pdf"))).toBe("two");
  const rest = await removeAttachments(bytes, [...keys, ".profile"]);
  expect((await listAttachments(rest)).embedded).toEqual([]);
  await expect(readAttachment(rest, "report.pdf")).rejects.toThrow("That attachment is not in the document any more.");
});

test("a removed file is gone, though another list names it too", async () => {
  const bytes = testPdf(
    { 3: testPage(), 4: "<< /F (a) /EF << /F 5 0 R >> >>", 5: testStream("secret") },
    "/AF [4 0 R] /Names << /EmbeddedFiles << /Names [(a) 4 0 R] >> >>",
  );
  // /AF names the specification besides the name tree. The text of each object left is searched,
  // so neither the specification with its /EF nor the content of the stream may remain.
  const objects = (await loadPdf(await removeAttachments(bytes, ["a"]))).context.enumerateIndirectObjects();
  expect(objects.map(([, object]) => String(object)).filter((text) => /secret|EF/.test(text))).toEqual([]);
});

test("files are pinned to the page as it lies", async () => {
  const files = ["a.txt", "b.txt", "\u202ec.txt"].map((name) => ({ name, data: data(name) }));
  // Centres keep 10 from the sheet's edges, and two steps of 22 are reserved for the other pins:
  // 200 - 10 - 44 = 146 on the sheet, 246 on the page. The first square therefore spans 236 to
  // 256.
  const { bytes } = await addPageAttachments(DRAWING, 0, { x: 900, y: 0 }, files);
  expect(faultsOf(bytes)).toBe("");
  const pins = (await listAttachments(bytes)).onPages;
  expect(pins.map(({ name, rect }) => [name, rect])).toEqual([
    ["a.txt", [236, 50, 256, 70]],
    ["b.txt", [258, 50, 278, 70]],
    ["c.txt", [280, 50, 300, 70]],
  ]);
  expect(pins[0].description).toBe("a.txt, b.txt, c.txt");
  expect(textOf(await readPageAttachment(bytes, pins[1].ref))).toBe("b.txt");
  const rectAfter = async (rect: number[]) =>
    (await listAttachments(await setPageAttachmentRect(bytes, pins[0].ref, rect))).onPages[0].rect;
  expect(await rectAfter([0, 0, 5, 5])).toEqual([100, 50, 110, 60]);
  // The longer side of 500 is cut to 120 and then to the page's height of 100. Around the centre
  // (350, 55) the square would leave the page, so it is pushed back to end at 300.
  expect(await rectAfter([100, 50, 600, 60])).toEqual([200, 50, 300, 150]);
  const removed = await removePageAttachment(bytes, pins[0].ref);
  expect((await listAttachments(removed)).onPages).toHaveLength(2);
  await expect(readPageAttachment(removed, "99 0 R")).rejects.toThrow("That paperclip is not on the page any more.");
});

test("the window of a pin goes with it", async () => {
  const pin = "<< /Subtype /FileAttachment /Popup 5 0 R >>";
  const bytes = testPdf({ 3: testPage("/Annots [4 0 R 5 0 R]"), 4: pin, 5: "<< /Subtype /Popup /Parent 4 0 R >>" });
  const [page] = (await loadPdf(await removePageAttachment(bytes, "4 0 R"))).getPages();
  expect(annotationsOf(page.node)).toEqual([]);
});

test("a pin without its file", async () => {
  const bytes = testPdf({ 3: testPage("/Annots [4 0 R]"), 4: "<< /Subtype /FileAttachment /FS 9 0 R >>" });
  const [pin] = (await listAttachments(bytes)).onPages;
  expect(pin).toEqual({ page: 0, name: "attachment", description: "", ref: "4 0 R", rect: null });
  await expect(readPageAttachment(bytes, pin.ref)).rejects.toThrow("That attachment has no file in it.");
});

test.each([
  [[], { x: 0, y: 0 }, "Choose at least one file to attach."],
  [Array(11).fill({ name: "a", data: data("") }), { x: 0, y: 0 }, "At most 10 files can be pinned at once."],
  [[{ name: "x/a", data: new Uint8Array(26_214_401) }], { x: 0, y: 0 }, "a is too large: over 25 MB."],
  [[{ name: "a", data: data("") }], { x: Number.NaN, y: 0 }, "The place on the page is not a number."],
])("pins that can't be set are refused", async (files, point, sentence) => {
  await expect(addPageAttachments(DRAWING, 0, point, files)).rejects.toThrow(sentence);
});

test("dates of files", () => {
  // The offset +05'30' is not applied, so the hour stays 01. Month 13 fits the digit pattern but
  // makes no valid date, which gives null.
  expect(["D:20260305", "2026030501+05'30'", "D:20261399", "now"].map(pdfDateToIso)).toEqual([
    ...["2026-03-05T00:00:00Z", "2026-03-05T01:00:00Z", null, null],
  ]);
});

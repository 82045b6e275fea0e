/*
 * Stamps a small three-page drawing in memory and checks what comes back, as drawn operators and
 * as the values that are read from the sheets again. The bytes that addStamps returns go on to the
 * next call or to a reader: drawnContents for the operators, listStamps for the page numbers, the
 * readPlaced functions for what was typed. The tests share DRAWING, so they count on its bytes
 * staying as they are. Expected coordinates follow from MARGINS and a sheet 200 wide and 100 high.
 */
import { spawnSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { decodeStream, PDFArray, PDFName, PDFRawStream } from "@quorvel/pdf/library/pdfLibrary";
import { latin1Text } from "@quorvel/pdf/objects/syntax/text";
import { faultsOf } from "@quorvel/pdf/testFaults";
import { expect, test } from "vitest";
import { PAGE_ASSETS } from "../../../../../../scripts/pageAssets.mjs";
import { loadPdf } from "../../frame/loadAndSavePdf";
import { testPage, testPdf, testStream } from "../../testPdfs";
import { drawnContents } from "../testContent";
import { addStamps, listStamps, removeStamps } from "./pageStamps";
import { readPlacedBates } from "./placedBates";
import { readPlacedHeader, readPlacedWatermark } from "./placedStamps";
import { imageHeaderSize } from "./stampPicture";
import type { StampSpec } from "./stampSpec";
import { batesNumber, stampPageList } from "./stampTexts";

const MARGINS = { top: 10, bottom: 10, left: 10, right: 10 };
const PAGE = testPage("/Contents 9 0 R /Resources 8 0 R");
/**
 * The three pages share one content stream and one resource dictionary, so a stamp for one page
 * must not show up on another. The content scales by 2 without restoring that, which would double
 * a stamp drawn after it unguarded. The font QVStF belongs to the drawing, though its name begins
 * like those of the stamps.
 */
const DRAWING = testPdf({
  3: PAGE,
  4: testPage("/Contents 9 0 R /Resources 8 0 R /Rotate 90"),
  5: PAGE,
  8: "<< /Font << /QVStF (own) >> >>",
  9: testStream("2 0 0 2 0 0 cm 0 0 5 5 re f"),
});
/**
 * The cast is needed because spreading a Partial of the union loses which kind of stamp this is.
 */
const header = (text: string, more: Partial<StampSpec> = {}): StampSpec =>
  ({ kind: "Header", margins: MARGINS, texts: { "bottom-right": text }, ...more }) as StampSpec;

/** The marks of the streams of a page; "page" for its own. */
async function marksOf(bytes: Uint8Array, page = 0): Promise<string[]> {
  const { node, doc } = (await loadPdf(bytes)).getPages()[page];
  const contents = node.lookup(PDFName.of("Contents"));
  const entries = contents instanceof PDFArray ? contents.asArray() : [contents];
  // A lone stream is looked up as itself and an array entry through its reference, so both end as
  // the text of a stream with its dictionary.
  return entries.map((entry) => /\/QuorvelStamp \/(\w+)/.exec(String(doc.context.lookup(entry)))?.[1] ?? "page");
}

test("a stamp takes the place of the former one of its kind, and goes without a trace", async () => {
  const everywhere = await addStamps(DRAWING, header("old"));
  // Placing a header on pages 1 and 3 also takes the old one off page 2. Only the exact macros are
  // replaced, so <<N>> stays as typed.
  const some = await addStamps(everywhere, header("Page <<1>> of <<n>>, <<N>> Ω", { pages: { subset: "odd" } }));
  const both = await addStamps(some, { kind: "Watermark", text: "DRAFT", behind: true });
  expect(faultsOf(both)).toBe("");
  expect(await listStamps(both)).toEqual({ Header: [1, 3], Watermark: [1, 2, 3], Bates: [] });
  // Page 1 has its own content wrapped because the header is drawn after it. Page 2 has only a
  // watermark, which comes before the content and needs no wrap.
  expect([await marksOf(both), await marksOf(both, 1)]).toEqual([
    ["Watermark", "Wrap", "page", "Wrap", "Header"],
    ["Watermark", "page"],
  ]);
  // Without a loadFont option the Ω can't be drawn and becomes a question mark.
  expect((await drawnContents(both))[2]).toContain("(Page 3 of 3, <<N>> ?) Tj");
  // The wrap goes with the header, as nothing is drawn after the page's own content any more.
  expect(await marksOf(await removeStamps(both, ["Header"]))).toEqual(["Watermark", "page"]);
  const plain = await removeStamps(both);
  expect(await marksOf(plain)).toEqual(["page"]);
  // The drawing's own font has to survive the clean-up, although its name differs from the stamps'
  // names by one letter.
  expect(String((await loadPdf(plain)).getPages()[0].node)).toMatch(/QVStF/);
  expect(String((await loadPdf(plain)).getPages()[0].node)).not.toMatch(/QVSt[HW]/);
  // With nothing to remove, the very same array comes back, not an equal copy.
  expect(await removeStamps(plain)).toBe(plain);
});

test("a photo as a watermark stands as the camera was held", async () => {
  const orientation = [0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8];
  const entry = [0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0];
  const frame = [0xff, 0xc0, 0, 11, 8, 0, 2, 0, 3, 1, 1, 0x11, 0]; // three pixels wide, two high
  const image = Uint8Array.of(0xff, 0xd8, ...orientation, ...entry, ...frame, 0xff, 0xd9);
  const [content] = await drawnContents(await addStamps(DRAWING, { kind: "Watermark", image, imageScale: 0.4 }));
  // Turned upright, the picture is two wide and three high. A scale of 0.4 makes it 0.4 * 200 = 80
  // wide and 80 * 3 / 2 = 120 high. Its stored width runs down the sheet, from 60 above the middle
  // to 60 below, starting 40 to the left.
  expect(content).toContain("q 0 -120 80 0 -40 60 cm");
});

test("a watermark is no longer than its sheet", async () => {
  const [text, rotation] = ["ISSUED FOR CONSTRUCTION", 45];
  const [content] = await drawnContents(await addStamps(DRAWING, { kind: "Watermark", text, rotation }));
  // From the middle of the sheet, which is 100 high, to the lower end of the text.
  const [, slope, start] = content.match(/BMC ([\d.]+) .* cm\n.* -([\d.]+) -[\d.]+ Tm/)!.map(Number);
  // At 45 degrees sine and cosine are equal, so the first number of the matrix also gives the
  // slope. The lower end lies 44 below the middle, within the 50 that half the sheet allows.
  expect(Math.round(slope * start)).toBe(44);
});

test("sheets keep their own stamps when others get theirs", async () => {
  const numbers = (prefix: string, range: string): StampSpec => ({
    ...{ kind: "Bates", prefix, digits: 1, start: 1, position: "top-left", margins: MARGINS, pages: { range } },
  });
  const first = await addStamps(DRAWING, numbers("X-", "1, 2"));
  // With keepOthers, page 1 keeps X-1, while on page 2 Y-1 takes the place of X-2. Without it, the
  // numbers on page 1 would go too.
  const contents = await drawnContents(await addStamps(first, numbers("Y-", "2, 3"), { keepOthers: true }));
  expect(contents.map((content) => content.match(/[XY]-\d/g))).toEqual([["X-1"], ["Y-1"], ["Y-2"]]);
  // The pages to clear are counted from 1: of pages 1 and 2, only the first is still numbered.
  expect((await listStamps(await removeStamps(first, ["Bates"], false, [2]))).Bates).toEqual([1]);
});

// Digits in the prefix and suffix make the number hard to tell apart: the second case draws
// 2027/099-2 and 2027/100-2. The third has a single sheet to read from, with brackets and an
// accent in its prefix.
test.each([
  [{ prefix: "ABC-", start: 7, digits: 6, suffix: "" }, "bottom-centre", "1-3"],
  [{ prefix: "2027/", start: 99, digits: 3, suffix: "-2" }, "top-left", "2, 3"],
  [{ prefix: "(é) ", start: 1, digits: 4, suffix: "" }, "bottom-right", "2"],
] as const)("the numbering %j is read from the sheets again", async (numbering, position, range) => {
  const look = { font: "Courier", size: 12, colour: [1, 0, 0], opacity: 0.5 } as const;
  const spec = { kind: "Bates", ...numbering, position, look, margins: MARGINS, pages: { range } } as const;
  const placed = await readPlacedBates(await addStamps(DRAWING, spec));
  const pages = stampPageList({ range }, 3);
  expect(placed).toEqual({ numbering, position, look, margins: MARGINS, pages });
  expect(await readPlacedBates(DRAWING)).toBeNull();
});

/** As it was before stamps told what was typed, or once an edit has taken that away. */
async function withoutTyped(bytes: Uint8Array): Promise<Uint8Array> {
  const document = await loadPdf(bytes);
  for (const [ref, object] of document.context.enumerateIndirectObjects()) {
    // Only streams that are marked as stamps are rewritten; the page's own content stays as it is.
    if (!(object instanceof PDFRawStream) || !object.dict.has(PDFName.of("QuorvelStamp"))) continue;
    const content = latin1Text(decodeStream(object, 9999)).replace(/ \/QuorvelTyped <\w+>/, "");
    const marks = Object.fromEntries(object.dict.entries().map(([key, value]) => [key.decodeText(), value]));
    // The new content is plain text, so the old filter and length no longer describe it and are
    // left out. Assigning to the same reference keeps the pages pointing at the stream.
    document.context.assign(ref, document.context.stream(content, { ...marks, Filter: undefined, Length: undefined }));
  }
  return document.save();
}

test("what was typed into a header is read from the sheets again, also when these were moved or changed", async () => {
  const look = { font: "Times-Bold", size: 12, colour: [1, 0, 0], opacity: 0.5 } as const;
  const texts = { "top-left": "Łódź (A)", "bottom-centre": "Page <<1>> of <<n>>", "bottom-right": "<<date>>" };
  const margins = { top: 9, bottom: 9, left: 12, right: 12 };
  const loadFont = async (file: string) => new Uint8Array(readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`)!));
  const date = new Date(2027, 0, 3);
  const spec = { kind: "Header", texts, look, margins, pages: { range: "2, 3" } } as const;
  const stamped = await addStamps(DRAWING, spec, { loadFont, date });
  // The texts are compared loosely, so places that were left empty may be listed as well.
  const placed = { texts: expect.objectContaining(texts), look, margins, pages: [2, 3] };
  expect(await readPlacedHeader(stamped)).toEqual(placed);
  const moved = await loadPdf(stamped);
  // The stamps move from pages 2 and 3 to 1 and 2, while the drawn text still says the old
  // numbers. What was typed must not depend on their agreeing.
  moved.removePage(0);
  expect(await readPlacedHeader(await moved.save())).toEqual({ ...placed, pages: [1, 2] });

  // Read from the drawing alone, "Page 2 of 3" and "Page 3 of 3" still give the macros back, but
  // the date remains the day that was drawn.
  const drawn = { "bottom-centre": "Page <<1>> of <<n>>", "bottom-right": "03/01/2027" };
  expect(await readPlacedHeader(await withoutTyped(stamped))).toMatchObject({ texts: drawn, look, pages: [2, 3] });
  expect(await readPlacedHeader(DRAWING)).toBeNull();
});

test("a watermark is read from the sheets again, and keeps its picture", async () => {
  const look = { font: "Courier", size: 20, colour: [0, 0, 1], opacity: 0.25 } as const;
  const stamped = await addStamps(DRAWING, { kind: "Watermark", text: "DRAFT", rotation: -30, behind: true, look });
  const all = { look, pages: [1, 2, 3] };
  const placed = { ...all, text: "DRAFT", rotation: -30, isBehind: true, imageScale: null };
  for (const file of [stamped, await withoutTyped(stamped)]) expect(await readPlacedWatermark(file)).toEqual(placed);

  const pictured = await addStamps(DRAWING, { kind: "Watermark", image: PNG, imageScale: 0.4, look });
  expect(await readPlacedWatermark(pictured)).toMatchObject({ ...all, imageScale: 0.4 });
  // The word "placed" stands for the picture that is already in the file, so its size can be
  // changed without supplying it again.
  const wider = await addStamps(pictured, {
    kind: "Watermark",
    image: "placed",
    imageScale: 0.8,
    pages: { range: "1" },
  });
  // A scale of 0.8 gives 0.8 * 200 = 160, and half of that, 80, is the way from the middle to the
  // corner.
  expect((await drawnContents(wider))[0]).toContain("q 160 0 0 160 -80 -80 cm /QVStWI Do Q");
  expect(faultsOf(wider)).toBe("");
  // This file has a watermark of text only, so there is no picture to take up.
  await expect(addStamps(stamped, { kind: "Watermark", image: "placed" })).rejects.toThrow("no longer on the sheets");
});

test("names in any language are shown as they are typed, and go with their stamp", async () => {
  const loadFont = async (file: string) => new Uint8Array(readFileSync(PAGE_ASSETS.get(`fonts/pdf/${file}`)!));
  // NFD splits ó and ź into letter and accent, yet the sheet must give back the composed letters.
  const names = ["Łódź <<1>>".normalize("NFD"), "Привет", "平面図", "Plain"];
  const texts = { "top-left": names[0], "top-right": names[1], "bottom-centre": names[2], "bottom-left": names[3] };
  // Hides the helper of the same name within this test.
  const header = { kind: "Header", margins: MARGINS, texts } as const;
  const stamped = await addStamps(DRAWING, header, { loadFont });
  expect(faultsOf(stamped)).toBe("");
  const read = spawnSync("pdftotext", ["-layout", "-f", "2", "-l", "2", "-", "-"], { input: stamped });
  // Where pdftotext can't be started, this check is passed over. Splitting at two or more spaces
  // keeps "Łódź 2" in one piece.
  if (!read.error)
    expect(
      read.stdout
        .toString()
        .trim()
        .split(/\s{2,}/),
    ).toEqual(["Łódź 2", "Привет", "Plain 平面図"]);
  expect(String((await loadPdf(await removeStamps(stamped))).getPages()[0].node)).not.toMatch(/QVSt[HW]/);
});

test("stamps are found again once an edit has written the page as one stream", async () => {
  const document = await loadPdf(
    await addStamps(await addStamps(DRAWING, header("old")), { kind: "Watermark", text: "DRAFT" }),
  );
  const { node } = document.getPages()[0];
  const edited = (await drawnContents(await document.save()))[0];
  // Only page 1 is merged. The new stream has no QuorvelStamp in its dictionary, so its stamps can
  // be found only by the marks within the content.
  node.set(PDFName.of("Contents"), document.context.register(document.context.stream(`q ${edited} Q`)));
  const merged = await document.save();
  expect(await listStamps(merged)).toEqual({ Header: [1, 2, 3], Watermark: [1, 2, 3], Bates: [] });
  const [stamped] = await drawnContents(await addStamps(merged, header("new")));
  // The watermark keeps its place after the page's own content, and the new header comes last.
  expect(stamped).toMatch(/0 0 5 5 re f.*\(DRAFT\).*\(new\)/s);
  expect(stamped).not.toContain("(old)");
  const plain = await removeStamps(merged);
  expect([(await drawnContents(plain))[0], await listStamps(plain)]).toEqual([
    expect.not.stringMatching(/Tj|QVSt/),
    { Header: [], Watermark: [], Bates: [] },
  ]);
});

test("damaged content isn't replaced", async () => {
  // The entry is the bare number 4, not a reference to object 4, so there is no stream to be had.
  // Stamping must stop here, or the page would lose what it drew.
  const damaged = testPdf({ 3: testPage("/Contents 4"), 4: testStream("0 0 5 5 re f") });
  await expect(addStamps(damaged, header("x"))).rejects.toThrow("The content of a page is damaged");
});

test("stamps stand upright on turned pages", async () => {
  const [, turned] = await drawnContents(await addStamps(DRAWING, header("x")));
  // This matrix takes a point (x, y) of the page as shown to (200 - y, x) as stored. The x of 85
  // below is 100 - 10 - 5: width, margin and letter.
  expect(turned).toContain("q 0 1 -1 0 200 0 cm");
  // The page is 100 wide and 200 high as it is shown, and the letter 5 wide.
  expect(turned).toContain("1 0 0 1 85 12.5 Tm (x) Tj");
});

test("stamps stay on the largest sheets, whose units are several points", async () => {
  const sheet = testPdf({ 3: testPage("/UserUnit 7 /Contents 9 0 R", "0 0 14400 14400"), 9: testStream("") });
  const content = (await drawnContents(await addStamps(sheet, header("x"))))[0];
  const [, scale, x] = /q (\S+) .* cm .* (\S+) \S+ Tm/s.exec(content) ?? [];
  // Margin and letter are measured in points and a unit is 7 points, so the letter starts 15 / 7,
  // about 2.1 units, from the right edge.
  expect(Number(scale) * Number(x)).toBeCloseTo(14_400 - (10 + 5) / 7, 0);
});

test("numbers run on over the chosen pages", async () => {
  expect([0, 1].map((index) => batesNumber({ prefix: "A-", digits: 6, start: 7 }, index))).toEqual([
    "A-000007",
    "A-000008",
  ]);
  // The 20 digits asked for are cut to the limit of 15.
  expect(batesNumber({ digits: 20, start: 1 }, 0)).toHaveLength(15);
  // Even goes by the page's number in the document, not by its place in the range.
  expect(stampPageList({ range: "2-5", subset: "even" }, 6)).toEqual([2, 4]);
  const bytes = await addStamps(DRAWING, {
    ...{ kind: "Bates", digits: 2, start: 5, position: "top-left", margins: MARGINS, pages: { range: "2, 3" } },
  });
  // Page 3 is the second of the chosen pages, so it gets 5 + 1, not 5 + 2.
  expect((await drawnContents(bytes))[2]).toContain("(06) Tj");
  // One page that exists doesn't save the range: the call is refused, and the message names both
  // entries that don't fit.
  await expect(addStamps(DRAWING, header("x", { pages: { range: "1, 9, A" } }))).rejects.toThrow(
    "These pages are not in the drawing: 9, A",
  );
  await expect(addStamps(DRAWING, header("x", { pages: { range: "1", subset: "even" } }))).rejects.toThrow(
    "No pages match the page range.",
  );
});

/**
 * Declared below tests that use it, which works because their bodies run after the whole module
 * has been loaded.
 */
const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DQAAAEgQGALFXOsAAAAABJRU5ErkJggg==",
  "base64",
);

test("a picture as a watermark", async () => {
  const bytes = await addStamps(DRAWING, { kind: "Watermark", image: PNG, imageScale: 2 });
  expect(faultsOf(bytes)).toBe("");
  // The scale of 2 is held to 1, so the picture is 200 wide like the sheet and not 400.
  expect((await drawnContents(bytes))[0]).toContain("q 200 0 0 200 -100 -100 cm /QVStWI Do Q");
  expect(imageHeaderSize(PNG)).toEqual({ type: "png", width: 1, height: 1 });
  // A copy, so that the change below doesn't reach PNG, which other tests use.
  const huge = Uint8Array.from(PNG);
  huge[16] = 1;
  // The last picture is a single byte over 20 * 1024 * 1024.
  const refusals: [Uint8Array, string][] = [
    [new Uint8Array(9), "The image is not a PNG or JPEG file."],
    [huge, "The image has too many pixels (over 40 million)."],
    [new Uint8Array(20_971_521), "The image is too large (over 20 MB)."],
  ];
  for (const [image, sentence] of refusals) {
    await expect(addStamps(DRAWING, { kind: "Watermark", image })).rejects.toThrow(sentence);
  }
});

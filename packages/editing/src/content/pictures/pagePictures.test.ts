/*
 * Checks picture edits on small pages written out as content operators: a test opens its
 * documents, changes them in place and reads the page back as boxes, items or content text. An id
 * holds the position of its operation, so i2 in q, cm, Do is the Do, counted from zero. Edits can
 * shift positions, so ids are looked up again between them.
 */
import { rectFromCoords } from "@quorvel/core/geometry/rect";
import { type PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { expect, test } from "vitest";
import { testStream } from "../../pages/testPdfs";
import { deletePageObjects, movePageObjects } from "../objects/object-edits/changeObjects";
import { listPageObjects } from "../objects/page-objects/listPageObjects";
import { takePageState } from "../objects/page-objects/pageState";
import { contentOf, shownOn, testDrawing } from "../objects/testDrawings";
import { addPicture, replacePicture, resizePicture, savePictureAsFile } from "./pagePictures";

/** One dot. */
const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);
const DOT = { type: "png", data: PNG } as const;
const BOX = rectFromCoords(10, 20, 50, 40);

/**
 * The entries come last, so that a second Width among them wins over the default.
 */
const image = (data: string, entries = "") =>
  testStream(data, `/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray ${entries}`);
/**
 * Bounds are the whole picture's, even where a crop hides part of it; rounding keeps
 * floating-point remainders out of exact comparisons.
 */
const boxes = (document: Parameters<typeof listPageObjects>[0]) =>
  listPageObjects(document, 0).map(({ bounds }) => Object.values(bounds).map((side) => Math.round(side * 1e6) / 1e6));

// An open q with a doubled scale would put the box's corner 10 20 at 29 49. In the second content
// a stray Q must not undo the scale, which keeps the square at 2 2.
test.each([
  ["q 2 0 0 2 9 9 cm", []],
  ["2 0 0 2 0 0 cm Q 1 1 5 5 re f q", ["f 2 2"]],
])("a picture is added in its place whatever %s leaves behind", async (content, others) => {
  const document = await testDrawing(content);
  await addPicture(document, 0, DOT, BOX);
  await addPicture(document, 0, DOT, [1, 0, 0, 1, 5, 5]);
  expect(shownOn(document)).toEqual(["picture 10 20", "picture 5 5", ...others]);
});

test("a picture is replaced in its box, and goes with its mask when nothing needs it", async () => {
  const objects = { 5: image("xx", "/Width 2 /SMask 6 0 R"), 6: image("y") };
  const draw = "q 0 40 -20 0 50 10 cm /Im Do Q";
  const document = await testDrawing(draw, "/XObject << /Im 5 0 R >>", objects);
  // The old picture is two dots by one on sides of 40 and 20, so the square one is scaled by 20
  // and centred along the long side: y runs from 20 to 40 instead of 10 to 50.
  expect(await replacePicture(document, 0, "i2", DOT)).toEqual(rectFromCoords(30, 20, 50, 40));
  expect(boxes(document)).toEqual([[30, 20, 50, 40]]);
  expect([5, 6].map((number) => document.context.lookup(PDFRef.of(number)))).toEqual([undefined, undefined]);
  // The second Do still needs the name Im, so the old picture and its mask have to stay.
  const twice = await testDrawing(`${draw} ${draw}`, "/XObject << /Im 5 0 R >>", objects);
  await replacePicture(twice, 0, "i2", DOT);
  expect(twice.context.lookup(PDFRef.of(6))).toBeDefined();
  expect(boxes(twice)).toEqual([
    [30, 20, 50, 40],
    [30, 10, 50, 50],
  ]);
  resizePicture(twice, 0, listPageObjects(twice, 0)[1].id, BOX);
  expect(boxes(twice)[1]).toEqual([10, 20, 50, 40]);
});

test("the box under a stencil goes along with it", async () => {
  const content = "0 g 10 10 20 20 re f 1 g q 20.3 0 0 20 9.9 10 cm /Im Do Q 5 5 1 1 re f";
  const stencil = { 5: image("x", "/ImageMask true") };
  const open = () => testDrawing(content, "/XObject << /Im 5 0 R >>", stencil);
  // The first path is the white square only while that exists; afterwards the small one from 5 to
  // 6 is found, which the last loop relies on.
  const ground = (document: PDFDocument) => takePageState(document, 0).items.find(({ kind }) => kind === "path");
  const [moved, resized, replaced, deleted] = await Promise.all([open(), open(), open(), open()]);
  const [{ id }] = listPageObjects(moved, 0);
  movePageObjects(moved, 0, [id], { x: 30, y: 0 });
  expect(ground(moved)).toMatchObject({ bounds: { x1: 40, x2: 60 } });
  // The width doubles from 20.3 to 40.6 with the left side held at 9.9, so x becomes 2x - 9.9 and
  // the ground's 10 and 30 become 10.1 and 50.1.
  resizePicture(resized, 0, id, rectFromCoords(9.9, 10, 50.5, 30));
  expect(ground(resized)).toMatchObject({ bounds: { x1: expect.closeTo(10.1, 3), x2: expect.closeTo(50.1, 3) } });
  await replacePicture(replaced, 0, id, DOT);
  deletePageObjects(deleted, 0, [id]);
  for (const document of [replaced, deleted]) expect(ground(document)).toMatchObject({ bounds: { x1: 5, x2: 6 } });
});

test("a picture that is made larger than the frame around it is seen whole", async () => {
  const frame = "q 10 10 20 20 re W n q 20 0 0 20 10 10 cm BI /W 1 ID x EI Q Q";
  const document = await testDrawing(`${frame} 1 1 5 5 re f`);
  const larger = rectFromCoords(10, 10, 50, 50);
  resizePicture(document, 0, "i6", larger);
  expect(boxes(document)).toEqual([[10, 10, 50, 50]]);
  // The old place is left empty and the picture is drawn after the Q that ends the clip, yet
  // before the fill that follows, so the painting order holds.
  expect(contentOf(document)).toMatch(/^q 10 10 20 20 re W n q 20 0 0 20 10 10 cm Q Q q .* BI .* Q 1 1 5 5 re f$/);
  const withoutEnd = await testDrawing("10 10 20 20 re W n q 20 0 0 20 10 10 cm BI /W 1 ID x EI Q");
  resizePicture(withoutEnd, 0, "i5", larger);
  expect(boxes(withoutEnd)).toEqual([[10, 10, 50, 50]]);
});

test("a cropped picture stays cropped when it is moved and resized", async () => {
  const document = await testDrawing("q 10 10 20 20 re W n q 40 0 0 40 0 0 cm BI /W 1 ID x EI Q Q");
  const seen = () => {
    const { items } = takePageState(document, 0);
    const clip = items.findLast((item) => item.kind === "path" && item.clip !== null);
    return clip?.kind === "path" && Object.values(clip.bounds).map((side) => Math.round(side * 1e6) / 1e6);
  };
  const id = () => listPageObjects(document, 0)[0].id;
  for (const x of [500, -495]) movePageObjects(document, 0, [id()], { x, y: 0 });
  expect([boxes(document), seen()]).toEqual([[[5, 0, 45, 40]], [15, 10, 35, 30]]);
  // The width doubles with the left side held at 5, so x becomes 2x - 5 and the crop from 15 to 35
  // becomes 25 to 65.
  resizePicture(document, 0, id(), rectFromCoords(5, 0, 85, 80));
  expect([boxes(document), seen()]).toEqual([[[5, 0, 85, 80]], [25, 20, 65, 60]]);
});

test("a picture that is cropped to another shape than a box keeps that shape", async () => {
  const round = "0 20 m 0 31 9 40 20 40 c 31 40 40 31 40 20 c 40 9 31 0 20 0 c 9 0 0 9 0 20 c h";
  const document = await testDrawing(`q ${round} W* n q 40 0 0 40 0 0 cm BI /W 1 ID x EI Q Q`);
  movePageObjects(document, 0, [listPageObjects(document, 0)[0].id], { x: 60, y: 0 });
  expect(boxes(document)).toEqual([[60, 0, 100, 40]]);
  // The clip is now written in the picture's unit square, each coordinate divided by 40: 9 becomes
  // 0.225 and 31 becomes 0.775.
  const moved =
    "0 0.5 m 0 0.775 0.225 1 0.5 1 c 0.775 1 1 0.775 1 0.5 c 1 0.225 0.775 0 0.5 0 c 0.225 0 0 0.225 0 0.5 c h";
  expect(contentOf(document)).toContain(`${moved} W* n BI`);
});

test("a cropped picture stays under the lines that its frame draws over it", async () => {
  const document = await testDrawing("q 10 10 20 20 re W n q 40 0 0 40 0 0 cm BI /W 1 ID x EI Q 12 12 m 25 25 l S Q");
  const id = () => listPageObjects(document, 0)[0].id;
  movePageObjects(document, 0, [id()], { x: 1, y: 0 });
  // Drawn after the frame, a picture this large would cover the line from 12 12 to 25 25, so it
  // stays clipped and before the line.
  resizePicture(document, 0, id(), rectFromCoords(0, 0, 50, 50));
  expect(boxes(document)).toEqual([[0, 0, 50, 50]]);
  expect(contentOf(document)).toMatch(/^q 10 10 20 20 re W n q .* BI .* Q 12 12 m 25 25 l S Q$/s);
});

test("a picture that is put back stands as it stood, stretched, turned and mirrored", async () => {
  const content = "q 0 -40 -20 0 50 60 cm /Im Do Q";
  const document = await testDrawing(content, "/XObject << /Im 5 0 R >>", {
    5: image("x", "/SMask 6 0 R"),
    6: image("y"),
  });
  const matrices = () => takePageState(document, 0).items.map((item) => item.kind === "image" && item.ctm);
  const before = matrices();
  const frame = [0xff, 0xc0, 0, 11, 8, 0, 1, 0, 1, 1, 1, 0x11, 0];
  // The new picture takes over the old one's mask, so object 6 is still referred to when object 5
  // is dropped.
  await replacePicture(document, 0, "i2", { type: "jpg", data: Uint8Array.of(0xff, 0xd8, ...frame, 0xff, 0xd9) });
  expect(matrices()).toEqual(before);
  // JPEG files have no transparency.
  expect(document.context.lookup(PDFRef.of(6))).toBeDefined();
});

test("faulty pictures and inline ones change nothing", async () => {
  const document = await testDrawing("BI /W 1 ID x EI");
  // An inline image is refused before the new picture is embedded, and addPicture embeds before it
  // touches the page, so both failures leave the content as it was.
  await expect(replacePicture(document, 0, "i0", DOT)).rejects.toThrow("an inline image cannot be replaced");
  await expect(addPicture(document, 0, { type: "jpg", data: PNG }, BOX)).rejects.toThrow("could not be read");
  expect(shownOn(document)).toEqual(["picture 0 0"]);
  expect(await savePictureAsFile(document, 0, "i0")).toMatchObject({ kind: "unsupported" });
});

// One byte is one grey pixel: 0x40 is 64, and the mask's y is 121 as alpha. The large case has
// 42,000,000 pixels, over the limit of 40,000,000, and is refused before its data is read.
test.each([
  ["its pixels", "\x40", "/SMask 6 0 R", { kind: "rgba", data: Uint8Array.of(64, 64, 64, 121) }],
  ["its own file", "J", "/Filter /DCTDecode", { kind: "jpeg", bytes: Uint8Array.of(74), width: 1 }],
  ["no CMYK file", "J", "/Filter /DCTDecode /ColorSpace /DeviceCMYK", { reason: expect.stringContaining("CMYK JPEG") }],
  [
    "nothing that is stored twice over",
    "J",
    "/Filter [/FlateDecode /DCTDecode]",
    { reason: "This picture is stored as FlateDecode + DCTDecode, which is not saved as a file here." },
  ],
  ["nothing too large", "J", "/Width 7000 /Height 6000", { reason: "The picture is empty or too large to save." }],
])("a picture gives %s", async (_, data, entries, saved) => {
  const document = await testDrawing("/Im Do", "/XObject << /Im 5 0 R >>", { 5: image(data, entries), 6: image("y") });
  expect(await savePictureAsFile(document, 0, "i0")).toMatchObject(saved);
});

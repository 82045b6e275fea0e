/** The pictures that people put on a page, replace, resize and take out as files. */

import { nameEntry, numberEntry } from "@quorvel/annotations/pdf/page-measures/readEntries";
import type { Matrix, Rect, Size } from "@quorvel/core/geometry/geometry";
import { IDENTITY_MATRIX, invertMatrix, isMatrix, multiplyMatrices } from "@quorvel/core/geometry/matrix";
import { rectFromCoords, rectHeight, rectWidth, transformRect } from "@quorvel/core/geometry/rect";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { turnedSize, uprightWay } from "@quorvel/core/pictures/jpegOrientation";
import {
  PDFArray,
  PDFDict,
  type PDFDocument,
  type PDFImage,
  PDFName,
  type PDFObject,
  type PDFPageLeaf,
  PDFRef,
  PDFStream,
} from "@quorvel/pdf/library/pdfLibrary";
import { filtersOf } from "../../pages/content/streams/storedStreams";
import { lookupEntry, resourceKey } from "../../pages/frame/resolvedValues";
import { drawOver, embedPicture, type PictureFile } from "../../pages/output/pageDrawing";
import { pageInfoAt } from "../../pages/sequence/pageGeometry";
import { BehindFrames, croppedPicture, isDrawnOver, outgrownFrames } from "../objects/object-edits/frames";
import { pageChange, RESTORE, type Replacements, SAVE, withReplacements } from "../objects/object-edits/objectEdit";
import { editPath } from "../objects/object-edits/pathEdits";
import { stencilGround } from "../objects/object-edits/stencilGround";
import { findObject, type PageState, takePageState, writePageState } from "../objects/page-objects/pageState";
import { matrixOperation } from "../stream/exactOperations";
import type { ContentItem } from "../stream/interpreter";
import { type ContentOp, isNameOperand, nameOperand } from "../stream/operations/contentOp";
import { parseContentStream } from "../stream/operations/parseContentStream";
import { serializeContent } from "../stream/operations/serializeContent";
import {
  checkContentIsWhole,
  editablePageResources,
  freeResourceName,
  ownSubDictionary,
  pageByIndex,
  readPageBytes,
  setPageContents,
} from "../stream/pageContents";
import { withBalancedStates } from "../stream/savedStates";
import { decodePicture, hasInvertedDecode, jpegFrameOf } from "./samples/decodedPicture";
import { pictureToRgba } from "./samples/pictureToRgba";
import { isFourComponentSpace } from "./samples/sampleColourSpaces";

export type ExtractedPicture =
  | { readonly kind: "jpeg"; readonly bytes: Uint8Array; readonly width: number; readonly height: number }
  /** Red, green, blue and alpha of each pixel, rows from the top. */
  | { readonly kind: "rgba"; readonly data: Uint8Array; readonly width: number; readonly height: number }
  /** With the sentence that tells why. */
  | { readonly kind: "unsupported"; readonly reason: string };

const MAX_PIXELS = 40_000_000;
const MAX_DEPTH = 8;
/** Pictures whose sides differ by a smaller share are of one shape. */
const SAME_SIDES = 0.01;
const UNDECODED: readonly string[] = ["DCTDecode", "JPXDecode", "JBIG2Decode", "CCITTFaxDecode", "Crypt"];

/** Draws a picture upright over the page: in a box, or placed by the matrix of its unit square. */
export async function addPicture(
  document: PDFDocument,
  index: PageIndex,
  picture: PictureFile,
  place: Rect | Matrix,
): Promise<void> {
  const page = pageByIndex(document, index);
  const image = await embedPicture(document, picture);
  const name = addImageName(page, image);
  const matrix = isMatrix(place) ? place : boxMatrix(place as Rect);
  appendPageDrawing(document, page, imageOps(multiplyMatrices(uprightWay(picture.data), matrix), name));
}

function addImageName(page: PDFPageLeaf, { ref }: PDFImage): string {
  const pictures = ownSubDictionary(editablePageResources(page), "XObject");
  const name = freeResourceName(pictures, "QwImg");
  pictures.set(PDFName.of(name), ref);
  return name;
}

function boxMatrix(box: Rect): Matrix {
  return [rectWidth(box), 0, 0, rectHeight(box), box.x1, box.y1];
}

function imageOps(matrix: Matrix, name: string): ContentOp[] {
  return [SAVE, matrixOperation("cm", matrix), { op: "Do", args: [nameOperand(name)] }, RESTORE];
}

/** Draws over a page in the page's own space, whatever its content leaves behind. */
export function appendPageDrawing(document: PDFDocument, page: PDFPageLeaf, drawing: readonly ContentOp[]): void {
  const { bytes, isWhole } = readPageBytes(page);
  const ops = parseContentStream(bytes);
  const balanced = withBalancedStates(ops);
  const isBalanced = balanced.length === ops.length && balanced.every((op, index) => op === ops[index]);
  if (isWhole && !isBalanced) setPageContents(page, serializeContent(balanced));
  drawOver(document, page, new TextDecoder("latin1").decode(serializeContent(drawing)));
}

/**
 * Puts another picture in the place of one, turned and mirrored as that was and as large as fits, and gives the box that it
 * fills.
 */
export async function replacePicture(
  document: PDFDocument,
  index: PageIndex,
  id: string,
  picture: PictureFile,
): Promise<Rect> {
  const state = takePageState(document, index);
  checkContentIsWhole(state.page);
  const old = findObject(state, id, "image");
  if (old.name === null) throw new Error("an inline image cannot be replaced; delete it and add the new one");
  const image = await embedPicture(document, picture);
  const name = addImageName(state.page, image);
  // Other programs show a camera's picture upright, and often save it so: that is what people put back.
  const [oldWay, way] = [storedWay(old.stream), uprightWay(picture.data)];
  const fromUpright = invertMatrix(oldWay);
  const frame = multiplyMatrices(fromUpright, old.ctm);
  const [before, now] = [turnedSize(sizeOf(old.stream), oldWay), turnedSize(image, way)];
  const fitted = fittedInside(frame, before, now);
  // A JPEG file has no transparency of its own: one of the same shape keeps that of the picture.
  if (picture.type === "jpg" && hasSameShape(before, now)) keepMask(document, old.stream, image.ref);
  const matrix = [way, fitted, fromUpright].reduce(multiplyMatrices);
  const edits: Replacements = new Map([[old.index, imageOps(matrix, name)]]);
  const ground = stencilGround(state, old.index);
  if (ground) editPath(state, ground.index, { kind: "delete" }, edits);
  const ops = withReplacements(state.ops, edits);
  writePageState(state, ops);
  dropPictureName(document, state, old.name, ops);
  return transformRect(multiplyMatrices(matrix, old.ctm), rectFromCoords(0, 0, 1, 1));
}

/** Where a picture goes within the unit square of the old one. One with the same sides fills it, however that was stretched. */
function fittedInside([a, b, c, d]: Matrix, old: Size, { width, height }: Size): Matrix {
  if (hasSameShape(old, { width, height })) return IDENTITY_MATRIX;
  const [across, up] = [Math.hypot(a, b) / width, Math.hypot(c, d) / height];
  const scale = Math.min(across, up);
  if (!(scale > 0)) return IDENTITY_MATRIX;
  const [wide, high] = [scale / across, scale / up];
  return [wide, 0, 0, high, (1 - wide) / 2, (1 - high) / 2];
}

function hasSameShape(a: Size, b: Size): boolean {
  return Math.abs(a.width * b.height - a.height * b.width) <= SAME_SIDES * a.width * b.height;
}

function keepMask(document: PDFDocument, old: PDFStream | null, ref: PDFRef): void {
  const image = document.context.lookup(ref);
  if (!old || !(image instanceof PDFStream)) return;
  for (const key of ["SMask", "Mask"].map((name) => PDFName.of(name))) {
    const mask = old.dict.get(key);
    if (mask && document.context.lookup(mask) instanceof PDFStream) image.dict.set(key, mask);
  }
}

function storedWay(stream: PDFStream | null): Matrix {
  return stream && filtersOf(stream.dict).join() === "DCTDecode" ? uprightWay(stream.getContents()) : IDENTITY_MATRIX;
}

function sizeOf(stream: PDFStream | null): Size {
  const [width, height] = ["Width", "Height"].map((key) => (stream && numberEntry(stream.dict, key)) ?? 0);
  return { width, height };
}

/** Takes a picture out of the page's resources, and out of the document, unless something still draws it. */
function dropPictureName(document: PDFDocument, state: PageState, name: string, ops: readonly ContentOp[]): void {
  const isDrawn = ops.some(({ op, args }) => op === "Do" && isNameOperand(args[0]) && args[0].name === name);
  if (isDrawn || state.items.some(borrowsNames)) return;
  const pictures = ownSubDictionary(editablePageResources(state.page), "XObject");
  const picture = pictures.get(resourceKey(name));
  pictures.delete(resourceKey(name));
  if (picture instanceof PDFRef) dropOrphanImage(document, picture);
}

/** A form without resources of its own draws with those of the page. */
function borrowsNames(item: ContentItem): boolean {
  return item.kind === "form" && !(lookupEntry(item.stream.dict, "Resources") instanceof PDFDict);
}

/** Deletes a picture that nothing refers to, and its masks with it. */
function dropOrphanImage(document: PDFDocument, ref: PDFRef): void {
  const { context } = document;
  const image = context.lookup(ref);
  if (!(image instanceof PDFStream) || nameEntry(image.dict, "Subtype") !== "Image") return;
  if (isReferencedElsewhere(document, ref, ref)) return;
  const masks = ["SMask", "Mask"].map((key) => image.dict.get(PDFName.of(key)));
  context.delete(ref);
  for (const mask of masks) {
    if (mask instanceof PDFRef && !isReferencedElsewhere(document, mask, mask)) context.delete(mask);
  }
}

function isReferencedElsewhere({ context }: PDFDocument, ref: PDFRef, except: PDFRef): boolean {
  const { Root, Info, Encrypt } = context.trailerInfo;
  if ([Root, Info, Encrypt].includes(ref)) return true;
  return context.enumerateIndirectObjects().some(([holder, object]) => holder !== except && holds(object, ref, 0));
}

function holds(value: PDFObject, ref: PDFRef, depth: number): boolean {
  if (value === ref) return true;
  if (depth === MAX_DEPTH) return false;
  if (value instanceof PDFStream) return holds(value.dict, ref, depth + 1);
  const values = value instanceof PDFDict ? value.values() : value instanceof PDFArray ? value.asArray() : [];
  return values.some((inner) => holds(inner, ref, depth + 1));
}

/**
 * Stretches a picture so that its box becomes another. One that outgrows the frame around it is seen whole, and a cropped one
 * stays cropped, unless it would hide what the frame draws over it.
 */
export function resizePicture(document: PDFDocument, index: PageIndex, id: string, rect: Rect): void {
  const state = takePageState(document, index);
  checkContentIsWhole(state.page);
  const picture = findObject(state, id, "image");
  const { bounds, ctm, index: at } = picture;
  const across = rectWidth(rect) / Math.max(1e-9, rectWidth(bounds));
  const up = rectHeight(rect) / Math.max(1e-9, rectHeight(bounds));
  const stretch: Matrix = [across, 0, 0, up, rect.x1 - bounds.x1 * across, rect.y1 - bounds.y1 * up];
  const edits: Replacements = new Map();
  const ground = stencilGround(state, at);
  const { cropBox: sheet } = pageInfoAt(state.page, index);
  const cropped = ground ? null : croppedPicture(state, picture, sheet);
  const frame = cropped?.frame ?? outgrownFrames(state, new Map([[picture, rect]]), sheet).get(picture);
  const place = cropped ? transformRect(stretch, cropped.seen) : rect;
  if (frame && frame.start >= 0 && !isDrawnOver(state, picture, frame, place)) {
    const behind = new BehindFrames(state.ops, edits);
    if (ground) behind.draw(ground, { frame, change: stretch });
    behind.draw(picture, { frame, change: stretch, shows: cropped?.shows });
    if (ground) editPath(state, ground.index, { kind: "delete" }, edits);
    edits.set(at, []);
  } else {
    if (ground) editPath(state, ground.index, { kind: "change", change: stretch }, edits);
    edits.set(at, [SAVE, pageChange(ctm, stretch), state.ops[at], RESTORE]);
  }
  writePageState(state, withReplacements(state.ops, edits));
}

/** A picture's own file where it has one that other programs show in the same colours, else its pixels. */
export async function savePictureAsFile(
  document: PDFDocument,
  index: PageIndex,
  id: string,
): Promise<ExtractedPicture> {
  const { stream } = findObject(takePageState(document, index), id, "image");
  if (!stream) return unsupported("An inline image is part of the page's drawing; it has no file of its own.");
  const { width, height } = sizeOf(stream);
  if (!(width > 0 && height > 0 && width * height <= MAX_PIXELS)) {
    return unsupported("The picture is empty or too large to save.");
  }
  const filters = filtersOf(stream.dict);
  if (filters.join() === "DCTDecode") return savedJpeg(document, stream, width, height);
  if (filters.some((filter) => UNDECODED.includes(filter))) {
    return unsupported(`This picture is stored as ${filters.join(" + ")}, which is not saved as a file here.`);
  }
  const picture = await decodePicture(document, stream, null);
  if (!picture) return unsupported("The picture's data could not be read.");
  const data = pictureToRgba(document, stream, picture);
  if (typeof data === "string") return unsupported(data);
  await applySoftMask(document, stream, width, height, data);
  return { kind: "rgba", data, width, height };
}

function unsupported(reason: string): ExtractedPicture {
  return { kind: "unsupported", reason };
}

function savedJpeg(document: PDFDocument, stream: PDFStream, width: number, height: number): ExtractedPicture {
  const bytes = stream.getContents().slice();
  const frame = jpegFrameOf(bytes);
  const hasFour = frame?.components === 4 || isFourComponentSpace(document, lookupEntry(stream.dict, "ColorSpace"));
  if (!hasFour || (frame?.adobe && hasInvertedDecode(document, stream.dict, 4))) {
    return { kind: "jpeg", bytes, width, height };
  }
  return unsupported(
    "This is a CMYK JPEG whose colours would change if it were saved as a JPEG file (it is not Adobe's inverted form), and the engine has no CMYK JPEG decoder to convert it.",
  );
}

/** A mask of another size is passed over. */
async function applySoftMask(
  document: PDFDocument,
  stream: PDFStream,
  width: number,
  height: number,
  pixels: Uint8Array,
): Promise<void> {
  const stored = lookupEntry(stream.dict, "SMask");
  const mask = stored instanceof PDFStream ? await decodePicture(document, stored, null) : null;
  if (mask?.width !== width || mask.height !== height || mask.bpc !== 8 || mask.components !== 1) return;
  if (mask.data.length < width * height) return;
  for (let pixel = 0; pixel < width * height; pixel++) pixels[4 * pixel + 3] = mask.data[pixel];
}

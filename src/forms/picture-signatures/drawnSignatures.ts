/*
 * Makes signature pictures from drawn strokes, a typed name or an uploaded file, and tells whether
 * they are enough to sign with. Ink stays a list of points with y pointing down until it is fitted
 * into a box, where it is flipped, scaled and turned. Typed names and uploads become base64 images
 * with their pixel size. The one thing kept between calls is the map of font loads, which typed
 * names wait for before they are measured.
 */
import { readPastedPicture } from "@app/adapter/clipboard/pastedPictures";
import { parseHexColour } from "@quorvel/core/geometry/colour";
import type { PageRotation, Point, Rect, Size } from "@quorvel/core/geometry/geometry";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { rotatePoint } from "@quorvel/core/geometry/point";
import {
  fitIntoRect,
  inflateRect,
  rectCentre,
  rectFromPoints,
  rectHeight,
  rectWidth,
} from "@quorvel/core/geometry/rect";
import type { ImageSignature, InkSignature, SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { simplifyStroke } from "@quorvel/tools/drawing/ink-select-pan/penSimplification";

export type SignatureRole = "signature" | "initials";

export const INK_COLOURS = ["#000000", "#1d4ed8", "#b91c1c"] as const;
export const PEN_WIDTH = 2.5;

/** The faces of typed signatures, and their files. */
export const SIGNATURE_FACES = [
  { family: "QV Sign Dancing", label: "Flowing", file: "dancing" },
  { family: "QV Sign Vibes", label: "Formal", file: "vibes" },
  { family: "QV Sign Caveat", label: "Handwritten", file: "caveat" },
] as const;

const STROKE_TOLERANCE = 0.6;
const MAX_UPLOAD = 2 * 1024 * 1024;
const MAX_INITIALS = 4;

/** Throws for a colour that is none. */
export function inkPicture(strokes: readonly (readonly Point[])[], colour: string): InkSignature {
  if (!parseHexColour(colour)) throw new Error(`Not a colour: ${colour}`);
  const drawn = strokes.map((points) => {
    const finite = points.filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y));
    // Each point is compared with its neighbour in the filtered list, so two equal points with a
    // NaN between them also become one. The first has no neighbour and stays. Coming back to an
    // earlier place later in the stroke is kept.
    const apart = finite.filter(({ x, y }, index) => x !== finite[index - 1]?.x || y !== finite[index - 1]?.y);
    return simplifyStroke(apart, STROKE_TOLERANCE);
  });
  // Strokes left without points are dropped, since drawing reads a first point from each. If none
  // remain the result is still a picture, one that `isBlankSignature` reports as blank.
  return { kind: "ink", strokes: drawn.filter(({ length }) => length > 0), colour, width: PEN_WIDTH };
}

export function isBlankSignature(picture: SignaturePicture | null): boolean {
  if (!picture) return true;
  // An empty list of strokes passes `every` and so is blank too.
  if (picture.kind === "ink") return picture.strokes.every(({ length }) => length === 0);
  // The comparison is negated as a whole so that NaN or a missing size counts as blank, too.
  return !(picture.pixelWidth > 0 && picture.pixelHeight > 0) || picture.dataBase64 === "";
}

export function canSign(
  role: SignatureRole,
  signature: SignaturePicture | null,
  initials: SignaturePicture | null,
): boolean {
  // The signature is needed in both roles, while the initials matter just for the role of that
  // name.
  return !isBlankSignature(signature) && (role === "signature" || !isBlankSignature(initials));
}

export function initialsOf(name: string): string {
  // Takes the first letter or digit of each word, so "(Ömer)" gives Ö, and a word without one
  // gives nothing.
  const letters = name.split(/[\s-]+/).map((word) => /[\p{L}\p{N}]/u.exec(word)?.[0] ?? "");
  // The cut comes after the upper case, which can lengthen a text: "ß" becomes "SS".
  return letters.join("").toUpperCase().slice(0, MAX_INITIALS);
}

/** The largest whole size at which a text is no wider than the limit. */
export function fittingFontSize(max: number, limit: number, widthAt: (size: number) => number): number {
  // Halves the range between a size taken to fit and one taken to be too large. With a maximum of
  // 48, a limit of 10 and a width of twice the size, it tries 25, 13, 7, 4, 5 and 6 and ends at 5.
  // Widths must not shrink as sizes grow. Size 1 is not measured, so it comes back even where it
  // is too wide.
  let [fits, tooLarge] = [1, max + 1];
  while (tooLarge - fits > 1) {
    const middle = Math.floor((fits + tooLarge) / 2);
    if (widthAt(middle) <= limit) fits = middle;
    else tooLarge = middle;
  }
  return fits;
}

/** Why a file can't be taken; null for one that can. */
export function uploadProblem({ name, type, size }: Pick<File, "name" | "type" | "size">): string | null {
  // Either the type or the ending is enough, as a browser may leave the type empty. What the bytes
  // hold is looked at in `uploadedPicture`.
  if (!/^image\/(png|jpeg)$/.test(type) && !/\.(png|jpe?g)$/i.test(name)) return "Use a PNG or JPEG image.";
  // Exactly 2,097,152 bytes still pass.
  if (size > MAX_UPLOAD) return "The image is over 2 MB.";
  return size === 0 ? "The file is empty." : null;
}

export interface FittedInk {
  readonly strokes: readonly (readonly Point[])[];
  readonly width: number;
}

/** Ink in a box of a page, whose axis points upwards; `turn` is counter-clockwise. */
export function fitInk({ strokes, width }: InkSignature, box: Rect, turn: PageRotation = 0): FittedInk {
  const bounds = inkBounds(strokes, width);
  const isAcross = turn % 180 !== 0;
  const size = { width: rectWidth(bounds), height: rectHeight(bounds) };
  // After a quarter turn the ink takes up its height across the box, so a place is sought for
  // swapped sides: ink of 100 by 50 asks for 50 by 100.
  const place = fitIntoRect(box, isAcross ? { width: size.height, height: size.width } : size);
  // One factor serves both axes and the line width, so the writing keeps its proportions.
  const scale = rectWidth(place) / (isAcross ? size.height : size.width);
  const [from, to] = [rectCentre(bounds), rectCentre(place)];
  const fitted = strokes.map((points) =>
    points.map(({ x, y }) => {
      // Moves the centre of the ink to the centre of its place, with y negated because the ink
      // counts downwards and the page upwards. The turn comes last and about that same centre, so
      // the ink stays in its place.
      const upright = { x: to.x + (x - from.x) * scale, y: to.y - (y - from.y) * scale };
      return rotatePoint(upright, degToRad(turn), to);
    }),
  );
  return { strokes: fitted, width: width * scale };
}

function inkBounds(strokes: InkSignature["strokes"], width: number): Rect {
  // Half the line width on each side takes in the outer edge of the pen. It also gives a single
  // dot a size, 2.5 by 2.5 with the usual pen, so that `fitInk` has something to divide by.
  return inflateRect(rectFromPoints(strokes.flat()), width / 2);
}

/** The size that a picture has by itself. */
export function signatureSize(picture: SignaturePicture): Size {
  if (picture.kind === "image") return { width: picture.pixelWidth, height: picture.pixelHeight };
  const bounds = inkBounds(picture.strokes, picture.width);
  return { width: rectWidth(bounds), height: rectHeight(bounds) };
}

/**
 * Holds the promises rather than the faces, so calls made during a load share it.
 */
const faces = new Map<string, Promise<unknown>>();

/** Settles once texts can be drawn in that face. Fails where its file can't be had. */
export function loadSignatureFace(family: string): Promise<unknown> {
  const known = faces.get(family);
  if (known) return known;
  // An unknown family gets the file of the first face, but under the name asked for, so that text
  // set in that name can still be drawn.
  const { file } = SIGNATURE_FACES.find((face) => face.family === family) ?? SIGNATURE_FACES[0];
  const loading = new FontFace(family, `url("/fonts/sign/${file}.ttf")`)
    .load()
    .then((face) => document.fonts.add(face));
  faces.set(family, loading);
  // A failed load is forgotten so that the next call tries again. The caller still gets the
  // failure, as the promise returned is `loading` itself.
  loading.catch(() => faces.delete(family));
  return loading;
}

const TYPED_SIZE = 96;
const MARGIN = 10;

/** A name as the picture of a signature; null for an empty one. */
export async function typedPicture(typed: string, family: string, colour: string): Promise<ImageSignature | null> {
  const text = typed.trim();
  if (!text) return null;
  // Has to come before measuring: until the face is there, the canvas would measure and draw with
  // a fallback font.
  await loadSignatureFace(family);
  const canvas = document.createElement("canvas");
  const context = canvas.getContext("2d")!;
  const font = `${TYPED_SIZE}px "${family}"`;
  context.font = font;
  const box = context.measureText(text);
  const [left, top] = [box.actualBoundingBoxLeft, box.actualBoundingBoxAscent];
  // The extents are measured from the point where the text starts, and ink may reach to its left.
  // With 3 to the left and 200.4 to the right the width is 204 + 20 = 224.
  canvas.width = Math.max(2, Math.ceil(left + box.actualBoundingBoxRight) + 2 * MARGIN);
  canvas.height = Math.max(2, Math.ceil(top + box.actualBoundingBoxDescent) + 2 * MARGIN);
  context.font = font; // a canvas forgets it with its size
  context.fillStyle = colour;
  // Starting further in by `left` and `top` puts the outermost ink at the margin, so swashes
  // aren't cut off.
  context.fillText(text, MARGIN + left, MARGIN + top);
  // A data URL has one comma, between its head and the base64 text.
  const [, dataBase64] = canvas.toDataURL("image/png").split(",");
  const size = { pixelWidth: canvas.width, pixelHeight: canvas.height };
  return { kind: "image", mimeType: "image/png", dataBase64, ...size, origin: "type", text, font: family, colour };
}

/** The picture in a file. Fails with a sentence. */
export async function uploadedPicture(file: File): Promise<ImageSignature> {
  const problem = uploadProblem(file);
  if (problem) throw new Error(problem);
  const bytes = await file.arrayBuffer().catch(() => {
    throw new Error("The file could not be read.");
  });
  const unreadable = new Error("That file is not a picture we can read.");
  // The blob is made without a type, so what the file claims to be isn't passed on.
  const read = await readPastedPicture(new Blob([bytes]));
  if (!read.ok) throw unreadable;
  const { mimeType, dataBase64, pixelWidth, pixelHeight } = read.picture;
  const image = new Image();
  image.src = `data:${mimeType};base64,${dataBase64}`;
  await image.decode().catch(() => {
    throw unreadable; // its head is whole, and the rest is not
  });
  return { kind: "image", mimeType, dataBase64, pixelWidth, pixelHeight, origin: "upload" };
}

/*
 * Turns the picture of a signature into PDF drawing operators that fit a given box. Text goes
 * through the pen, which measures and encodes it, while ink and images are scaled by one factor
 * and centred, so that they keep their proportions. Only an image also gives back a reference,
 * which the caller has to list in the resources of the stream. Each kind wraps its operators in q
 * and Q, so colours, line widths and matrices don't leak into what is drawn next.
 */
import { pathOperators } from "@quorvel/annotations/drawing/appearance-stream/operators";
import { smoothInkStroke } from "@quorvel/annotations/drawing/drawing-lists/curves";
import { pathFromPoints } from "@quorvel/annotations/geometry/paths/path";
import type { SignatureGraphic } from "@quorvel/core/bridge/signing";
import type { PDFDocument, PDFImage, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { SignError } from "../core/signError";
import { BOLD_SIGNATURE_FONT, operators, PLAIN_SIGNATURE_FONT, type SignaturePen } from "./signaturePen";

/** A place on a signature's picture, counted from its lower left corner. */
export interface SignatureBox {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export const IMAGE_NAME = "Sig";
const MAX_STAMP_LINES = 8;

/** Draws a graphic into a box. An image needs to be in the resources as `IMAGE_NAME`. */
export async function drawGraphic(
  pen: SignaturePen,
  graphic: SignatureGraphic,
  box: SignatureBox,
): Promise<{ readonly content: string; readonly image?: PDFRef }> {
  if (graphic.kind === "text") return { content: stampText(pen, graphic, box) };
  if (graphic.kind === "ink") return { content: inkStrokes(graphic, box) };
  const image = await embedImage(pen.document, graphic);
  const fitted = fittedBox(image, box);
  const { x, y, width, height } = fitted;
  // PDF draws an image into a square of side one, so the matrix stretches that square to the
  // fitted width and height and moves it to x and y.
  return { content: `q ${operators([width, 0, 0, height, x, y], "cm")} /${IMAGE_NAME} Do Q`, image: image.ref };
}

async function embedImage(
  document: PDFDocument,
  { mimeType, bytes }: SignatureGraphic & { kind: "image" },
): Promise<PDFImage> {
  try {
    const image = await (mimeType === "image/png" ? document.embedPng(bytes) : document.embedJpg(bytes));
    // Awaited inside the try, so that a failure while embedding also becomes a SignError.
    await image.embed();
    return image;
  } catch {
    throw new SignError("The picture of the signature could not be read", "field");
  }
}

/** The largest box of these proportions in the middle of another one. */
function fittedBox(
  size: { readonly width: number; readonly height: number },
  box: SignatureBox,
): SignatureBox & { readonly scale: number } {
  // The tighter side decides: 200 by 100 in a box of 100 by 100 gives a scale of 0.5, a size of
  // 100 by 50 and 25 left free below and above.
  const scale = Math.min(box.width / size.width, box.height / size.height);
  const [width, height] = [size.width * scale, size.height * scale];
  return { x: box.x + (box.width - width) / 2, y: box.y + (box.height - height) / 2, width, height, scale };
}

function inkStrokes({ strokes, width, colour }: SignatureGraphic & { kind: "ink" }, box: SignatureBox): string {
  const points = strokes.flat();
  // The limits below start from the first point, so there has to be one.
  if (points.length === 0) return "";
  const limit = (pick: (a: number, b: number) => number, key: "x" | "y") =>
    points.reduce((found, point) => pick(found, point[key]), points[0]![key]);
  // Points mark the middle of the line, so half its width is added on each side. With a width of 2
  // and x from 10 to 50, left is 9 and the size is 42.
  const [left, bottom] = [limit(Math.min, "x") - width / 2, limit(Math.min, "y") - width / 2];
  // Never zero, as fittedBox divides by both sides.
  const size = {
    width: Math.max(limit(Math.max, "x") + width / 2 - left, Number.EPSILON),
    height: Math.max(limit(Math.max, "y") + width / 2 - bottom, Number.EPSILON),
  };
  const { x, y, scale } = fittedBox(size, box);
  const lines = strokes.flatMap((stroke) => {
    const placed = stroke.map((point) => ({ x: x + (point.x - left) * scale, y: y + (point.y - bottom) * scale }));
    // As on the sheet. A single point is a dot: a line without length and with round ends.
    const path = placed.length === 1 ? pathFromPoints([placed[0]!, placed[0]!], false) : smoothInkStroke(placed, 0);
    // A stroke without a path also drops its S, which would have nothing to paint.
    return path.length > 0 ? [pathOperators(path), "S"] : [];
  });
  // The line grows and shrinks with the drawing, but not below 0.3 points, where it would hardly
  // show.
  const pen = [operators(colour, "RG"), operators([Math.max(0.3, width * scale)], "w")];
  return ["q 1 J 1 j", ...pen, ...lines, "Q"].join("\n");
}

/**
 * Room kept free on each side for the frame, whose lines run at a distance of 1 and, if double,
 * also of 4.
 */
const FRAME_INSETS = { none: 0, single: 3, dashed: 3, double: 7 } as const;

/** The lines of a stamp in its frame, the first of them in bold. */
function stampText(
  pen: SignaturePen,
  { lines, frame, colour }: SignatureGraphic & { kind: "text" },
  box: SignatureBox,
): string {
  const drawn = lines.slice(0, MAX_STAMP_LINES).map((text, index) => {
    const font = index === 0 ? BOLD_SIGNATURE_FONT : PLAIN_SIGNATURE_FONT;
    return { text, font, width: pen.widthAtSizeOne(text, font) };
  });
  const inset = FRAME_INSETS[frame];
  // Not below 0.5, so that empty lines don't lead to a division by zero.
  const widest = Math.max(0.5, ...drawn.map(({ width }) => width));
  // The largest font sizes that the width and the height allow. A box of 200 by 60 with a single
  // frame and three lines, the widest 10 at size one, gives 19 and about 14.4, so the size becomes
  // 14.
  const room = [(box.width - 2 * inset - 4) / widest, (box.height - 2 * inset - 2) / (drawn.length * 1.2)];
  const size = Math.max(3, Math.min(14, ...room));
  const step = size * 1.2;
  // The upper edge of the centred block. In that example the step is 16.8 and top is 55.2 above
  // the box's lower edge; the first baseline lies one font size lower, at 41.2.
  const top = box.y + (box.height + drawn.length * step) / 2;
  const rectangle = (distance: number) => {
    const sides = [box.width - 2 * distance, box.height - 2 * distance];
    return `${operators([box.x + distance, box.y + distance, ...sides], "re")} S`;
  };
  return [
    `q ${operators(colour, "RG")} ${operators(colour, "rg")} 0.8 w${frame === "dashed" ? " [3 2] 0 d" : ""}`,
    ...(frame === "none" ? [] : [rectangle(1)]),
    ...(frame === "double" ? [rectangle(4)] : []),
    ...drawn.map(({ text, font, width }, index) => {
      const x = box.x + (box.width - width * size) / 2;
      return pen.line(text, font, size, x, top - size - index * step);
    }),
    "Q",
  ].join("\n");
}

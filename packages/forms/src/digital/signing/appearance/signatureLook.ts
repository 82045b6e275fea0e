import type { SignatureGraphic } from "@quorvel/core/bridge/signing";
import type { PageRotation } from "@quorvel/core/geometry/geometry";
import type { PDFDocument, PDFRef } from "@quorvel/pdf/library/pdfLibrary";
import { drawGraphic, IMAGE_NAME } from "./graphics";
import { BOLD_SIGNATURE_FONT, operators, PLAIN_SIGNATURE_FONT, type SignaturePen } from "./signaturePen";

/** The room that a signature has on its page, as the reader sees it. */
export interface LookSize {
  readonly width: number;
  readonly height: number;
  /** The counter-clockwise turn on the page of what stands upright in it. */
  readonly turned: PageRotation;
}

/** What a signature looks like that can't be seen. */
export function emptyLook({ context }: PDFDocument): PDFRef {
  return context.register(context.stream("", { Type: "XObject", Subtype: "Form", BBox: [0, 0, 0, 0] }));
}

/** Smaller letters can hardly be read on paper. */
const LEGIBLE = 5;

/** The room as it is, or along its other side where the lines could else not be read. */
export function legibleRoom(pen: SignaturePen, size: LookSize, lines: readonly string[]): LookSize {
  const { width, height, turned } = size;
  const along: LookSize = { width: height, height: width, turned: turned % 180 === 0 ? 90 : 0 };
  const letters = letterSize(pen, size, lines);
  return letters < LEGIBLE && letterSize(pen, along, lines) > letters ? along : size;
}

/** The largest letters with which the lines fit. */
function letterSize(pen: SignaturePen, { width, height }: LookSize, lines: readonly string[]): number {
  return Math.min(height / (lines.length * 1.25 + 0.4), (width - 4) / widest(pen, lines), 14);
}

/** Lines of text alone. */
export function textLook(pen: SignaturePen, size: LookSize, lines: readonly string[]): PDFRef {
  const { height } = size;
  const fontSize = Math.max(4, letterSize(pen, size, lines));
  const content = lines.map((text, i) => {
    return pen.line(text, PLAIN_SIGNATURE_FONT, fontSize, 2, height - fontSize * (1.15 + i * 1.25));
  });
  return register(pen, size, ["0 g", ...content]);
}

/** A picture with lines of text under it; either may be missing. */
export async function pictureLook(
  pen: SignaturePen,
  size: LookSize,
  graphic: SignatureGraphic | undefined,
  lines: readonly string[],
): Promise<PDFRef> {
  const { width, height } = size;
  const textRoom = graphic ? height * 0.42 : height;
  const fontSize = Math.max(3, Math.min(9, (width - 4) / widest(pen, lines), textRoom / (lines.length * 1.2 + 0.3)));
  const textHeight = lines.length > 0 ? fontSize * (lines.length * 1.2 + 0.3) : 0;
  const text = lines.map((line, i) => {
    return pen.line(line, PLAIN_SIGNATURE_FONT, fontSize, 2, textHeight - fontSize * (1.05 + i * 1.2));
  });
  const rest = height - textHeight;
  const box = { x: 2, y: textHeight + 1, width: Math.max(1, width - 4), height: Math.max(1, rest - 2) };
  const drawn = graphic && rest > 2 ? await drawGraphic(pen, graphic, box) : null;
  return register(pen, size, ["0.2 g", ...text, drawn?.content ?? ""], drawn?.image);
}

function widest(pen: SignaturePen, lines: readonly string[]): number {
  return Math.max(0.5, ...lines.map((line) => pen.widthAtSizeOne(line, PLAIN_SIGNATURE_FONT)));
}

const TURNS: ReadonlyMap<PageRotation, readonly number[]> = new Map([
  [90, [0, 1, -1, 0, 0, 0]],
  [180, [-1, 0, 0, -1, 0, 0]],
  [270, [0, -1, 1, 0, 0, 0]],
]);

/** On white ground. */
function register(
  pen: SignaturePen,
  { width, height, turned }: LookSize,
  content: readonly string[],
  image?: PDFRef,
): PDFRef {
  const ground = `1 g ${operators([0, 0, width, height], "re")} f`;
  const { context } = pen.document;
  const fonts = pen.resources([PLAIN_SIGNATURE_FONT, BOLD_SIGNATURE_FONT]);
  const matrix = TURNS.get(turned);
  const entries = {
    Type: "XObject",
    Subtype: "Form",
    BBox: [0, 0, width, height],
    Resources: { Font: fonts, ...(image && { XObject: { [IMAGE_NAME]: image } }) },
    ...(matrix && { Matrix: [...matrix] }),
  };
  return context.register(context.stream([ground, ...content].join("\n"), entries));
}

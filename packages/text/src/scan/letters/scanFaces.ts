/** The typefaces that words on a scan are drawn in. */

import type { Size } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import type { CoverageMask, ScanWord } from "../scanPixels";
import { type FaceShape, measureScanShape } from "./scanShape";
import { grownMask, strokeGrowth, strokeWidth } from "./strokes";

interface ScanFace {
  readonly id: string;
  /** In the page's folder of fonts. */
  readonly file: string;
  readonly weight: number;
}

const SCAN_FACES: readonly ScanFace[] = [
  { id: "Caladea", file: "Caladea-400.woff2", weight: 400 },
  { id: "Caladea Bold", file: "Caladea-700.woff2", weight: 700 },
  { id: "Carlito", file: "Carlito-400.woff2", weight: 400 },
  { id: "Carlito Bold", file: "Carlito-700.woff2", weight: 700 },
  { id: "Open Sans", file: "OpenSans.woff2", weight: 400 },
  { id: "Roboto", file: "Roboto.woff2", weight: 400 },
  { id: "Roboto Mono", file: "RobotoMono.woff2", weight: 400 },
  { id: "Inter", file: "Inter.woff2", weight: 400 },
  { id: "Nunito", file: "Nunito.woff2", weight: 400 },
];

let loading: Promise<readonly string[]> | null = null;

/** The ids of the typefaces that are there: loaded once, the same for everybody who asks. */
export function loadScanFaces(): Promise<readonly string[]> {
  loading ??= Promise.all(SCAN_FACES.map(loadFace)).then((ids) => ids.filter((id) => id !== null));
  return loading;
}

/** Null for a face that can't be loaded: the others do. */
async function loadFace({ id, file, weight }: ScanFace): Promise<string | null> {
  try {
    const address = new URL(`fonts/${file}`, document.baseURI).href;
    const face = new FontFace(familyOf(id), `url("${address}")`, { weight: String(weight) });
    document.fonts.add(await face.load());
    return id;
  } catch {
    return null;
  }
}

function familyOf(id: string): string {
  return `QuorvelScan58 ${id}`;
}

/** The face at a size in pixels, as a canvas takes it. */
export function scanFaceFont(id: string, size: number): string {
  const weight = SCAN_FACES.find((face) => face.id === id)?.weight ?? 400;
  return `${weight} ${size}px "${familyOf(id)}"`;
}

function textCanvas({ width, height }: Size, font: string): OffscreenCanvasRenderingContext2D {
  const context = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
  if (!context) throw new Error("There is no room for a picture of the letters.");
  context.font = font;
  context.textBaseline = "alphabetic";
  context.letterSpacing = "0.001px"; // any space keeps letters from being joined, as no scan's are
  return context;
}

const MOST_WORDS = 12;

/** The shapes of the faces in these words, drawn about as large as the scan's letters, and as soft. */
export function measureFaceShapes(
  faces: readonly string[],
  words: readonly string[],
  letterHeight: number,
  blur = 0,
): FaceShape[] {
  const texts = words
    .map((word) => word.replace(/[^A-Za-z0-9]/g, ""))
    .filter((text) => text !== "")
    .slice(0, MOST_WORDS);
  if (texts.length === 0) return [];
  const size = clamp(Math.round(1.4 * letterHeight), 24, 120);
  const line = Math.ceil(1.6 * size);
  return faces.flatMap((id) => {
    const font = scanFaceFont(id, size);
    const ruler = textCanvas({ width: 1, height: 1 }, font);
    const widest = Math.max(...texts.map((text) => Math.ceil(ruler.measureText(text).width)));
    const [width, height] = [widest + size, line * texts.length];
    const context = textCanvas({ width, height }, font);
    context.fillStyle = "#fff";
    context.fillRect(0, 0, width, height);
    context.fillStyle = "#000";
    if (blur > 0) context.filter = `blur(${blur}px)`;
    const drawn = texts.map((text, index): ScanWord => {
      context.fillText(text, size / 2, index * line + 1.15 * size);
      return { text, box: { x1: 0, y1: index * line, x2: width, y2: (index + 1) * line } };
    });
    const shape = measureScanShape(context.getImageData(0, 0, width, height), drawn, { paper: 255, ink: 0 });
    return shape ? { id, shape } : [];
  });
}

export interface TypedWordOptions {
  /** The word whose ink fills the box's height: the old one. */
  readonly reference: string;
  /** The stroke's width in pixels of hollow letters; 0 for others. */
  readonly outline?: number;
  /** How thick the scan's strokes are, in pixels (`scanStroke`); 0 leaves the typeface's own. */
  readonly stroke?: number;
  readonly sizeFactor?: number;
  /** How narrow it may be drawn, as a share of its usual width. */
  readonly leastCondensing?: number;
}

export interface TypedWordMask {
  /** As wide as the box. Higher than it where the word reaches above or below the old one. Null where the box is too narrow. */
  readonly mask: CoverageMask | null;
  /** How many rows of the mask stand above the box. */
  readonly above: number;
  /** The width in pixels that the word takes. */
  readonly need: number;
}

const MEASURED_SIZE = 100;

export function typedWordMask(
  face: string,
  word: string,
  box: Size,
  { reference, outline = 0, stroke = 0, sizeFactor = 1, leastCondensing = 0.88 }: TypedWordOptions,
): TypedWordMask {
  const ruler = textCanvas({ width: 1, height: 1 }, scanFaceFont(face, MEASURED_SIZE));
  const model = ruler.measureText(reference || word);
  const modelHeight = Math.max(1, model.actualBoundingBoxAscent + model.actualBoundingBoxDescent);
  const growth = outline > 0 ? 0 : strokeGrowth(stroke, strokeOf(face, reference || word) / modelHeight, box.height);
  const scale = Math.max(1, box.height - 2 * growth) / modelHeight;
  const font = scanFaceFont(face, scale * sizeFactor * MEASURED_SIZE);
  ruler.font = font;
  const ink = ruler.measureText(word);
  const need = Math.ceil(ink.actualBoundingBoxLeft + ink.actualBoundingBoxRight + 2 * growth);
  const condensing = need > box.width ? box.width / need : 1;
  if (condensing < Math.min(0.88, Math.max(0.5, leastCondensing))) return { mask: null, above: 0, need };

  const baseline = growth + model.actualBoundingBoxAscent * scale;
  const above = Math.max(0, Math.ceil(ink.actualBoundingBoxAscent + growth - baseline));
  const below = Math.max(0, Math.ceil(baseline + ink.actualBoundingBoxDescent + growth - box.height));
  const size = { width: Math.max(1, box.width), height: Math.max(1, box.height) + above + below };
  const context = textCanvas(size, font);
  context.scale(condensing, 1);
  drawText(context, word, { x: ink.actualBoundingBoxLeft + growth, y: above + baseline }, outline);
  return { mask: grownMask(maskOf(context, size), growth), above, need };
}

/** How thick the face's strokes are in a text at the measured size. */
function strokeOf(face: string, text: string): number {
  const ruler = textCanvas({ width: 1, height: 1 }, scanFaceFont(face, MEASURED_SIZE));
  const size = { width: Math.ceil(ruler.measureText(text).width) + MEASURED_SIZE, height: 2 * MEASURED_SIZE };
  const context = textCanvas(size, scanFaceFont(face, MEASURED_SIZE));
  context.fillText(text, MEASURED_SIZE / 2, 1.4 * MEASURED_SIZE);
  return strokeWidth(size, maskOf(context, size).coverage);
}

function drawText(
  context: OffscreenCanvasRenderingContext2D,
  text: string,
  { x, y }: { readonly x: number; readonly y: number },
  outline: number,
): void {
  if (!(outline > 0)) {
    context.fillText(text, x, y);
    return;
  }
  context.lineWidth = Math.max(1, outline);
  context.lineJoin = "round";
  context.strokeText(text, x, y);
}

function maskOf(context: OffscreenCanvasRenderingContext2D, { width, height }: Size): CoverageMask {
  const { data } = context.getImageData(0, 0, width, height);
  return { width, height, coverage: Float32Array.from({ length: width * height }, (_, at) => data[4 * at + 3]! / 255) };
}

/** A letter drawn in a typeface at its usual size. */
export interface FaceLetter extends CoverageMask {
  /** The row of its baseline. */
  readonly base: number;
  /** How high the face's small letters are for a small letter, and its capitals for any other. */
  readonly unit: number;
  readonly capHeight: number;
  /** How thick its strokes are. */
  readonly stroke: number;
}

const LETTER_MARGIN = 4;

/** Null for a letter without ink. `outline`: the stroke's width of hollow letters, as a share of the unit; 0 for others. */
export function faceLetterMask(face: string, letter: string, outline = 0): FaceLetter | null {
  const font = scanFaceFont(face, MEASURED_SIZE);
  const ruler = textCanvas({ width: 1, height: 1 }, font);
  const capHeight = ruler.measureText("H").actualBoundingBoxAscent;
  const unit = /\p{Ll}/u.test(letter) ? ruler.measureText("x").actualBoundingBoxAscent : capHeight;
  const ink = ruler.measureText(letter);
  const inkWidth = ink.actualBoundingBoxLeft + ink.actualBoundingBoxRight;
  const inkHeight = ink.actualBoundingBoxAscent + ink.actualBoundingBoxDescent;
  if (!(unit > 0 && inkWidth > 0 && inkHeight > 0)) return null;
  const base = Math.ceil(ink.actualBoundingBoxAscent) + LETTER_MARGIN;
  const size = {
    width: Math.ceil(inkWidth) + 2 * LETTER_MARGIN,
    height: base + Math.ceil(Math.max(0, ink.actualBoundingBoxDescent)) + LETTER_MARGIN,
  };
  const context = textCanvas(size, font);
  drawText(context, letter, { x: ink.actualBoundingBoxLeft + LETTER_MARGIN, y: base }, outline * unit);
  return { ...maskOf(context, size), base, unit, capHeight, stroke: strokeOf(face, letter) };
}

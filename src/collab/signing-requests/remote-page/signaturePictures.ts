import { readPastedPicture } from "@app/adapter/clipboard/pastedPictures";
import { fittingFontSize, PEN_WIDTH } from "@app/forms/picture-signatures/drawnSignatures";
import { drawStrokes } from "@app/forms/picture-signatures/SignaturePreview";
import { base64ToBytes } from "@quorvel/core/bytes";
import type { Point } from "@quorvel/core/geometry/geometry";
import { pictureType } from "@quorvel/core/pictures/pictureHeader";

export const PAD = { width: 360, height: 120 } as const;
export const SIGNATURE_INK = "#1d3557";
/** So that a signature is still clear on paper. */
const PIXELS = 2;
const WIDEST_NAME = 336;
const TALLEST_NAME = 72;
const MAX_PICTURE = 1_048_576;
/** In pixels. */
const SMALLER_SIDE = 1600;

function padContext(canvas: HTMLCanvasElement): CanvasRenderingContext2D {
  canvas.width = PAD.width * PIXELS;
  canvas.height = PAD.height * PIXELS;
  const context = canvas.getContext("2d")!;
  context.scale(PIXELS, PIXELS);
  return context;
}

/** Writes a name in the middle of the pad, as large as it fits. */
export function drawName(canvas: HTMLCanvasElement, name: string, face: string): void {
  const context = padContext(canvas);
  const setSize = (size: number) => {
    context.font = `italic ${size}px "${face}", cursive`;
  };
  const widthAt = (size: number) => {
    setSize(size);
    return context.measureText(name).width;
  };
  setSize(fittingFontSize(TALLEST_NAME, WIDEST_NAME, widthAt));
  context.fillStyle = SIGNATURE_INK;
  context.textAlign = "center";
  context.textBaseline = "middle";
  context.fillText(name, PAD.width / 2, PAD.height / 2, WIDEST_NAME);
}

export function pictureOfStrokes(strokes: readonly (readonly Point[])[]): string {
  const canvas = document.createElement("canvas");
  drawStrokes(padContext(canvas), strokes, SIGNATURE_INK, PEN_WIDTH);
  return canvas.toDataURL("image/png");
}

/** A picked picture, upright, as a data address; null for what is no PNG or JPEG, or too large. */
export async function readSignaturePicture(file: Blob): Promise<string | null> {
  if (file.size > MAX_PICTURE) return null;
  const bytes = new Uint8Array(await file.arrayBuffer().catch(() => new ArrayBuffer(0)));
  if (!pictureType(bytes)) return null;
  // A photo that is drawn anew to stand upright can take more room than before.
  return (await uprightPicture(bytes)) ?? uprightPicture(bytes, SMALLER_SIDE);
}

async function uprightPicture(bytes: Uint8Array<ArrayBuffer>, longestSide?: number): Promise<string | null> {
  const read = await readPastedPicture(new Blob([bytes]), longestSide);
  if (!read.ok) return null;
  const { mimeType, dataBase64 } = read.picture;
  return base64ToBytes(dataBase64).length > MAX_PICTURE ? null : `data:${mimeType};base64,${dataBase64}`;
}

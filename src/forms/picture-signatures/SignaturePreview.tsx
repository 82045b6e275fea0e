/*
 * Paints a signature into a small canvas, scaled to fit with a little room around it. Ink is drawn
 * at once as lines, while an image is drawn when it has loaded, which may be after the props have
 * changed. The line drawing is shared with the pad, so ink looks alike while it is written and
 * afterwards.
 */
import type { Rect, Size } from "@quorvel/core/geometry/geometry";
import { fitIntoRect } from "@quorvel/core/geometry/rect";
import type { InkSignature, SignaturePicture } from "@quorvel/forms/fields/signaturePicture";
import { useEffect, useRef } from "react";
import { fitInk, signatureSize } from "./drawnSignatures";

interface SignaturePreviewProps extends Size {
  readonly picture: SignaturePicture;
}

/**
 * Kept free on each side: a preview of 100 by 40 leaves 96 by 36 for the picture.
 */
const ROOM = 2;

/** A signature in a small box, in CSS pixels. */
export function SignaturePreview({ picture, width, height }: SignaturePreviewProps) {
  const ref = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = ref.current!;
    const ratio = devicePixelRatio;
    canvas.width = Math.round(width * ratio);
    canvas.height = Math.round(height * ratio);
    const context = canvas.getContext("2d")!;
    context.scale(ratio, ratio);
    // The context is scaled by the pixel ratio, so this box and all drawing below stay in CSS
    // pixels.
    const box = { x1: ROOM, y1: ROOM, x2: width - ROOM, y2: height - ROOM };
    if (picture.kind === "ink") {
      drawInk(context, picture, box, height);
      return;
    }
    const image = new Image();
    // The cleanup clears this, so an image that loads late isn't painted over the picture that
    // took its place.
    let isCurrent = true;
    image.onload = () => {
      const { x1, y1, x2, y2 } = fitIntoRect(box, signatureSize(picture));
      if (isCurrent) context.drawImage(image, x1, y1, x2 - x1, y2 - y1);
    };
    image.src = `data:${picture.mimeType};base64,${picture.dataBase64}`;
    return () => {
      isCurrent = false;
    };
  }, [picture, width, height]);
  return <canvas ref={ref} className="drawn" style={{ width, height }} />;
}

function drawInk(context: CanvasRenderingContext2D, picture: InkSignature, box: Rect, height: number): void {
  const { strokes, width } = fitInk(picture, box);
  // The ink stands upright on an axis that points upwards.
  const points = strokes.map((stroke) => stroke.map(({ x, y }) => ({ x, y: height - y })));
  // Ink shrunk to a fifth would have a line of 0.5, so it is held at 1 to stay visible.
  drawStrokes(context, points, picture.colour, Math.max(1, width));
}

/**
 * Each stroke needs at least one point, as the first is read without a check.
 */
export function drawStrokes(
  context: CanvasRenderingContext2D,
  strokes: InkSignature["strokes"],
  colour: string,
  width: number,
): void {
  context.strokeStyle = colour;
  context.lineWidth = width;
  context.lineCap = "round";
  context.lineJoin = "round";
  for (const [first, ...others] of strokes) {
    context.beginPath();
    context.moveTo(first.x, first.y);
    // A lone point gets a line to itself, which the round cap turns into a dot. With `moveTo`
    // alone nothing would be painted.
    for (const { x, y } of others.length > 0 ? others : [first]) context.lineTo(x, y);
    context.stroke();
  }
}

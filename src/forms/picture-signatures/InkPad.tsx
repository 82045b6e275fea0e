/*
 * Turns presses and moves on a canvas into strokes and reports each changed list through
 * `onChange`. The pad holds no strokes itself: the parent has to pass the new list back as
 * `strokes`, which repaints the canvas and is what the next move adds to.
 */
import { Button } from "@app/widgets/button/Button";
import type { Point, Size } from "@quorvel/core/geometry/geometry";
import { type PointerEvent, useEffect, useRef } from "react";
import { PEN_WIDTH } from "./drawnSignatures";
import { drawStrokes } from "./SignaturePreview";

export type Strokes = readonly (readonly Point[])[];

interface InkPadProps extends Size {
  readonly label: string;
  readonly colour: string;
  readonly strokes: Strokes;
  readonly onChange: (strokes: Strokes) => void;
}

/** A place to write on with a pen, a finger or the mouse. */
export function InkPad({ label, colour, strokes, onChange, width, height }: InkPadProps) {
  const ref = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = ref.current!;
    // Setting the size also blanks the canvas and resets its transform, so each run repaints from
    // nothing and the scale below doesn't pile up. At a ratio of 1.5, a width of 301 gives 452
    // pixels.
    canvas.width = Math.round(width * devicePixelRatio);
    canvas.height = Math.round(height * devicePixelRatio);
    const context = canvas.getContext("2d")!;
    context.scale(devicePixelRatio, devicePixelRatio);
    drawStrokes(context, strokes, colour, PEN_WIDTH);
  }, [strokes, colour, width, height]);

  const pointOf = ({ currentTarget, clientX, clientY }: PointerEvent): Point => {
    const box = currentTarget.getBoundingClientRect();
    // Dividing by the shown size keeps points in the units of `width` and `height`: 50 px into a
    // box shown 200 wide, with a width of 400, is x = 100.
    return { x: ((clientX - box.left) * width) / box.width, y: ((clientY - box.top) * height) / box.height };
  };
  const begin = (event: PointerEvent) => {
    // Capture keeps the moves coming when the pointer leaves the canvas, and `go` takes it as the
    // sign that a stroke is under way.
    event.currentTarget.setPointerCapture(event.pointerId);
    onChange([...strokes, [pointOf(event)]]);
  };
  const go = (event: PointerEvent) => {
    // Mere hovering has no capture. With an empty list there is no last stroke to lengthen.
    if (!event.currentTarget.hasPointerCapture(event.pointerId) || strokes.length === 0) return;
    onChange([...strokes.slice(0, -1), [...strokes.at(-1)!, pointOf(event)]]);
  };
  return (
    <div className="pad">
      <span className="caption">{label}</span>
      <canvas
        ref={ref}
        role="img"
        aria-label={`${label}: write here`}
        style={{ width, height }}
        onPointerDown={begin}
        onPointerMove={go}
      />
      <Button kind="link" disabled={strokes.length === 0} onClick={() => onChange([])}>
        Clear
      </Button>
    </div>
  );
}

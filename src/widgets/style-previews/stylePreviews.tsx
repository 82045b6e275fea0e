/*
 * Draws small SVG pictures of line styles, widths, line endings and count markers, and gives count
 * shapes their shown names. The components keep no state: each turns its props into path data
 * inside a fixed view box, so coordinates here are units of that box and not pixels. Count markers
 * take their outline from the shared countSymbolPath, whose steps pathText turns into SVG path
 * text. The pictures are hidden from assistive technology, so the control around them has to carry
 * the name.
 */
import "./stylePreviews.css";
import type { LineStyle } from "@app/model/tool-registry/styleChoices";
import { DASH_PATTERNS } from "@quorvel/annotations/drawing/borderStyles";
import { countSymbolPath } from "@quorvel/annotations/drawing/count-markers/symbols";
import type { LineEnding, PathOp } from "@quorvel/annotations/geometry/paths/pathOp";
import type { CountShape } from "@quorvel/annotations/model/data-records/countStyle";

/** Small pictures of line styles, line endings and count markers, in the colour of the text round them. */

const LINE_WIDTH = 2;
/** Eight arcs side by side. */
const SCALLOPS = `M2 8${"a2.5 2.5 0 0 1 5 0".repeat(8)}`;

export function LineStylePreview({ style }: { readonly style: LineStyle }) {
  // Dash lengths count in line widths: a pattern of 3 and 2 becomes "6 4" at width 2. Solid and
  // cloud have no dashes, and the cloud's eight arcs of 5 span the same 40 units as the straight
  // line.
  const dashes = style === "solid" || style === "cloud" ? undefined : DASH_PATTERNS[style];
  return (
    <svg className="line-preview" viewBox="0 0 44 12" aria-hidden="true">
      <path
        d={style === "cloud" ? SCALLOPS : "M2 6h40"}
        strokeWidth={LINE_WIDTH}
        strokeDasharray={dashes?.map((length) => length * LINE_WIDTH).join(" ")}
      />
    </svg>
  );
}

/** The thickest lines would fill their row. */
const MAX_SHOWN_WIDTH = 10;

/**
 * Widths above 10 look alike: 25 is drawn as 10, which covers 1 to 11 of the 12 units of height.
 */
export function LineWidthPreview({ width }: { readonly width: number }) {
  return (
    <svg className="line-preview" viewBox="0 0 44 12" aria-hidden="true">
      <path d="M2 6h40" strokeWidth={Math.min(MAX_SHOWN_WIDTH, width)} />
    </svg>
  );
}

/**
 * Paths are drawn for the right end of a line that stops at x 56, y 7. The circle, square, diamond
 * and slash are centred on that point, while the arrows have their tip or their open side there.
 * The mapped type makes a missing ending a compile error.
 */
const ENDINGS: { readonly [ending in LineEnding]: { readonly path: string; readonly filled?: true } } = {
  None: { path: "" },
  OpenArrow: { path: "M47 2L56 7L47 12" },
  ClosedArrow: { path: "M47 2L56 7L47 12z", filled: true },
  ROpenArrow: { path: "M56 2L47 7L56 12" },
  RClosedArrow: { path: "M56 2L47 7L56 12z", filled: true },
  Butt: { path: "M56 2V12" },
  Diamond: { path: "M51 7L56 2L61 7L56 12z", filled: true },
  Circle: { path: "M60 7a4 4 0 1 1-8 0a4 4 0 1 1 8 0z" },
  Square: { path: "M52 3h8v8h-8z" },
  Slash: { path: "M52 12L60 2" },
};

/** The ending stands at the right end of the line; at the left one when it is the line's start. */
export function LineEndingPreview({ ending, isStart }: { readonly ending: LineEnding; readonly isStart?: boolean }) {
  // For a start, the matrix turns x into 64 - x, so the line's end at 56 moves to 8. Without an
  // ending the line runs on to 60.
  const { path, filled } = ENDINGS[ending];
  return (
    <svg className="ending-preview" viewBox="0 0 64 14" aria-hidden="true">
      <g transform={isStart ? "matrix(-1 0 0 1 64 0)" : undefined} strokeWidth={LINE_WIDTH} strokeLinejoin="round">
        <path d={ending === "None" ? "M4 7H60" : "M4 7H56"} />
        <path d={path} fill={filled ? "currentColor" : "none"} />
      </g>
    </svg>
  );
}

/**
 * Shapes not listed here, such as check, are drawn as strokes only.
 */
const FILLED_SHAPES: readonly CountShape[] = ["circle", "square", "diamond", "triangle"];

export function CountShapePreview({ shape }: { readonly shape: CountShape }) {
  return (
    <svg className="count-preview" viewBox="0 0 14 14" aria-hidden="true">
      <path
        // The symbol's y runs upwards.
        transform="matrix(1 0 0 -1 0 14)"
        d={countSymbolPath(shape, { x: 7, y: 7 }, 5).map(pathText).join("")}
        fill={FILLED_SHAPES.includes(shape) ? "currentColor" : "none"}
        strokeWidth={1.2}
      />
    </svg>
  );
}

/**
 * Only names that capitalising the shape's own word would not give; "circle" needs no entry and
 * becomes "Circle".
 */
const otherShapeNames: { readonly [shape in CountShape]?: string } = { check: "Tick", module: "I/O module" };

export function countShapeName(shape: CountShape): string {
  return otherShapeNames[shape] ?? shape.charAt(0).toUpperCase() + shape.slice(1);
}

/**
 * Z has no point, so it is handled before x and y are read. A curve puts its two control points
 * before its end, and a move to 2, 3 gives "M2 3". Each step starts with its letter, so the steps
 * can be joined without a separator.
 */
function pathText(step: PathOp): string {
  if (step.op === "Z") return "Z";
  const end = `${step.x} ${step.y}`;
  return step.op === "C" ? `C${step.x1} ${step.y1} ${step.x2} ${step.y2} ${end}` : `${step.op}${end}`;
}

/*
 * Draws a table region with its words and lets a person shift the splits between rows and columns.
 * The grid comes in from the parent, and every change goes back as a new grid through onChange; no
 * copy is kept here. Region coordinates are scaled to drawing units for display, and pointer
 * positions go the opposite way. Clicks in the strips along the top and left add a split, while
 * each split handles its own dragging, keys and removal.
 */
import type { Rect } from "@quorvel/core/geometry/geometry";
import { clamp } from "@quorvel/core/geometry/numbers";
import { rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { type KeyboardEvent, memo, type PointerEvent, useRef } from "react";
import { MOST_COLUMNS, MOST_ROWS, type TableGrid } from "./tableGrid";
import type { TableWord } from "./tableWords";

/**
 * Width of the region in units of the viewBox, not in screen pixels. The strip comes on top of it.
 */
const WIDTH = 520;
const STRIP = 14;
const LEAST_HEIGHT = 60;
const MOST_HEIGHT = 320;
/** Splits keep so far apart, in points. */
const LEAST_GAP = 0.5;

interface GridPreviewProps {
  readonly region: Rect;
  readonly words: readonly TableWord[];
  readonly grid: TableGrid;
  readonly onChange: (grid: TableGrid) => void;
}

/** Where the splits between rows and columns lie. They can be moved, added and taken away. */
export function GridPreview({ region, words, grid, onChange }: GridPreviewProps) {
  const drawing = useRef<SVGSVGElement>(null);
  const across = WIDTH / rectWidth(region);
  // The limits can make the two scales differ. A region of 400 by 20 gives 1.3 across and a height
  // of 26, which is raised to 60, so down becomes 3.
  const height = clamp(rectHeight(region) * across, LEAST_HEIGHT, MOST_HEIGHT);
  const down = height / rectHeight(region);
  const toX = (x: number) => STRIP + (x - region.x1) * across;
  // y grows upwards on the page and downwards in the drawing, so it is measured from the region's
  // upper edge.
  const toY = (y: number) => STRIP + (region.y2 - y) * down;
  // The inverse of toX and toY. If the drawing of 534 units is shown 267 pixels wide, zoom is 2.
  const placeOf = ({ clientX, clientY }: PointerEvent | MouseEvent) => {
    const { left, top, width } = drawing.current!.getBoundingClientRect();
    const zoom = (WIDTH + STRIP) / width; // it shrinks with the dialog
    return {
      cols: region.x1 + ((clientX - left) * zoom - STRIP) / across,
      rows: region.y2 - ((clientY - top) * zoom - STRIP) / down,
    };
  };
  const add = (side: keyof TableGrid, place: number) => {
    const changed = withSplit(grid, side, place);
    if (changed) onChange(changed);
  };
  // The first and last edges bound the table and get no handle. Leaving them out shifts the
  // positions by one, hence index + 1 in the changes.
  const splits = (side: keyof TableGrid) =>
    grid[side].slice(1, -1).map((place, index) => {
      const isColumn = side === "cols";
      const at = isColumn ? toX(place) : toY(place);
      return (
        <Split
          // biome-ignore lint/suspicious/noArrayIndexKey: a split that is moved stays between its neighbours
          key={`${side} ${index}`}
          isColumn={isColumn}
          at={at}
          length={isColumn ? height : WIDTH}
          onMove={(event) => onChange(withMoved(grid, side, index + 1, placeOf(event)[side]))}
          onStep={(steps) => onChange(withMoved(grid, side, index + 1, place + (isColumn ? steps : -steps)))}
          onRemove={() => onChange({ ...grid, [side]: grid[side].toSpliced(index + 1, 1) })}
        />
      );
    });
  // Later elements lie above earlier ones, so a split that crosses a strip gets the pointer before
  // the strip does.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a form can't draw
    <svg
      ref={drawing}
      className="grid-preview"
      viewBox={`0 0 ${WIDTH + STRIP} ${height + STRIP}`}
      role="group"
      aria-label="Rows and columns"
    >
      <rect className="page" x={STRIP} y={STRIP} width={WIDTH} height={height} />
      <Words words={words} region={region} across={across} down={down} />
      {/* biome-ignore lint/a11y/noStaticElementInteractions: splits that are there have keys */}
      <rect
        className="strip"
        x={STRIP}
        width={WIDTH}
        height={STRIP}
        onClick={(event) => add("cols", placeOf(event.nativeEvent).cols)}
      >
        <title>Click to add a column split</title>
      </rect>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the same */}
      <rect
        className="strip"
        y={STRIP}
        width={STRIP}
        height={height}
        onClick={(event) => add("rows", placeOf(event.nativeEvent).rows)}
      >
        <title>Click to add a row split</title>
      </rect>
      {splits("rows")}
      {splits("cols")}
    </svg>
  );
}

/** Null where there is no room for another. */
export function withSplit(grid: TableGrid, side: keyof TableGrid, place: number): TableGrid | null {
  const edges = grid[side];
  const [low, high] = [Math.min(edges[0]!, edges.at(-1)!), Math.max(edges[0]!, edges.at(-1)!)];
  // There is one edge more than there are columns or rows, so a full grid has MOST_COLUMNS + 1 or
  // MOST_ROWS + 1 edges.
  const isFull = edges.length > (side === "cols" ? MOST_COLUMNS : MOST_ROWS);
  if (isFull || place <= low || place >= high || edges.some((edge) => Math.abs(edge - place) <= LEAST_GAP)) return null;
  // Columns are kept from left to right and rows from the top down, which is falling y: a split at
  // 40 in rows [100, 0] gives [100, 40, 0].
  const order = side === "cols" ? 1 : -1;
  return { ...grid, [side]: [...edges, place].sort((a, b) => order * (a - b)) };
}

/**
 * The index must be that of an inner edge, since both neighbours are read. A place beyond them is
 * held back, not refused: between 10 and 20, a drag to 25 ends at 19.5. So splits can't swap their
 * order.
 */
function withMoved(grid: TableGrid, side: keyof TableGrid, index: number, place: number): TableGrid {
  const [before, after] = [grid[side][index - 1]!, grid[side][index + 1]!];
  const [low, high] = [Math.min(before, after) + LEAST_GAP, Math.max(before, after) - LEAST_GAP];
  // Neighbours less than two gaps apart leave no valid place, so the grid stays as it is.
  return low > high ? grid : { ...grid, [side]: grid[side].with(index, clamp(place, low, high)) };
}

interface SplitProps {
  readonly isColumn: boolean;
  /**
   * In drawing units, with the strip included.
   */
  readonly at: number;
  readonly length: number;
  readonly onMove: (event: PointerEvent) => void;
  /**
   * One step is one unit of the region. Plus means right or down, so for a row the caller
   * subtracts it from y.
   */
  readonly onStep: (steps: 1 | -1) => void;
  readonly onRemove: () => void;
}

function Split({ isColumn, at, length, onMove, onStep, onRemove }: SplitProps) {
  const name = `${isColumn ? "Column" : "Row"} split`;
  const onKeyDown = (event: KeyboardEvent) => {
    const steps = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }[event.key] as 1 | -1 | undefined;
    // Either pair of arrows works for both kinds of split: the up arrow moves a column to the
    // left.
    if (steps) onStep(steps);
    else if (event.key === "Delete") onRemove();
    else return;
    // Reached for handled keys alone. It keeps arrows from scrolling and Delete from acting on
    // something further up.
    event.preventDefault();
    event.stopPropagation();
  };
  // The line starts at 0 and so runs through the strip as well.
  const line = isColumn ? { x1: at, x2: at, y1: 0, y2: STRIP + length } : { x1: 0, x2: STRIP + length, y1: at, y2: at };
  return (
    // biome-ignore lint/a11y/useSemanticElements: it is a part of a drawing
    <g
      className={isColumn ? "split column" : "split row"}
      role="separator"
      aria-label={name}
      aria-orientation={isColumn ? "vertical" : "horizontal"}
      aria-valuenow={Math.round(at - STRIP)}
      tabIndex={0}
      onKeyDown={onKeyDown}
      onDoubleClick={onRemove}
      onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
      onPointerMove={(event) => {
        // Without the capture, merely passing over a split would move it. The capture also keeps
        // the drag going when the pointer leaves the line.
        if (event.currentTarget.hasPointerCapture(event.pointerId) && event.buttons !== 0) onMove(event);
      }}
    >
      <title>{name}: drag to move, double-click to remove</title>
      <line className="grip" {...line} />
      <line {...line} />
    </g>
  );
}

/**
 * The scales come as plain numbers. Functions such as toX are made anew at each drawing and would
 * defeat the memo.
 */
interface WordsProps {
  readonly words: readonly TableWord[];
  readonly region: Rect;
  readonly across: number;
  readonly down: number;
}

/** There may be thousands, which stay while a split is dragged. */
const Words = memo(function Words({ words, region, across, down }: WordsProps) {
  return words.map(({ text, x1, y1, x2, y2, ang = 0 }, index) => {
    // The upper left corner, so the larger y of the word is taken.
    const [x, y] = [STRIP + (x1 - region.x1) * across, STRIP + (region.y2 - y2) * down];
    const [width, height] = [(x2 - x1) * across, (y2 - y1) * down];
    // True around 90 and 270 degrees, as 270 % 180 is 90 too. The text then runs along the height
    // of its box, so length and font size change places.
    const isUpright = Math.abs((ang % 180) - 90) < 45;
    const [length, size] = isUpright ? [height, width] : [width, height];
    // Positive angles turn clockwise in SVG, hence the minus: 90 becomes -90, and the word reads
    // upwards.
    const turn = isUpright ? -ang : 0;
    return (
      <text
        // biome-ignore lint/suspicious/noArrayIndexKey: words have nothing but their places
        key={index}
        transform={`translate(${x + width / 2} ${y + height / 2}) rotate(${turn})`}
        fontSize={0.8 * size}
        textLength={Math.max(1, length)}
        lengthAdjust="spacingAndGlyphs"
        textAnchor="middle"
        dominantBaseline="central"
      >
        {text}
      </text>
    );
  });
});

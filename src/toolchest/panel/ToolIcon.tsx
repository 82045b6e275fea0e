/*
 * Draws the small icon of a saved tool. A stored shape is drawn on a canvas once it scrolls into
 * view; if there is no shape, the kind is left without a picture or the drawing fails, a symbol
 * made of SVG lines or the icon of the tool kind stands in. Failure travels up through a callback
 * that makes the icon render its fallback.
 */
import { drawStampThumbnail, drawToolThumbnail } from "@app/adapter/tools/thumbnails-and-tags/toolThumbnails";
import { toolsById } from "@app/commands/tool-choice/ribbonTabs";
import type { SavedTool } from "@app/model/saved-tools/savedTool";
import { type ControlsSymbol, symbolStrokes } from "@app/model/tool-registry/controlsSymbols";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { Icon } from "@app/widgets/Icon";
import { useEffect, useRef, useState } from "react";

const SIZE = 28;
/** Their pictures would be mostly text. */
const WITHOUT_PICTURE: ReadonlySet<ToolKind> = new Set<ToolKind>(["freeText", "callout", "note"]);

/** What a saved tool places or draws, in its colour. */
export function ToolIcon({ tool }: { readonly tool: SavedTool }) {
  const { shape, symbol, style } = tool;
  // Assumes success and turns false at the first failure, which brings up the fallback for as long
  // as this icon is mounted.
  const [isDrawn, setIsDrawn] = useState(true);
  if (shape && isDrawn && !WITHOUT_PICTURE.has(tool.tool)) {
    // Keyed by shape, so a changed shape gets a fresh canvas and a fresh wait for coming into
    // view.
    return <ShapePicture key={shape} shape={shape} isStamp={tool.tool === "stamp"} onFail={() => setIsDrawn(false)} />;
  }
  return (
    <span className="tool-icon" style={{ color: style.color }}>
      {symbol ? <SymbolDrawing symbol={symbol} /> : <Icon name={toolsById.get(tool.tool)!.icon} size={18} />}
    </span>
  );
}

interface ShapePictureProps {
  readonly shape: string;
  readonly isStamp: boolean;
  readonly onFail: () => void;
}

/** Drawn when it comes into view: a tool chest may hold hundreds. */
function ShapePicture({ shape, isStamp, onFail }: ShapePictureProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // The parent passes a new function at each render. Kept in a ref, it needn't be a dependency
  // that restarts the effect. The first one stays good, as it only calls a state setter.
  const fail = useRef(onFail);
  useEffect(() => {
    const element = canvas.current!;
    const draw = async () => {
      // A stamp tries its own drawing first and falls back to the general one. Failure is reported
      // only when the general one fails as well.
      const isStampDrawn = isStamp && (await drawStampThumbnail(shape, element, SIZE));
      if (!isStampDrawn && !drawToolThumbnail(shape, element, SIZE)) fail.current();
    };
    // An observer also reports once right after it starts, even for an element out of view, hence
    // the test. It is disconnected before drawing, so the picture is drawn once.
    const seen = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      seen.disconnect();
      void draw();
    });
    seen.observe(element);
    return () => seen.disconnect();
  }, [shape, isStamp]);
  return <canvas ref={canvas} className="tool-icon" />;
}

const BOXES: { readonly [name in ControlsSymbol]: { x1: number; y1: number; x2: number; y2: number } } = {
  sensor: { x1: 3, y1: 8, x2: 17, y2: 18 },
  actuator: { x1: 3, y1: 9, x2: 17, y2: 18 },
  valve: { x1: 2, y1: 4, x2: 18, y2: 16 },
  damper: { x1: 3, y1: 4, x2: 17, y2: 16 },
  controller: { x1: 3, y1: 3, x2: 17, y2: 17 },
};

function SymbolDrawing({ symbol }: { readonly symbol: ControlsSymbol }) {
  // Turning y over in a height of 20 makes the box's upper edge the smaller value: for the valve,
  // y2 of 16 becomes 4. The sensor's ellipse gets its centre at 10, 7 with radii 7 and 5.
  const { x1, y1, x2, y2 } = BOXES[symbol];
  const lines = symbolStrokes(symbol, BOXES[symbol]);
  // Symbols are drawn with y upwards.
  const path = lines.map((points) => `M${points.map(({ x, y }) => `${x} ${20 - y}`).join("L")}`).join("");
  return (
    <svg viewBox="0 0 20 20" width={20} height={20} fill="none" stroke="currentColor" aria-hidden="true">
      {symbol === "sensor" && (
        <ellipse cx={(x1 + x2) / 2} cy={20 - (y1 + y2) / 2} rx={(x2 - x1) / 2} ry={(y2 - y1) / 2} />
      )}
      {symbol !== "sensor" && symbol !== "valve" && <rect x={x1} y={20 - y2} width={x2 - x1} height={y2 - y1} />}
      <path d={path} />
    </svg>
  );
}

/*
 * Turns the look of one markup into what its legend row shows: a colour, a character for plain
 * text and a small symbol. The dimension decides first, and the markup's kind matters only where
 * nothing is measured. Exact details in `props` win over the coarser `style`, and values that are
 * absent or unusable fall back to plain ones, so a row still gets a symbol.
 */
import type { MarkupRow } from "@app/model/markupRow";
import { isHatchPattern } from "@quorvel/annotations/model/data-records/hatchSettings";
import type { LegendSymbol } from "@quorvel/annotations/model/data-records/legendTable";
import { parseHexColour } from "@quorvel/core/geometry/colour";

/** The look of a markup in its row of the markup list. */
export type LegendLook = Pick<MarkupRow, "kind" | "color" | "props"> & {
  readonly style: Pick<MarkupRow["style"], "width" | "opacity" | "fill" | "dashed" | "startArrow" | "endArrow">;
};

type SymbolOf<Kind extends LegendSymbol["kind"]> = Extract<LegendSymbol, { readonly kind: Kind }>;

/** In points, made for the small symbols of a legend: markups scale their dashes with the line's width. */
const dashPatterns = new Map<string, readonly number[]>([
  ["dash-short", [3, 2]],
  ["dash", [6, 3]],
  ["dash-long", [10, 4]],
  ["dash-dot", [6, 3, 1, 3]],
  ["dash-long-short", [10, 3, 3, 3]],
]);

/**
 * Shapes without an entry, such as "sensor", are drawn as circles. Valve and actuator share the
 * diamond and differ only in their glyphs.
 */
const countShapes = new Map<string, SymbolOf<"count">["shape"]>([
  ["square", "square"],
  ["diamond", "diamond"],
  ["triangle", "triangle"],
  ["check", "check"],
  ["cross", "cross"],
  ["valve", "diamond"],
  ["actuator", "diamond"],
  ["controller", "square"],
  ["module", "square"],
]);

const countGlyphs = new Map<string, string>([
  ["square", "#"],
  ["diamond", "*"],
  ["triangle", "^"],
  ["check", "v"],
  ["cross", "x"],
  ["sensor", "s"],
  ["valve", "w"],
  ["actuator", "a"],
  ["controller", "c"],
  ["module", "m"],
]);

/**
 * This set and the next are asked only for the dimension "Markup": a polygon measured as a length
 * is drawn as a line.
 */
const lineKinds = new Set<string>(["line", "arrow", "polyline", "ink", "arc"]);
const areaKinds = new Set<string>(["rectangle", "ellipse", "polygon", "cloud", "highlight"]);

export function legendColour({ color }: Pick<LegendLook, "color">): string {
  return parseHexColour(color) ? color.toLowerCase() : "#000000";
}

/** The character that stands for a row where the legend is plain text. */
export function legendGlyph(look: LegendLook, dimension: string): string {
  if (dimension === "Count") return countGlyphs.get(look.props?.countShape ?? "") ?? "o";
  if (dimension === "Area" || dimension === "Volume") return "#";
  return dimension === "Length" ? "/" : "-";
}

/** A small picture drawn as the markups are. */
export function legendSymbol(look: LegendLook, dimension: string): LegendSymbol {
  const { kind, props } = look;
  if (dimension === "Count") {
    return { kind: "count", colour: legendColour(look), shape: countShapes.get(props?.countShape ?? "") ?? "circle" };
  }
  // Lines must be settled before the next test, which takes every other measured dimension for an
  // area.
  if (dimension === "Length" || (dimension === "Markup" && lineKinds.has(kind))) return lineSymbol(look);
  if (dimension !== "Markup" || areaKinds.has(kind)) return areaSymbol(look);
  // What is left is neither measured nor a line or an area, and gets a plain square.
  return { kind: "count", colour: legendColour(look), shape: "square" };
}

function lineSymbol(look: LegendLook): LegendSymbol {
  const { style, props } = look;
  // Without an exact ending in `props`, the style knows only that there is one, and an open arrow
  // stands for it.
  return {
    kind: "line",
    ...strokeOf(look),
    start: props?.startEnding ?? (style.startArrow ? "OpenArrow" : "None"),
    end: props?.endEnding ?? (style.endArrow ? "OpenArrow" : "None"),
  };
}

function areaSymbol(look: LegendLook): LegendSymbol {
  const { style, props } = look;
  // A hatch is kept only together with a readable fill colour.
  const fill = style.fill && parseHexColour(style.fill) ? style.fill.toLowerCase() : null;
  const hatch = fill && isHatchPattern(props?.hatch) ? { hatch: props.hatch } : {};
  return { kind: "area", ...strokeOf(look), fill, ...hatch, opacity: props?.fillOpacity ?? style.opacity };
}

function strokeOf(look: LegendLook): Pick<SymbolOf<"line">, "colour" | "width" | "dashes"> {
  const { style, props } = look;
  // Only a missing line style falls back to `dashed`. One that has no pattern gives a solid line,
  // even if `dashed` is true.
  const dashes = dashPatterns.get(props?.lineStyle ?? (style.dashed ? "dash" : "")) ?? [];
  // A width of zero, below zero or not finite becomes 1, so the line stays visible.
  return {
    colour: legendColour(look),
    width: style.width > 0 && Number.isFinite(style.width) ? style.width : 1,
    dashes,
  };
}

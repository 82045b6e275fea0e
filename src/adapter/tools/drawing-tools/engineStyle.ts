/*
 * Turns the flat style that the page keeps for a tool into the nested `DrawStyle` of the drawing
 * engine. `engineStyleOf` starts from the engine's defaults for the tool and lays a patch over
 * them, whose border, hatch, line ends and font come from the helpers below. Everything is
 * computed from the arguments, with no state kept.
 */
import { filledTools, hatchedTools, type ToolStyle, toolsWithEnds } from "@app/model/saved-tools/toolStyle";
import { engineTools, isMeasuringTool, type ToolKind } from "@app/model/tool-registry/toolRegistry";
import { borderForDash, cloudyBorder, colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import type { MarkupBorder } from "@quorvel/annotations/model/markupRecord";
import { TRANSPARENT } from "@quorvel/core/geometry/colour";
import {
  applyStyle,
  type DrawStyle,
  type DrawStylePatch,
  defaultDrawStyle,
} from "@quorvel/tools/drawing/defaults/drawStyle";
import { MEASURED_FILL_OPACITY } from "../../markups/styles/styleEdits";
import { borderColourOf, textBorderWidth } from "./styleFields";
import { engineTextStyle } from "./textLook";

/** The style of the page's tools as the drawing tools take it. */
export function engineStyleOf(tool: ToolKind, style: ToolStyle): DrawStyle {
  const isText = tool === "freeText";
  // For free text, `color` paints the letters and the stroke is the border, so a text without a
  // border gets width 0 even if `width` is 3.
  const strokeWidth = isText ? textBorderWidth(style) : style.width;
  const defaults = defaultDrawStyle(engineTools[tool].engine ?? tool);
  return applyStyle(defaults, {
    colour: colourFromHex(isText ? borderColourOf(style) : style.color),
    fillColour: style.fill ? colourFromHex(style.fill, fillOpacityOf(tool, style)) : TRANSPARENT,
    strokeWidth,
    opacity: style.opacity,
    border: isText && strokeWidth === 0 ? null : borderOf(tool, style),
    hatch: hatchOf(tool, style),
    ...(toolsWithEnds.includes(tool) && endingsOf(style)),
    font: { ...defaults.font, ...fontOf(tool, style) },
  });
}

/**
 * A hatched measuring area gets a full-strength fill colour, while one without a hatch uses the
 * lower measured opacity.
 */
function fillOpacityOf(tool: ToolKind, { hatch }: ToolStyle): number {
  return isMeasuringTool(tool) && !hatch ? MEASURED_FILL_OPACITY : 1;
}

/** Null for the tool's own border. */
function borderOf(tool: ToolKind, style: ToolStyle): MarkupBorder | null {
  const { lineStyle, dashed, width, cloudBorder } = style;
  if (tool === "cloud" || tool === "cloudPlus") {
    // An explicit line style wins over the older-style `dashed` flag, and the dash is combined
    // with the cloudy border instead of replacing it.
    const dash = lineStyle ?? (dashed ? "dash" : "solid");
    return borderForDash(dash, width, cloudyBorder());
  }
  // The cloud is tested first, so it beats any line style on a filled tool.
  if (cloudBorder && filledTools.includes(tool)) return cloudyBorder();
  // "solid" returns null even when `dashed` is true.
  if (lineStyle) return lineStyle === "solid" ? null : borderForDash(lineStyle, width);
  return dashed ? plainDashes(width) : null;
}

/** The dashes of what is only said to be dashed, without a line style. */
export function plainDashes(width: number): MarkupBorder {
  // Width 3 gives dashes of 9; the floor of 2 keeps thin lines visibly dashed.
  return { style: "dashed", dashes: [Math.max(2, 3 * width)] };
}

function hatchOf(tool: ToolKind, style: ToolStyle): DrawStylePatch["hatch"] {
  const { hatch: pattern, fill, hatchSpacing: spacing, hatchWidth: width, hatchAngle: angle } = style;
  if (!pattern || !fill || !hatchedTools.includes(tool)) return null;
  // Comparing with undefined lets a value of 0 through, such as an angle of 0.
  return {
    pattern,
    ...(spacing !== undefined && { spacing }),
    ...(width !== undefined && { width }),
    ...(angle !== undefined && { angle }),
  };
}

/**
 * A named ending wins over its arrow flag, so `endEnding: "None"` with `endArrow: true` draws no
 * arrowhead.
 */
function endingsOf({ startEnding, endEnding, startArrow, endArrow }: ToolStyle): DrawStylePatch {
  return {
    startEnding: startEnding ?? (startArrow ? "OpenArrow" : "None"),
    endEnding: endEnding ?? (endArrow ? "OpenArrow" : "None"),
  };
}

function fontOf(tool: ToolKind, style: ToolStyle): Partial<DrawStyle["font"]> {
  const hasDecorations = tool === "freeText" || tool === "callout";
  // Only decorations that are on are included, so one that is off leaves the default font's own
  // value in place.
  return {
    family: style.fontFamily,
    size: style.fontSize,
    colour: colourFromHex(style.color),
    ...(hasDecorations && engineTextStyle(style).font),
  };
}

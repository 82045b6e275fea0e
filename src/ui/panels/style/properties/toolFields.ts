/*
 * Says which parts of the style form a tool shows, and builds the text box and hatch sections for
 * the tools that have them. The functions keep nothing: they read the style they are given and
 * pass partial changes to the caller's `onChange`, which has to merge them into the style.
 */
import {
  borderColourOf,
  hasTextBorder,
  textBorderFields,
  textBorderWidth,
} from "@app/adapter/tools/drawing-tools/styleFields";
import { filledTools, hatchedTools, type ToolStyle, toolsWithEnds } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { normaliseHatchAngle } from "@quorvel/annotations/model/data-records/hatchSettings";
import type { HatchChoice, HatchFieldsProps } from "../form/fields";
import type { ShownFields, TextBoxFields } from "../form/StyleForm";

/** Which parts of its style each tool shows. */

type Tools = ReadonlySet<ToolKind>;

const WITH_TEXT: Tools = new Set(["freeText", "callout"]);
/**
 * Contains WITH_TEXT, so a tool with text fields also has the font fields. Stamps and the
 * measuring tools listed here have a font but no text fields.
 */
const WITH_FONT: Tools = new Set([
  ...WITH_TEXT,
  ...(["stamp", "length", "polylength", "area", "perimeter", "rectArea", "ellipseArea"] as const),
]);
const WITHOUT_WIDTH: Tools = new Set(["insertText", "replaceText"]);
const WITHOUT_LINE_STYLE: Tools = new Set([
  ...WITHOUT_WIDTH,
  ...(["count", "stamp", "ink", "highlighter", "highlight", "underline", "strikeout", "squiggly"] as const),
  ...(["note", "eraser"] as const),
]);

export function shownToolFields(tool: ToolKind, style: ToolStyle): ShownFields {
  // Free text without a border has no line to set, so width and line style are hidden until it
  // gets one.
  const hasLine = tool !== "freeText" || hasTextBorder(style);
  // Both cloud tools report the kind "cloud", always on. Other filled tools report their own kind
  // and whether their cloudy border is on.
  const isCloud = tool === "cloud" || tool === "cloudPlus";
  return {
    color: true,
    width: !WITHOUT_WIDTH.has(tool) && hasLine,
    lineStyle: !WITHOUT_LINE_STYLE.has(tool) && hasLine,
    ends: toolsWithEnds.includes(tool),
    fill: filledTools.includes(tool),
    opacity: true,
    font: WITH_FONT.has(tool),
    text: WITH_TEXT.has(tool),
    ...(filledTools.includes(tool) && {
      cloud: isCloud ? { kind: "cloud", on: true } : { kind: tool, on: style.cloudBorder === true },
    }),
  };
}

type Change = (change: Partial<ToolStyle>) => void;

/**
 * Callouts have text too, but get no separate text box fields.
 */
export function toolTextBox(tool: ToolKind, style: ToolStyle, onChange: Change): TextBoxFields | undefined {
  if (tool !== "freeText") return undefined;
  return {
    textColour: style.color,
    borderColour: borderColourOf(style),
    borderWidth: textBorderWidth(style),
    onTextColour: (color) => onChange({ color }),
    // A colour on a missing border would not be seen, so a border of width 1 comes with it. An
    // existing border keeps its width.
    onBorderColour: (borderColor) => onChange({ borderColor, ...(!hasTextBorder(style) && textBorderFields(1)) }),
    onBorderWidth: (width) => onChange(textBorderFields(width)),
  };
}

export function toolHatch(tool: ToolKind, style: ToolStyle, onChange: Change): HatchFieldsProps | undefined {
  if (!hatchedTools.includes(tool)) return undefined;
  // These defaults fill the fields only; picking one value doesn't write the others into the
  // style.
  const { hatch = "none", hatchSpacing = 6, hatchWidth = 0.75, hatchAngle = 45 } = style;
  return {
    ...{ pattern: hatch, spacing: hatchSpacing, width: hatchWidth, angle: hatchAngle },
    onChange: (change) => onChange(hatchChange(change)),
  };
}

export function hatchChange({ pattern, spacing, width, angle }: Partial<HatchChoice>): Partial<ToolStyle> {
  // The keys are there with undefined on purpose: spread over the old style they clear it, while
  // missing keys would leave the old hatch in place.
  if (pattern === "none") {
    return { hatch: undefined, hatchSpacing: undefined, hatchWidth: undefined, hatchAngle: undefined };
  }
  // Numbers are compared with undefined so that 0, a valid angle, isn't lost.
  return {
    ...(pattern && { hatch: pattern }),
    ...(spacing !== undefined && { hatchSpacing: spacing }),
    ...(width !== undefined && { hatchWidth: width }),
    ...(angle !== undefined && { hatchAngle: normaliseHatchAngle(angle) }),
  };
}

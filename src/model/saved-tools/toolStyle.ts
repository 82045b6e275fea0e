/*
 * Settles how each markup tool draws, and stores a style only for a tool that departs from its
 * default. `toolStyleFor` takes the stored style or builds the default; `withToolStyle` goes the
 * other way and drops an entry that equals the default. The two depend on each other: what
 * compacting leaves out must be what the lookup, or the meaning of an absent member, gives back.
 * Data from storage passes through `readToolStyle` first.
 */
import type { DashPatternName } from "@quorvel/annotations/drawing/borderStyles";
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import type { HatchPattern } from "@quorvel/annotations/model/data-records/hatchSettings";
import { normaliseHatchAngle } from "@quorvel/annotations/model/data-records/hatchSettings";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";
import { isPlainObject } from "@quorvel/core/plainObject";
import {
  type LineStyle,
  lineEndings,
  lineStyleChoices,
  textAlignments,
  textVerticalAlignments,
} from "../tool-registry/styleChoices";
import type { ToolKind } from "../tool-registry/toolRegistry";
import { definedMembers, readChoice, readColour, readNumber } from "./readMembers";

/**
 * How a tool draws. It stands in people's storage and tool files as it is; absent members have their plain value.
 * Colours are "#rrggbb" in lower case.
 */
export interface ToolStyle {
  readonly color: string;
  readonly width: number;
  readonly opacity: number;
  readonly fill: string | null;
  readonly fontSize: number;
  readonly fontFamily: string;
  readonly dashed?: boolean;
  /**
   * Left out by `compactToolStyle` as soon as `startEnding` is set, even to "None".
   */
  readonly startArrow?: boolean;
  readonly endArrow?: boolean;
  readonly lineStyle?: DashPatternName;
  /**
   * Absent means "OpenArrow" for the length tool and "None" for the others, so it can't be read
   * without knowing the tool.
   */
  readonly startEnding?: LineEnding;
  readonly endEnding?: LineEnding;
  readonly textBorder?: boolean;
  readonly borderColor?: string;
  readonly cloudBorder?: boolean;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strikeout?: boolean;
  readonly hatch?: HatchPattern;
  readonly hatchSpacing?: number;
  readonly hatchWidth?: number;
  /** Degrees in [0, 180); 45 when absent. */
  readonly hatchAngle?: number;
  readonly textAlign?: TextAlign;
  readonly textVerticalAlign?: VerticalAlign;
}

/** The styles that differ from their tool's default. */
export type ToolStyles = { readonly [tool in ToolKind]?: ToolStyle };

export const textTools: readonly ToolKind[] = ["freeText", "callout", "cloudPlus"];

/** Tools whose shapes may be hatched. */
export const hatchedTools: readonly ToolKind[] = [
  ...(["rectangle", "ellipse", "polygon", "cloud", "cloudPlus", "area", "rectArea", "ellipseArea"] as const),
];

/** Tools whose shapes may be filled, and have a cloudy border. */
export const filledTools: readonly ToolKind[] = [...hatchedTools, "callout", "freeText"];

/** Tools whose lines may end in arrowheads and the like. */
export const toolsWithEnds: readonly ToolKind[] = ["line", "polyline", "length"];

const MAX_FAMILY_LENGTH = 60;
/**
 * Compacting and reading both drop this angle, so another number here would change what styles
 * already stored without an angle mean.
 */
const DEFAULT_HATCH_ANGLE = 45;
const MARKER_YELLOW = "#ffcd45";

const ownDefaults: { readonly [tool in ToolKind]?: Partial<ToolStyle> } = {
  highlight: { color: MARKER_YELLOW },
  highlighter: { color: MARKER_YELLOW, width: 20, opacity: 0.5 },
  note: { color: MARKER_YELLOW },
  cloud: { width: 1 },
  cloudPlus: { width: 1 },
};

export function defaultToolStyle(tool: ToolKind): ToolStyle {
  // Later spreads win: the highlighter gets width 20 and opacity 0.5 in place of 1.5 and 1, but
  // keeps fontSize 12.
  return {
    color: "#e02020",
    width: 1.5,
    opacity: 1,
    fill: null,
    fontSize: 12,
    fontFamily: textTools.includes(tool) ? "Helvetica" : "Inter",
    ...ownDefaults[tool],
    ...defaultEndings(tool),
  };
}

function defaultEndings(tool: ToolKind): Pick<ToolStyle, "startEnding" | "endEnding"> {
  return tool === "length" ? { startEnding: "OpenArrow", endEnding: "OpenArrow" } : {};
}

export function withDefaultEndings(style: ToolStyle, tool: ToolKind): ToolStyle {
  // The style's own endings come last and win. A length style stored with "None" keeps it; one
  // without endings gets "OpenArrow" back, which compacting had left out.
  return { ...defaultEndings(tool), ...definedMembers(style) };
}

export function toolStyleFor(styles: ToolStyles, tool: ToolKind): ToolStyle {
  const stored = styles[tool];
  return stored ? withDefaultEndings(stored, tool) : defaultToolStyle(tool);
}

/** The style without the members that say no more than their absence does. */
export function compactToolStyle(style: ToolStyle, tool: ToolKind): ToolStyle {
  // The endings that absence stands for with this tool. For "length", "OpenArrow" is dropped and
  // "None" kept; for "line" it is the reverse.
  const { startEnding = "None", endEnding = "None" } = defaultEndings(tool);
  // False marks a member to drop; members not listed here are kept unless their value is false.
  // "solid" has to stay beside `dashed: true`, where leaving it out would lose the difference
  // between the two.
  const says: { readonly [member in keyof ToolStyle]?: boolean } = {
    startArrow: !style.startEnding,
    endArrow: !style.endEnding,
    lineStyle: style.lineStyle !== "solid" || style.dashed === true,
    startEnding: style.startEnding !== startEnding,
    endEnding: style.endEnding !== endEnding,
    hatchSpacing: style.hatch !== undefined,
    hatchWidth: style.hatch !== undefined,
    hatchAngle: style.hatch !== undefined && style.hatchAngle !== DEFAULT_HATCH_ANGLE,
    textAlign: style.textAlign !== "left",
    textVerticalAlign: style.textVerticalAlign !== "top",
  };
  const members = Object.entries(style).map(([member, value]) => {
    const isKept = value !== false && says[member as keyof ToolStyle] !== false;
    return [member, isKept ? value : undefined];
  });
  return definedMembers(Object.fromEntries(members));
}

export function sameToolStyle(a: ToolStyle, b: ToolStyle, tool: ToolKind): boolean {
  const members = Object.entries(compactToolStyle(a, tool));
  const others = new Map<string, unknown>(Object.entries(compactToolStyle(b, tool)));
  // The equal counts catch members that only `b` has. Both sides are compacted first, so `bold:
  // false` equals no `bold` at all.
  return members.length === others.size && members.every(([member, value]) => others.get(member) === value);
}

export function withToolStyle(styles: ToolStyles, tool: ToolKind, style: ToolStyle): ToolStyles {
  const { [tool]: _, ...others } = styles;
  // A tool set back to its default loses its entry, so that it follows `defaultToolStyle` again.
  // The map passed in stays as it was.
  const isDefault = sameToolStyle(style, defaultToolStyle(tool), tool);
  return isDefault ? others : { ...others, [tool]: compactToolStyle(style, tool) };
}

/** Gives the text tools one font family; one that can't be stored changes nothing. */
export function withTextFont(styles: ToolStyles, family: string): ToolStyles {
  if (!isFontFamily(family)) return styles;
  // Each step builds on the map of the step before; starting from `styles` every time would keep
  // the change of the last tool only.
  return textTools.reduce(
    (changed, tool) => withToolStyle(changed, tool, { ...toolStyleFor(changed, tool), fontFamily: family }),
    styles,
  );
}

/** The font family of the text tools, or null when they differ. */
export function commonTextFont(styles: ToolStyles): string | null {
  const families = new Set(textTools.map((tool) => toolStyleFor(styles, tool).fontFamily));
  return families.size === 1 ? [...families][0] : null;
}

const standardFamilies = ["Helvetica", "Times", "Courier"];

/**
 * Brings the style of new page text in line with the family chosen for the text tools, once for each choice: `applied`
 * is the family of the last call, and the answer names the one to pass next time.
 */
export function withFontFamily<Style extends { readonly family: string }>(
  style: Style,
  family: string | null,
  applied: string | null,
): { style: Style; family: string | null } {
  // With `applied` null, "Times" gives "std:Times"; the next call gets "Times" as `applied` and
  // leaves the style alone, so a family set in between survives. A family outside the list changes
  // nothing but is still returned, so going back to "Times" afterwards counts as a new choice.
  const changes = family !== null && family !== applied && standardFamilies.includes(family);
  return { style: changes ? { ...style, family: `std:${family}` } : style, family };
}

function isFontFamily(value: unknown): value is string {
  return typeof value === "string" && value !== "" && value.length <= MAX_FAMILY_LENGTH;
}

/**
 * The cast only asserts that "cloud" is not among these choices; the compiler doesn't check it.
 */
const dashPatterns = lineStyleChoices(false) as Exclude<LineStyle, "cloud">[];

/** Cleans a stored style; one without a valid colour gives null. */
export function readToolStyle(value: unknown): ToolStyle | null {
  if (!isPlainObject(value)) return null;
  const color = readColour(value.color);
  // Colour is the one member that can reject the whole style; the others fall back to a plain
  // value or are left out.
  if (!color) return null;
  const flag = (member: unknown) => (member === true ? true : undefined);
  // The tool isn't known here, so the fallbacks are the same for all: width 1, for instance, not
  // the 1.5 of `defaultToolStyle`. The alignments skip the first choice of their lists, which
  // therefore reads as absent.
  return definedMembers<ToolStyle>({
    color,
    width: readNumber(value.width, 0.25, 48) ?? 1,
    opacity: readNumber(value.opacity, 0.05, 1) ?? 1,
    fill: readColour(value.fill) ?? null,
    fontSize: readNumber(value.fontSize, 4, 144) ?? 12,
    fontFamily: isFontFamily(value.fontFamily) ? value.fontFamily : "Inter",
    dashed: flag(value.dashed),
    startArrow: flag(value.startArrow),
    endArrow: flag(value.endArrow),
    lineStyle: readChoice(value.lineStyle, dashPatterns),
    startEnding: readChoice(value.startEnding, lineEndings),
    endEnding: readChoice(value.endEnding, lineEndings),
    textBorder: flag(value.textBorder),
    borderColor: readColour(value.borderColor),
    cloudBorder: flag(value.cloudBorder),
    bold: flag(value.bold),
    italic: flag(value.italic),
    underline: flag(value.underline),
    strikeout: flag(value.strikeout),
    ...readHatch(value),
    textAlign: readChoice(value.textAlign, textAlignments.slice(1)),
    textVerticalAlign: readChoice(value.textVerticalAlign, textVerticalAlignments.slice(1)),
  });
}

function readHatch(value: { readonly [member: string]: unknown }): Partial<ToolStyle> {
  const hatch = readChoice<HatchPattern>(value.hatch, ["diagonal", "cross"]);
  // Spacing, width and angle mean nothing without a pattern and go with it, as in
  // `compactToolStyle`.
  if (!hatch) return {};
  // The bounds let through any finite angle, because normalising comes afterwards. A missing angle
  // becomes 45 and then, like a stored 45, is left out.
  const angle = readNumber(value.hatchAngle, -Number.MAX_VALUE, Number.MAX_VALUE);
  const hatchAngle = angle === undefined ? DEFAULT_HATCH_ANGLE : normaliseHatchAngle(angle);
  return {
    hatch,
    hatchSpacing: readNumber(value.hatchSpacing, 2, 72),
    hatchWidth: readNumber(value.hatchWidth, 0.1, 6),
    hatchAngle: hatchAngle === DEFAULT_HATCH_ANGLE ? undefined : hatchAngle,
  };
}

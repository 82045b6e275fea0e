import type { ToolKind } from "./tools";

/** Measuring tools that share one button. The first one is the button's own. */
export interface MeasureToolGroup {
  readonly id: "length" | "area" | "count" | "volume" | "angle" | "point";
  readonly label: string;
  readonly tools: readonly [ToolKind, ...ToolKind[]];
}

/** In the order in which the buttons stand. */
export const measureToolGroups: readonly MeasureToolGroup[] = [
  {
    id: "length",
    label: "Length tools",
    tools: ["length", "polylength", "perimeter", "radius", "diameter", "arcLength"],
  },
  {
    id: "area",
    label: "Area tools",
    tools: ["area", "rectArea", "ellipseArea", "wallArea", "dynamicFill", "cutout", "wallOpening"],
  },
  { id: "count", label: "Count", tools: ["count"] },
  { id: "volume", label: "Volume", tools: ["volume"] },
  { id: "angle", label: "Angle tools", tools: ["angle", "slope"] },
  { id: "point", label: "Point", tools: ["geoPoint"] },
];

export function firstToolOf(group: MeasureToolGroup): ToolKind {
  return group.tools[0];
}

/** The tool when it is in the group and not its first; null otherwise. */
export function otherToolOf(group: MeasureToolGroup, tool: ToolKind): ToolKind | null {
  return group.tools.indexOf(tool) > 0 ? tool : null;
}

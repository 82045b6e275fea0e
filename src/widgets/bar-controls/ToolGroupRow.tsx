import {
  firstToolOf,
  type MeasureToolGroup,
  measureToolGroups,
  otherToolOf,
  type ToolKind,
} from "@app/model/tool-registry/toolRegistry";
import type { ComponentType } from "react";

export interface ToolGroupButtonProps {
  readonly group: MeasureToolGroup;
  readonly firstTool: ToolKind;
  /** The active tool, when it is one of the group's others. */
  readonly otherTool: ToolKind | null;
}

interface ToolGroupRowProps {
  readonly activeTool: ToolKind;
  /** Whether some page has areas with coordinates, without which there are no points to read. */
  readonly hasGeoAreas: boolean;
  readonly GroupButton: ComponentType<ToolGroupButtonProps>;
}

/** The measuring tools, one button for each group. */
export function ToolGroupRow({ activeTool, hasGeoAreas, GroupButton }: ToolGroupRowProps) {
  return measureToolGroups
    .filter(({ id }) => id !== "point" || hasGeoAreas)
    .map((group) => (
      <GroupButton
        key={group.id}
        group={group}
        firstTool={firstToolOf(group)}
        otherTool={otherToolOf(group, activeTool)}
      />
    ));
}

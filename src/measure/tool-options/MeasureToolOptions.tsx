/*
 * Shows the inputs that belong to the measuring tool in hand. One table maps option names to
 * components and another lists the names for each tool, so the tool in the app store decides what
 * is drawn and in which order. All options get the same props.
 */
import "./toolOptions.css";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import { useAppStore } from "@app/state/app-store/useAppStore";
import type { ComponentType } from "react";
import { CountMarkerOptions } from "./CountMarkerOptions";
import type { ToolOptionProps } from "./optionParts";
import { ArcButton, JoinRunTick, RisesField, SegmentsButton, ThicknessFields } from "./pathOptions";
import { DepthField, GapField, HeightField, OpeningsField, SlopeFields } from "./sizeOptions";

/**
 * The keys are the names that optionsOfTool may use, so a misspelt name there fails to compile.
 */
const options = {
  depth: DepthField,
  height: HeightField,
  openings: OpeningsField,
  gap: GapField,
  marker: CountMarkerOptions,
  slope: SlopeFields,
  arc: ArcButton,
  rises: RisesField,
  segments: SegmentsButton,
  thickness: ThicknessFields,
  joinRun: JoinRunTick,
} as const;

/** What each tool asks for, in this order. */
const optionsOfTool: { readonly [tool in ToolKind]?: readonly (keyof typeof options)[] } = {
  volume: ["depth"],
  wallArea: ["height", "openings"],
  dynamicFill: ["gap"],
  count: ["marker"],
  slope: ["slope"],
  polylength: ["arc", "rises", "segments", "thickness", "joinRun"],
  length: ["thickness", "joinRun"],
  perimeter: ["arc", "thickness"],
  arcLength: ["thickness"],
  area: ["arc"],
};

/** The inputs of the measuring tool in hand: they shape what is measured next. */
export function MeasureToolOptions(props: ToolOptionProps) {
  const tool = useAppStore((state) => state.tool);
  const names = optionsOfTool[tool];
  if (!names) return null;
  // Options are keyed by name, so React keeps a shared one mounted when the tool changes:
  // thickness stays in place between polylength and length.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a part of a bar
    <span className="tool-options" role="group" aria-label="Tool options">
      <i className="divider" />
      {names.map((name) => {
        const Option: ComponentType<ToolOptionProps> = options[name];
        return <Option key={name} {...props} />;
      })}
    </span>
  );
}

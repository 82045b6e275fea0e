import type { ToolStyle } from "@app/model/saved-tools/toolStyle";
import type { ToolKind } from "@app/model/tool-registry/toolRegistry";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import type { SnapModes } from "../../app-store/appState";

/** What new markups get besides their style. */
export interface NewMarkupOptions {
  readonly subject: string;
  readonly layer: string;
  /** Those of labels. */
  readonly units: LabelUnitChoice;
  /** A number that names a precision, see `measurementLabels`. */
  readonly precision: number;
  /** The person never chose units: they follow the scale. */
  readonly unitsAuto?: boolean;
}

/** The tool in the person's hand. It stays the same over all drawings. */
export interface ToolOperations {
  /** A shape that is being drawn is kept, or takes the new style, when only the style or the options differ. */
  setTool(tool: ToolKind, style: ToolStyle, options: NewMarkupOptions): void;
  setSnap(snap: SnapModes): void;
  /** Makes the measuring tool anew after one of its inputs changed. */
  refreshActiveMeasureTool(): void;
  cancelCalibration(): void;
}

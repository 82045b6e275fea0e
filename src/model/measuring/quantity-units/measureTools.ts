import { isMeasuringTool, type MeasuringToolKind } from "../../tool-registry/toolRegistry";

const UNLABELLED: readonly MeasuringToolKind[] = ["angle", "count", "viewport", "cutout"];

/** Whether what a tool draws carries a label in label units. */
export function carriesQuantityLabel(tool: string): boolean {
  return isMeasuringTool(tool) && !UNLABELLED.includes(tool);
}

/** Whether a tool has to do with the page's scale: it measures, or finds the scale. */
export function worksWithScale(tool: string): boolean {
  return tool === "calibrate" || isMeasuringTool(tool);
}

/** Two records of tool settings; a member that is undefined counts as missing. */
export function sameFields(a: object | null | undefined, b: object | null | undefined): boolean {
  if (a === b) return true;
  if (!a || !b) return false;
  return fieldTexts(a) === fieldTexts(b);
}

function fieldTexts(record: object): string {
  const fields = Object.entries(record).filter(([, value]) => value !== undefined);
  return JSON.stringify(fields.sort(([a], [b]) => (a < b ? -1 : 1)));
}

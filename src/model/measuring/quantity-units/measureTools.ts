export const measureToolKinds = [
  "length",
  "polylength",
  "perimeter",
  "area",
  "rectArea",
  "ellipseArea",
  "volume",
  "wallArea",
  "arcLength",
  "slope",
  "dynamicFill",
  "cutout",
  "wallOpening",
  "angle",
  "radius",
  "diameter",
  "count",
  "calibrate",
  "viewport",
] as const;

export type MeasureToolKind = (typeof measureToolKinds)[number];

const unlabelled: readonly MeasureToolKind[] = ["angle", "count", "calibrate", "viewport", "cutout"];

/** Whether what a tool draws carries a label in label units. */
export function carriesQuantityLabel(kind: string): boolean {
  return measureToolKinds.some((known) => known === kind && !unlabelled.includes(known));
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

import type { DrawStylePatch } from "./defaults/drawStyle";

/** A class's own style under the one that its options give; given fields without a value change nothing. */
export function withOwnStyle(own: DrawStylePatch, given: DrawStylePatch = {}): DrawStylePatch {
  const values = Object.entries(given).filter(([, value]) => value !== undefined && value !== null);
  return { ...own, ...Object.fromEntries(values) };
}

export interface CloudOption {
  readonly intensity?: number;
}

/** The style of a shape with a cloudy border, unless the given style has a border. */
export function withCloudyBorder({ intensity = 2 }: CloudOption, given?: DrawStylePatch): DrawStylePatch {
  return withOwnStyle({ border: { style: "cloudy", cloudIntensity: intensity } }, given);
}

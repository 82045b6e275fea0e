import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { makeScale, type Scale } from "@quorvel/measure/scales/scale";

/** The scale of a page as measurements use it: what is a foot on the ground shows as feet and inches. */
export function toEngineScale(scale: Omit<DrawingScale, "label" | "source">): Scale {
  const { pageValue, pageUnit, worldValue, worldUnit } = scale;
  return makeScale(pageValue, pageUnit, worldValue, worldUnit === "ft" ? "ft-in" : worldUnit);
}

/*
 * Chooses the painter for a shading by its `ShadingType`: 1 is painted as an area, 2 and 3 as
 * gradients, 4 to 7 as meshes, and anything else gives null. Only the mesh painter is handed
 * `body`, because a mesh keeps its vertices in the stream.
 */
import type { Matrix } from "@quorvel/core/geometry/geometry";
import type { MarkupDictionary } from "../../btx/dictionary/markupDictionary";
import type { RasterContext } from "../content/context";
import type { Shader } from "../content/rasterCanvas";
import { areaShader, gradientShader } from "./gradients";
import { meshShader } from "./meshes";

/** Paints a shading whose space `matrix` maps to the picture's pixels; null for one that can't be read. */
export function shaderFor(
  context: RasterContext,
  shading: MarkupDictionary,
  matrix: Matrix,
  body: Uint8Array | null,
): Shader | null {
  const type = shading.get("ShadingType");
  if (type === 1) return areaShader(context, shading, matrix);
  if (type === 2 || type === 3) return gradientShader(context, shading, matrix);
  return isMeshShading(shading) ? meshShader(context, shading, matrix, body) : null;
}

/**
 * An entry that is missing or isn't a number counts as no mesh.
 */
export function isMeshShading(shading: MarkupDictionary): boolean {
  const type = shading.get("ShadingType");
  return typeof type === "number" && type >= 4 && type <= 7;
}

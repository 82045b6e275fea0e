import { rectsEqual } from "@quorvel/core/geometry/rect";
import { isStencilMask } from "../../pictures/samples/decodedPicture";
import type { PlacedPath } from "../../stream/interpreter";
import { type ContentLayer, itemAt, paintedBefore } from "../page-objects/pageState";

/** In page units: the picture and the box under it are rounded each in its own way. */
const SAME_BOX = 1;

/**
 * Many programs draw a black and white picture as a filled box with a stencil in the other colour on it. People see one picture:
 * without its stencil the box would be a black one. Null for all other pictures.
 */
export function stencilGround({ items }: Pick<ContentLayer, "items">, picture: number): PlacedPath | null {
  const stencil = itemAt(items, "image", picture);
  if (!stencil?.stream || !isStencilMask(stencil.stream.dict)) return null;
  const below = paintedBefore(items, picture);
  const isGround = below?.kind === "path" && !below.clip && /^[fFbB]/.test(below.paint);
  return isGround && rectsEqual(below.bounds, stencil.bounds, SAME_BOX) ? below : null;
}

/** The ids of objects with those of the boxes that belong to them, in the order in which they are drawn. */
export function withStencilGrounds(layer: Pick<ContentLayer, "items">, ids: readonly string[]): string[] {
  const all = ids.flatMap((id) => {
    const ground = /^i\d+$/.test(id) ? stencilGround(layer, Number(id.slice(1))) : null;
    return ground ? [`p${ground.index}`, id] : [id];
  });
  return [...new Set(all)];
}

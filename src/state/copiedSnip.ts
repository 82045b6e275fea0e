import type { Size } from "@quorvel/core/geometry/geometry";
import { noteCopied, onCopied } from "./copyText";

/** A part of a sheet that was copied as a picture. */
interface CopiedSnip {
  readonly pixels: Size;
  /** In points of paper. */
  readonly size: Size;
  /** What a point of paper stands for there; null without a scale. */
  readonly metresPerPoint: number | null;
}

let last: CopiedSnip | null = null;
onCopied(() => {
  last = null;
});

/** The clipboard knows neither the size on paper nor the scale. */
export function noteCopiedSnip(snip: CopiedSnip): void {
  noteCopied();
  last = snip;
}

/** Null for any other picture. */
export function copiedSnipOf({ width, height }: Size): CopiedSnip | null {
  return last?.pixels.width === width && last.pixels.height === height ? last : null;
}

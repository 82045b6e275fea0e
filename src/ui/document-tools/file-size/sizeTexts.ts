import type { ReduceResult } from "@quorvel/editing/pages/size/audit-and-reduce/reduceToTarget";
import type { ShrinkUnit } from "@quorvel/editing/pages/size/shrinkPictures";

const KB = 1024;
const MB = KB * KB;
export const BYTES_PER_MB = MB;

export function byteText(bytes: number): string {
  if (bytes >= MB) return `${(bytes / MB).toFixed(1)} MB`;
  return bytes >= KB ? `${Math.round(bytes / KB)} KB` : `${bytes} bytes`;
}

export function shareText(part: number, whole: number): string {
  if (whole <= 0) return "0%";
  const percent = (100 * part) / whole;
  return `${percent < 10 ? percent.toFixed(1) : Math.round(percent)}%`;
}

/** The unit in which reports tell where a picture is, by the one that the person measures in. */
export function reportUnit(units: string): ShrinkUnit {
  if (units === "imperial") return "in";
  return (["mm", "cm", "km", "ft", "in", "yd", "mi"] as const).find((unit) => unit === units) ?? "metric";
}

/** Whoever asked for a smaller file may not expect the drawing before them to change. Null where its pictures are as they were. */
export function loweredPicturesText({
  before,
  after,
  steps,
}: Pick<ReduceResult, "before" | "after" | "steps">): string | null {
  const taken = after < before ? steps.find(({ size }) => size === after) : undefined;
  if (!taken || taken.name === "free") return null;
  return `The pictures of the open drawing were lowered to ${taken.name}. Undo brings them back.`;
}

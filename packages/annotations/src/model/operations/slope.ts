/*
 * Turns a rise and a run into an angle or into a text in one of three forms. The text is built on
 * the angle's check, so a run of 0 or less ends as "no run" before a form divides by it.
 */
import { radToDeg } from "@quorvel/core/geometry/numbers";
import type { SlopeForm } from "./takeoff";

/** In degrees; NaN when there is no run to climb along. */
export function slopeAngle(rise: number, run: number): number {
  return Number.isFinite(rise) && Number.isFinite(run) && run > 0 ? radToDeg(Math.atan2(rise, run)) : Number.NaN;
}

export function slopeText(rise: number, run: number, form: SlopeForm): string {
  const angle = slopeAngle(rise, run);
  if (Number.isNaN(angle)) return "no run";
  switch (form) {
    case "degrees":
      return `${slopeNumber(angle)} deg`;
    case "ratio": {
      const ratio = run / Math.abs(rise);
      if (!Number.isFinite(ratio)) return "flat";
      return `${rise < 0 ? "-" : ""}1:${slopeNumber(ratio)}`;
    }
    case "percent": {
      const percent = (rise / run) * 100;
      return Number.isFinite(percent) ? `${slopeNumber(percent)}%` : "no run";
    }
  }
}

/** One or two decimals: 1.25, 1.5, 2.0. */
function slopeNumber(value: number): string {
  const text = value.toFixed(2).replace(/0$/, "");
  // A value such as -0.001 is rounded to "-0.00", and would otherwise show a sign without a slope.
  return text === "-0.0" ? "0.0" : text;
}

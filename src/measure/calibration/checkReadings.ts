import type { Calibration } from "@app/state/app-store/appState";
import { frontDrawing } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import type { Point } from "@quorvel/core/geometry/geometry";
import { transformPoint } from "@quorvel/core/geometry/matrix";
import { degToRad } from "@quorvel/core/geometry/numbers";
import { type DrawingScale, metresPerPoint } from "@quorvel/measure/scales/drawingScale";
import { isImperialUnit, metresPerUnit } from "@quorvel/measure/units/units";

/** Ratios that differ by no more are the same scale, read with an unsteady hand. In per cent. */
const SAME_SCALE = 1.5;
/** Degrees between a line and the sheet's edges. */
const MOST_SLANT = 15;

function differenceOf(a: number, b: number): number {
  return (Math.max(a, b) / Math.min(a, b) - 1) * 100;
}

function isOtherScale(percent: number): boolean {
  return percent > SAME_SCALE + 1e-9;
}

export function plainLabel({ label }: DrawingScale): string {
  return label.replace(/ \(calibrated\)$/, "");
}

/** What people are told when the length that they typed makes another scale than the page has; null when it is the same. */
export function conflictText(present: DrawingScale | undefined, measured: DrawingScale): string | null {
  const [before, after] = [present ? metresPerPoint(present) : 0, metresPerPoint(measured)];
  if (!present || !(before > 0 && after > 0) || !isOtherScale(differenceOf(before, after))) return null;
  const old = plainLabel(present);
  const isRatio = !isImperialUnit(measured.worldUnit);
  const now = isRatio ? `1:${Math.round(after / metresPerUnit.pt)}` : plainLabel(measured);
  const intro = present.source === "calibrated" ? `This page was calibrated to ${old}` : `The sheet is set to ${old}`;
  return `${intro} but this length reads ${now}. Apply changes the scale to ${now}; Cancel keeps ${old}.`;
}

/** Points for each metre, measured in either direction of the sheet. */
export interface Readings {
  readonly across?: number;
  readonly upAndDown?: number;
}

export interface CalibrationCheck {
  readonly readings: Readings;
  readonly text: string;
  readonly isWarning: boolean;
}

/** As the reader sees it. */
interface KnownLine {
  readonly start: Point;
  readonly end: Point;
  readonly points: number;
  readonly metres: number;
}

/** Notes what a line says of its direction, and compares it with the other one: a scan may be stretched. */
export function checkReading(readings: Readings, { start, end, points, metres }: KnownLine): CalibrationCheck {
  const dx = Math.abs(end.x - start.x);
  const dy = Math.abs(end.y - start.y);
  const slant = Math.atan2(Math.min(dx, dy), Math.max(dx, dy));
  if (dx + dy === 0 || slant > degToRad(MOST_SLANT) + 1e-9) {
    const text = "Draw the line straight across the sheet or straight up and down.";
    return { readings, text, isWarning: true };
  }
  const noted = { ...readings, [dx >= dy ? "across" : "upAndDown"]: points / metres };
  return { readings: noted, ...verdictOf(noted) };
}

/** A check of one sheet, or of one viewport on it: what was read elsewhere has another scale. */
export interface SheetCheck extends CalibrationCheck {
  readonly place: readonly unknown[];
}

/** As `checkReading`, for a line that was just clicked on a sheet. */
export function checkCalibration(
  former: SheetCheck | null,
  calibration: Calibration,
  metres: number,
  viewportId: string | null = null,
): SheetCheck {
  const { page, start, end, lengthPdf: points } = calibration;
  const place = [frontDrawing(), page, viewportId];
  const readings = former?.place.every((part, index) => part === place[index]) ? former.readings : {};
  const sheet = engineInFront().readerSpace(page);
  const seen = (point: Point) => (sheet ? transformPoint(sheet.fromPage, point) : point);
  return { ...checkReading(readings, { start: seen(start), end: seen(end), points, metres }), place };
}

const NEXT_LINE = "Now click both ends of a length you know that runs";

function verdictOf({ across, upAndDown }: Readings): Pick<CalibrationCheck, "text" | "isWarning"> {
  if (!upAndDown) return { text: `Across noted. ${NEXT_LINE} up and down.`, isWarning: false };
  if (!across) return { text: `Up and down noted. ${NEXT_LINE} across.`, isWarning: false };
  const percent = differenceOf(across, upAndDown);
  const [x, y] = [across, upAndDown].map((perMetre) => Math.round(1 / (perMetre * metresPerUnit.pt)));
  if (!isOtherScale(percent)) {
    return {
      text: `Across and up and down agree (1:${x} and 1:${y}, ${percent.toFixed(1)}% apart).`,
      isWarning: false,
    };
  }
  const text =
    `Across reads 1:${x}, up and down reads 1:${y}. They differ by ${Math.round(percent)}%: ` +
    "this sheet may be stretched or squashed, so check lengths both ways.";
  return { text, isWarning: true };
}

import type { Size } from "@quorvel/core/geometry/geometry";
import { fromPoints, PAPER_SIZES } from "@quorvel/editing/pages/frame/pageSizes";

const ISO_SIZES = PAPER_SIZES.filter(({ id }) => /^A[0-5]$/.test(id));
const TOLERANCE_MM = 2;

/** "297 x 210 mm (A4 landscape)", from points. */
export function pageSizeText({ width, height }: Size): string {
  const [across, down] = [width, height].map((side) => Math.round(fromPoints(side, "mm"))) as [number, number];
  const [shorter, longer] = [Math.min(across, down), Math.max(across, down)];
  const isNear = (side: number, points: number) =>
    Math.abs(side - Math.round(fromPoints(points, "mm"))) <= TOLERANCE_MM;
  const paper = ISO_SIZES.find((size) => isNear(shorter, size.width) && isNear(longer, size.height));
  const name = paper ? ` (${paper.id} ${across > down ? "landscape" : "portrait"})` : "";
  return `${across} x ${down} mm${name}`;
}

const UNITS = ["KB", "MB", "GB"];

/** With two decimals, but for a zero at the end: "1.5 KB", "2.0 MB", "1.25 GB". */
export function exactFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  const power = Math.min(UNITS.length, Math.floor(Math.log2(bytes) / 10));
  return `${(bytes / 1024 ** power).toFixed(2).replace(/0$/, "")} ${UNITS[power - 1]}`;
}

export function dateText(date: string | undefined): string {
  if (!date) return "-";
  const time = new Date(date);
  if (Number.isNaN(time.getTime())) return date;
  return time.toLocaleString(undefined, {
    ...{ year: "numeric", month: "short", day: "numeric" },
    ...{ hour: "2-digit", minute: "2-digit" },
  } as const);
}

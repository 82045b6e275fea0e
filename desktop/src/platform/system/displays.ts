import type { Point, Size } from "@quorvel/core/geometry/geometry";
import type { Bounds } from "../desktopHost";
import { findProgram, runTool } from "./helperPrograms";

const findReader = () => findProgram("xrandr");

/** Whether `readDisplays` will tell any. */
export function canReadDisplays(): boolean {
  return findReader() !== null;
}

/** The attached displays, the main one first; none where the system doesn't tell. */
export async function readDisplays(): Promise<Bounds[]> {
  const xrandr = findReader();
  if (!xrandr) return [];
  const { output } = await runTool(xrandr, ["--current"]);
  return parseDisplays(output);
}

/** Reads lines such as "eDP-1 connected primary 1920x1080+0+0 (normal left …". */
export function parseDisplays(listing: string): Bounds[] {
  const lines = listing.split("\n").filter((line) => / connected /.test(line));
  const mainFirst = [
    ...lines.filter((line) => line.includes(" primary ")),
    ...lines.filter((line) => !line.includes(" primary ")),
  ];
  return mainFirst.flatMap((line) => {
    const [, width, height, x, y] = (/ (\d+)x(\d+)([+-]\d+)([+-]\d+)/.exec(line) ?? []).map(Number);
    return width && height ? [{ x: x!, y: y!, width, height }] : [];
  });
}

/** Where a window stands in the middle of the main display; nowhere without one. */
export function centred({ width, height }: Size, [main]: readonly Bounds[]): Partial<Point> {
  if (!main) return {};
  return { x: main.x + Math.round((main.width - width) / 2), y: main.y + Math.round((main.height - height) / 2) };
}

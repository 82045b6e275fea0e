import { join } from "node:path";
import type { Size } from "@quorvel/core/geometry/geometry";
import { isPlainObject } from "@quorvel/core/plainObject";
import type { Bounds } from "../../platform/desktopHost";
import { readJsonSync } from "./jsonFiles";

const DEFAULT_SIZE: Size = { width: 1440, height: 900 };
export const MIN_SIZE: Size = { width: 800, height: 560 };

/** A window counts as being on a display when this many square pixels of it are. */
const VISIBLE_AREA = 10_000;

/** What is kept of the window between runs. */
interface SavedWindow {
  /** Its place while it is neither maximised nor full screen. */
  bounds: Bounds | null;
  maximized: boolean;
}

export interface WindowPlace {
  /** Without a position the system places the window. */
  bounds: Size & Partial<Bounds>;
  maximized: boolean;
}

export function windowStateFile(userData: string): string {
  return join(userData, "window-state.json");
}

/** Where the window is to open. */
export function nextWindowPlace(userData: string, workAreas: readonly Bounds[]): WindowPlace {
  return placeWindow(readWindowState(userData), workAreas);
}

/** As `nextWindowPlace`, before the displays are known: the window goes where it was, if its place will still be checked. */
export function lastWindowPlace(userData: string, willBeChecked: boolean): WindowPlace {
  const saved = readWindowState(userData);
  return placeWindow(saved, saved?.bounds && willBeChecked ? [saved.bounds] : []);
}

function readWindowState(userData: string): SavedWindow | null {
  return parseWindowState(readJsonSync(windowStateFile(userData)));
}

export function parseWindowState(value: unknown): SavedWindow | null {
  if (!isPlainObject(value)) return null;
  const { x, y, width, height } = isPlainObject(value.bounds) ? value.bounds : {};
  const numbers = [x, y, width, height].filter((part): part is number => Number.isFinite(part));
  const [left, top, wide, high] = numbers;
  const bounds = numbers.length === 4 ? { x: left!, y: top!, width: wide!, height: high! } : null;
  return { bounds, maximized: value.maximized === true };
}

/** Puts the window where it was, wholly onto a display that is still there. */
export function placeWindow(saved: SavedWindow | null, workAreas: readonly Bounds[]): WindowPlace {
  const maximized = saved?.maximized ?? false;
  const bounds = saved?.bounds;
  if (!bounds) return { bounds: fitSize(DEFAULT_SIZE, workAreas[0] ?? DEFAULT_SIZE), maximized };
  const area = workAreas.find((candidate) => sharedArea(candidate, bounds) >= VISIBLE_AREA);
  const { width, height } = fitSize(bounds, area ?? DEFAULT_SIZE);
  if (!area) return { bounds: { width, height }, maximized };
  const x = Math.max(area.x, Math.min(bounds.x, area.x + area.width - width));
  const y = Math.max(area.y, Math.min(bounds.y, area.y + area.height - height));
  return { bounds: { x, y, width, height }, maximized };
}

function fitSize({ width, height }: Size, most: Size): Size {
  return {
    width: Math.max(MIN_SIZE.width, Math.min(width, most.width)),
    height: Math.max(MIN_SIZE.height, Math.min(height, most.height)),
  };
}

function sharedArea(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return width > 0 && height > 0 ? width * height : 0;
}

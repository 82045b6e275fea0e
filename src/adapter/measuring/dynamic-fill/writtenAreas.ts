import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import { pointDistance } from "@quorvel/core/geometry/point";
import { clampPointToRect, rectCentre, rectFromPoints, rectHeight, rectWidth } from "@quorvel/core/geometry/rect";
import { convertArea } from "@quorvel/measure/units/units";
import type { PageText } from "@quorvel/text/page-text/building/pageText";
import { type Ring, ringHolds } from "./rings";

/** A line of text on the sheet. */
export interface SheetText {
  readonly text: string;
  readonly box: Rect;
}

export function sheetTexts(page: Pick<PageText, "lines" | "text"> | undefined): SheetText[] {
  return (
    page?.lines.map(({ start, end, quad }) => ({ text: page.text.slice(start, end), box: rectFromPoints(quad) })) ?? []
  );
}

/** What a sheet says of a room's size, in square metres. */
export interface WrittenArea {
  readonly area: number;
  /** How far rounding may have changed it. */
  readonly rounded: number;
  readonly box: Rect;
}

const NUMBER = String.raw`(\d[\d., '’]*)`;
/** The small 2 of "m²" is often a text of its own: then a letter before the number tells. */
const IN_METRES = [
  new RegExp(String.raw`${NUMBER}\s*(?:m\s?(?:²|\^?2\b)|sqm\b|qm\b|sq\.?\s?m\b)`, "i"),
  new RegExp(String.raw`\b(?:A|F|S|Area)\s?[:=]\s?${NUMBER}\s*m\b`, "i"),
];
const IN_FEET = [
  new RegExp(String.raw`${NUMBER}\s*(?:sq\.?\s?f(?:ee)?t\b|square feet|sqft\b|ft\s?(?:²|\^?2\b)|s\.?f\b)`, "i"),
];

/** What differs by more than this part isn't the same area: walls are measured with their plaster or without it. */
const SAME = 0.03;
/** The parts of an open room add up exactly. Rooms with a wall between them don't: the doorway belongs to neither. */
const SAME_SUM = 0.003;
/** A text this many of its heights from the point names the room even where the outline leaves it out. */
const BESIDE = 2;

/** The areas that stand on a sheet. */
export function writtenAreas(texts: readonly SheetText[]): WrittenArea[] {
  return texts.flatMap(({ text, box }) => {
    const metres = match(text, IN_METRES);
    if (metres) return [{ ...readNumber(metres, 1), box }];
    const feet = match(text, IN_FEET);
    return feet ? [{ ...readNumber(feet, convertArea(1, "ft", "m")), box }] : [];
  });
}

const match = (text: string, patterns: readonly RegExp[]): string | undefined =>
  patterns.map((pattern) => pattern.exec(text)?.[1]).find((found) => found !== undefined);

/** Reads "12.98", "12,98", "1,275.98" and "1 275". Three digits after a single sign are decimals of metres, but whole feet. */
function readNumber(text: string, unit: number): Pick<WrittenArea, "area" | "rounded"> {
  const plain = text.replace(/[ '’]|[.,]+$/g, "");
  const last = Math.max(plain.lastIndexOf("."), plain.lastIndexOf(","));
  const hasOneSign = last === plain.search(/[.,]/);
  const isWhole = last < 0 || (plain.length - last === 4 && !(hasOneSign && unit === 1));
  const digits = plain.replace(/[.,]/g, "");
  const decimals = isWhole ? 0 : plain.length - last - 1;
  return { area: (Number(digits) * unit) / 10 ** decimals, rounded: unit / 2 / 10 ** decimals };
}

/** Whether an outline round a point has the area, in square metres, that is written in it; null where that can't be told. */
export function hasWrittenArea(
  { ring, area }: { readonly ring: Ring; readonly area: number },
  point: Point,
  written: readonly WrittenArea[],
): boolean | null {
  const distanceTo = ({ box }: WrittenArea) => pointDistance(point, clampPointToRect(point, box));
  const inside = written.filter(({ box }) => {
    const { x, y } = rectCentre(box);
    return ringHolds(ring, x, y);
  });
  const isBeside = (told: WrittenArea) =>
    distanceTo(told) <= BESIDE * Math.min(rectWidth(told.box), rectHeight(told.box));
  const telling = inside.length > 0 ? inside : written.filter(isBeside);
  if (telling.length === 0) return null;
  const nearest = telling.reduce((one, other) => (distanceTo(other) < distanceTo(one) ? other : one));
  const isArea = (told: number, rounded: number, same: number) =>
    Math.abs(told - area) <= Math.max(same * told, rounded);
  if (isArea(nearest.area, nearest.rounded, SAME)) return true;
  const total = (sizes: readonly number[]) => sizes.reduce((sum, size) => sum + size, 0);
  const isWhole = isArea(total(telling.map((told) => told.area)), total(telling.map((told) => told.rounded)), SAME_SUM);
  return isWhole && telling.length > 1 ? null : false;
}

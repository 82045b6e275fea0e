// Quantities and captions read count styles too, so nothing here imports drawing code.

import type { Point } from "@quorvel/core/geometry/geometry";
import { clamp, normaliseDegrees, roundTo } from "@quorvel/core/geometry/numbers";
import { isPlainObject } from "@quorvel/core/plainObject";
import { TAKEOFF_KEYS } from "../dataKeys";
import type { Annotation, NoteMarkup } from "../markupRecord";

export const COUNT_SHAPES = [
  "circle",
  "square",
  "diamond",
  "triangle",
  "check",
  "cross",
  "sensor",
  "valve",
  "actuator",
  "controller",
  "module",
] as const;
export type CountShape = (typeof COUNT_SHAPES)[number];

export const COUNT_LENGTH_UNITS = ["mm", "cm", "m", "km", "in", "ft", "yd", "mi"] as const;
export type CountLengthUnit = (typeof COUNT_LENGTH_UNITS)[number];

/** The length units stand for their squares. */
export const COUNT_AREA_UNITS = [...COUNT_LENGTH_UNITS, "acre", "ha", "tsubo"] as const;
export type CountAreaUnit = (typeof COUNT_AREA_UNITS)[number];

const countSizeBounds = Object.freeze({ min: 8, max: 48 });
const countPageSizeBounds = Object.freeze({ min: 4, max: 200 });
const countScaleBounds = Object.freeze({ min: 0.25, max: 8 });

const MAX_LABEL_LENGTH = 32;
const MAX_QUANTITY_EACH = 1e6;

/** How a count marker looks, and how much of a length or an area each marker stands for. */
export interface CountStyle {
  readonly shape: CountShape;
  /** Screen pixels. */
  readonly size: number;
  readonly label: string;
  readonly numbered: boolean;
  /** In page units: the marker then keeps its size on the page, whatever the zoom. */
  readonly pageSize?: number;
  /** Degrees counter-clockwise, never 0. */
  readonly rotation?: number;
  readonly lengthEach?: number;
  readonly lengthUnit?: CountLengthUnit;
  readonly areaEach?: number;
  readonly areaUnit?: CountAreaUnit;
  /** Enlarges the marker; never 1. */
  readonly scale?: number;
}

export const DEFAULT_COUNT_STYLE: CountStyle = Object.freeze({ shape: "circle", size: 14, label: "", numbered: false });

export type CountMarker = NoteMarkup & { readonly count: NonNullable<NoteMarkup["count"]> };

/** A note that counts an item; one that merely answers a markup counts nothing. */
export function isCountMarker(markup: Annotation): markup is CountMarker {
  if (markup.type !== "text" || !markup.count) return false;
  return markup.inReplyTo === null || markup.replyType === "group";
}

/** What a marker counts: the name that people gave it, else that of its tool. */
export function countedName({ subject, count }: CountMarker): string {
  return subject?.trim() || count.group;
}

/** Where a count marker is anchored. */
export function notePosition({ position }: NoteMarkup): Point {
  return position;
}

export function countStyleOf({ data }: Pick<Annotation, "data">): CountStyle {
  const stored = data[TAKEOFF_KEYS.countStyle];
  if (!isPlainObject(stored)) return DEFAULT_COUNT_STYLE;
  return cleanCountStyle({
    ...stored,
    shape: COUNT_SHAPES.find((shape) => shape === stored.shape) ?? DEFAULT_COUNT_STYLE.shape,
    size: isFiniteNumber(stored.size) ? stored.size : DEFAULT_COUNT_STYLE.size,
    label: typeof stored.label === "string" ? stored.label : DEFAULT_COUNT_STYLE.label,
    numbered: stored.numbered === true,
  });
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value);
}

/** A style whose optional fields are yet to be checked. */
export type LooseCountStyle = Pick<CountStyle, "shape" | "size" | "label" | "numbered"> & {
  readonly [field in keyof CountStyle]?: unknown;
};

/** The style to store: every field within its bounds, and none that says nothing. */
export function cleanCountStyle(style: LooseCountStyle): CountStyle {
  const pageSize = cleanCountPageSize(style.pageSize);
  const rotation = cleanCountRotation(style.rotation);
  const lengthEach = cleanQuantityEach(style.lengthEach);
  const areaEach = cleanQuantityEach(style.areaEach);
  const scale = cleanCountScale(style.scale);
  return {
    shape: style.shape,
    size: cleanCountSize(style.size),
    label: style.label.slice(0, MAX_LABEL_LENGTH),
    numbered: style.numbered,
    ...(pageSize !== null && { pageSize }),
    ...(rotation !== null && { rotation }),
    ...(lengthEach !== null && { lengthEach, lengthUnit: cleanCountLengthUnit(style.lengthUnit) }),
    ...(areaEach !== null && { areaEach, areaUnit: cleanCountAreaUnit(style.areaUnit) }),
    ...(scale !== null && { scale }),
  };
}

/** The style of a tool, whose size on the page is in points of paper, as a marker on a page with this user unit stores it. */
export function countStyleOnPage(style: CountStyle, userUnit = 1): CountStyle {
  return cleanCountStyle({ ...style, ...(style.pageSize && { pageSize: style.pageSize / userUnit }) });
}

function cleanCountSize(size: number): number {
  return Number.isNaN(size) ? DEFAULT_COUNT_STYLE.size : Math.round(within(size, countSizeBounds));
}

export function cleanCountPageSize(size: unknown): number | null {
  return isFiniteNumber(size) ? roundTo(within(size, countPageSizeBounds), 2) : null;
}

export function cleanCountRotation(degrees: unknown): number | null {
  if (!isFiniteNumber(degrees)) return null;
  const turn = roundTo(normaliseDegrees(degrees), 2);
  return turn === 0 || turn === 360 ? null : turn;
}

export function cleanCountScale(scale: unknown): number | null {
  if (!isFiniteNumber(scale)) return null;
  const factor = roundTo(within(scale, countScaleBounds), 2);
  return factor === 1 ? null : factor;
}

function cleanQuantityEach(value: unknown): number | null {
  if (!isFiniteNumber(value) || value > MAX_QUANTITY_EACH) return null;
  const each = toMillionths(value);
  return each > 0 ? each : null;
}

function cleanCountLengthUnit(unit: unknown): CountLengthUnit {
  return COUNT_LENGTH_UNITS.find((known) => known === unit) ?? "m";
}

function cleanCountAreaUnit(unit: unknown): CountAreaUnit {
  return COUNT_AREA_UNITS.find((known) => known === unit) ?? "m";
}

/** Quantities are kept to six decimals, which hides what sums and conversions leave behind. */
export function toMillionths(value: number): number {
  return roundTo(value, 6);
}

function within(value: number, { min, max }: { readonly min: number; readonly max: number }): number {
  return clamp(value, min, max);
}

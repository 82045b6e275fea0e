import type { PageGeometry } from "@quorvel/core/geometry/geometry";
import { clamp, roundTo } from "@quorvel/core/geometry/numbers";
import { localName } from "@quorvel/core/guardedXml";
import type { Annotation, MarkupExtras, MarkupType } from "../markupRecord";
import { paperPointOf } from "./textPoint";

export type HatchPattern = "diagonal" | "cross";

/** A shape's hatch; it stands in the kept XFDF attributes, so that other programs keep it too. */
export interface HatchSettings {
  /** Null for no hatch. */
  readonly pattern: HatchPattern | null;
  /** Points between two lines. */
  readonly spacing: number;
  readonly width: number;
  /** Degrees in [0, 180). */
  readonly angle: number;
}

/** The attributes that hold a hatch, in the order in which they are written. */
const HATCH_ATTRIBUTES = ["fill-pattern", "fill-pattern-spacing", "fill-pattern-width", "fill-pattern-angle"] as const;

const DEFAULTS = { spacing: 6, width: 0.75, angle: 45 };
const EMPTY_EXTRAS: MarkupExtras = Object.freeze({ attributes: [], children: [], raw: {} });
const APPEARANCE_CHILDREN = new Set(["appearance", "apref", "apref-replace"]);

function takesHatch(type: MarkupType): boolean {
  return type === "square" || type === "circle" || type === "polygon";
}

export function hatchSettingsOf(markup: Annotation): HatchSettings {
  const { type, extras } = markup;
  const point = paperPointOf(markup);
  const value = (name: string) =>
    extras?.attributes.find((attribute) => attribute.name.toLowerCase() === name)?.value.trim();
  const pattern = takesHatch(type) ? value("fill-pattern")?.toLowerCase() : undefined;
  const angle = value("fill-pattern-angle");
  return {
    pattern: isHatchPattern(pattern) ? pattern : null,
    spacing: hatchSpacing(positiveNumber(value("fill-pattern-spacing")), point),
    width: hatchWidth(positiveNumber(value("fill-pattern-width")), point),
    angle: angle ? hatchAngle(Number(angle)) : DEFAULTS.angle,
  };
}

export function isHatchPattern(value: unknown): value is HatchPattern {
  return value === "diagonal" || value === "cross";
}

function positiveNumber(text: string | undefined): number | undefined {
  const number = Number(text);
  return number > 0 ? number : undefined;
}

/** `point` is how many units of the page a point of paper is. */
function hatchSpacing(value: number | undefined, point: number): number {
  return clamp(value ?? DEFAULTS.spacing * point, 2 * point, 72 * point);
}

function hatchWidth(value: number | undefined, point: number): number {
  return clamp(value ?? DEFAULTS.width * point, 0.1 * point, 6 * point);
}

/** Into [0, 180), since a hatch turned by half a turn is the same, with two decimals. */
export function normaliseHatchAngle(degrees: number): number {
  return roundTo(((degrees % 180) + 180) % 180, 2) % 180;
}

function hatchAngle(value = DEFAULTS.angle): number {
  return Number.isFinite(value) ? normaliseHatchAngle(value) : DEFAULTS.angle;
}

/** What a tool or panel asks for; a null pattern clears the hatch. */
export type HatchPatch = Partial<HatchSettings>;

/** A hatch as people chose it, in points and as they see it, for a page of this unit that is shown turned. */
export function hatchOnPage(
  hatch: HatchPatch,
  { userUnit, rotation }: Pick<PageGeometry, "userUnit" | "rotation">,
): HatchPatch {
  const { spacing = DEFAULTS.spacing, width = DEFAULTS.width, angle = DEFAULTS.angle } = hatch;
  if (!hatch.pattern || (userUnit === 1 && rotation === 0)) return hatch;
  return { ...hatch, spacing: spacing / userUnit, width: width / userUnit, angle: angle + rotation };
}

/** The attributes that a hatch is written as; none without a pattern. */
function hatchAttributes(hatch: HatchPatch, point: number): MarkupExtras["attributes"] {
  const { pattern } = hatch;
  if (!isHatchPattern(pattern)) return [];
  const angle = hatchAngle(hatch.angle);
  const values: string[] = [
    pattern,
    String(roundTo(hatchSpacing(hatch.spacing, point), 3)),
    String(roundTo(hatchWidth(hatch.width, point), 3)),
    ...(angle === DEFAULTS.angle ? [] : [String(angle)]),
  ];
  return values.map((value, index) => ({ name: HATCH_ATTRIBUTES[index], value }));
}

/** The first extras of a new shape that is drawn with a hatch; undefined when it has none. */
export function hatchExtrasFor(
  type: MarkupType,
  hatch: HatchPatch | null | undefined,
  point = 1,
): MarkupExtras | undefined {
  const attributes = hatch && takesHatch(type) ? hatchAttributes(hatch, point) : [];
  return attributes.length > 0 ? { ...EMPTY_EXTRAS, attributes } : undefined;
}

/** The extras after a change of the hatch: null when nothing is left in them, undefined for kinds without a hatch. */
export function setHatch(markup: Annotation, patch: HatchPatch): MarkupExtras | null | undefined {
  if (!takesHatch(markup.type)) return undefined;
  const kept = withoutAppearance(markup.extras ?? EMPTY_EXTRAS);
  const others = kept.attributes.filter(({ name }) => !isHatchAttribute(name));
  const attributes = [...others, ...hatchAttributes({ ...hatchSettingsOf(markup), ...patch }, paperPointOf(markup))];
  return withoutEmptiness({ ...kept, attributes });
}

export function isHatchAttribute(name: string): boolean {
  return (HATCH_ATTRIBUTES as readonly string[]).includes(name.toLowerCase());
}

/** Drops the appearance that another program gave a markup, since a change outdates it; the same value when there is none. */
export function withoutAppearance(extras: MarkupExtras): MarkupExtras {
  const children = extras.children.filter(({ name }) => !APPEARANCE_CHILDREN.has(localName(name)));
  return children.length === extras.children.length ? extras : { ...extras, children };
}

export function withoutEmptiness(extras: MarkupExtras): MarkupExtras | null {
  const { attributes, children, raw } = extras;
  return attributes.length + children.length + Object.keys(raw).length === 0 ? null : extras;
}

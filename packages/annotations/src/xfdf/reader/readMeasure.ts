/*
 * Reads the measure child of an annotation into a kind, settings, a label and caption options. The
 * element's scale and number formats are parsed first. The markup's private settings then replace
 * them if both tell the same scale, so a scale changed by another program wins. Without a readable
 * scale the result is null, which also makes readExtras keep the element.
 */
import { attributeOf, childElements, childNamed, localName, type XmlElement } from "@quorvel/core/guardedXml";
import { isPlainObject } from "@quorvel/core/plainObject";
import { quantityOfKind } from "@quorvel/measure/geometry/quantity";
import { fromPdfMeasure, type NumberFormat } from "@quorvel/measure/scales/pdfMeasure";
import {
  type ArcLabels,
  isValidScale,
  type MeasureSettings,
  makeScale,
  worldMetresPerPoint,
} from "@quorvel/measure/scales/scale";
import { type NumberStyle, normalisePrecision } from "@quorvel/measure/units/precision";
import {
  CAPTION_OPTIONS_KEY,
  CAPTION_TURN_KEY,
  CUSTOM_DATA_CHILD,
  captionTurnOf,
} from "../../model/kept-extras/customData";
import { type PlainObject, parseJsonObject } from "../../model/kept-extras/jsonObject";
import type { MarkupMeasure, PlainValue } from "../../model/markupRecord";
import { MEASURE_KINDS } from "../elements/writeMeasure";
import { leadingNumber } from "./attributeValues";
import { finiteNumbers } from "./privateData";
import type { SourceElement } from "./sourceElement";
import type { ModelledType } from "./vocabulary";

/**
 * Checked before parsing, so that oversized data from another program costs no work.
 */
const MAX_CUSTOM_DATA_LENGTH = 65_536;
const KNOWN_KINDS = Object.values(MEASURE_KINDS);

/** Null when the element holds no measure, or none that can be read. Without a page's unit the markup's own counts. */
export function readMeasure(
  source: SourceElement,
  type: ModelledType,
  contents: string,
  own: PlainObject,
  pageUnit: number | undefined,
): MarkupMeasure | null {
  const usualKind = MEASURE_KINDS[type];
  const element = usualKind ? source.child("measure") : null;
  // Types without a usual kind can't carry a measure, even if the element has such a child.
  if (!usualKind || !element) return null;
  const untold = isPlainObject(own.measure) ? own.measure : {};
  // A private kind counts only if it is one of the known ones; otherwise the type decides.
  const kind = KNOWN_KINDS.find((known) => known === untold.kind) ?? usualKind;
  const scaleText = attributeOf(element, "scale") ?? "";
  const [axis, distance, area] = ["axis", "distance", "area"].map((name) => formatsOf(childNamed(element, name)));
  // The page's unit goes first, then the markup's own, then 1. Zero, negative and infinite units
  // are passed over.
  const userUnit = [pageUnit, untold.userUnit].find(isUserUnit) ?? 1;
  const told = fromPdfMeasure({ scaleText, axis, distance, area }, quantityOfKind(kind), userUnit);
  if (!told) {
    source.warn({ code: "bad-measure", message: `Unreadable measure (scale "${scaleText}"); kept as is` });
    return null;
  }
  const settings = ownSettings(untold, told) ?? told;
  // An empty private label is still a label, so the contents don't replace it.
  const label = typeof untold.label === "string" ? untold.label : contents;
  // The caption gets the usual kind of the type, not the kind from the private data, so that alone
  // decides whether a turn is read.
  return { kind, settings, label, ...captionOf(source, usualKind, own.caption) };
}

function isUserUnit(value: unknown): value is number {
  return typeof value === "number" && value > 0 && Number.isFinite(value);
}

function formatsOf(list: XmlElement | null): NumberFormat[] {
  if (!list) return [];
  return childElements(list)
    .filter(({ name }) => localName(name) === "numberformat")
    .map((format) => {
      // The fallback applies to a missing attribute only. An empty thousands-symbol thus means no
      // separator, while a missing one means a comma; the decimal symbol can't be empty and
      // becomes a point.
      const text = (name: string, missing = "") => attributeOf(format, name) ?? missing;
      const display = text("display").trim().toUpperCase();
      return {
        unit: text("unit"),
        factor: leadingNumber(text("factor")) ?? 1,
        display: display === "F" || display === "R" || display === "T" ? display : "D",
        precision: leadingNumber(text("precision")) ?? 100,
        decimalSymbol: text("decimal-symbol") || ".",
        thousandsSymbol: text("thousands-symbol", ","),
        prefix: text("unit-prefix"),
        suffix: text("unit-suffix"),
        unitPosition: text("unit-position").trim().toUpperCase() === "P" ? "P" : "S",
      };
    });
}

/** The markup's own settings, as long as the element still tells the same scale; another program may have changed it. */
function ownSettings(untold: PlainObject, told: MeasureSettings): MeasureSettings | null {
  const { scale: given, precision } = untold;
  // The precision is needed too: a valid scale without it isn't enough to replace what the element
  // told.
  if (!isValidScale(given) || !isPlainObject(precision)) return null;
  const scale = makeScale(given.page.value, given.page.unit, given.world.value, given.world.unit);
  const ratio = worldMetresPerPoint(scale);
  const toldRatio = worldMetresPerPoint(told.scale);
  // The ratios are compared relatively, as unit conversion leaves rounding errors: 10 ft and 120
  // in per inch agree, 10 ft and 20 ft don't. Negating the comparison makes NaN fail as well.
  if (!(Math.abs(ratio - toldRatio) <= 1e-9 * Math.max(ratio, toldRatio))) return null;
  // The user unit is taken from the element's settings, where the page's unit has already been
  // applied.
  return {
    scale,
    precision: normalisePrecision(precision, scale.world.unit),
    ...(isPlainObject(untold.style) && { style: styleOf(untold.style) }),
    ...(told.userUnit !== undefined && { userUnit: told.userUnit }),
    ...(isArcLabels(untold.arcLabels) && { arcLabels: untold.arcLabels }),
  };
}

function styleOf(given: PlainObject): NumberStyle {
  // Unknown names and values of the wrong type are dropped one by one, so a bad member doesn't
  // cost the rest of the style.
  const fits = ([name, value]: [string, PlainValue]) => {
    switch (name) {
      case "decimalSymbol":
      case "thousandsSymbol":
        return typeof value === "string";
      case "unitPosition":
        return value === "suffix" || value === "prefix" || value === "none";
      default:
        return (name === "inchMarks" || name === "fixedPlaces") && typeof value === "boolean";
    }
  };
  return Object.fromEntries(Object.entries(given).filter(fits));
}

function isArcLabels(value: unknown): value is ArcLabels {
  const { length, radius, angle } = (value ?? {}) as Partial<ArcLabels>;
  return [length, radius, angle].every((word) => typeof word === "string");
}

function captionOf(
  source: SourceElement,
  kind: string,
  given: PlainValue | undefined,
): Pick<MarkupMeasure, "captionOffset" | "showCaption" | "captionTurn"> {
  const caption = isPlainObject(given) ? given : {};
  const offset = finiteNumbers(caption.offset, 2);
  // A private turn, even null, keeps the other viewer's turn from being used; that one counts only
  // when the member is absent.
  const turn = kind === "area" ? captionTurnOf("turn" in caption ? caption.turn : foreignTurn(source)) : null;
  // Absent parts are left out, but a showCaption of false is kept because its type is tested, not
  // its truth.
  return {
    ...(offset && { captionOffset: { x: offset[0], y: offset[1] } }),
    ...(typeof caption.show === "boolean" && { showCaption: caption.show }),
    ...(turn !== null && { captionTurn: turn }),
  };
}

/** The turn that another viewer gave the caption of an area. */
function foreignTurn(source: SourceElement): number | null {
  const child = source.name === "polygon" ? source.child(CUSTOM_DATA_CHILD) : null;
  const bytes = child && attributeOf(child, "bytes");
  if (!bytes || bytes.length > MAX_CUSTOM_DATA_LENGTH) return null;
  try {
    const data = parseJsonObject(bytes);
    const turn = data[CAPTION_TURN_KEY];
    // Blank text is refused because Number("") would be 0 and pass for a real turn; "-90" is
    // accepted and ends as 270.
    const isNumeric = typeof turn === "number" || (typeof turn === "string" && turn.trim() !== "");
    return CAPTION_OPTIONS_KEY in data && isNumeric ? Number(turn) : null;
  } catch {
    // The data belongs to another program, so a failure gives no warning.
    return null;
  }
}

/*
 * Writes the measure of a markup as an XFDF measure element and finds out what that element fails
 * to tell. The dictionary comes from the lookup or, failing that, from the markup's own settings.
 * It is then read back and compared with the record, and the differences are returned as the rest,
 * which the caller puts into the private child.
 */
import { makeElement, type XmlElement } from "@quorvel/core/guardedXml";
import { quantityOfKind } from "@quorvel/measure/geometry/quantity";
import {
  fromPdfMeasure,
  type NumberFormat,
  type RectilinearMeasure,
  toPdfMeasure,
} from "@quorvel/measure/scales/pdfMeasure";
import { significantText } from "@quorvel/measure/units/significant";
import type { Annotation, MarkupMeasure, MarkupType } from "../../model/markupRecord";
import { numberText } from "../../model/numberTexts";

/** What each kind of markup measures unless it says otherwise; other kinds measure nothing. */
export const MEASURE_KINDS: { readonly [type in MarkupType]?: MarkupMeasure["kind"] } = {
  line: "distance",
  polyline: "perimeter",
  polygon: "area",
  circle: "ellipse",
  square: "area",
  arc: "arc",
};

/** Gives the measure dictionary that other programs shall see in place of the markup's own. */
export type MeasureLookup = (markup: Annotation) => RectilinearMeasure | null | undefined;

export interface WrittenMeasure {
  readonly element: XmlElement;
  /** What the element doesn't tell of the markup's measure; undefined when it tells all. */
  readonly rest: object | undefined;
}

export function writeMeasure(markup: Annotation, lookup?: MeasureLookup): WrittenMeasure | null {
  const { measure } = markup;
  // A measure on a kind that isn't in the table is ignored.
  if (!measure || !MEASURE_KINDS[markup.type]) return null;
  // Null and undefined from the lookup both fall back to the markup's own settings.
  const dictionary = lookup?.(markup) ?? toPdfMeasure(measure.settings);
  const element = makeElement(
    "measure",
    [["scale", dictionary.scaleText]],
    (["axis", "distance", "area"] as const).map((name) => makeElement(name, [], dictionary[name].map(formatElement))),
  );
  return { element, rest: untoldOf(markup, measure, dictionary) };
}

function formatElement(format: NumberFormat): XmlElement {
  // A factor that is infinite or NaN has no usable text, so "1" is written in its place.
  return makeElement("numberformat", [
    ["factor", Number.isFinite(format.factor) ? significantText(format.factor) : "1"],
    ["unit", format.unit],
    ["decimal-symbol", format.decimalSymbol],
    ["thousands-symbol", format.thousandsSymbol],
    ["display", format.display],
    ["precision", numberText(format.precision)],
    ["unit-prefix", format.prefix],
    ["unit-suffix", format.suffix],
    ["unit-position", format.unitPosition],
  ]);
}

function untoldOf(
  { type, contents }: Annotation,
  { kind, settings, label }: MarkupMeasure,
  dictionary: RectilinearMeasure,
): object | undefined {
  // Reading the dictionary back shows what a reader would make of it, also when it came from the
  // lookup and differs from the settings.
  const told = fromPdfMeasure(dictionary, quantityOfKind(kind), settings.userUnit);
  const { scale, precision, style, arcLabels, userUnit } = settings;
  // Spreading false adds nothing, so only the differing members appear. The comparison by JSON
  // text also minds the order of keys. A user unit is told whenever it is set, as it is handed to
  // the reading above rather than found by it.
  const rest = {
    ...(JSON.stringify(told) !== JSON.stringify(settings) && { scale, precision, style, arcLabels }),
    ...(kind !== MEASURE_KINDS[type] && { kind }),
    ...(label !== contents && { label }),
    ...(userUnit !== undefined && { userUnit }),
  };
  return Object.keys(rest).length > 0 ? rest : undefined;
}

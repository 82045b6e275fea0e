import { kindOfMarkup } from "@app/adapter/markups/rows/markupKind";
import { hexColourOf, styleOfMarkup } from "@app/adapter/markups/styles/styleOfMarkup";
import { shownSubject } from "@app/adapter/models/subjects";
import { otherDrawingsOfSet } from "@app/commands/drawing-set/open-set/openSet";
import type { MeasurementKind } from "@app/model/markupRow";
import { appStore } from "@app/state/app-store/appStore";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { markupQuantity } from "@quorvel/annotations/model/quantities/markupQuantity";
import { cubicUnitLabel } from "@quorvel/annotations/model/quantities/quantityLabels";
import { isTransparent } from "@quorvel/core/geometry/colour";
import { convertLength, isImperialUnit, unitLabel } from "@quorvel/measure/units/units";
import type { LegendSource } from "./legendRows";
import type { LegendSettings } from "./legendSettings";

/** Of one drawing of a set; more are left out. */
const MAX_MARKUPS = 20_000;

/** What a legend with these settings chooses its rows from. */
export function legendSources({ scope }: Pick<LegendSettings, "scope">): readonly LegendSource[] {
  const { markups } = appStore.get();
  return scope === "set" ? [...markups, ...setMemberRows()] : markups;
}

/** The markups of the set's other drawings, as far as they are known. */
export function setMemberRows(): LegendSource[] {
  return (otherDrawingsOfSet()?.stores ?? []).flatMap((store) =>
    store
      .all()
      .slice(0, MAX_MARKUPS)
      .flatMap((markup) => legendSourceOf(markup) ?? []),
  );
}

/** A markup of a drawing that isn't in front, as the markup list would show it; null for one without a row. */
export function legendSourceOf(markup: Annotation): LegendSource | null {
  if (markup.type === "unknown" || markup.type === "redact" || markup.inReplyTo !== null) return null;
  const { colour, fillColour, border, strokeWidth, opacity } = markup;
  const hasEnds = markup.type === "line" || markup.type === "polyline";
  const props = styleOfMarkup(markup, null);
  const measurement = measurementOf(markup);
  const countGroup = markup.type === "text" ? (markup.count?.group ?? "") : "";
  return {
    kind: kindOfMarkup(markup, false),
    subject: shownSubject(markup.subject, markup.measure !== null, !markup.toolName) || countGroup,
    page: markup.page + 1,
    color: isTransparent(colour) ? "#000000" : hexColourOf(colour),
    style: {
      ...{ width: strokeWidth, opacity, dashed: border.style === "dashed" },
      fill: isTransparent(fillColour) ? null : hexColourOf(fillColour),
      startArrow: hasEnds && markup.startEnding !== "None",
      endArrow: hasEnds && markup.endEnding !== "None",
    },
    ...(props && { props }),
    ...(measurement && { measurement }),
  };
}

function measurementOf(markup: Annotation): LegendSource["measurement"] | null {
  const quantity = markupQuantity(markup, undefined, null);
  if (!quantity || !Number.isFinite(quantity.value)) return null;
  const { dimension, value, unit, unitText } = quantity;
  const kind: MeasurementKind = dimension;
  if (!unit || dimension === "count" || dimension === "angle") return { kind, value, unit: unitText };
  // Lists tell everything in feet or in metres.
  const listUnit = isImperialUnit(unit) ? "ft" : "m";
  const power = { length: 1, area: 2, volume: 3 }[dimension];
  return {
    kind,
    value: value * convertLength(1, unit, listUnit) ** power,
    unit: dimension === "volume" ? cubicUnitLabel(listUnit) : unitLabel(listUnit, dimension),
  };
}

/*
 * Gathers the markups that a legend may count, as plain rows in the shape of the markup list. The
 * drawing in front gives the rows that app state already holds, while the other known drawings of
 * a set are read from their stores, markup by markup, and brought to the same shape here. On both
 * paths the hidden ids are worked out first and dropped, and the rows are put in sheet order.
 * Nothing is kept between calls, so each call reflects the state of that moment.
 */
import { idsHiddenByElements } from "@app/adapter/markups/exchange/drawingElements";
import { idsOnHiddenLayers } from "@app/adapter/markups/exchange/layerStates";
import { kindOfMarkup } from "@app/adapter/markups/rows/markupKind";
import { hexColourOf, styleOfMarkup } from "@app/adapter/markups/styles/styleOfMarkup";
import { shownSubject } from "@app/adapter/markups/subjects";
import { otherDrawingsOfSet } from "@app/commands/drawing-set/open-set/openSet";
import type { MeasurementKind } from "@app/model/markupRow";
import { quantitySystemOf } from "@app/model/measuring/measurementLabels";
import { leftOutIds } from "@app/model/measuring/rules/leftOutMarkups";
import { isWithoutScale } from "@app/model/measuring/rules/noScale";
import { readRunRef } from "@app/model/measuring/rules/runRef";
import { inSheetOrder, withMeasuredMembers } from "@app/model/measuring/rules/totals";
import { appStore } from "@app/state/app-store/appStore";
import { storeInFront } from "@app/state/engine-access/adapterAccess";
import { isCountMarker } from "@quorvel/annotations/model/data-records/countStyle";
import { MARKUP_DATA_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { countAreaTotal, countLengthTotal } from "@quorvel/annotations/model/quantities/countSummary";
import { markupQuantity } from "@quorvel/annotations/model/quantities/markupQuantity";
import { cubicUnitLabel } from "@quorvel/annotations/model/quantities/quantityLabels";
import type { AnnotationStore } from "@quorvel/annotations/model/store/annotationStore";
import { isTransparent } from "@quorvel/core/geometry/colour";
import { convertLength, unitLabel } from "@quorvel/measure/units/units";
import { groupHead, groupMembers, isCommentReply } from "@quorvel/tools/selection/markupSelection";
import type { LegendSource } from "./legendRows";
import type { LegendSettings } from "./legendSettings";

/** Of one drawing of a set; more are left out. */
const MAX_MARKUPS = 20_000;

/** What a legend with these settings chooses its rows from. It goes to people who get no hidden markups. */
export function legendSources({ scope }: Pick<LegendSettings, "scope">): readonly LegendSource[] {
  const { markups, layers } = appStore.get();
  const drawn = storeInFront()?.all() ?? [];
  // The hidden ids come from the markups in the store and the rows from app state, so the two are
  // matched by id alone.
  const hidden = leftOutIds(drawn, false, idsOnHiddenLayers(layers, drawn));
  const listed = inSheetOrder(withMeasuredMembers(markups)).filter(({ id }) => !hidden.has(id));
  // Neither "page" nor "file" narrows anything here: isListed drops the rows of other pages later.
  return scope === "set" ? [...listed, ...setMemberRows()] : listed;
}

/** The markups of the set's other drawings, as far as they are known. */
function setMemberRows(): LegendSource[] {
  // Without an open set there is nothing to add, which gives an empty list.
  return (otherDrawingsOfSet()?.known ?? []).flatMap(({ store, beside }, place) => {
    const drawn = store.all();
    const hidden = leftOutIds(drawn, false, idsHiddenByElements(beside, drawn));
    // Hidden markups go before the cut, so they don't use up the limit. Replies and group parts
    // that legendSourceOf turns down afterwards do.
    const sources = drawn
      .filter(({ id }) => !hidden.has(id))
      .slice(0, MAX_MARKUPS)
      .flatMap((markup) => {
        // addToGroup counts a run once for each id, so the drawing's place goes before it: "r1" in
        // the second known drawing becomes "1 r1" and is counted beside the "r1" of the drawing in
        // front, which gets no prefix.
        const source = legendSourceOf(markup, store);
        // The runs of a drawing and of its copy are two.
        const run = source?.run && { ...source.run, id: `${place} ${source.run.id}` };
        return source ? [{ ...source, ...(run && { run }) }] : [];
      });
    // Order matters to legendRowsAll: the first row of a group gives it its name, unit and symbol.
    return inSheetOrder(sources);
  });
}

/**
 * A markup of a drawing that isn't in front, as the markup list would show it; null for one that is none of its own: an
 * answer, or a part of a group that measures nothing or is counted with the group's head.
 */
export function legendSourceOf(markup: Annotation, store: AnnotationStore): LegendSource | null {
  if (markup.type === "unknown" || markup.type === "redact" || isCommentReply(markup)) return null;
  const head = groupHead(store, markup.id);
  const isMember = head !== undefined && head.id !== markup.id;
  // A marker under a head that is a marker too is already in the head's count, and a row of its
  // own would count it twice. Under another head it stays and counts for itself. Other parts stay
  // only if they are measured.
  if (isMember && (isCountMarker(markup) ? isCountMarker(head) : !markup.measure)) return null;
  const { colour, fillColour, border, strokeWidth, opacity } = markup;
  // The style only tells whether an end has some ending; which one it is comes with `props`.
  const hasEnds = markup.type === "line" || markup.type === "polyline";
  const props = styleOfMarkup(markup, null);
  // A head stands for its whole group, a marker within a group of another kind just for itself.
  const measurement = isCountMarker(markup)
    ? countOf(isMember ? [markup] : groupMembers(store, markup.id))
    : measurementOf(markup);
  const run = readRunRef(markup.data[MARKUP_DATA_KEYS.run]);
  // The name of the count group steps in only when the subject comes out empty.
  const countGroup = markup.type === "text" ? (markup.count?.group ?? "") : "";
  // Stored pages count from 0 and rows from 1, as the page in the legend's settings does. A
  // transparent line colour turns black, but a transparent fill becomes null, which means no fill.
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
    ...(run && { run }),
  };
}

/**
 * Group members that are no markers don't raise the number. Length and area are left out when
 * `bearing` is 0, so that the legend row gets no empty quantity.
 */
function countOf(markers: readonly Annotation[]): LegendSource["measurement"] {
  const [length, area] = [countLengthTotal(markers), countAreaTotal(markers)];
  return {
    ...{ kind: "count", value: markers.filter(isCountMarker).length, unit: "ea" },
    ...(length.bearing > 0 && { length: { total: length.total, unit: length.unit } }),
    ...(area.bearing > 0 && { area: { total: area.total, unit: area.unit } }),
  };
}

function measurementOf(markup: Annotation): LegendSource["measurement"] | null {
  const quantity = markupQuantity(markup, undefined, null);
  // Null leaves the markup in the legend without a measurement: legendItem then counts it once
  // under "Markup".
  if (!quantity || !Number.isFinite(quantity.value)) return null;
  const { dimension, value, unit, unitText } = quantity;
  const kind: MeasurementKind = dimension;
  const lacking = isWithoutScale(markup) && ({ noScale: true } as const);
  // Counts, angles and quantities without a unit have nothing to convert and keep the text of
  // their unit.
  if (!unit || dimension === "count" || dimension === "angle") return { kind, value, unit: unitText, ...lacking };
  // Lists tell everything in feet or in metres.
  const listUnit = quantitySystemOf(markup) === "imperial" ? "ft" : "m";
  // The factor for one unit of length is raised to the power of the dimension: from mm to m it is
  // 0.001, so 5,000,000 square millimetres times 0.001 squared give 5 square metres.
  const power = { length: 1, area: 2, volume: 3 }[dimension];
  return {
    kind,
    value: value * convertLength(1, unit, listUnit) ** power,
    unit: dimension === "volume" ? cubicUnitLabel(listUnit) : unitLabel(listUnit, dimension),
    ...lacking,
  };
}

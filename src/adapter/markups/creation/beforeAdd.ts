/*
 * Completes a freshly drawn markup before it enters the store. Author, subject, layer, status and
 * column values come from the app's state; a stamp then gets its filled-in text, and a measurement
 * its settings, units, run and thickness. Labels are made last, since they depend on those fields.
 * Besides returning the markup, the code may show a toast, end the last run and update the offer
 * to continue a length.
 */
import { cleanColumnValues } from "@app/model/custom-columns/columnValues";
import { labelUnitsFor } from "@app/model/measuring/quantity-units/labelUnits";
import { parseWidthOrDepth } from "@app/model/measuring/quantity-units/typedNumbers";
import { toMetres } from "@app/model/measuring/quantity-units/volumes";
import { isNoScale, noScaleSettings } from "@app/model/measuring/rules/noScale";
import { runRefText } from "@app/model/measuring/rules/runRef";
import { stampById } from "@app/model/stamps/builtInStamps";
import { customStamps } from "@app/model/stamps/customStamps";
import { dateLocale } from "@app/model/stamps/dateLocale";
import { fillDynamicStamp } from "@app/model/stamps/dynamicStamp";
import { appStore } from "@app/state/app-store/appStore";
import { showToast } from "@app/state/app-store/toasts";
import { pendingToolColumnValues } from "@app/state/panel-stores/columnDefs";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { sizeIn } from "@app/state/panel-stores/typedSizes";
import { colourFromHex } from "@quorvel/annotations/drawing/borderStyles";
import {
  DYNAMIC_STAMP_KEY,
  MARKUP_DATA_KEYS,
  MEASURING_KEYS,
  RISE_KEY,
  unsignedSealKey,
} from "@quorvel/annotations/model/dataKeys";
import type { Annotation, MarkupData, MarkupMeasure } from "@quorvel/annotations/model/markupRecord";
import { type MarkupPatch, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { takeoffKindOf } from "@quorvel/annotations/model/operations/takeoff";
import type { Tool } from "@quorvel/tools/drawing/base/tool";
import { LineToolBase } from "@quorvel/tools/drawing/two-point/lineTools";
import type { Adapter } from "../../engine/adapter";
import { relabelled } from "../relabelled";
import { kindOfTool } from "../rows/markupKind";
import { defaultSubjectFor } from "../subjects";

/** A new markup with all that the application keeps of it. */
export function beforeAdd(adapter: Adapter, markup: Annotation, tool: Tool): Annotation {
  const { author, subject, layer } = appStore.get();
  // Values waiting in the tool's panel win over those that the markup already carries for the same
  // column.
  const columns = { ...cleanColumnValues(markup.data[MARKUP_DATA_KEYS.columns]), ...pendingToolColumnValues() };
  const data: MarkupData = {
    ...markup.data,
    [MARKUP_DATA_KEYS.layer]: layer,
    [MARKUP_DATA_KEYS.status]: "open",
    ...(Object.keys(columns).length > 0 && { [MARKUP_DATA_KEYS.columns]: columns }),
  };
  // The typed subject comes first, then the markup's own, then a default by tool and type. Blank
  // text counts as none.
  const common: MarkupPatch = {
    author: author.trim() || null,
    subject: subject.trim() || markup.subject || defaultSubjectFor(kindOfTool(tool.name) ?? "rectangle", markup.type),
    data,
  };
  // The stamp's fields are spread last, so its label replaces the typed subject. Its `data`
  // replaces the common one whole, which is why `data` is handed over to be built upon.
  if (markup.type === "stamp") return updateAnnotation(markup, { ...common, ...dynamicStampOf(markup, data) });
  const named = updateAnnotation(markup, common);
  const { measure } = markup;
  if (!measure) return relabelled(adapter, named);

  const isReversed = tool instanceof LineToolBase && tool.isReversed;
  const measured = measuredFields(adapter, named, measure, isReversed);
  const patch = { measure: measured.measure, data: { ...data, ...measured.data } };
  const labelled = relabelled(adapter, updateAnnotation(named, patch));
  // Asked only now, because the caption's place is worked out from the markup with its finished
  // label.
  const caption = adapter.state.doc?.mk?.takeoff.captionSnaps([labelled]).get(labelled.id);
  return caption ? updateAnnotation(labelled, caption) : labelled;
}

function dynamicStampOf({ page }: Annotation, data: MarkupData): MarkupPatch {
  const { subject, author } = appStore.get();
  const stamp = stampById(subject, customStamps());
  // The subject in the app's store serves as the stamp's id here. If no stamp has that id, the
  // markup keeps the common fields.
  if (!stamp) return {};
  const filled = fillDynamicStamp(stamp, { now: new Date(), locale: dateLocale(), name: author, page: page + 1 });
  return {
    subject: stamp.label,
    colour: colourFromHex(stamp.colour),
    data: { ...data, [DYNAMIC_STAMP_KEY]: filled, ...(stamp.seal && { [unsignedSealKey]: true }) },
  };
}

/** How a new measurement measures, and what its label says. Where no scale holds it reads as long as on paper. */
function measuredFields(
  adapter: Adapter,
  markup: Annotation,
  measure: MarkupMeasure,
  isReversed: boolean,
): { readonly measure: MarkupMeasure; readonly data: MarkupData } {
  const { units, unitsAuto, precision } = adapter.state.toolOptions;
  // The chest's settings go ahead of those that hold at the markup's place.
  const found = adapter.chestSettings(markup.page) ?? adapter.settingsFor(markup);
  // Elsewhere on the page, or on the one in view, there is a scale: people may take it to hold here, too.
  if (!found && !isNoScale(measure.settings.scale))
    showToast(`Page ${markup.page + 1} has no scale here yet.`, "error");
  // The measurement is still made without a scale. It is flagged below as having none and as
  // following the page's scale.
  const settings = found ?? noScaleSettings(precision);
  const { unit } = settings.scale.world;
  const rises = adapter.risesFor(markup);
  return {
    measure: { ...measure, settings },
    data: {
      ...(!found && { [MARKUP_DATA_KEYS.noScale]: true, [MARKUP_DATA_KEYS.followsPageScale]: true }),
      [MARKUP_DATA_KEYS.units]: unitsAuto ? labelUnitsFor(unit) : units,
      ...(unitsAuto && { [MARKUP_DATA_KEYS.unitsAuto]: true }),
      [MARKUP_DATA_KEYS.precision]: precision,
      ...(rises && { [RISE_KEY]: [...rises] }),
      ...runData(adapter, markup, isReversed),
      ...thicknessData(markup, adapter.typesFeet()),
    },
  };
}

/**
 * Lines always count; polylines only when they measure a perimeter.
 */
function isRun({ type, measure }: Annotation): boolean {
  return type === "line" || (type === "polyline" && measure?.kind === "perimeter");
}

/** A length that goes on over the next sheet is a part of a run. */
function runData(adapter: Adapter, markup: Annotation, isReversed: boolean): MarkupData {
  if (!isRun(markup)) return {};
  const { joinRun } = measureStore.get();
  // Has to happen before `runTagFor` is asked below, so that the last run is already forgotten by
  // then.
  if (!joinRun) adapter.needDoc().lastRun = null; // nobody said that this one goes on with the last
  const offer = adapter.matchlineOffer(markup, isReversed);
  const run: MarkupData = joinRun || offer ? { [MARKUP_DATA_KEYS.run]: runRefText(adapter.runTagFor(markup)) } : {};
  // Set for each new run, even to no offer, so that an offer for an earlier length doesn't linger.
  measureStore.set({ continueOffer: offer, continueMark: null });
  return run;
}

/** The width and depth that make a volume of a length. */
function thicknessData(markup: Annotation, isImperial: boolean): MarkupData {
  const takes = isRun(markup) || markup.type === "arc" || takeoffKindOf(markup) === "closed-perimeter";
  if (!takes) return {};
  const inputs = measureStore.get();
  const { labelVolume } = inputs;
  // Sizes are typed in feet or metres but kept in metres. Input that can't be read gives null, and
  // its key is then left out below.
  const [width, depth] = (["lengthWidth", "lengthDepth"] as const).map((side) => {
    const typed = parseWidthOrDepth(sizeIn(inputs, side, isImperial ? "ft" : "m"));
    return typed.ok ? toMetres(typed.value, isImperial) : null;
  });
  // Compared with null, so that a size of 0 would still be kept. The volume goes on the label only
  // when both sizes are known.
  return {
    ...(width !== null && { [MEASURING_KEYS.width]: width }),
    ...(depth !== null && { [MEASURING_KEYS.depth]: depth }),
    ...(labelVolume && width !== null && depth !== null && { [MEASURING_KEYS.labelVolume]: true }),
  };
}

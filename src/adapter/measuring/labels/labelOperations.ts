/*
 * Builds the adapter's operations that label finished measurements and drafts and pass the chosen
 * units and decimals to the drawing tool. Finished markups take these from their own data, drafts
 * from the tool options. The methods call each other through `adapter`, not through the object
 * returned here, so they can run only once the adapter carries them.
 */
import { labelOptionsFor, quantityUnitOf } from "@app/model/measuring/measurementLabels";
import { labelUnitsFor } from "@app/model/measuring/quantity-units/labelUnits";
import { risesInMetres } from "@app/model/measuring/quantity-units/typedNumbers";
import { noScaleSettings } from "@app/model/measuring/rules/noScale";
import { toImperialPrecision } from "@app/model/measuring/rules/precisionChoices";
import { appStore } from "@app/state/app-store/appStore";
import type { LabelOperations } from "@app/state/engine-access/operations/labels";
import { measureStore } from "@app/state/panel-stores/measureStore";
import { sizeIn } from "@app/state/panel-stores/typedSizes";
import { bulgesOf } from "@quorvel/annotations/geometry/paths/bulges";
import { MARKUP_DATA_KEYS, RISE_KEY } from "@quorvel/annotations/model/dataKeys";
import type { Annotation } from "@quorvel/annotations/model/markupRecord";
import { labelInScaleUnits, updateAnnotation } from "@quorvel/annotations/model/operations/createAndUpdate";
import { setDefaultDisplayUnit } from "@quorvel/annotations/model/quantities/displayUnit";
import type { LabelUnitChoice } from "@quorvel/measure/geometry/labels";
import { isImperialUnit, type LengthUnit } from "@quorvel/measure/units/units";
import { DrawingTool } from "@quorvel/tools/drawing/base/drawingTool";
import type { Adapter } from "../../engine/adapter";
import type { InnerLabelOperations } from "../../engine/innerOperations";
import { relabelled } from "../../markups/relabelled";
import { isSameScale } from "../page-scales/rescaling";
import { plainNumbers, relabel } from "./relabel";

/** The labels of measurements: how they come about and what keeps them true. */
export function labelOperations(adapter: Adapter): LabelOperations & InnerLabelOperations {
  const { state } = adapter;
  // This call names no adapter: the default holds for the whole module that it sets.
  setDefaultDisplayUnit(quantityUnitOf);

  function unitsOfTools(worldUnit: LengthUnit): LabelUnitChoice {
    const { units, unitsAuto } = state.toolOptions;
    return unitsAuto ? labelUnitsFor(worldUnit) : units;
  }

  return {
    relabel(markup, before = null) {
      const labelled = relabel(adapter, markup, before);
      // The comparison is by identity, so `relabel` has to hand back the very same object when
      // nothing changed. Null then tells callers that there is nothing to store.
      return labelled === markup ? null : labelled;
    },

    labelWithCurrentUnits(markup) {
      const { measure, contents } = markup;
      if (!measure?.label) return markup;
      const label = relabelled(adapter, markup).measure?.label;
      if (!label || label === measure.label) return markup;
      // What was moved or changed elsewhere has been measured by its scale alone.
      const isMeasuredElsewhere =
        markup.data[MARKUP_DATA_KEYS.units] !== undefined && measure.label === labelInScaleUnits(markup);
      // Otherwise a label changes only to a shorter form of the same numbers, such as "12.00 m²"
      // to "12 m²". A label with other numbers stays as it is.
      if (!isMeasuredElsewhere && !isShorterReformat(measure.label, label)) return markup;
      // Contents that differ from the old label are a text of their own and are kept.
      return { ...markup, measure: { ...measure, label }, contents: contents === measure.label ? label : contents };
    },

    draftLabel(draft) {
      const { measure } = draft;
      if (!measure) return draft;
      const choice = state.toolOptions.precision;
      // The first source that has settings wins: the tool chest, then the place where the draft
      // lies, then none at all with the chosen decimals.
      const { scale, precision } =
        adapter.chestSettings(draft.page) ?? adapter.settingsFor(draft) ?? noScaleSettings(choice);
      const { unit } = scale.world;
      const rises = adapter.risesFor(draft);
      const options = {
        [MARKUP_DATA_KEYS.units]: unitsOfTools(unit),
        [MARKUP_DATA_KEYS.precision]: choice,
        ...(rises && { [RISE_KEY]: [...rises] }),
      };
      const marked = updateAnnotation(draft, { data: { ...draft.data, ...options } });
      if (isSameScale(scale, measure.settings.scale)) {
        // The tool has labelled it so far.
        return rises || bulgesOf(draft) || adapter.onGroundMap(draft) ? relabelled(adapter, marked) : marked;
      }
      const rescaled = { ...measure, settings: { ...measure.settings, scale, precision } };
      return relabelled(adapter, updateAnnotation(marked, { measure: rescaled }));
    },

    toolDisplay: () => (worldUnit: LengthUnit) => {
      const units = unitsOfTools(worldUnit);
      // The options are read when the returned function is called, so it follows later changes of
      // units and decimals.
      return labelOptionsFor(worldUnit, units, toImperialPrecision(state.toolOptions.precision, units));
    },
    syncToolDisplay() {
      const active = state.doc?.mk?.tools.active;
      if (active instanceof DrawingTool && active.display) active.setDisplay(adapter.toolDisplay());
    },

    risesFor(markup: Annotation) {
      // Null means that rises don't apply; `draftLabel` then stores none.
      if (markup.type !== "polyline" || markup.measure?.kind !== "perimeter") return null;
      const isImperial = adapter.typesFeet();
      // Sizes are read in feet or metres, as they are typed, but go into the markup in metres.
      return risesInMetres(sizeIn(measureStore.get(), "rise", isImperial ? "ft" : "m"), isImperial);
    },
    // The app counts pages from 1 and `settingsForPage` from 0: page 3 asks for index 2.
    typesFeet: () => isImperialUnit(adapter.settingsForPage(appStore.get().page - 1).scale.world.unit),
  };
}

/** Both texts hold the same numbers, and the new one needs fewer characters for them. */
export function isShorterReformat(before: string, after: string): boolean {
  return after.length < before.length && plainNumbers(before) === plainNumbers(after);
}

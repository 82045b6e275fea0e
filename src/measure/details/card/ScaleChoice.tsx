/*
 * Offers the scales in use on the pages, together with entries for adding, calibrating and
 * deleting. scaleMenuItems makes the options from `listed`; what is picked comes back to `choose`
 * as a string, which stands either for a place in `used` or for one of those entries.
 */
import { toEngineScale } from "@app/adapter/engine/engineScale";
import { scaleIndexOf, scaleMenuItems } from "@app/commands/measuring/scaleMenu";
import { chooseTool } from "@app/commands/tool-choice/chooseTool";
import type { MeasureDetails } from "@app/model/measuring/measureDetails";
import { scaleChoices, scaleRatioText } from "@app/model/measuring/quantity-units/scaleRatios";
import { appStore } from "@app/state/app-store/appStore";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { Choice, openListByKey } from "@app/widgets/field/choices";
import { scaleKey } from "@quorvel/measure/scales/scale";
import { SCALE_POPUP } from "../../scale/scale-control/ScaleControl";
import { applyScaleChoice } from "../../scale/scaleChoice";
import { setMeasurementScale } from "../edits/measurementScale";

interface ScaleChoiceProps {
  readonly details: MeasureDetails;
  /** That of the selected measurement; null for the tool in hand. */
  readonly id: string | null;
  readonly disabled: boolean;
  readonly onDelete: () => void;
}

/** The scale of what is measured, and the ways to another one. */
export function ScaleChoice({ details, id, disabled, onDelete }: ScaleChoiceProps) {
  const scales = useAppStore((state) => state.scales);
  const ratios = useAppStore((state) => state.scaleRatios);
  const { used } = scaleChoices(null, Object.values(scales));
  // Keeps the order of `used`, because `choose` finds a picked scale there by its index.
  const listed = used.map((scale) => ({ key: scaleKey(toEngineScale(scale)), text: scaleRatioText(scale, ratios) }));
  // An empty key means no scale and is passed as null.
  const { options, selected } = scaleMenuItems(details.scaleKey || null, details.scaleText, listed);
  const choose = (value: string) => {
    // Entries such as "add" have no index. They become -1, where an array holds nothing, so
    // `scale` is undefined and the comparisons with words below get their turn.
    const scale = used[scaleIndexOf(value) ?? -1];
    // With an id the scale goes to that one measurement; without one it goes through
    // applyScaleChoice.
    if (scale && id !== null) setMeasurementScale(id, scale);
    else if (scale) applyScaleChoice(scale);
    else if (value === "add") appStore.set({ popup: SCALE_POPUP });
    else if (value === "calibrate") chooseTool("calibrate");
    else if (value === "delete") onDelete();
  };
  return (
    <Choice
      small
      label="Scale"
      value={selected}
      choices={options}
      disabled={disabled}
      onChange={choose}
      onKeyDown={openListByKey}
    />
  );
}

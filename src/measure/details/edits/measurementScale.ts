import { toEngineScale } from "@app/adapter/engine/engineScale";
import { isMeasuredMarkup, rescaledMarkup } from "@app/adapter/measuring/page-scales/rescaling";
import { choosePageScale } from "@app/commands/measuring/measuringChoices";
import { appStore } from "@app/state/app-store/appStore";
import { callEngine, storeInFront } from "@app/state/engine-access/adapterAccess";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import { scaleKey } from "@quorvel/measure/scales/scale";
import { offerRescale } from "../../scale/rescaleOffer";
import { setViewportScale } from "../../scale/viewports";
import { canChangeMarkup } from "./editMeasurement";

/**
 * Sets the scale where the measurement lies, which is its viewport or else its page, and measures it anew. What else
 * lies there is only asked about.
 */
export function setMeasurementScale(id: string, scale: DrawingScale): boolean {
  const found = callEngine("Setting the scale", (adapter) => {
    const markup = adapter.annotationStore()?.get(id);
    const takeoff = adapter.currentTakeoff();
    if (!markup || !takeoff || !isMeasuredMarkup(markup) || !canChangeMarkup(markup)) return null;
    return { markup, viewport: takeoff.viewports.containing(markup.page, takeoff.pointsOf(markup)) };
  });
  if (!found) return false;
  const page = found.markup.page + 1;
  const measureAnew = () => {
    const store = storeInFront();
    const markup = store?.get(id);
    const wanted = toEngineScale(scale);
    if (!store || !markup || !isMeasuredMarkup(markup)) return;
    if (scaleKey(markup.measure.settings.scale) === scaleKey(wanted)) return;
    const rescaled = rescaledMarkup(markup, wanted, appStore.get().measure.precision);
    store.put([rescaled], { source: "measure-detail", keepDates: true });
  };
  if (found.viewport) setViewportScale(found.viewport.id, scale, measureAnew);
  else choosePageScale(page, scale, measureAnew);
  offerRescale([page], scale);
  return true;
}

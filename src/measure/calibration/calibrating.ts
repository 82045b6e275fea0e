import { choosePageScale } from "@app/commands/measuring";
import { offerTool } from "@app/commands/tool-choice";
import { appStore } from "@app/state/app-store";
import { callEngine } from "@app/state/engine-access";
import { measureStore } from "@app/state/panel-stores";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales";
import { offerRescale } from "../scale/rescaleOffer";
import { setViewportScale } from "../scale/viewports";

/** Gives the measured scale to the viewport that the line lies in, or else to its page, and goes on measuring. */
export function applyCalibration(page: PageNumber, scale: DrawingScale): void {
  const { calibrationViewport: viewport } = measureStore.get();
  if (viewport) setViewportScale(viewport.id, scale);
  else choosePageScale(page, scale);
  forgetCalibration();
  offerTool("length");
  offerRescale(page, scale);
}

/** Lets go of the line, so that another one can be drawn. */
export function cancelCalibration(): void {
  forgetCalibration();
  callEngine("Calibration", (adapter) => adapter.cancelCalibration());
}

function forgetCalibration(): void {
  appStore.set({ calibration: null });
  measureStore.set({ calibrationViewport: null });
}

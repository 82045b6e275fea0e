import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import { CalibrateCard } from "./CalibrateCard";
import { RescalePrompt } from "./RescalePrompt";
import { ViewportForm } from "./ViewportForm";

/** What measuring has to ask, one thing at a time. */
export function MeasurePrompt() {
  const viewport = useMeasureStore(({ pendingViewport }) => pendingViewport);
  const offer = useMeasureStore(({ rescaleOffer }) => rescaleOffer);
  const isCalibrating = useAppStore(({ tool, calibration }) => tool === "calibrate" || calibration !== null);
  if (viewport) return <ViewportForm {...viewport} />;
  if (isCalibrating) return <CalibrateCard />;
  return offer && <RescalePrompt offer={offer} />;
}

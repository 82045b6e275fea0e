import { countText } from "@app/model/wording";
import { useAppStore } from "@app/state/app-store/useAppStore";
import { useMeasureStore } from "@app/state/panel-stores/hooks";
import type { RescaleOffer } from "@app/state/panel-stores/measureStore";
import { Button } from "@app/widgets/button/Button";
import { CardHead } from "@app/widgets/Card";
import { type KeyboardEvent, useEffect } from "react";
import { FloatGrip } from "../floating/FloatSlot";
import { checkRescaleOffer, dropRescaleOffer, takeRescaleOffer } from "../scale/rescaleOffer";
import { CalibrateCard } from "./CalibrateCard";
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

/** Measurements follow a new scale only when the person says so. */
function RescalePrompt({ offer }: { readonly offer: RescaleOffer }) {
  // Pressed on the sheet, Escape is for the line that is being drawn: the old figures must not stay by accident.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape") return;
    event.stopPropagation();
    dropRescaleOffer();
  };
  const shown = useAppStore(({ page }) => page);
  const markups = useAppStore((state) => state.markups);
  // biome-ignore lint/correctness/useExhaustiveDependencies: they are what is counted
  useEffect(checkRescaleOffer, [markups]);
  const [page, ...more] = offer.pages;
  const onePage = page === shown ? "this page" : `page ${page}`;
  return (
    <div role="dialog" aria-label="Measurements on another scale" onKeyDown={onKeyDown}>
      <CardHead icon="length" title="New scale">
        <FloatGrip />
      </CardHead>
      <div className="fields">
        <p>
          Update {countText(offer.count, "measurement")} on{" "}
          {more.length > 0 ? countText(offer.pages.length, "page") : onePage} to the new scale?
        </p>
        <div className="answers">
          <Button onClick={dropRescaleOffer}>Keep</Button>
          <Button kind="primary" onClick={takeRescaleOffer}>
            Update
          </Button>
        </div>
      </div>
    </div>
  );
}

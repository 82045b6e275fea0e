/*
 * Asks whether the measurements counted in the offer should take the new scale. It keeps no state
 * and rescales nothing itself: both answers go to the functions of `rescaleOffer`.
 */
import { countText } from "@app/model/wording";
import type { RescaleOffer } from "@app/state/panel-stores";
import { Button } from "@app/widgets/button";
import { CardHead } from "@app/widgets/card";
import { useEscape } from "@app/widgets/popup";
import { FloatGrip } from "../floating/FloatSlot";
import { dropRescaleOffer, takeRescaleOffer } from "../scale/rescaleOffer";

/** Measurements follow a new scale only when the person says so. */
export function RescalePrompt({ offer }: { readonly offer: RescaleOffer }) {
  // Escape shares its handler with Keep, so leaving by the keyboard is the same answer as
  // declining, not a third outcome.
  useEscape(true, dropRescaleOffer);
  return (
    <div role="dialog" aria-label="Measurements on another scale">
      <CardHead icon="length" title="New scale">
        <FloatGrip />
      </CardHead>
      <div className="fields">
        <p>Update {countText(offer.count, "measurement")} on this page to the new scale?</p>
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

/*
 * Shows the button that opens and closes the legend popup, and holds the choices for the next
 * legend.
 */
import type { LegendSettings } from "@app/markuplist/legend/legendSettings";
import { togglePopup, useIsPopupOpen } from "@app/state/namedPopup";
import { LegendPopup } from "@app/ui/header/slots";
import { useIsReady } from "@app/ui/header/useIsReady";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import { useRef, useState } from "react";

const POPUP = "legend";

export function LegendButton() {
  const button = useRef<HTMLButtonElement>(null);
  const isOpen = useIsPopupOpen(POPUP);
  const isReady = useIsReady();
  // Kept here because the popup unmounts when it closes: the choices are still there when it opens
  // again. Null until the first change, for which the popup puts the defaults.
  const [settings, setSettings] = useState<LegendSettings | null>(null);
  return (
    <>
      <BarButton
        ref={button}
        icon="legend"
        label="Legend"
        word="Legend"
        opens={isOpen}
        disabled={!isReady}
        onClick={() => togglePopup(POPUP)}
      />
      {isOpen && <LegendPopup anchor={button} settings={settings} onChange={setSettings} />}
    </>
  );
}

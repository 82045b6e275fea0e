/*
 * Shows the position under the pointer while the drawing has map areas, with buttons to change the
 * notation and to copy the text. Pointer moves over the sheets are turned into page coordinates
 * and then into a reading, at most once per frame.
 */
import "./objectData.css";
import { formatPosition, geoStore, readingAt, toggleDms, useHasGeoAreas } from "@app/measure/geo/geoStore";
import { noteCopied } from "@app/state/copyText";
import { onFrontChange } from "@app/state/drawing/front";
import { engineInFront } from "@app/state/engine-access/adapterAccess";
import { useStore } from "@app/state/useStore";
import { BarButton } from "@app/widgets/bar-controls/BarButton";
import type { GeoPosition } from "@quorvel/measure/geo/regions/geoRegion";
import { useEffect, useState } from "react";
import { drawingView } from "./drawingView";

/** Where on earth the pointer is, while some page of the drawing is a map. */
export function GeoReadout() {
  const hasAreas = useHasGeoAreas();
  return hasAreas ? <PointerPosition /> : null;
}

function PointerPosition() {
  const dms = useStore(geoStore, (state) => state.dms);
  const [reading, setReading] = useState<GeoPosition | null>(null);
  useEffect(() => {
    const view = drawingView();
    // Without the element there is nothing to listen to, and the effect does not try again later.
    if (!view) return;
    let frame = 0;
    const follow = ({ clientX, clientY }: PointerEvent) => {
      // Only the last move before a frame is converted; earlier ones are dropped.
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(() => {
        const at = engineInFront().clientToPdf(clientX, clientY);
        // The engine counts pages from 1, readingAt from 0.
        const found = at && readingAt(at.page - 1, at.x, at.y);
        // Off the map the last reading stays, so it can still be copied once the pointer moves to
        // the button.
        if (found) setReading(found);
      });
    };
    view.addEventListener("pointermove", follow, { passive: true });
    return () => {
      // A frame still waiting would otherwise set state after the unmount.
      cancelAnimationFrame(frame);
      view.removeEventListener("pointermove", follow);
    };
  }, []);
  // A place on another drawing.
  useEffect(() => onFrontChange(() => setReading(null)), []);
  if (!reading) return null;
  const text = formatPosition(reading, dms);
  return (
    <span className="geo-readout">
      <button
        type="button"
        className="tbtn"
        title="Decimal degrees or degrees, minutes and seconds"
        onClick={toggleDms}
      >
        {text}
      </button>
      <BarButton
        small
        icon="copy"
        label="Copy position"
        onClick={() => void navigator.clipboard?.writeText(text).then(noteCopied, () => {})}
      />
    </span>
  );
}

/*
 * Checks in a real browser that useSteadyZoom scrolls a pane so that the held spot stays put when
 * the zoom changes. Layout and scroll events must be real here, so the test polls for positions
 * and waits a frame after each scroll.
 */
import type { Point } from "@quorvel/core/geometry/geometry";
import { useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { useSteadyZoom } from "./useSteadyZoom";

let holdSpot: (spot: Point) => void;

function Pane({ zoom }: { readonly zoom: number }) {
  const picture = useRef<HTMLDivElement>(null);
  holdSpot = useSteadyZoom(picture, zoom, true);
  return (
    <div className="pane" style={{ position: "relative", width: 200, height: 100, overflow: "auto" }}>
      <div ref={picture} style={{ width: 1000 * zoom, height: 1000 * zoom }} />
    </div>
  );
}

test("a zoom keeps the middle where it is, or the spot under the pointer", async () => {
  const host = document.createElement("div");
  document.body.append(host);
  const root = createRoot(host);
  const pane = () => host.querySelector<HTMLElement>(".pane");
  const place = () => [pane()?.scrollLeft, pane()?.scrollTop];
  root.render(<Pane zoom={1} />);
  await expect.poll(pane).not.toBeNull();
  const { clientWidth, clientHeight } = pane()!;
  pane()!.scrollTo(300, 400);
  await new Promise(requestAnimationFrame); // the pane is told of its scrolling by then

  root.render(<Pane zoom={2} />);
  // The middle showed 300 + w/2 of the picture. At twice the zoom that lies at 600 + w, and taking
  // off w/2 leaves 600 + w/2.
  await expect.poll(place).toEqual([600 + clientWidth / 2, 800 + clientHeight / 2].map(Math.floor));
  pane()!.scrollTo(600, 800);
  await new Promise(requestAnimationFrame);
  // Comes after the awaited frame, as a scroll event would hold the middle again. The spot shows
  // (620, 810), which halves to (310, 405); less the spot, that is (290, 395).
  holdSpot({ x: 20, y: 10 });
  root.render(<Pane zoom={1} />);
  await expect.poll(place).toEqual([290, 395]);
  root.unmount();
  host.remove();
});

import { callEngine } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";

/** Asks whether the measurements that still have another scale should follow a new one; nothing moves before. */
export function offerRescale(page: PageNumber, scale: DrawingScale): void {
  const count = callEngine("Checking measurements on the old scale", (adapter) => {
    return adapter.rescaleMeasurements(page, scale, false);
  });
  measureStore.set({ rescaleOffer: count ? { page, scale, count } : null });
}

export function takeRescaleOffer(): void {
  const { rescaleOffer: offer } = measureStore.get();
  dropRescaleOffer();
  if (!offer) return;
  callEngine("Moving measurements to the new scale", (adapter) => {
    adapter.rescaleMeasurements(offer.page, offer.scale, true);
  });
}

export function dropRescaleOffer(): void {
  measureStore.set({ rescaleOffer: null });
}

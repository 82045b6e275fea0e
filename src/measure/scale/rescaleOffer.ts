/*
 * Keeps one offer in `measureStore` to move measurements to the new scale of their pages. The same
 * engine call counts them when its last argument is false and moves them when it is true, so
 * offering and checking change no measurement. An offer is made, checked against the current
 * state, and then taken or dropped.
 */
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { measureStore } from "@app/state/panel-stores/measureStore";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";

/** Asks whether the measurements of these pages that still have another scale should follow their new one. */
export function offerRescale(given: readonly PageNumber[], scale: DrawingScale): void {
  // A failed call gives no counts, which is treated as nothing found.
  const counts = callEngine("Checking measurements on the old scale", (adapter) =>
    given.map((page) => [page, adapter.rescaleMeasurements(page, scale, false)] as const),
  );
  // Pages without such measurements are left out: counts of 2, 0 and 3 on pages 1, 2 and 3 give an
  // offer for pages 1 and 3 with a count of 5.
  const found = (counts ?? []).filter(([, count]) => count > 0);
  const count = found.reduce((sum, [, onPage]) => sum + onPage, 0);
  // Finding nothing also clears an earlier offer.
  measureStore.set({ rescaleOffer: count > 0 ? { pages: found.map(([page]) => page), scale, count } : null });
}

/** What is asked about may have been undone or deleted since. */
export function checkRescaleOffer(): void {
  const { rescaleOffer: offer } = measureStore.get();
  const count =
    offer &&
    callEngine("Checking measurements on the old scale", (adapter) =>
      adapter.rescaleMeasurements(offer.pages, offer.scale, false),
    );
  // Zero ends the offer and another number corrects it. With no offer, or when the engine gives no
  // answer, neither branch applies and the store stays as it is.
  if (count === 0) dropRescaleOffer();
  else if (offer && count && count !== offer.count) measureStore.set({ rescaleOffer: { ...offer, count } });
}

/**
 * The offer leaves the store before the engine is called, so taking it twice moves the
 * measurements once.
 */
export function takeRescaleOffer(): void {
  const { rescaleOffer: offer } = measureStore.get();
  dropRescaleOffer();
  if (!offer) return;
  callEngine("Moving measurements to the new scale", (adapter) => {
    adapter.rescaleMeasurements(offer.pages, offer.scale, true);
  });
}

export function dropRescaleOffer(): void {
  measureStore.set({ rescaleOffer: null });
}

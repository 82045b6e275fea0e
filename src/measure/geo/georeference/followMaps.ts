/*
 * Connects the drawing in front to the map state. Page measures become regions in geoStore, which
 * the position lookups read; changes by the user make moved or copied points get new position
 * labels; and a map that needs the shift grid starts its loading, after which ground labels are
 * refreshed. The returned function undoes all of it.
 */
import type { Drawing } from "@app/state/drawing/drawing";
import { frontDrawing, onFrontChange } from "@app/state/drawing/front";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { toolMakerHooks } from "@app/state/engine-access/hooks/adapterHooks";
import { subscribeGeoMeasures } from "@quorvel/annotations/pdf/page-measures/currentGeoMeasures";
import { GeoRegion } from "@quorvel/measure/geo/regions/geoRegion";
import { geoStore } from "../geoStore";
import { GeoPointTool, movedPoints } from "./geoPointTool";
import { OstnGridLoader } from "./ostnGridLoading";

const grid = new OstnGridLoader();

/** Keeps the maps of the drawing in front at hand, for as long as the frame is there. Gives the function that ends it. */
export function followMaps(): () => void {
  toolMakerHooks.makeGeoPoint = () => new GeoPointTool();
  let unfollow = followPoints(frontDrawing());
  const offs = [
    onFrontChange(({ drawing }) => {
      // The old drawing's listener goes before the new one is set, so only one drawing is followed
      // at a time. The list of endings calls this variable through an arrow, and so ends the
      // latest.
      unfollow();
      unfollow = followPoints(drawing);
    }),
    () => unfollow(),
    grid.onLoaded(() => callEngine("Measuring on the ground", (adapter) => adapter.refreshGroundLabels())),
    subscribeGeoMeasures((measures) => {
      const regions = new Map<number, readonly GeoRegion[]>();
      for (const [page, ofPage] of measures) {
        const found = ofPage.flatMap((measure) => GeoRegion.from(measure) ?? []);
        if (found.length > 0) regions.set(page, found);
      }
      // Skips the update when there were no maps before and there are none now, but still clears
      // those of an earlier drawing.
      if (regions.size > 0 || geoStore.get().regions.size > 0) geoStore.set({ regions });
      const needsGrid = [...regions.values()].some((found) => found.some((region) => region.needsOstn15));
      if (needsGrid) void grid.start();
    }),
  ];
  return () => {
    toolMakerHooks.makeGeoPoint = undefined;
    for (const off of offs) off();
  };
}

function followPoints(drawing: Drawing | null): () => void {
  if (!drawing) return () => {};
  const { store } = drawing;
  return store.events.on("change", (change) => {
    const points = change.origin === "user" ? movedPoints(change) : [];
    // Once put, a label matches its place, so movedPoints would find nothing more to renew in it.
    if (points.length > 0) store.put(points, { source: "label", keepDates: true });
  });
}

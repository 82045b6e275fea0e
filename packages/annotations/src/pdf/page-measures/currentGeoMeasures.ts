import { Emitter } from "@quorvel/core/events/emitter";
import type { GeoMeasure } from "@quorvel/measure/geo/regions/geoMeasure";

/** By page index, counted from 0; pages without measures are left out. */
export type GeoMeasures = ReadonlyMap<number, readonly GeoMeasure[]>;

const events = new Emitter<{ published: GeoMeasures }>();
let current: GeoMeasures = new Map();

/** Makes these the measures of the drawing in front. */
export function publishGeoMeasures(measures: GeoMeasures): void {
  current = measures;
  events.emit("published", measures);
}

/** Calls back at once with the current measures and then with every new map; gives the way to stop it. */
export function subscribeGeoMeasures(callback: (measures: GeoMeasures) => void): () => void {
  const stop = events.on("published", callback);
  callback(current);
  return stop;
}

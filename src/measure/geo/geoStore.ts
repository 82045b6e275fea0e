import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { PageIndex } from "@quorvel/core/pageCounting";
import type { GeoRegion } from "@quorvel/measure/geo/regions";

/** Which parts of the drawing in front are maps, and how positions on them are written. */
export const geoStore = new Store<{
  readonly regions: ReadonlyMap<PageIndex, readonly GeoRegion[]>;
  /** In degrees, minutes and seconds instead of decimal degrees. */
  readonly dms: boolean;
}>({ regions: new Map(), dms: false });

/** Whether some page has areas with coordinates. */
export function useHasGeoAreas(): boolean {
  return useStore(geoStore, ({ regions }) => regions.size > 0);
}

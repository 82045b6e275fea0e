import { storedText, storeText } from "@app/state/browserStorage";
import { frontDrawing, onFrontChange } from "@app/state/drawing";
import { callEngine } from "@app/state/engine-access";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { Point } from "@quorvel/core/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";
import {
  formatLatLon,
  formatLatLonDms,
  type GeoPosition,
  type GeoRegion,
  geodesicArea,
  geodesicLength,
  regionAt,
} from "@quorvel/measure/geo/regions";
import { tagInBackground } from "@quorvel/text/tagging/background";
import { type InspectedObject, type InspectionResult, inspectedObjectAt } from "@quorvel/text/tagging/inspector";

interface GeoState {
  /** Which parts of the drawing in front are maps. */
  readonly regions: ReadonlyMap<PageIndex, readonly GeoRegion[]>;
  /** Positions are written in degrees, minutes and seconds instead of decimal degrees. */
  readonly dms: boolean;
  /** What the drawing's objects tell about themselves; null while nobody has asked. */
  readonly data: InspectionResult | "reading" | null;
  readonly selected: InspectedObject | null;
}

const DMS_KEY = "quorvel-markup.positionsInDms";
const MAX_MEASURED_POINTS = 10_000;
const NO_DATA: InspectionResult = { objects: [], pieceInfo: [], truncated: false };

/** The places on earth that the drawing in front shows, and the data of its objects. */
export const geoStore = new Store<GeoState>({
  regions: new Map(),
  dms: storedText(DMS_KEY) === "true",
  data: null,
  selected: null,
});

/** Whether some page has areas with coordinates. */
export function useHasGeoAreas(): boolean {
  return useStore(geoStore, ({ regions }) => regions.size > 0);
}

export function toggleDms(): void {
  const dms = !geoStore.get().dms;
  geoStore.set({ dms });
  storeText(DMS_KEY, String(dms));
}

export function formatPosition({ lat, lon }: Pick<GeoPosition, "lat" | "lon">, dms = geoStore.get().dms): string {
  return (dms ? formatLatLonDms : formatLatLon)(lat, lon);
}

/** Null where the page is no map. */
export function readingAt(page: PageIndex, x: number, y: number): GeoPosition | null {
  return regionAt(geoStore.get().regions.get(page) ?? [], x, y)?.at(x, y) ?? null;
}

export interface GroundMeasure {
  /** In metres: along the points, and back to the first one when they are closed. */
  readonly length: number;
  /** In square metres; null for an open line. */
  readonly area: number | null;
}

/** The true size on the ground; null unless one map holds all points. */
export function geoMeasure(page: PageIndex, points: readonly Point[], closed: boolean): GroundMeasure | null {
  if (points.length === 0 || points.length > MAX_MEASURED_POINTS) return null;
  const region = regionAt(geoStore.get().regions.get(page) ?? [], points[0]!.x, points[0]!.y);
  if (!region) return null;
  const path: [number, number][] = [];
  for (const { x, y } of points) {
    const position = region.contains(x, y) ? region.at(x, y) : null;
    if (!position) return null;
    path.push([position.lat, position.lon]);
  }
  const length = geodesicLength(path, closed, region.groundEllipsoid);
  return length === null ? null : { length, area: closed ? geodesicArea(path, region.groundEllipsoid) : null };
}

/** The bytes that the data is read from, or was. */
let readBytes: Uint8Array | null = null;

onFrontChange(() => {
  readBytes = null;
  const { data, selected } = geoStore.get();
  if (data !== null) geoStore.set({ data: null });
  if (selected) selectObject(null);
});

/** Reads the data of the objects of the drawing in front, once for its bytes. What can't be read counts as none. */
export async function refreshObjectData(): Promise<void> {
  const drawing = frontDrawing();
  if (!drawing) return;
  const { bytes } = drawing;
  if (!bytes) {
    // It is too large to be held, and so to be read through.
    if (geoStore.get().data === null) geoStore.set({ data: { ...NO_DATA, truncated: true } });
    return;
  }
  if (bytes === readBytes && geoStore.get().data !== null) return;
  readBytes = bytes;
  geoStore.set({ data: "reading" });
  selectObject(null);
  const data = await tagInBackground(bytes, "inspect", {}).catch(() => ({ ...NO_DATA, truncated: true }));
  if (readBytes === bytes) geoStore.set({ data });
}

/** For the panel that shows it. */
export const objectDataReading = {
  isReady: () => typeof geoStore.get().data === "object" && geoStore.get().data !== null,
  prepare: refreshObjectData,
};

/** The drawing frames the selected object. */
export function selectObject(selected: InspectedObject | null): void {
  const { selected: before } = geoStore.get();
  if (selected === before) return;
  geoStore.set({ selected });
  const box = selected?.box;
  const frame = box ? { x1: box.x0, y1: box.y0, x2: box.x1, y2: box.y1 } : null;
  callEngine("Showing the object", (adapter) => adapter.highlightBox(frame ? selected!.page : -1, frame));
}

/** Selects the object at the point. False where there is none, or nothing is read yet. */
export function pickObjectAt(page: PageIndex, x: number, y: number): boolean {
  const { data } = geoStore.get();
  const object = data && data !== "reading" ? inspectedObjectAt(data, page, x, y) : null;
  if (object) selectObject(object);
  return object !== null;
}

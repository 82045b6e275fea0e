import { FileReading } from "@app/commands/pages/fileReading";
import { callEngine } from "@app/state/engine-access/adapterAccess";
import { Store } from "@app/state/store";
import { useStore } from "@app/state/useStore";
import type { PageIndex } from "@quorvel/core/pageCounting";
import { tagInBackground } from "@quorvel/text/tagging/background/tagInBackground";
import {
  type InspectedObject,
  type InspectionResult,
  inspectedObjectAt,
} from "@quorvel/text/tagging/inspector/inspectedObjects";

const UNREAD: InspectionResult = { objects: [], pieceInfo: [], truncated: true };

/** What the objects of the drawing in front tell about themselves. What can't be read counts as none. */
export const objectDataReading = new FileReading<InspectionResult>({
  name: "object data",
  read: (bytes) => tagInBackground(bytes, "inspect", {}).catch(() => UNREAD),
});

/** Null while it is being read. */
export function useObjectData(): InspectionResult | null {
  const { items, isLarge } = useStore(objectDataReading.store, (state) => state);
  return isLarge ? UNREAD : items; // it is too large to be held, and so to be read through
}

export const selectedObject = new Store<{ readonly object: InspectedObject | null }>({ object: null });
objectDataReading.store.subscribe(() => selectObject(null));

/** The drawing frames the selected object. */
export function selectObject(object: InspectedObject | null): void {
  if (object === selectedObject.get().object) return;
  selectedObject.set({ object });
  const box = object?.box;
  const frame = box ? { x1: box.x0, y1: box.y0, x2: box.x1, y2: box.y1 } : null;
  callEngine("Showing the object", (adapter) => adapter.highlightBox(frame ? object!.page : -1, frame));
}

/** Selects the object at the point, if there is one. */
export function pickObjectAt(page: PageIndex, x: number, y: number): void {
  const { items } = objectDataReading.store.get();
  const object = items && inspectedObjectAt(items, page, x, y);
  if (object) selectObject(object);
}

import { cleanStampText } from "@quorvel/annotations/model/data-records/filledStamp";
import { Emitter } from "@quorvel/core/events/emitter";
import { parseJson } from "@quorvel/core/parseJson";
import { isPlainObject } from "@quorvel/core/plainObject";
import { keptText } from "../keptSetting";
import { cleanStamp, type DynamicStamp } from "./dynamicStamp";

/** The largest stamp file in bytes, and the longest stored list in characters. */
export const STAMP_FILE_MAX_BYTES = 262_144;
export const MAX_CUSTOM_STAMPS = 100;

const MAX_ID_LENGTH = 40;
const kept = keptText("quorvel.customStamps47", readStamps, JSON.stringify);

const events = new Emitter<{ change: undefined }>();
let known: readonly DynamicStamp[] | null = null;
let areKept = true;

kept.onSetElsewhere((stamps) => {
  known = stamps;
  areKept = true;
  events.emit("change");
});

/** The user's own stamps. */
export function customStamps(): readonly DynamicStamp[] {
  known ??= kept.get();
  return known;
}

function readStamps(text: string | null): readonly DynamicStamp[] {
  const list = text && text.length <= STAMP_FILE_MAX_BYTES ? parseJson(text) : null;
  if (!Array.isArray(list)) return [];
  return list.slice(0, MAX_CUSTOM_STAMPS).flatMap((entry) => cleanStamp(entry, storedId(entry)) ?? []);
}

/** Undefined lets the stamp have a new id. */
function storedId(entry: unknown): string | undefined {
  const id = isPlainObject(entry) ? entry.id : null;
  return typeof id === "string" ? cleanStampText(id, MAX_ID_LENGTH) || undefined : undefined;
}

export function saveCustomStamps(stamps: readonly DynamicStamp[]): void {
  known = stamps.slice(0, MAX_CUSTOM_STAMPS);
  areKept = kept.set(known);
  events.emit("change");
}

/** False when the browser had no room for the last change: it is gone once the window closes. */
export const areCustomStampsKept = () => areKept;

/** Calls the listener after every save of the list; gives the function that ends this. */
export function onCustomStampsChange(listener: () => void): () => void {
  return events.on("change", () => listener());
}

/** Replaces the stamp of the same id, or adds a new one; null for an unusable stamp and when the list is full. */
export function putCustomStamp(
  fields: Omit<DynamicStamp, "id" | "builtin" | "seal"> & { readonly id?: string },
): DynamicStamp | null {
  const stamp = cleanStamp(fields, fields.id);
  if (!stamp) return null;
  const stamps = customStamps();
  const place = stamps.findIndex(({ id }) => id === stamp.id);
  if (place < 0 && stamps.length >= MAX_CUSTOM_STAMPS) return null;
  saveCustomStamps(place < 0 ? [...stamps, stamp] : stamps.with(place, stamp));
  return stamp;
}

export function deleteCustomStamp(id: string): void {
  saveCustomStamps(customStamps().filter((stamp) => stamp.id !== id));
}

/** Takes in stamps from a file: one with a known label replaces that stamp. Gives how many found a place. */
export function mergeCustomStamps(stamps: readonly DynamicStamp[]): number {
  const merged = [...customStamps()];
  let taken = 0;
  for (const stamp of stamps) {
    const place = merged.findIndex(({ label }) => label.toLowerCase() === stamp.label.toLowerCase());
    if (place < 0 && merged.length >= MAX_CUSTOM_STAMPS) continue;
    if (place < 0) merged.push(stamp);
    else merged[place] = { ...stamp, id: merged[place].id };
    taken++;
  }
  saveCustomStamps(merged);
  return taken;
}

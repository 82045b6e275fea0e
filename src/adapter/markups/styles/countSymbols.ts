/*
 * Changes the symbol of a count marker and finds the markers it is counted with. Both setters lay
 * their edit over the present style, clean the result and store it through `keepStyle`. They touch
 * one marker only, so callers loop over `countGroupOf` to reach a group.
 */
import type { CountSymbolEdit } from "@app/state/engine-access/operations/styles";
import {
  type CountMarker,
  type CountShape,
  type CountStyle,
  cleanCountStyle,
  countStyleOf,
  isCountMarker,
} from "@quorvel/annotations/model/data-records";
import { TAKEOFF_KEYS } from "@quorvel/annotations/model/dataKeys";
import type { AnnotationStore } from "@quorvel/annotations/model/store";
import { groupMembers } from "@quorvel/tools/selection/markupSelection";

/**
 * Undefined members are taken out first, because spreading them would overwrite present values.
 */
export function setCountSymbolProps(store: AnnotationStore, marker: CountMarker, edit: CountSymbolEdit): void {
  // A member that is null says nothing, and cleaning drops it.
  const given = Object.entries(edit).filter(([, value]) => value !== undefined);
  keepStyle(store, marker, cleanCountStyle({ ...countStyleOf(marker), ...Object.fromEntries(given) }));
}

export function setCountShape(store: AnnotationStore, marker: CountMarker, shape: CountShape): void {
  keepStyle(store, marker, cleanCountStyle({ ...countStyleOf(marker), shape }));
}

function keepStyle(store: AnnotationStore, { id }: CountMarker, style: CountStyle): void {
  // Spreading the stored data first keeps the marker's other data keys.
  store.update(id, { data: { ...store.get(id)?.data, [TAKEOFF_KEYS.countStyle]: { ...style } } });
}

/** All markers that are counted together with this one, itself among them. */
export function countGroupOf(store: AnnotationStore, marker: CountMarker): CountMarker[] {
  const group = groupMembers(store, marker.id).filter(isCountMarker);
  // A marker without a group still gives a list of one, so loops over the result reach it.
  return group.length > 0 ? group : [marker];
}

import type { Rect } from "@quorvel/core/geometry/geometry";
import type { LabelBox } from "./labelBoxes";
import type { PlacedLabel } from "./labelRequest";
import type { ObstacleIndex } from "./obstacleIndex";

/** Above this many labels, which is more than any page has, the cache starts anew. */
export const LABEL_CACHE_LIMIT = 40_000;

/** Keeps the placements of one redraw for the next: only labels whose neighbourhood changed are placed anew. */
export interface LabelPlacementCache {
  readonly entries: Map<string, CachedLabel>;
  /** By the list that they index. */
  readonly indexes: WeakMap<readonly unknown[], ObstacleIndex>;
  placedAnew: number;
  reused: number;
}

export interface CachedLabel {
  /** Stands for the request and the view. */
  readonly key: string;
  /** Where the label looked for a place; null for one that stands where it stands, whatever is near. */
  readonly extent: Rect | null;
  /** So many other labels in its extent leave it no room. */
  readonly crowd: number;
  /** Null where it found a crowd. */
  readonly neighbourhoodKey: string | null;
  /** Null for a label without a place. */
  readonly result: PlacedBox | null;
}

export interface PlacedBox {
  readonly label: PlacedLabel;
  /** What later labels keep clear of; a dot leaves them free. */
  readonly box: LabelBox | null;
}

export function newLabelCache(): LabelPlacementCache {
  return { entries: new Map(), indexes: new WeakMap(), placedAnew: 0, reused: 0 };
}

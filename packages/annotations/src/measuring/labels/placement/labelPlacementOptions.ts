import type { PageRotation, Rect } from "@quorvel/core/geometry/geometry";
import type { LabelPlacementCache } from "./cache";
import type { LabelSizeOptions, LineWorkItem } from "./labelRequest";

export interface LabelPlacementOptions extends LabelSizeOptions {
  /** How the page is shown: its own rotation plus the viewer's. */
  readonly viewRotation?: PageRotation;
  readonly obstacles?: readonly Rect[];
  /** The boxes of other markups: see `labelObstacleBoxes`. */
  readonly markups?: readonly Rect[];
  readonly lineWork?: readonly LineWorkItem[];
  readonly bounds?: Rect | null;
  /** Tests every label against everything, without the cache: slow, to judge the quick way by. */
  readonly exhaustive?: boolean;
  readonly cache?: LabelPlacementCache | null;
}

import { notBuilt } from "@quorvel/core/notBuilt";

export interface SpaceLabelsState {
  readonly on: boolean;
  readonly perimeter: boolean;
}

export const spaceLabelsState: () => SpaceLabelsState = notBuilt;
/** Writes the labels on the sheet, or takes them away. Without `perimeter` that choice stays. */
export const applySpaceLabels: (on: boolean, perimeter?: boolean) => void = notBuilt;

import type { Point } from "@quorvel/core/geometry/geometry";
import type { PageIndex } from "@quorvel/core/pageCounting";

/** What makes an outline a space. */
export interface SpaceInfo {
  readonly name: string;
  readonly number: string;
}

export interface SpaceShape {
  /** Of the markup. */
  readonly id: string;
  readonly page: PageIndex;
  readonly polygon: readonly Point[];
  /** The exact sizes of an outline with arcs, which the polygon only follows. */
  readonly sizes?: { readonly area: number; readonly perimeter: number };
  /** What was cut out of it, such as columns. */
  readonly cutouts?: readonly (readonly Point[])[];
  readonly info: SpaceInfo;
}

/** A quantity that lies in a space. */
export interface SpaceTotal {
  readonly label: string;
  readonly unit: string;
  readonly value: number;
}

/** How many markups lie somewhere, what they are, and what they measure together. */
export interface SpaceContents {
  readonly count: number;
  readonly groups: readonly { readonly group: string; readonly count: number }[];
  readonly totals: readonly SpaceTotal[];
}

export interface SpaceRow extends SpaceInfo, SpaceContents {
  readonly id: string;
  readonly page: PageIndex;
  /** 0 for a space inside no other. */
  readonly depth: number;
  /** The smallest space around it. */
  readonly parentId: string | null;
  /** Square points of the page. */
  readonly grossPt2: number;
  /** Without its cut-outs and the spaces directly inside. */
  readonly netPt2: number;
  readonly perimeterPt: number;
  /** What is odd about the outline. */
  readonly notes: readonly string[];
}

export interface SpaceAnalysis {
  /** Each space is followed by those inside it. */
  readonly rows: readonly SpaceRow[];
  /** What lies in no space. */
  readonly unassigned: SpaceContents;
  /** There was too much to compare everything. */
  readonly limited: boolean;
}

/** The scale of a page as spaces are told in it. */
export interface ScaleInfo {
  /** World metres for a point of the page, its user unit counted in; null without a scale. */
  readonly metresPerPoint: number | null;
  readonly system: "metric" | "imperial";
  /** As text; empty without a scale. */
  readonly scale: string;
}

import type { MarkupRow } from "@app/model/markupRow";
import type { MarkupData } from "@quorvel/annotations/model/markupRecord";
import { notBuilt } from "@quorvel/core/notBuilt";
import type { PageIndex, PageNumber } from "@quorvel/core/pageCounting";
import type { ScaleInfo, SpaceAnalysis, SpaceInfo } from "./types";

export type * from "./types";

export interface ReadSpaces {
  readonly result: SpaceAnalysis;
  /** Outlines that could become spaces. */
  readonly candidates: readonly { readonly id: string; readonly label: string }[];
  readonly pageOf: (page: PageIndex) => PageNumber;
}

/** The spaces of the drawing in front. */
export const readSpaces: (rows: readonly MarkupRow[]) => ReadSpaces = notBuilt;
/** The data of a markup as a space; null makes it a plain outline again. */
export const withSpace: (data: MarkupData, space: SpaceInfo | null) => MarkupData = notBuilt;
/** One more than the highest number among the texts. */
export const nextNumber: (texts: readonly string[]) => number = notBuilt;
export const scaleInfoOf: (page: PageNumber) => ScaleInfo = notBuilt;
/** Both are empty on a page without a scale. */
export const spaceAreaText: (pt2: number, scale: ScaleInfo) => string = notBuilt;
export const spaceLengthText: (pt: number, scale: ScaleInfo) => string = notBuilt;

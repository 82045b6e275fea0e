import type { DashPatternName } from "@quorvel/annotations/drawing/borderStyles";
import type { LineEnding } from "@quorvel/annotations/geometry/paths/pathOp";
import type { CountAreaUnit, CountLengthUnit, CountShape } from "@quorvel/annotations/model/data-records/countStyle";
import type { HatchPattern } from "@quorvel/annotations/model/data-records/hatchSettings";
import type { TextAlign, VerticalAlign } from "@quorvel/annotations/model/markupRecord";
import type { Point } from "@quorvel/core/geometry/geometry";

/** A change of how markups look. What is absent stays; colours are "#rrggbb". */
export interface StyleEdit {
  readonly lineColor?: string;
  readonly lineWidth?: number;
  readonly lineStyle?: DashPatternName;
  readonly lineOpacity?: number;
  readonly cloudBorder?: boolean;
  readonly lineStart?: LineEnding;
  readonly lineEnd?: LineEnding;
  /** Null or an empty text for none. */
  readonly fillColor?: string | null;
  readonly fillOpacity?: number;
  readonly hatch?: HatchPattern | "none";
  readonly hatchSpacing?: number;
  readonly hatchWidth?: number;
  readonly hatchAngle?: number;
  readonly fontFamily?: string;
  readonly fontSize?: number;
  readonly fontColor?: string;
  readonly bold?: boolean;
  readonly italic?: boolean;
  readonly underline?: boolean;
  readonly strikeout?: boolean;
  readonly align?: TextAlign;
  readonly verticalAlign?: VerticalAlign;
  readonly countShape?: CountShape;
  readonly countSymbol?: CountSymbolEdit;
}

/** Null takes a member away. */
export interface CountSymbolEdit {
  /** Degrees. */
  readonly rotation?: number | null;
  readonly scale?: number | null;
  /** What each marker stands for. */
  readonly lengthEach?: number | null;
  readonly lengthUnit?: CountLengthUnit;
  readonly areaEach?: number | null;
  readonly areaUnit?: CountAreaUnit;
}

/** How markups look, and how they are turned. */
export interface StyleOperations {
  /** Locked markups stay as they are. One undo takes it back. */
  editMarkupStyles(ids: readonly string[], edit: StyleEdit): void;
  /** Each gives how many markups changed; angles are in degrees. */
  turnSelection(angle: number): number;
  rotateSelectionAround(angle: number, centre?: Point | null): number;
}

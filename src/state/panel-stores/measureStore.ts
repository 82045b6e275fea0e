import type { MatchlineJoin } from "@app/model/measuring/rules/matchlines";
import type { CountStyle } from "@quorvel/annotations/model/data-records/countStyle";
import type { Point, Rect } from "@quorvel/core/geometry/geometry";
import type { PageNumber } from "@quorvel/core/pageCounting";
import type { DrawingScale } from "@quorvel/measure/scales/drawingScale";
import type { DrawingUnit } from "@quorvel/measure/scales/lengthText";
import { Store } from "../store";
import { readCountUnits } from "./countUnits";
import type { TypedUnits } from "./typedSizes";

/** What the measuring tools are given, and what they ask or offer. */
export interface MeasureState {
  readonly countStyle: CountStyle;
  readonly depth: number;
  readonly height: number;
  /** The area of all openings of a wall. */
  readonly openings: number;
  /** The units in which sizes were typed. */
  readonly typedIn: TypedUnits;
  /** How wide a gap a fill doesn't run through, in points; 0 is off. */
  readonly fillGap: number;
  readonly slopeRise: number;
  readonly slopeAs: "percent" | "degrees" | "ratio";
  /** As they are typed: the rises of a run, and what makes a volume of a length. */
  readonly rise: string;
  readonly lengthWidth: string;
  readonly lengthDepth: string;
  readonly labelVolume: boolean;
  /** Whether a run goes on over the next sheet. */
  readonly joinRun: boolean;
  readonly joins: readonly MatchlineJoin[];
  /** The points picked so far while two sheets are joined, at most three; null when none are. */
  readonly joinPick: readonly PagePoint[] | null;
  readonly continueOffer: ContinueOffer | null;
  /** Where a run goes on, on the other sheet. */
  readonly continueMark: PagePoint | null;
  /** Whether the next edge is an arc. */
  readonly arcNext: boolean;
  readonly viewports: readonly ViewportRow[];
  readonly pendingViewport: PendingViewport | null;
  /** The viewport that a calibration was measured in. */
  readonly calibrationViewport: ViewportRow | null;
  readonly knownLength: KnownLengthText | null;
  readonly showViewports: boolean;
  readonly rescaleOffer: RescaleOffer | null;
}

/** The box of a viewport that has no scale yet, with what was typed and chosen for it. */
export interface PendingViewport {
  readonly page: PageNumber;
  readonly box: Rect;
  readonly name?: string;
  readonly scaleLabel?: string;
}

/** What is typed for the real length of a line. */
export interface KnownLengthText {
  readonly text: string;
  readonly unit: DrawingUnit;
  /** For a text that names none: "2'" is in feet only until it is "2'500". */
  readonly bareUnit: DrawingUnit;
}

export interface PagePoint {
  readonly page: PageNumber;
  readonly p: Point;
}

/** The offer to go on with a measured run on the sheet behind a matchline. */
export interface ContinueOffer {
  /** The id of the join. */
  readonly join: string;
  readonly fromPage: PageNumber;
  readonly toPage: PageNumber;
  /** The end of the run, on its own sheet and on the other. */
  readonly at: Point;
  readonly next: Point;
}

export interface ViewportRow {
  readonly id: string;
  readonly page: PageNumber;
  readonly name: string;
  readonly scaleLabel: string;
}

/** The offer to move measurements that still have their page's old scale. */
export interface RescaleOffer {
  /** Those that have such measurements. */
  readonly pages: readonly PageNumber[];
  readonly scale: DrawingScale;
  readonly count: number;
}

function startState(): MeasureState {
  return {
    countStyle: { shape: "check", size: 20, label: "", numbered: false, ...readCountUnits() },
    depth: 1,
    height: 1,
    openings: 0,
    typedIn: {},
    fillGap: 2,
    slopeRise: 1,
    slopeAs: "percent",
    rise: "",
    lengthWidth: "",
    lengthDepth: "",
    labelVolume: false,
    joinRun: false,
    joins: [],
    joinPick: null,
    continueOffer: null,
    continueMark: null,
    arcNext: false,
    viewports: [],
    pendingViewport: null,
    calibrationViewport: null,
    knownLength: null,
    showViewports: true,
    rescaleOffer: null,
  };
}

class MeasureStore extends Store<MeasureState> {
  /** For another drawing: all but what the user set for every drawing starts afresh. */
  reset(): void {
    const { countStyle, depth, height, openings, typedIn, fillGap, slopeRise, slopeAs } = this.get();
    const { lengthWidth, lengthDepth, labelVolume, showViewports } = this.get();
    this.replace({
      ...startState(),
      ...{ countStyle, depth, height, openings, typedIn, fillGap, slopeRise, slopeAs },
      ...{ lengthWidth, lengthDepth, labelVolume, showViewports },
    });
  }
}

export const measureStore = new MeasureStore(startState());

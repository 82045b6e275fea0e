import { clamp } from "@quorvel/core/geometry/numbers";
import type { VectorFont } from "../fonts/vectorFaces";
import { psNumbers } from "../pageProgram";

export type ColourFamily = "gray" | "rgb" | "cmyk";

const FAMILIES = {
  gray: { operator: "setgray", black: [0] },
  rgb: { operator: "setrgbcolor", black: [0, 0, 0] },
  cmyk: { operator: "setcmykcolor", black: [0, 0, 0, 1] },
} as const;

/** Components run from 0 to 1. */
export interface Paint {
  readonly family: ColourFamily;
  readonly components: readonly number[];
}

export function blackOf(family: ColourFamily): Paint {
  return { family, components: FAMILIES[family].black };
}

export function colourCommand({ family, components }: Paint): string {
  const { operator, black } = FAMILIES[family];
  return `${psNumbers(black.map((_, index) => clamp(components[index] ?? 0, 0, 1)))} ${operator}`;
}

export interface VectorTextState {
  readonly font: VectorFont | null;
  readonly size: number;
  readonly characterSpacing: number;
  readonly wordSpacing: number;
  /** 1 is the font's own width. */
  readonly horizontalScale: number;
  readonly leading: number;
  readonly rise: number;
  readonly mode: number;
}

/** What "q" saves and "Q" brings back. */
export interface DrawingState {
  readonly fill: Paint;
  readonly stroke: Paint;
  /** The command that set the colour that PostScript has now. */
  readonly colour: string;
  readonly text: VectorTextState;
  /** Whether a path has begun: lines without a start stop a printer. */
  readonly hasPoint: boolean;
}

export const FIRST_STATE: DrawingState = {
  fill: blackOf("gray"),
  stroke: blackOf("gray"),
  colour: colourCommand(blackOf("gray")),
  text: {
    font: null,
    size: 0,
    characterSpacing: 0,
    wordSpacing: 0,
    horizontalScale: 1,
    leading: 0,
    rise: 0,
    mode: 0,
  },
  hasPoint: false,
};

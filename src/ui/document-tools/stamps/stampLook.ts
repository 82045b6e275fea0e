import { colourFromPdf, toHexColour } from "@quorvel/core/geometry/colour";
import { clamp } from "@quorvel/core/geometry/numbers";
import type {
  NormalLook,
  StampFont,
  StampLook,
  StampMargins,
  StampPages,
  StampPosition,
} from "@quorvel/editing/pages/output/stamps/stampSpec";

/** How the text of a stamp looks, as people choose it. */
export interface StampLookInput {
  readonly font: StampFont;
  /** In points. */
  readonly size: number;
  /** As "#rrggbb". */
  readonly colour: string;
  /** In percent. */
  readonly opacity: number;
}

export const PLAIN_LOOK: StampLookInput = { font: "Helvetica", size: 10, colour: "#000000", opacity: 100 };

export const ALL_PAGES: Required<StampPages> = { range: "", subset: "all" };

export const FONT_LABELS: Readonly<Record<StampFont, string>> = {
  Helvetica: "Helvetica",
  "Helvetica-Bold": "Helvetica bold",
  "Times-Roman": "Times",
  "Times-Bold": "Times bold",
  Courier: "Courier",
  "Courier-Bold": "Courier bold",
};

export const POSITION_LABELS: Readonly<Record<StampPosition, string>> = {
  "top-left": "Header left",
  "top-centre": "Header centre",
  "top-right": "Header right",
  "bottom-left": "Footer left",
  "bottom-centre": "Footer centre",
  "bottom-right": "Footer right",
};

/** A colour that can't be read is black. */
export function stampLook({ font, size, colour, opacity }: StampLookInput): Required<StampLook> {
  const digits = /^#?([0-9a-f]{6})$/i.exec(colour.trim())?.[1] ?? "000000";
  const part = (start: number) => Number.parseInt(digits.slice(start, start + 2), 16) / 255;
  return { font, size, colour: [part(0), part(2), part(4)], opacity: clamp(opacity, 0, 100) / 100 };
}

/** As people choose it, the look of a stamp that is there. */
export function stampLookInput({ colour, opacity, ...look }: NormalLook): StampLookInput {
  return { ...look, colour: toHexColour(colourFromPdf(colour)), opacity: Math.round(opacity * 100) };
}

const POINTS_PER_MM = 72 / 25.4;

/** The margins are given in millimetres. */
export function stampMargins(vertical: number, side: number): StampMargins {
  const [outer, inner] = [vertical * POINTS_PER_MM, side * POINTS_PER_MM];
  return { top: outer, bottom: outer, left: inner, right: inner };
}

/** As people give them, the margins of a stamp that is there. */
export function marginsInput({ top, left }: StampMargins): { readonly vertical: number; readonly side: number } {
  const [vertical, side] = [top, left].map((margin) => Number((margin / POINTS_PER_MM).toFixed(2)));
  return { vertical, side };
}
